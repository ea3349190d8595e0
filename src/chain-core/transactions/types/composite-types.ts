import { ensure } from '#chain-core/model/errors/refusals';
import { Transaction, type TransactionJson } from '#chain-core/model/transactions/transaction';
import type { TransactionTypeBase } from './type-base';
import type { TypeTable } from './type-rules';

/** Types that apply other transactions, at once or later. */
export const compositeTypes = {
  MULTIPLE: {
    recipient: 'none',
    async verify({ transactions }) {
      const target = 'multiple';
      const prop = 'transactions';
      ensure(transactions, 'PROP_IS_REQUIRE', { prop, target });
      this.checkRecords(transactions, prop, target);
      ensure(transactions.length > 0, 'PROP_LENGTH_SHOULD_GT_FIELD', { prop, field: 0, target });
      const seen = new Set<string>();
      for (const carried of transactions) {
        const transaction = takeOut(this, carried);
        checkOnce(this, transaction, seen);
        await verifyHeld(this, transaction);
      }
    },
    /** On the home chain, `BlockUtils` applies each inner transaction, like any other. */
    *changes({ transactions }) {
      if (this.generation !== 'homeChain') yield* transactions;
    },
  },

  /** The recipient can have the transaction applied later, with `PROMISE_RESOLVE`. */
  PROMISE: {
    recipient: 'required',
    async verify({ transaction }) {
      ensure(transaction, 'PROP_IS_REQUIRE', { prop: 'transaction', target: 'promise' });
      await verifyHeld(this, takeOut(this, transaction));
    },
  },

  /** `promiseId` is the signature of the promise. */
  PROMISE_RESOLVE: {
    recipient: 'required',
    storageKey: 'promiseId',
    async verify(record, body) {
      const { promiseId, transaction } = record;
      const target = 'resolve';
      this.checkField(promiseId, this.baseHelper.isValidSignature, 'promiseId', target);
      if (this.configHelper.generation.handsOver) {
        ensure(transaction, 'PROP_IS_REQUIRE', { prop: 'transaction', target });
        await verifyHeld(this, takeOut(this, transaction));
      }
      this.verifyStorageValue(body, record, target);
    },
    *changes({ promiseId }, { recipientId }) {
      yield ['promiseResolve', { promiseId, recipientId }];
    },
  },
} satisfies TypeTable;

/** How deep transactions can be nested. Deeper ones would only cost nodes time. */
export const MAX_DEPTH = 8;

/** Reads an inner transaction with the model of its type. Refuses it if others are nested too deeply inside it. */
export function takeOut(checks: TransactionTypeBase, held: Transaction | TransactionJson): Transaction {
  const type = checks.transactionCore.getTransactionFactoryFromType(held.type);
  const transaction = held instanceof Transaction ? held : type.init(held, held.asset);
  checkDepthInside(transaction, MAX_DEPTH - 1);
  return transaction;
}

/** Refuses a transaction with more than `most` others inside each other. */
export function checkDepthInside({ carried, kept }: Transaction, most = MAX_DEPTH): void {
  for (const inner of kept ? [...carried, kept] : carried) {
    ensure(most > 0, 'PROP_SHOULD_LTE_FIELD', { prop: 'depth', field: MAX_DEPTH, target: 'transactions' });
    checkDepthInside(inner, most - 1);
  }
}

/** Verifies an inner transaction like any other of its type. */
export async function verifyHeld(
  { transactionCore: core }: TransactionTypeBase,
  transaction: Transaction,
): Promise<void> {
  await core.getTransactionFactoryFromType(transaction.type).verify(transaction);
}

/**
 * Refuses a transaction that is carried twice, at any depth. The home chain also refuses two answers of one account to
 * the same gift or trust.
 */
function checkOnce(checks: TransactionTypeBase, transaction: Transaction, seen: Set<string>): void {
  const remember = (text: string, kind = '') => {
    ensure(!seen.has(kind + text), 'SHOULD_NOT_DUPLICATE', {
      prop: `transactions ${text}`,
      target: 'multiple',
    });
    seen.add(kind + text);
  };
  remember(transaction.signature);
  if (checks.generation === 'homeChain') {
    const key = checks.transactionHelper.keyOf(transaction.type);
    const answer = `${transaction.senderId}-${transaction.storageValue}`;
    if (key === 'GRAB_ASSET' || key === 'GRAB_ANY') remember(answer);
    if (key === 'SIGN_FOR_ASSET') remember(answer, key);
  }
  for (const inner of transaction.carried) checkOnce(checks, inner, seen);
}
