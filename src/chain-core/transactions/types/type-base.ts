import { hexToBytes } from '@noble/hashes/utils.js';
import type { Keypair } from '#chain-core/model/accounts/account-keys';
import { asRefusal, ensure } from '#chain-core/model/errors/refusals';
import type { ErrorKey } from '#chain-core/model/errors/error-codes';
import { spelled } from '#chain-core/model/generation';
import { Transaction, type TransactionJson } from '#chain-core/model/transactions/transaction';
import type { TransactionInBlock } from '#chain-core/model/transactions/transaction-in-block';
import type { TransactionOf } from '#chain-core/model/transactions/transaction-models';
import {
  transactionTypes,
  type TransactionType,
  type TransactionTypeKey,
} from '#chain-core/model/transactions/transaction-types';
import { withoutBlanks } from '#chain-core/model/wire/blanks';
import type { TransactionCore } from '../transaction-core';
import { spelledEvent, type Account, type ApplyEmitter, type ApplyStep } from './apply-events';
import { ApplySteps } from './apply-steps';
import type { ModelOf, RecordOf, StorageEntry, TransactionBody, TypeRules } from './type-rules';

/**
 * One transaction type of one chain: it checks, builds and applies the type's transactions, and keeps no state. All
 * checks run in a fixed order, because callers see the first failure.
 */
export class TransactionTypeBase<Key extends TransactionTypeKey = TransactionTypeKey> extends ApplySteps {
  readonly transactionHelper = this.transactionCore.transactionHelper;
  private readonly Model = this.transactionCore.models.getModel(this.typeRow.codes[this.generation]!);
  /** The name of the type's record in the asset; empty for types without one. */
  readonly recordName = spelled(Object.keys(this.typeRow.asset ?? {})[0] ?? '', this.generation);

  constructor(
    readonly transactionCore: TransactionCore,
    readonly key: Key,
    protected readonly rules: TypeRules<Key>,
  ) {
    super(transactionCore.config, transactionCore.baseHelper);
  }

  private get typeRow(): TransactionType {
    return transactionTypes[this.key];
  }

  // Building

  init(body: object, asset: object): TransactionOf<Key> {
    try {
      return this.Model.fromObject({ ...body, asset }) as TransactionOf<Key>;
    } catch (error) {
      // Not all fields have been checked, so a value can be of the wrong type.
      throw asRefusal(error);
    }
  }

  private async reread(transaction: TransactionOf<Key>): Promise<TransactionOf<Key>> {
    try {
      return this.Model.decode(transaction.getBytes()) as TransactionOf<Key>;
    } catch (error) {
      // Usually, a part is missing. Then the checks throw an error that names it.
      await this.verify(transaction);
      throw asRefusal(error);
    }
  }

  withoutBlanks(asset: object): object {
    return withoutBlanks(asset, this.Model.fields['asset'].model!);
  }

  /**
   * Returns the transaction as other nodes will read it from its bytes. Different JSON can have the same bytes, for
   * example a key in lower and in upper case: a node that judged the JSON could make blocks that all other nodes
   * refuse.
   */
  async fromJSON(json: TransactionJson, { verify = false } = {}): Promise<TransactionOf<Key>> {
    const transaction = await this.reread(this.init(json, json.asset));
    if (verify) await this.verify(transaction);
    return transaction;
  }

  /** The entry by which a transaction with this asset can be found. */
  storageOf(asset: object): StorageEntry | undefined {
    const { storageKey } = this.rules;
    if (storageKey === undefined) return undefined;
    return { key: storageKey, value: this.storageValue(this.recordOf(asset)) };
  }

  private storageValue(record: RecordOf<Key>): string {
    const { storageKey, storageValue } = this.rules;
    return storageValue?.call(this, record) ?? (record as Record<string, string>)[storageKey!];
  }

  recordOf(asset: object): RecordOf<Key> {
    if (!this.recordName) return {} as RecordOf<Key>;
    const record = (asset as Record<string, RecordOf<Key> | undefined>)[this.recordName];
    ensure(record, 'PARAM_LOST', { param: this.rules.recordLabel ?? this.recordName });
    return record;
  }

  // Checking

  async verify(transaction: TransactionOf<Key>): Promise<void> {
    await this.verifyBaseInfo(transaction);
    this.verifyTransactionSize(transaction);
    this.verifyTransactionBlobSize(transaction);
    await this.verifySignature(transaction);
  }

  async verifyBaseInfo(transaction: TransactionOf<Key>): Promise<void> {
    ensure(transaction, 'PARAM_LOST', { param: 'transaction' });
    await this.verifyTransactionBody(transaction, transaction.asset);
    const { signature, signSignature } = transaction;
    const { isValidSignature } = this.baseHelper;
    this.checkField(signature, isValidSignature, 'signature', 'transaction', 'signature');
    if (signSignature)
      this.checkForm(signSignature, isValidSignature, 'signSignature', 'transaction', 'signature');
  }

  verifyTransactionSize(transaction: TransactionOf<Key>): void {
    this.transactionHelper.verifyTransactionSize(transaction);
  }

  verifyTransactionBlobSize(transaction: TransactionOf<Key>): void {
    this.transactionHelper.verifyTransactionBlobSize(transaction);
  }

  verifySignature(transaction: TransactionOf<Key>): Promise<void> {
    return this.transactionHelper.verifyTransactionSignature(transaction);
  }

  /** Checks the plain record of a new transaction, or a finished transaction. */
  async verifyTransactionBody(body: TransactionBody, asset: object): Promise<void> {
    ensure(body, 'PARAM_LOST', { param: 'body' });
    ensure(asset, 'PARAM_LOST', { param: 'asset' });
    await this.verifyCommonFields(body);
    const isOwnType = body.type === this.transactionHelper[this.key];
    ensure(isOwnType, 'PROP_IS_INVALID', { prop: `type ${body.type}`, target: 'body' });
    const { checksStorageLast, verify } = this.rules;
    this.verifyFrame(body, this.rules);
    if (!checksStorageLast) this.verifyStorageKey(body, this.rules);
    await verify?.call(this, this.recordOf(asset), body);
    if (checksStorageLast) this.verifyStorageKey(body, this.rules);
  }

  /** Refuses a transaction whose storage entry contradicts its record. */
  verifyStorageValue({ storage }: TransactionBody, record: RecordOf<Key>, recordName: string): void {
    const value = this.storageValue(record);
    ensure(storage!.value === value, 'NOT_MATCH', {
      to_compare_prop: `storage.value ${storage!.value}`,
      be_compare_prop: `${storage!.key} ${value}`,
      to_target: 'storage',
      be_target: recordName,
    });
  }

  /**
   * Checks the proof in an answer to a gift or offer. If that has cipher keys, the answer's sender must have the secret
   * of one of them.
   * @param keys undefined if the answer contains no copy of the gift or offer. Then the ledger knows the keys.
   * @param malformed the error for a malformed proof.
   */
  async verifyCipherProof(
    { ciphertextSignature: proof, transactionSignature }: CipherAnswer,
    keys: readonly string[] | undefined,
    { senderId }: TransactionBody,
    target: string,
    malformed: ErrorKey = 'PROP_IS_INVALID',
  ): Promise<void> {
    const name = 'ciphertextSignature';
    if (!proof) return ensure(!keys?.length, 'NOT_EXIST', { prop: name, target });
    const whole = { prop: `${name} ${JSON.stringify(proof)}`, target };
    ensure(keys?.length !== 0, 'SHOULD_NOT_EXIST', whole);
    ensure(this.baseHelper.isValidAccountSignature(proof), malformed, whole);
    const { publicKey, signature } = proof;
    ensure(!keys || keys.includes(publicKey), 'NOT_MATCH', {
      to_compare_prop: `publicKey ${publicKey}`,
      be_compare_prop: 'cipherPublicKeys',
      to_target: name,
      be_target: 'cipherPublicKeys',
    });
    const isProven = await this.transactionHelper.verifyCiphertextSignature({
      secretPublicKey: hexToBytes(publicKey),
      ciphertextSignatureBuffer: hexToBytes(signature),
      transactionSignatureBuffer: hexToBytes(transactionSignature),
      senderId,
    });
    ensure(isProven, 'PROP_IS_INVALID', { prop: `${name} ${signature}`, type: 'signature', target });
  }

  verifyKeypair(keypair: Keypair): void {
    ensure(keypair, 'PARAM_LOST', { param: 'keypair' });
    ensure(keypair.publicKey, 'PROP_IS_REQUIRE', { prop: 'publicKey', target: 'keypair' });
    ensure(keypair.secretKey, 'PROP_IS_REQUIRE', { prop: 'secretKey', target: 'keypair' });
  }

  readonly verifySecondKeypair = this.verifyKeypair.bind(this);

  // Applying

  /**
   * Emits the events in order, then waits until all listeners are done or one has failed. Only the events of a host's
   * own type can come later. If a listener refuses the fee, the other events still follow; after most other events whose
   * listener throws synchronously, none do.
   */
  async applyTransaction(transaction: TransactionOf<Key>, emitter: ApplyEmitter): Promise<void> {
    const handled: unknown[] = [];
    try {
      for (const result of this.start(transaction, emitter)) handled.push(result);
    } catch (refusal) {
      handled.push(Promise.reject(refusal as Error));
    }
    await Promise.all(handled);
  }

  /** Emits the events while the caller reads the items, and yields what the listeners return. */
  private *start(transaction: TransactionOf<Key>, emitter: ApplyEmitter): Iterable<unknown> {
    const emit = ([name, applyInfo]: ApplyStep) => {
      const type = spelledEvent(name, this.generation);
      return emitter.emit(type, { type, transaction, applyInfo });
    };
    const { senderId, senderPublicKeyBuffer, recipientId, fee } = transaction;
    const sender = { address: senderId, publicKeyBuffer: senderPublicKeyBuffer };
    for (const step of this.payment(fee, sender)) yield (async () => emit(step))();
    const parties = { sender, recipientId: recipientId! };
    const changes = this.rules.changes?.call(this, this.modelOf(transaction), parties, transaction);
    for (const change of changes ?? []) {
      if (change instanceof Transaction) {
        yield* this.transactionCore.getTransactionFactoryFromType(change.type).start(change, emitter);
      } else if (Symbol.asyncIterator in change) {
        yield (async () => {
          for await (const step of change) await emit(step);
        })();
      } else yield emit(change);
    }
  }

  private payment(fee: string, sender: Account): ApplyStep[] {
    const steps: ApplyStep[] = [
      ['fee', { ...sender, assetInfo: this.mainAsset, amount: `-${fee}`, sourceAmount: fee }],
    ];
    if (this.configHelper.generation.countsTypes) steps.push(['count', undefined]);
    return steps;
  }

  private modelOf({ asset }: TransactionOf<Key>): ModelOf<Key> {
    return (asset as Record<string, ModelOf<Key>>)[this.recordName];
  }

  /** Announces the events of a transaction in a block. `endDealTransaction` ends them, unless the transaction fails. */
  beginDealTransaction(transaction: TransactionOf<Key>, emitter: ApplyEmitter): unknown {
    const type = 'beginDealTransaction';
    return emitter.emit(type, { type, transaction, applyInfo: undefined });
  }

  endDealTransaction(transactionInBlock: TransactionInBlock, emitter: ApplyEmitter): unknown {
    return emitter.emit('endDealTransaction', { transactionInBlock });
  }

  /**
   * Returns how much of the asset the transaction moves by the `moved` rule of its type; 0 if the type has none. The
   * fee, taxes and carried transactions don't count. Of the payment in `BE_EXCHANGE_ANY_MULTI`, only the price of a
   * single item counts.
   */
  getMoveAmount(
    transaction: TransactionOf<Key>,
    { magic, assetType }: { magic: string; assetType: string } = this.configHelper,
  ): string {
    const moved = this.rules.moved
      ?.call(this, this.modelOf(transaction))
      .find((asset) => asset.sourceChainMagic === magic && asset.assetType === assetType);
    return moved?.amount ?? '0';
  }
}

interface CipherAnswer {
  readonly transactionSignature: string;
  readonly ciphertextSignature?: { readonly publicKey: string; readonly signature: string };
}
