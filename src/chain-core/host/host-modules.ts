import type { BlockModel } from '#chain-core/model/blocks/block-models';
import type { Transaction, TransactionJson } from '#chain-core/model/transactions/transaction';
import type { HeightRange } from '#chain-core/transactions/transaction-helper';

/**
 * The helpers through which the core reads and changes the data of a host node: the core itself stores none of it. A
 * host adds them to the core's modules under these names.
 */
export interface HostModules {
  readonly accountGetterHelper: AccountGetterHelper;
  readonly transactionGetterHelper: TransactionGetterHelper;
  readonly blockGetterHelper: BlockGetterHelper;
  readonly blockTickGetterHelper: BlockTickGetterHelper;
  /** Caches the transactions that come from promises and macro calls, because several checks need them. */
  readonly memoryCache: MemoryCache;
  readonly blobSha256Reader: BlobSha256Reader;
  readonly blobSha256Writer: BlobSha256Writer;
}

/** The value, or a promise of it. Undefined means that it doesn't exist. */
export type Found<T> = MaybePromise<T | undefined>;
export type MaybePromise<T> = T | Promise<T>;

// Accounts

export interface AccountInfo {
  readonly address: string;
  readonly publicKey?: string;
  /** 0 for a normal account; with 1, 16 or 17 it is frozen. */
  accountStatus: number;
  secondPublicKey?: string;
  username?: string;
  isDelegate?: boolean;
  isAcceptVote?: boolean;
  equityInfo?: { round: number; equity: string };
  /** Needed only on the home chain, where the record of an account contains its balances. */
  assets?: AccountAssets;
  /** The figures by which the next round's forgers are ranked. */
  readonly vote?: bigint;
  readonly productivity?: number;
  readonly producedblocks?: number;
  readonly numberOfForgeEntities?: number;
}

/** All assets of an account, by the magic of the asset's chain and by asset type. */
export type AccountAssets = Record<string, Record<string, AccountAsset>>;

export interface AccountAsset {
  readonly sourceChainMagic: string;
  readonly assetType: string;
  assetNumber: bigint;
  readonly history?: object;
}

export interface AccountInfoAndAssets {
  readonly accountInfo: AccountInfo;
  readonly accountAssets: AccountAssets;
}

export interface IssuedAsset {
  readonly sourceChainName: string;
  readonly applyAddress: string;
  readonly genesisAddress: string;
  readonly issuedAssetPrealnum: bigint;
  readonly remainAssetPrealnum: bigint;
  readonly circulatedAssetPrealnum?: bigint;
}

/** An amount that a transaction of the account has frozen, until it is claimed or released. */
export interface FrozenAsset {
  readonly sourceChainName: string;
  readonly sourceChainMagic: string;
  readonly assetType: string;
  readonly amount: string;
  readonly minEffectiveHeight: number;
  readonly maxEffectiveHeight: number;
  /** Undefined if there is no limit. */
  readonly remainUnfrozenTimes?: number;
}

/** A holding, which is owned as a whole: a DApp id, a location name, an entity factory, an entity or a certificate. */
export interface Possession {
  readonly sourceChainName: string;
  readonly sourceChainMagic: string;
  readonly possessorAddress: string;
  /** 0 in use, 17 frozen, 255 gone. */
  readonly status: number;
  /** The signature of the transaction that froze it. */
  readonly frozenId?: string;
  /** The sender of the transaction that issued the holding. */
  readonly applyAddress: string;
}

export interface DApp extends Possession {
  /** 0 if users have to pay `purchaseAsset`, 1 if the DApp is free. */
  readonly type: number;
  readonly purchaseAsset?: string;
}

export interface Certificate extends Possession {
  readonly type: number;
}

export interface LocationName extends Possession {
  readonly type: 'TOP_LEVEL' | 'MULTI_LEVEL';
  readonly manager?: string;
  /** The name's records, by record type and value. */
  readonly records: Readonly<Record<string, Readonly<Record<string, true>>>>;
}

export interface EntityFactory extends Possession {
  readonly factoryId: string;
  readonly entityPrealnum: bigint;
  /** How many entities may still be issued. */
  readonly remainEntityPrealnum: bigint;
  readonly entityFrozenAssetPrealnum: string;
  readonly purchaseAssetPrealnum: string;
}

export interface Entity extends Possession {
  readonly entityId: string;
  readonly factoryId: string;
  readonly issueId: string;
  /**
   * The owner pays this to `applyAddress` when the entity is transferred, grabbed or exchanged, except in a special
   * exchange. An owner who takes back his own offer pays it, too.
   */
  readonly taxAssetPrealnum: string;
}

/** A registered chain, as its certificate describes it. */
export interface KnownChain {
  readonly genesisBlock: {
    readonly magic: string;
    readonly chainName: string;
    readonly genesisBlockSignature: string;
    readonly genesisAccount: { readonly publicKey: string };
    /** Home chains list `genesisGenerators` instead. */
    readonly genesisDelegates?: readonly { readonly address: string }[];
    readonly genesisGenerators?: readonly { readonly address: string }[];
  };
}

export interface AccountGetterHelper {
  getAccounts(addresses: readonly string[], round: number): MaybePromise<AccountInfo[]>;
  /** Must return a new record at each call: on the home chain, verifiers write changed balances into it. */
  getAccountInfo(address: string, height?: number): Found<AccountInfo>;
  getAccountInfoAndAssets(address: string, height: number): Found<AccountInfoAndAssets>;
  getAccountAssets(address: string, height: number): Found<AccountAssets>;
  /** How many of the account's transactions have taken effect since the last block. */
  getAccountTxCountInBlock(address: string): Found<number>;

  getAsset(magic: string, assetType: string): Found<IssuedAsset>;
  getFrozenAsset(address: string, frozenId: string, assetType: string): Found<FrozenAsset>;
  getDApp(magic: string, dappid: string, height: number): Found<DApp>;
  getLocationName(magic: string, name: string, height: number): Found<LocationName>;
  getEntityFactory(magic: string, factoryId: string, height: number): Found<EntityFactory>;
  getEntity(magic: string, entityId: string, height: number): Found<Entity>;
  getCertificate(magic: string, certificateId: string, height: number): Found<Certificate>;

  getChain(magic: string): Found<KnownChain>;
  /**
   * Finds a magic that is already taken. `getCurrency` does the same for asset types and chain names, `getAlias` for
   * user names.
   */
  getMagic(magic: string): Found<object>;
  getCurrency(assetTypeOrChainName: string): Found<object>;
  getAlias(alias: string): Found<object>;
  getMigrateCertificate(migrateCertificateId: string): Found<object>;

  isCurrencyForbidden(assetType: string): MaybePromise<boolean>;
  isLocationNameForbidden(name: string): MaybePromise<boolean>;
  isSubLocationNameExist(magic: string, name: string): MaybePromise<boolean>;
  isFrozenAsset(address: string): MaybePromise<boolean>;
  isPossessFrozenAssetExceptMain(address: string): MaybePromise<boolean>;
  isDAppPossessor(magic: string, address: string): MaybePromise<boolean>;
  isLnsPossessorOrManager(magic: string, address: string): MaybePromise<boolean>;
  /** The same as `isLnsPossessorOrManager`, for the home chain and Dunmore. */
  isLocationNamePossessor(magic: string, address: string): MaybePromise<boolean>;
  isEntityFactoryPossessor(magic: string, address: string): MaybePromise<boolean>;
  isEntityPossessor(magic: string, address: string): MaybePromise<boolean>;
  isCertApplicantOrPossessor(magic: string, address: string): MaybePromise<boolean>;

  // Votes and elections, where delegates forge
  getNextRoundDelegates(): MaybePromise<AccountInfo[]>;
  getDelegates(round: number): MaybePromise<AccountInfo[]>;
  getMemoryDelegates(): MaybePromise<string[]>;
  getNumberOfNewDelegate(): MaybePromise<number>;
  getRecommendedNewDelegates(count: number, height: number): MaybePromise<AccountInfo[]>;
  isVoteForDelegate(voter: string, delegate: string, round: number): MaybePromise<boolean>;
  isVoteRecently(address: string, round: number): MaybePromise<boolean>;
  getAccountVoteInfo(height: number, address: string): MaybePromise<string[]>;
  mergeAccountEquity(height: number, equities: Readonly<Record<string, bigint>>): MaybePromise<void>;
  mergeAccountMissedBlock(height: number, missed: Readonly<Record<string, number>>): MaybePromise<void>;

  // The home chain
  getNextRoundGenerators(): MaybePromise<AccountInfo[]>;
  getAccountsAssetsChange(height: number): MaybePromise<AssetsChange>;
  getShareEntityHolders(): MaybePromise<
    { readonly address: string; readonly numberOfShareEntities: number }[]
  >;
}

/**
 * A block's changes of balances, by address, magic and asset type. Debits are negative. Rewards are left out, and so are
 * changes that add up to 0: blocks of the home chain contain a hash over all entries.
 */
export type AssetsChange = Readonly<
  Record<string, Readonly<Record<string, Readonly<Record<string, bigint>>>>>
>;

// Transactions

/**
 * A transaction of the chain in its JSON form. Hosts can also answer with a typed transaction, which must be read-only:
 * that saves a conversion.
 */
export type StoredTransaction = TransactionJson | Transaction;

export interface TransactionGetterHelper {
  getTransactionBySignature(signature: string, range: HeightRange): Found<StoredTransaction>;
  getTransactionAndBlockSignatureBySignature(
    signature: string,
    range: HeightRange,
  ): Found<{ readonly transaction: StoredTransaction; readonly blockSignature: string }>;
  countTransactionInBlockChainBySignature(signature: string, range: HeightRange): MaybePromise<number>;
  countTransactionsInBlockChainBySignature(
    signatures: readonly string[],
    range: HeightRange,
  ): MaybePromise<number>;
  countTransactionInUntreatedBySignature(senderId: string, signature: string): MaybePromise<number>;
  /**
   * Whether the sender has already answered a transaction within the range. `storageValue` is the signature of the
   * answered transaction.
   */
  checkSecondaryTransaction(answer: {
    readonly senderId: string;
    readonly storageValue: string;
    readonly heightRange: HeightRange;
  }): MaybePromise<boolean>;
  getPurchaseDApp(senderId: string, dappid: string): Found<object>;
  getPromiseTransaction(promiseId: string): Found<StoredTransaction>;
  getMacroCallTransaction(
    macroId: string,
    inputs: Readonly<Record<string, string>>,
  ): Found<StoredTransaction>;
  /** The addresses that became delegates in the round of that height. */
  getRegisterNewDelegates(height: number): MaybePromise<string[]>;
}

// Blocks

export interface BlockGetterHelper {
  getBlockByHeight(height: number): Found<BlockModel>;
  getBlockBySignature(signature: string): Found<BlockModel>;
  getLastBlock(): MaybePromise<BlockModel>;
  /** Excludes the block at `max`. */
  getBlocksByRange(min: number, max: number): MaybePromise<BlockModel[]>;
  getCountBlock(query: { readonly signature: string }): MaybePromise<number>;
  /** Reports a block that doesn't continue the stored chain. */
  chainBlockFork(block: BlockModel, reason: string): MaybePromise<unknown>;
  getNewForgingDelegates(
    lastBlock: BlockModel,
    generatorPublicKey: string,
  ): MaybePromise<{ readonly address: string; readonly vote: bigint }[]>;
  getNextRoundGenerators(
    lastBlock: BlockModel,
    generatorPublicKey: string,
  ): MaybePromise<{ readonly address: string; readonly numberOfForgeEntities: number }[]>;
  getVoteForDelegate(
    delegate: string,
    height: number,
  ): MaybePromise<{ readonly address: string; readonly equity: bigint }[]>;
  /** Returns the votes of the current round, by voter and delegate. */
  getVoteRecords(): MaybePromise<Readonly<Record<string, Readonly<Record<string, bigint>>>>>;

  // Optional. Without the first two functions, the core reads whole blocks instead.
  getBlockGeneratorPublicKeyBufferByHeight?(height: number): Found<Uint8Array>;
  getBlockSignatureByHeight?(height: number): Found<Uint8Array>;
  getCurrentGenerateBlock?(): Found<BlockModel>;
  getCurrentReplayingBlockInfo?(): Found<ReplayingBlockInfo>;
}

export interface ReplayingBlockInfo {
  readonly replayingBlock?: BlockModel;
  readonly currentBlock: BlockModel;
  readonly blockGetterHelper: BlockGetterHelper;
  /** The peers that send the blocks. */
  readonly chainChannelGroup: object;
}

/** Stores the rewards of blocks, and the figures of each round. */
export interface BlockTickGetterHelper {
  updateForgingAccount(block: BlockModel, amount: bigint): MaybePromise<void>;
  updateVotingAccount(block: BlockModel, rewards: Readonly<Record<string, bigint>>): MaybePromise<void>;
  saveVotingAccountEquity(height: number): MaybePromise<void>;
  saveVotingAccountLastInfoAndEquity(height: number): MaybePromise<void>;
  getMaxBeginBalanceAndMaxTxCountAndRate(
    round: number,
  ): MaybePromise<{ readonly maxBeginBalance: string; readonly maxTxCount: number; readonly rate: string }>;
  updateHoldingAccount(
    block: BlockModel,
    holders: readonly { readonly address: string; readonly rewards: bigint }[],
  ): MaybePromise<void>;
  accumulateCirculations(
    block: BlockModel,
    magic: string,
    assetType: string,
    amount: bigint,
  ): MaybePromise<void>;
}

// Cache and blobs

export interface MemoryCache {
  getCache(key: string): Found<unknown>;
  setCache(key: string, value: unknown): MaybePromise<void>;
  clearCache(): MaybePromise<void>;
}

/** The SHA-256 hash that identifies a blob: hex text, on Dunmore bytes. */
export type BlobHash = string | Uint8Array;

export interface BlobSha256Reader {
  has(hash: BlobHash): MaybePromise<boolean>;
  open(hash: BlobHash): Found<{ readonly descriptor: number; readonly contentType: string }>;
  read(descriptor: number, start: number, end: number): MaybePromise<Uint8Array>;
  close(descriptor: number): MaybePromise<boolean>;
  state(descriptor: number): MaybePromise<{ readonly size: number; readonly contentType: string }>;
}

export interface BlobReference {
  readonly algorithm: string;
  readonly hash: BlobHash;
}

export interface BlobDownload extends BlobReference {
  readonly downloadSize: number;
}

/** Stores a blob in chunks. The pointer that `requestStorage` returns identifies the blob until it is complete. */
export interface BlobSha256Writer {
  requestStorage(
    blob: BlobDownload,
    size: number,
    chunkSize: number,
    contentType: string,
    strategy?: number,
  ): MaybePromise<unknown>;
  /** Chunks may come in any order. */
  saveChunk(pointer: unknown, index: number, bytes: Uint8Array): MaybePromise<unknown>;
  /** Called when all chunks are there. Refuses a blob with another hash. */
  saveAsBlob(pointer: unknown): MaybePromise<unknown>;
  changeBlobStrategy(blob: BlobReference, strategy: number): MaybePromise<unknown>;
}
