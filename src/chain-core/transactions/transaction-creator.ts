import { bytesToHex } from '@noble/hashes/utils.js';
import { AccountBaseHelper } from '#chain-core/model/accounts/account-helpers';
import type { ChainConfig } from '#chain-core/model/config/chain-config';
import { TimeHelper } from '#chain-core/model/config/time-helper';
import type { Transaction, TransactionJson } from '#chain-core/model/transactions/transaction';
import type { TransactionOf } from '#chain-core/model/transactions/transaction-models';
import type { TransactionTypeKey } from '#chain-core/model/transactions/transaction-types';
import { Inject } from '#toolkit/module-store';
import { advanceFee, automaticFee, feeModesIn, priceOf, type FeeMode, type Rates } from './fees';
import { TransactionCore } from './transaction-core';

export interface TransactionSecrets {
  readonly mainSecret: string;
  readonly paySecret?: string;
  /** For accounts whose pay secret was set with the older form of its key. The home chain has only one form. */
  readonly usePaySecretV1?: boolean;
}

export interface RecipientRange {
  readonly type: number;
  readonly range: readonly string[];
}

export interface TransactionBodyOptions {
  /**
   * An amount, or "AUTO" for the minimum fee. "AUTO:*1.5,>2000" multiplies the minimum fee by 1.5, then raises it to
   * at least 2000.
   */
  readonly fee: string;
  readonly recipientId?: string | RecipientRange;
  readonly remark?: Readonly<Record<string, string>>;
  /**
   * The first height at which the transaction may be applied. Pass the last block's height: with the default of 1, the
   * transaction has already expired on a long chain.
   */
  readonly applyBlockHeight?: number;
  /**
   * The last height at which the transaction may be applied. On a home chain, it is raised to at least two rounds after
   * `applyBlockHeight`. Don't sign the same payment again until the signed one has expired: both could be applied.
   */
  readonly effectiveBlockHeight?: number;
  /**
   * The transaction's time, in seconds of chain time. Two payments with the same timestamp are one transaction only if
   * all their other fields are the same, too, even the heights.
   */
  readonly timestamp?: number;
  /** `fromMagic` and `toMagic` are this chain by default. In a migration, one of them is another chain. */
  readonly fromMagic?: string;
  readonly toMagic?: string;
  readonly dappid?: string;
  readonly lns?: string;
  readonly sourceIP?: string;
}

/** Makes complete, signed transactions from secrets, an asset and options. */
export class TransactionCreatorBase {
  /** The number of blocks after which a new transaction expires by default. On a home chain, it can be valid longer. */
  protected readonly defaultDiffHeight = 20;

  @Inject('config') protected readonly config!: ChainConfig;
  @Inject(TransactionCore) protected readonly transactionCore!: TransactionCore;
  @Inject(AccountBaseHelper) protected readonly accountBaseHelper!: AccountBaseHelper;
  @Inject(TimeHelper) private readonly timeHelper!: TimeHelper;
  @Inject('customTrsRemark', { optional: true, dynamics: true })
  private readonly customTrsRemark?: Readonly<Record<string, string>>;

  // Signed transactions, each from the secrets, the options and the asset of its type

  readonly createSignatureTransaction = this.creatorFor('SIGNATURE');
  readonly createUsernameTransaction = this.creatorFor('USERNAME');
  readonly createTransferAssetTransaction = this.creatorFor('TRANSFER_ASSET');
  readonly createTransferAnyTransaction = this.creatorFor('TRANSFER_ANY');
  /** The sender pays for the factory in the main asset, and the paid amount is destroyed. */
  readonly createIssueEntityFactoryTransaction = this.creatorFor('ISSUE_ENTITY_FACTORY_V1');
  readonly createIssueEntityTransaction = this.creatorFor('ISSUE_ENTITY');
  readonly createIssueEntityMultiTransaction = this.creatorFor('ISSUE_ENTITY_MULTI');
  readonly createToExchangeAnyTransaction = this.creatorFor('TO_EXCHANGE_ANY');
  readonly createBeExchangeAnyTransaction = this.creatorFor('BE_EXCHANGE_ANY');
  readonly createToExchangeAnyMultiTransaction = this.creatorFor('TO_EXCHANGE_ANY_MULTI');
  readonly createBeExchangeAnyMultiTransaction = this.creatorFor('BE_EXCHANGE_ANY_MULTI');
  readonly createGiftAnyTransaction = this.creatorFor('GIFT_ANY');
  readonly createGrabAnyTransaction = this.creatorFor('GRAB_ANY');

  private creatorFor<Key extends TransactionTypeKey>(key: Key) {
    return (
      secrets: TransactionSecrets,
      options: TransactionBodyOptions,
      asset: object,
    ): Promise<TransactionOf<Key>> => this._createSomeTransaction(key, secrets, options, asset);
  }

  /** Ignores all options except the six that a wallet sets. */
  protected async createJSON(
    key: TransactionTypeKey,
    secrets: TransactionSecrets,
    options: TransactionBodyOptions,
    asset: object,
  ): Promise<TransactionJson> {
    const { fee, recipientId, remark, applyBlockHeight, timestamp, effectiveBlockHeight } = options;
    const decided = { fee, recipientId, remark, applyBlockHeight, timestamp, effectiveBlockHeight };
    return (await this._createSomeTransaction(key, secrets, decided, asset)).toJSON();
  }

  /**
   * The minimum fee for such a transaction from an account with a pay secret. Measures the transaction of a made-up
   * account, so that callers need no secrets.
   * @param fee the fee in that transaction. Its digits count, and gifts with a too small fee are refused.
   */
  protected async calcLeastFee(
    key: TransactionTypeKey,
    options: Omit<TransactionBodyOptions, 'fee'>,
    asset: object,
    fee = '1',
  ): Promise<bigint> {
    const secrets = { mainSecret: 'sender', paySecret: '0' }; // the account's address has the full length
    const transaction = await this._createSomeTransaction(key, secrets, { ...options, fee }, asset);
    return priceOf(this.config, key, transaction, transaction.getBytes().length);
  }

  /** Makes and signs a transaction of any type. */
  async _createSomeTransaction<Key extends TransactionTypeKey>(
    key: Key,
    { mainSecret, paySecret, usePaySecretV1 }: TransactionSecrets,
    options: TransactionBodyOptions,
    asset: object,
  ): Promise<TransactionOf<Key>> {
    const accounts = this.accountBaseHelper;
    const keypair = await accounts.createSecretKeypair(mainSecret);
    const deriveSecond = usePaySecretV1
      ? accounts.createSecondSecretKeypair
      : accounts.createSecondSecretKeypairV2;
    const secondKeypair = paySecret ? await deriveSecond(mainSecret, paySecret) : undefined;

    const type = this.transactionCore.getTransactionFactory(key);
    const { magic, version } = this.config;
    const { recipientId: recipient } = options;
    const applyBlockHeight = options.applyBlockHeight || 1;
    const range = recipient && typeof recipient === 'object' ? recipient : { type: 0, range: [] };
    const body = {
      version,
      senderId: await accounts.getAddressFromPublicKey(keypair.publicKey),
      senderPublicKey: bytesToHex(keypair.publicKey),
      senderSecondPublicKey: secondKeypair && bytesToHex(secondKeypair.publicKey),
      recipientId: typeof recipient === 'object' ? undefined : recipient || undefined,
      rangeType: range.type,
      range: [...range.range],
      timestamp: options.timestamp || this.timeHelper.getTimestamp(),
      dappid: options.dappid || undefined,
      lns: options.lns || undefined,
      sourceIP: options.sourceIP || undefined,
      fromMagic: options.fromMagic || magic,
      toMagic: options.toMagic || magic,
      applyBlockHeight,
      effectiveBlockHeight: options.effectiveBlockHeight
        ? this.checkEffectiveBlockHeight(options.effectiveBlockHeight, applyBlockHeight)
        : this.calcEffectiveBlockHeight(applyBlockHeight),
      remark: { ...this.customTrsRemark, ...options.remark },
      storage: type.storageOf(asset),
    };
    const build = (fee: string) =>
      this.transactionCore.createTransaction(key, { ...body, fee }, asset, keypair, secondKeypair);
    if (!options.fee.startsWith('AUTO')) return build(options.fee);

    // Gifts are refused without the fee for their grabs. For other types, any fee will do.
    const trial = await build(String(advanceFee(this.config, key, type.recordOf(asset)) || 1n));
    return build(this.calcTransactionFee(trial, { modes: feeModesIn(options.fee) }));
  }

  calcEffectiveBlockHeight(applyBlockHeight: number): number {
    return this.checkEffectiveBlockHeight(applyBlockHeight + this.defaultDiffHeight, applyBlockHeight);
  }

  /**
   * Limits the last height to what the chain allows. On a home chain, also raises it to at least two rounds after
   * `applyBlockHeight`.
   */
  checkEffectiveBlockHeight(wanted: number, applyBlockHeight: number): number {
    const { generation, blockPerRound, maxApplyAndConfirmedBlockHeightDiff } = this.config;
    const least = generation.name === 'homeChain' ? applyBlockHeight + 2 * blockPerRound : 0;
    return Math.min(Math.max(wanted, least), applyBlockHeight + maxApplyAndConfirmedBlockHeightDiff);
  }

  /**
   * Computes the fee for "AUTO".
   * @param transaction the transaction with a provisional fee. The result is never below that fee.
   */
  calcTransactionFee(
    transaction: Transaction,
    { minTransactionFeePerByte = this.config.minTransactionFeePerByte, modes = [] }: FeeOptions = {},
  ): string {
    const key = this.transactionCore.transactionHelper.keyOf(transaction.type);
    const rates = { minTransactionFeePerByte, maxTransactionSize: this.config.maxTransactionSize };
    const price = (size: number) => priceOf(rates, key, transaction, size);
    return String(automaticFee(transaction, modes, price));
  }
}

type FeeOptions = Partial<Pick<Rates, 'minTransactionFeePerByte'>> & { readonly modes?: readonly FeeMode[] };
