import type { BlobDownload } from '#chain-core/host/host-modules';
import { addressOf, createKeypair } from '#chain-core/model/accounts/account-keys';
import { BaseHelper } from '#chain-core/model/accounts/field-validators';
import { verifySignatures } from '#chain-core/model/accounts/signature-pairs';
import type { ChainConfig } from '#chain-core/model/config/chain-config';
import { jsbiHelper } from '#chain-core/model/config/fraction-rules';
import { ensure } from '#chain-core/model/errors/refusals';
import { spelled } from '#chain-core/model/generation';
import type { TpowDiffHelper } from '#chain-core/model/proof-of-work/difficulty';
import type { GrabAssetModel } from '#chain-core/model/transactions/gift-models';
import { baseTypeOf, type Transaction } from '#chain-core/model/transactions/transaction';
import type { TransactionAssetChangeModel } from '#chain-core/model/transactions/transaction-in-block';
import type { TransactionOf } from '#chain-core/model/transactions/transaction-models';
import {
  transactionTypes,
  type TransactionKey,
  type TransactionTypeKey,
} from '#chain-core/model/transactions/transaction-types';
import { encodeOnce } from '#chain-core/model/wire/embedded';
import { toBigInt, type FractionLike, type IntegerLike } from '#toolkit/exact-numbers';
import { Injectable, ModuleStroge, Resolve } from '#toolkit/module-store';
import { isCipherProof, proveCipherSecret, type CipherAnswer } from './cipher-proofs';
import { feeOfBytes, leastFee } from './fees';
import { averageShare, randomNumberFrom, grabOf, randomShare, recipientShare, shareOf } from './grab-amounts';

/** The chain's full types by key: `TRANSFER_ASSET` is "RVLN-RAVELIN-AST-02". Empty if the chain lacks the type. */
const TypeStrings = class {} as new () => Readonly<Record<TransactionKey, string>>;

/** Types that `ALL_TRANSACTION_TYPES` leaves out. They can still be created. */
const unlisted: readonly string[] = [
  'ISSUE_ENTITY_FACTORY_V1',
  'STAKE_ASSET',
  'UNSTAKE_ASSET',
] satisfies TransactionTypeKey[];

/** The most blobs of a transaction and those that it carries, together: each costs other nodes several requests. */
const MOST_BLOBS = 128;

/** Functions for transactions of any type, for the chain core and its hosts. */
@Injectable('transactionHelper', { dependencies: ['config', BaseHelper, ModuleStroge] })
export class TransactionHelper extends TypeStrings {
  /** If a host sets this to false, a forbidden type only causes a warning. */
  abortForbiddenTransaction = true;

  readonly ALL_TRANSACTION_TYPES: readonly string[];

  private readonly keys = new Map<string, TransactionTypeKey>();

  constructor(
    private readonly config: ChainConfig,
    private readonly baseHelper: BaseHelper,
    readonly modules: ModuleStroge,
  ) {
    super();
    const { assetType, chainName, generation } = config;
    for (const [key, { codes }] of Object.entries(transactionTypes)) {
      const code = codes[generation.name];
      const type = code ? `${assetType}-${chainName.toUpperCase()}-${code}` : '';
      Object.assign(this, { [key]: type, [spelled(key, generation.name)]: type });
      if (code) this.keys.set(code, key as TransactionTypeKey);
    }
    const listed = [...this.keys.values()].filter((key) => !unlisted.includes(key));
    this.ALL_TRANSACTION_TYPES = listed.map((key) => this[key]);
  }

  // Types

  /** Only uses the code at the end of the type, so a wrong chain name before it doesn't matter. */
  keyOf(type: string): TransactionTypeKey | undefined {
    return this.keys.get(baseTypeOf(type));
  }

  parseType(type: string): { baseType: string } {
    return { baseType: baseTypeOf(type) };
  }

  /** For logs. Returns a type that the chain lacks unchanged. */
  getTypeName(type: string): string {
    return this.keyOf(type) ?? type;
  }

  getFactoryIdByEntityId(entityId: string): string | undefined {
    return entityId.split('_').at(-2);
  }

  /**
   * Whether the host allows the type, both in new transactions and in blocks. By default, all types of the chain are
   * allowed. A host can replace this function.
   */
  isTransactionInFilter(type: string): boolean {
    const key = this.keyOf(type);
    return key !== undefined && this[key] === type;
  }

  // Signatures and sizes

  readonly isValidTransactionSignature = this.baseHelper.isValidTransactionSignature;

  async verifyTransactionSignature(
    transaction: Transaction,
    { taskLabel = 'Transaction' } = {},
  ): Promise<void> {
    const message = {
      publicKey: transaction.senderPublicKeyBuffer,
      signature: transaction.signatureBuffer,
      secondPublicKey: transaction.senderSecondPublicKeyBuffer,
      signSignature: transaction.signSignatureBuffer,
      getBytes: (isSecond: boolean) => transaction.getBytes(!isSecond, true),
    };
    verifySignatures(message, taskLabel);
  }

  verifyTransactionSize(transaction: Transaction): void {
    this.verifyLimit('size', encodeOnce(transaction).length, this.config.maxTransactionSize);
  }

  /**
   * Checks the number of blobs, and also their size, except on Dunmore, where the ledger checks it. The blobs of a
   * carried transaction count for the number, but for the size only when that transaction is checked.
   */
  verifyTransactionBlobSize(transaction: Transaction): void {
    this.verifyLimit('blobs', countBlobs(transaction), MOST_BLOBS);
    const { generation, maxBlobSizePerTransaction, maxTransactionBlobSize } = this.config;
    if (generation.name === 'dunmore') return;
    this.verifyLimit(
      'blobSize',
      transaction.getBlobSize(true),
      maxBlobSizePerTransaction ?? maxTransactionBlobSize,
    );
  }

  /**
   * The blobs that a node needs before it accepts the transaction. On the home chain, they include those of carried
   * transactions.
   */
  *blobsOf(transaction: Transaction): Iterable<BlobDownload> {
    const { blobHash, name } = this.config.generation;
    this.verifyTransactionBlobSize(transaction);
    for (const [algorithm, text, digest, downloadSize] of transaction.blobMap.values())
      yield { algorithm, hash: blobHash === 'bytes' ? digest : text, downloadSize };
    if (name === 'homeChain') for (const carried of transaction.carried) yield* this.blobsOf(carried);
  }

  private verifyLimit(prop: string, size: number, limit: number | undefined): void {
    const detail = { prop: `${prop} ${size}`, field: limit, target: 'transaction' };
    ensure(limit === undefined || size <= limit, 'PROP_SHOULD_LTE_FIELD', detail);
  }

  // Authorities and stakes

  /**
   * The forgers that the genesis block names. They and the maker of that block may sign the certificates of migrations
   * for the chain.
   */
  genesisDelegates({ generation, nextRoundDelegates, nextRoundGenerators } = this.config): string[] {
    return (generation.delegates ? nextRoundDelegates : nextRoundGenerators).map(({ address }) => address);
  }

  /** The home chain has generators instead of delegates. */
  readonly genesisGenerators = this.genesisDelegates.bind(this);

  /**
   * The id under which a stake is frozen. Its owner chooses it, and other owners can choose the same.
   */
  getStakeSaveId(stakeId: string): string {
    return stakeId;
  }

  // Proof of work

  /** Whether the signature shows enough work from a sender with this many transactions in the block. */
  async checkTransactionProfOfWork(
    signature: Uint8Array,
    count: number,
    participation: IntegerLike,
  ): Promise<boolean> {
    return (await this.getTpowHelper()).checkTransactionProfOfWork(signature, count, participation);
  }

  /** Loads the helper at the first call, because the wallet makes no proofs of work. */
  async getTpowHelper(): Promise<TpowDiffHelper> {
    const { TpowDiffHelper } = await import('#chain-core/model/proof-of-work/difficulty');
    return Resolve(TpowDiffHelper, this.modules);
  }

  // Fees: the rules are in `fees.ts`

  /**
   * The minimum fee of a transaction. The result is too low for the two `…_MULTI_ALL` types, which must pay their size
   * once for each entry of their lists.
   * @param byteLength the size of the signed transaction.
   */
  calcTransactionMinFee(transaction: Transaction, byteLength: number, feePerByte?: FractionLike): string {
    const key = this.keyOf(transaction.type);
    const isBySize = key === 'TO_EXCHANGE_ANY_MULTI_ALL' || key === 'BE_EXCHANGE_ANY_MULTI_ALL';
    return String(leastFee(this.config, isBySize ? undefined : key, transaction, byteLength, feePerByte));
  }

  calcTransactionMinFeeByBytes(_: Transaction, byteLength: number, feePerByte?: FractionLike): bigint {
    return this.feeOf(byteLength, feePerByte);
  }

  /** The fee of that many transactions of the largest size. */
  calcTransactionMinFeeByMaxBytes(count: number, feePerByte?: FractionLike): bigint {
    return this.feeOf(count * this.config.maxTransactionSize, feePerByte);
  }

  /**
   * The minimum fee, without blobs, of types that pay their whole size for each entry of their lists. `count` is the
   * number of entries.
   */
  calcTransactionMinFeeByMulti(
    transaction: Transaction,
    count: number,
    byteLength = encodeOnce(transaction).length,
    feePerByte?: FractionLike,
  ): bigint {
    return this.feeOf(count * byteLength, feePerByte);
  }

  /** Blobs aren't part of the transaction, but their bytes cost the same. */
  calcTransactionBlobFee(transaction: Transaction, feePerByte?: FractionLike): bigint {
    return this.feeOf(transaction.getBlobSize(), feePerByte);
  }

  private feeOf(bytes: number, feePerByte: FractionLike = this.config.minTransactionFeePerByte): bigint {
    return feeOfBytes(bytes, feePerByte);
  }

  /** The amount of the main asset that `ISSUE_ENTITY_FACTORY_V1` destroys. It grows with the number of entities. */
  calcDestroyMainAssetsOfIsseuEntityFactory(
    entityPrealnum: string,
    { maxMultipleOfEntityAndMainAsset }: ChainConfig = this.config,
  ): bigint {
    return jsbiHelper.divisionCeilFraction(
      BigInt(entityPrealnum) * 100_000_000n,
      maxMultipleOfEntityAndMainAsset,
    );
  }

  /** Dunmore's misspelt name for the same function. */
  readonly calcDestoryMainAssetsOfIsseuEntityFactory =
    this.calcDestroyMainAssetsOfIsseuEntityFactory.bind(this);

  // Proofs for the cipher keys of gifts and offers: the rules are in `cipher-proofs.ts`

  async getCiphertextSignature({
    secret,
    ...answer
  }: CipherAnswer & { secret: string }): Promise<Uint8Array> {
    return proveCipherSecret(secret, answer);
  }

  async verifyCiphertextSignature({
    secretPublicKey,
    ciphertextSignatureBuffer,
    ...answer
  }: CipherAnswer & {
    secretPublicKey: Uint8Array;
    ciphertextSignatureBuffer: Uint8Array;
  }): Promise<boolean> {
    return isCipherProof(ciphertextSignatureBuffer, secretPublicKey, answer);
  }

  // Shares of gifts: the rules are in `grab-amounts.ts`

  calcGrabAverageGiftAssetNumber(amount: string, totalGrabableTimes: number): bigint {
    return averageShare(toBigInt(amount), BigInt(totalGrabableTimes));
  }

  async calcGrabRandomGiftAssetNumber(
    grabId: string,
    blockSignatureBuffer: Uint8Array,
    giftSignatureBuffer: Uint8Array,
    giftSenderId: string,
    amount: string,
    totalGrabableTimes: number,
  ): Promise<bigint> {
    const random = randomNumberFrom(grabId, blockSignatureBuffer, giftSignatureBuffer, giftSenderId);
    return randomShare(toBigInt(amount), BigInt(totalGrabableTimes), random);
  }

  async calcGrabRecipientRandomGiftAssetNumber(
    grabId: string,
    firstSeed: string | Uint8Array,
    secondSeed: string | Uint8Array,
    thirdSeed: string | Uint8Array,
    recipients: readonly string[],
    amount: string,
  ): Promise<bigint> {
    return recipientShare(toBigInt(amount), recipients, grabId, [firstSeed, secondSeed, thirdSeed]);
  }

  /** Returns undefined for a gift with an unknown rule. */
  async calcGrabGiftAssetNumber(
    grabId: string,
    { asset: { giftAsset }, signatureBuffer, senderId }: TransactionOf<'GIFT_ASSET'>,
    blockSignatureBuffer: Uint8Array,
  ): Promise<bigint | undefined> {
    return shareOf(giftAsset, [grabId, blockSignatureBuffer, signatureBuffer, senderId]);
  }

  /**
   * Makes the record of a grab for this gift.
   * @param grabSecret the secret of one of the gift's cipher keys, if it has any.
   */
  async generateGrabAsset(
    gift: TransactionOf<'GIFT_ASSET'>,
    blockSignatureBuffer: Uint8Array,
    { mainSecret, grabId, grabSecret }: { mainSecret: string; grabId?: string; grabSecret?: string },
  ): Promise<GrabAssetModel> {
    const senderId = grabId || addressOf(createKeypair(mainSecret).publicKey, this.config.initials);
    return grabOf(gift, blockSignatureBuffer, senderId, grabSecret);
  }

  // Heights

  /** The height below which nothing that the transaction froze can be released. */
  getTransactionMinEffectiveHeight(transaction: Transaction): number {
    const { beginUnfrozenBlockHeight, beginUnstakeHeight } = (transaction.record ?? {}) as Beginning;
    return beginUnfrozenBlockHeight || beginUnstakeHeight || transaction.applyBlockHeight;
  }

  /**
   * The last height at which anything that the transaction froze can be released. Stakes and deposits for entities
   * never expire.
   */
  getTransactionMaxEffectiveHeight(transaction: Transaction): number {
    const key = this.keyOf(transaction.type);
    const isForEver = key === 'STAKE_ASSET' || key === 'ISSUE_ENTITY' || key === 'ISSUE_ENTITY_MULTI';
    return isForEver ? this.baseHelper.MAX_UINT_32_INTEGER - 1 : transaction.effectiveBlockHeight;
  }

  /**
   * The heights at which to look for an earlier transaction, such as the one that issued an entity: all heights,
   * because it can have any age.
   */
  calcTransactionQueryRange(height: number): HeightRange {
    return { start: 1, end: height };
  }

  /** The heights at which to look for an earlier copy of a transaction: none is below its `applyBlockHeight`. */
  calcTransactionQueryRangeByApplyBlockHeight(applyBlockHeight: number, height: number): HeightRange {
    return { start: applyBlockHeight, end: height };
  }

  sortTransactionAssetChanges<T extends AssetChange>(changes: T[]): T[] {
    return changes.sort(
      (a, b) =>
        compare(a.accountType, b.accountType) ||
        compare(a.sourceChainMagic, b.sourceChainMagic) ||
        compare(a.assetType, b.assetType) ||
        compare(BigInt(a.assetPrealnum), BigInt(b.assetPrealnum)),
    );
  }
}

/** All heights from `start` to `end`, both included. */
export interface HeightRange {
  readonly start: number;
  readonly end: number;
}

interface Beginning {
  readonly beginUnfrozenBlockHeight?: number;
  readonly beginUnstakeHeight?: number;
}

type AssetChange = Pick<
  TransactionAssetChangeModel,
  'accountType' | 'sourceChainMagic' | 'assetType' | 'assetPrealnum'
>;

function countBlobs({ blobMap, carried }: Transaction): number {
  return carried.reduce((sum, inner) => sum + countBlobs(inner), blobMap.size);
}

function compare<T extends number | string | bigint>(a: T, b: T): number {
  return a < b ? -1 : a > b ? 1 : 0;
}
