import { detachedSign, type Keypair } from '#chain-core/model/accounts/account-keys';
import { BaseHelper } from '#chain-core/model/accounts/field-validators';
import type { ChainConfig } from '#chain-core/model/config/chain-config';
import { ensure, refusal } from '#chain-core/model/errors/refusals';
import { spelled } from '#chain-core/model/generation';
import { baseTypeOf, Transaction, type TransactionJson } from '#chain-core/model/transactions/transaction';
import type { TransactionInBlock } from '#chain-core/model/transactions/transaction-in-block';
import {
  transactionModels,
  type TransactionClass,
  type TransactionOf,
} from '#chain-core/model/transactions/transaction-models';
import {
  type TransactionKey,
  type TransactionTypeKey,
} from '#chain-core/model/transactions/transaction-types';
import { EasyMap } from '#toolkit/collections';
import { Inject, Injectable } from '#toolkit/module-store';
import type { PowCalculator, TransactionPowOptions } from './proof-of-work-search';
import { TransactionHelper } from './transaction-helper';
import { accountTypes } from './types/account-types';
import { assetTypes } from './types/asset-types';
import { certificateTypes } from './types/certificate-types';
import { compositeTypes } from './types/composite-types';
import { customType, type CustomTransactionCenter } from './types/custom-type';
import { dappTypes } from './types/dapp-types';
import { entityTypes } from './types/entity-types';
import { exchangeTypes } from './types/exchange-types';
import { giftTypes } from './types/gift-types';
import { macroTypes } from './types/macro-types';
import { migrationTypes } from './types/migration-types';
import { nameTypes } from './types/name-types';
import { stakeTypes } from './types/stake-types';
import { trustTypes } from './types/trust-types';
import { TransactionTypeBase } from './types/type-base';
import type { TransactionBody, TypeTable } from './types/type-rules';

const typeRules: Required<TypeTable> = {
  ...accountTypes,
  ...assetTypes,
  ...certificateTypes,
  ...compositeTypes,
  ...customType,
  ...dappTypes,
  ...entityTypes,
  ...exchangeTypes,
  ...giftTypes,
  ...macroTypes,
  ...migrationTypes,
  ...nameTypes,
  ...stakeTypes,
  ...trustTypes,
};

/** The body of a new transaction. Its type is passed separately, as a key. */
export type NewTransactionBody = Omit<TransactionBody, 'type'>;

/** Leaves out the signatures and the nonce, because a caller may pass the JSON of an older transaction. */
function knownFields(body: NewTransactionBody): NewTransactionBody {
  return {
    version: body.version,
    senderId: body.senderId,
    senderPublicKey: body.senderPublicKey,
    senderSecondPublicKey: body.senderSecondPublicKey,
    recipientId: body.recipientId,
    rangeType: body.rangeType,
    range: body.range,
    timestamp: body.timestamp,
    fee: body.fee,
    remark: body.remark,
    dappid: body.dappid,
    lns: body.lns,
    sourceIP: body.sourceIP,
    fromMagic: body.fromMagic,
    toMagic: body.toMagic,
    applyBlockHeight: body.applyBlockHeight,
    effectiveBlockHeight: body.effectiveBlockHeight,
    storage: body.storage,
  };
}

/** Makes, signs and rebuilds the transactions of a chain, of every type. */
@Injectable('transactionCore', { dependencies: ['config', BaseHelper, TransactionHelper] })
export class TransactionCore {
  @Inject('customTransactionCenter', { optional: true, dynamics: true })
  readonly customTransactionCenter?: CustomTransactionCenter;
  /** The classes of the typed transactions. They read bytes and plain records. */
  readonly models = transactionModels(this.config.generation.name);
  private readonly types = new EasyMap((key: TransactionKey) => this.makeType(key));

  constructor(
    readonly config: ChainConfig,
    readonly baseHelper: BaseHelper,
    readonly transactionHelper: TransactionHelper,
  ) {}

  // Types

  getTransactionFactory<Key extends TransactionTypeKey>(
    key: Key | Exclude<TransactionKey, TransactionTypeKey>,
  ): TransactionTypeBase<Key> {
    return this.types.forceGet(key) as unknown as TransactionTypeBase<Key>;
  }

  /** @param type such as "RVLN-RAVELIN-AST-02". Only the code at its end matters. */
  getTransactionFactoryFromType(type: string): TransactionTypeBase {
    ensure(this.baseHelper.isString(type), 'PROP_IS_REQUIRE', { prop: 'type', target: 'transaction' });
    const key = this.transactionHelper.keyOf(type);
    ensure(key, 'INVALID_BASE_TYPE', { base_type: baseTypeOf(type) });
    return this.getTransactionFactory(key);
  }

  /** @param code only the code at the end of a type, such as "AST-02". */
  getTransactionFactoryFromBaseType(code: string): TransactionTypeBase {
    return this.getTransactionFactoryFromType(`--${code}`);
  }

  /** Returns the class that reads and holds transactions of the type. */
  getTransactionModelConstructorFromType(type: string): TransactionClass {
    return this.getTransactionModelConstructorFromBaseType(baseTypeOf(type));
  }

  getTransactionModelConstructorFromBaseType(code: string): TransactionClass {
    const model = this.models.VM.get(code);
    ensure(model, 'INVALID_BASE_TYPE', { base_type: code });
    return model;
  }

  /** @param name a key of `transactionTypes`, or the generation's own spelling of it. */
  private makeType(name: TransactionKey): TransactionTypeBase {
    const key = this.transactionHelper.keyOf(this.transactionHelper[name] ?? '');
    ensure(key, 'UNREGISTERED_TRANSACTION_TYPE', { trs_key: name });
    return key === name
      ? new TransactionTypeBase(this, key, typeRules[key])
      : this.getTransactionFactory(key);
  }

  /** Whether the host allows the type. Blocks use the same filter. */
  canCreateTransaction(type: string): boolean {
    return this.transactionHelper.isTransactionInFilter(type);
  }

  get abortForbiddenTransaction(): boolean {
    return this.transactionHelper.abortForbiddenTransaction;
  }

  // Creating

  /**
   * Checks the transaction by the rules of its type, but not against the chain's state, and signs it. The second key
   * pair is that of the pay secret.
   * @param powOptions starts a search for a proof of work, which can later change the nonce and the signatures of the
   * returned transaction.
   */
  async createTransaction<Key extends TransactionTypeKey>(
    key: Key,
    body: NewTransactionBody,
    asset: object,
    keypair: Keypair,
    secondKeypair?: Keypair,
    powOptions?: TransactionPowOptions,
  ): Promise<TransactionOf<Key>> {
    const type = this.getCreatableType(key);
    type.verifyKeypair(keypair);
    if (secondKeypair) type.verifySecondKeypair(secondKeypair);
    const transaction = await this.build(type, body, asset);
    transaction.signatureBuffer = detachedSign(transaction.getBytes(true, true), keypair.secretKey);
    if (secondKeypair) {
      transaction.signSignatureBuffer = detachedSign(
        transaction.getBytes(false, true),
        secondKeypair.secretKey,
      );
    }
    this.transactionHelper.verifyTransactionSize(transaction);
    this.transactionHelper.verifyTransactionBlobSize(transaction);
    if (powOptions) void this.startWork(transaction, powOptions, keypair, secondKeypair);
    return transaction;
  }

  /** Resolves when the search has ended: then the nonce and the signatures of the transaction are final. */
  async transactionPowCalculator(...work: Parameters<PowCalculator>): Promise<Transaction> {
    const { searchNonce } = await import('./proof-of-work-search');
    return searchNonce(await this.transactionHelper.getTpowHelper(), ...work);
  }

  /** Nobody awaits the search, so an error that it throws is logged. */
  private async startWork(...work: Parameters<PowCalculator>): Promise<void> {
    const [, { calculator }] = work;
    try {
      await (calculator ? calculator(...work) : this.transactionPowCalculator(...work));
    } catch (error) {
      console.warn('The proof of work failed:', error);
    }
  }

  async createTransactionWithoutSignature<Key extends TransactionTypeKey>(
    key: Key,
    body: NewTransactionBody,
    asset: object,
  ): Promise<TransactionOf<Key>> {
    return this.build(this.getCreatableType(key), body, asset);
  }

  /** Refuses a type that the host doesn't allow, or only warns if `abortForbiddenTransaction` is false. */
  private getCreatableType<Key extends TransactionTypeKey>(key: Key): TransactionTypeBase<Key> {
    const type = this.getTransactionFactory(key);
    const { transactionHelper } = this;
    if (!this.canCreateTransaction(transactionHelper[key])) {
      const trsName = spelled(key, this.config.generation.name);
      const forbidden = refusal('DISABLED_CREATE_TRANSACTION', { trsName });
      if (this.abortForbiddenTransaction) throw forbidden;
      console.warn(forbidden.message);
    }
    return type;
  }

  private async build<Key extends TransactionTypeKey>(
    type: TransactionTypeBase<Key>,
    body: NewTransactionBody,
    asset: object,
  ): Promise<TransactionOf<Key>> {
    const typedBody = { ...knownFields(body), type: this.transactionHelper[type.key] };
    await type.verifyTransactionBody(typedBody, asset);
    return type.init(typedBody, type.withoutBlanks(asset));
  }

  // Rebuilding

  /**
   * Makes the typed transaction from its JSON form. Set `verify` if the JSON comes from outside. Without `verify`,
   * returns a read-only transaction as it is.
   */
  async recombineTransaction(
    json: TransactionJson | Transaction,
    options?: { verify: boolean },
  ): Promise<Transaction> {
    if (json instanceof Transaction && json.isFrozen && !options?.verify) return json;
    return this.getTransactionFactoryFromType(json.type).fromJSON(json, options);
  }

  readonly fromJSON = this.recombineTransaction.bind(this);

  /** Makes the record of a transaction in a block from its JSON form. */
  recombineTransactionInBlock(json: object): TransactionInBlock {
    return this.models.TransactionInBlock.fromObject(json);
  }

  /** Reads only the fields that all types have in common. */
  parseBytesToTransaction(bytes: Uint8Array): Transaction {
    return this.models.Transaction.decode(bytes);
  }

  /** Reads the transaction with the class of its type. */
  parseBytesToSomeTransaction(bytes: Uint8Array): Transaction {
    const { type } = this.parseBytesToTransaction(bytes);
    return this.getTransactionModelConstructorFromType(type).decode(bytes);
  }

  /** See `TransactionTypeBase.getMoveAmount`. */
  getMoveAmount(transaction: Transaction, asset?: { magic: string; assetType: string }): string {
    return this.getTransactionFactoryFromType(transaction.type).getMoveAmount(transaction, asset);
  }
}
