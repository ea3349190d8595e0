import type { StoredTransaction } from '#chain-core/host/host-modules';
import { ensure, refusal } from '#chain-core/model/errors/refusals';
import type { Transaction } from '#chain-core/model/transactions/transaction';
import type { TransactionClass, TransactionOf } from '#chain-core/model/transactions/transaction-models';
import { transactionTypes, type TransactionTypeKey } from '#chain-core/model/transactions/transaction-types';
import type { Judgment } from '../judgment';

// Some transactions answer an earlier one: a grab a gift, an acceptance an offer. They name it by its signature. Most
// also carry a copy of it, by which their bodies were checked. Here the copy is compared with the original: a forged one
// could take what was never offered.

/** Finds the earlier transaction, even if another transaction carried it. */
export async function findAnswered<Key extends TransactionTypeKey>(
  judgment: Judgment,
  key: Key,
  signature: string,
): Promise<TransactionOf<Key>> {
  const { host, verifiers, height } = judgment;
  const range = verifiers.transactionCore.transactionHelper.calcTransactionQueryRange(height);
  const stored = await host.transactions.getTransactionBySignature(signature, range);
  return expectType(judgment, [key], signature, stored, 'blockChain');
}

/**
 * Returns the transaction with this signature if it has one of the types.
 * @param stored what the host has under the signature: the transaction itself, or another one that carries it.
 */
export async function expectType<Key extends TransactionTypeKey>(
  { verifiers: { transactionCore }, generation }: Judgment,
  keys: readonly Key[],
  signature: string,
  stored: StoredTransaction | undefined,
  target: string,
): Promise<TransactionOf<Key>> {
  ensure(stored, 'NOT_EXIST_OR_EXPIRED', { prop: `Transaction with signature ${signature}`, target });
  const transaction = await transactionCore.recombineTransaction(stored);
  for (const key of keys) {
    const Model = transactionCore.models.getModel(transactionTypes[key].codes[generation]!);
    const found = transaction.as(Model as TransactionClass<TransactionOf<Key>>, signature);
    if (found) return found;
  }
  throw refusal('NOT_EXPECTED_RELATED_TRANSACTION', { signature });
}

/**
 * Refuses an answer whose recipient isn't the sender of the earlier transaction.
 * @param joint separates transaction and field in refusals. If it is empty, refusals name only the field.
 */
export function checkAddressee(
  { transaction }: Judgment,
  { senderId }: Transaction,
  names: readonly [answer: string, answered: string],
  joint = '',
): void {
  const { recipientId } = transaction;
  const [answer, answered] = names.map((name) => joint && name + joint);
  ensure(recipientId === senderId, 'NOT_MATCH', {
    to_compare_prop: `${answer}recipientId ${recipientId}`,
    be_compare_prop: `${answered}senderId ${senderId}`,
    to_target: names[0],
    be_target: names[1],
  });
}

/** False up to `lastLaxHeight`, because these blocks can have answers that don't match the earlier transaction. */
export function mustMatch({ config, height }: Judgment): boolean {
  return height > config.lastLaxHeight;
}

// Copies

/** Compares a copy with its original. Refusals of different values show what `detail` returns. */
export class Comparison<T extends object> {
  constructor(
    readonly original: T,
    readonly copy: T,
    private readonly detail: () => Readonly<Record<string, string>>,
    /** The copy's path, for refusals of a field that only one of them has. */
    private readonly place: string,
  ) {}

  check(isSame: boolean): void {
    if (!isSame) throw refusal('NOT_MATCH', this.detail());
  }

  same(...names: readonly (keyof T & string)[]): void {
    this.check(names.every((name) => this.original[name] === this.copy[name]));
  }

  /** Refuses a field that only one of them has, or that differs. Of a record, only the `members` are compared. */
  sameOptional(name: keyof T & string, members: readonly string[] = [], missing?: 'PROP_IS_REQUIRE'): void {
    const [original, copy] = [this.original[name], this.copy[name]] as unknown[];
    const detail = { prop: name, target: this.place };
    if (!original) return ensure(!copy, 'SHOULD_NOT_EXIST', detail);
    if (missing) ensure(copy, missing, detail);
    const isSame = members.length
      ? !!copy && members.every((member) => memberOf(original, member) === memberOf(copy, member))
      : original === copy;
    this.check(isSame);
  }

  /** Refuses lists with different entries. Their order doesn't matter, but how often they name an entry does. */
  sameList(name: keyof T & string): void {
    const [original, copy] = [this.original, this.copy].map((record) =>
      JSON.stringify((record[name] as readonly string[]).toSorted()),
    );
    this.check(original === copy);
  }
}

function memberOf(record: unknown, name: string): unknown {
  return (record as Record<string, unknown>)[name];
}

// Limits on who may answer

/** If there are keys, the answer must have a proof for one of them. The proof's signature was checked with the body. */
export function checkKeyOfProof(
  keys: readonly string[],
  proof: { readonly publicKey: string } | undefined,
  target: string,
  keysTarget: string,
): void {
  const prop = 'ciphertextSignature';
  if (!keys.length) return ensure(!proof, 'SHOULD_NOT_EXIST', { prop, target });
  ensure(proof, 'NOT_EXIST', { prop, target });
  ensure(keys.includes(proof.publicKey), 'NOT_MATCH', {
    to_compare_prop: `publicKey ${proof.publicKey}`,
    be_compare_prop: 'cipherPublicKeys',
    to_target: `${target}.${prop}`,
    be_target: `${keysTarget}.cipherPublicKeys`,
  });
}

/** Refuses an answer from outside the earlier transaction's range of addresses, DApps or location names. */
export function checkInRange(
  { transaction }: Judgment,
  { rangeType, range }: Transaction,
  target: string,
  rangeName: string,
): void {
  const names = ['senderId', 'dappid', 'lns'] as const;
  const name = names.find((_, bit) => rangeType & (1 << bit));
  if (!name) return;
  const value = transaction[name];
  ensure(value && range.includes(value), 'SHOULD_BE', {
    to_compare_prop: `${name} ${value}`,
    to_target: target,
    be_compare_prop: rangeName,
  });
}
