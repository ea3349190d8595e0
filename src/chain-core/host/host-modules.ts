import type { BlockModel } from '#chain-core/model/blocks/block-models';
import type { TransactionJson } from '#chain-core/model/transactions/transaction';
import type { HeightRange } from '#chain-core/transactions/transaction-helper';

/**
 * What a host node keeps of its chain and the core asks for. The core holds none of it and never writes it. A host puts
 * its helpers into the core's modules under the names of `HostModules`.
 */
export interface HostModules {
  readonly accountGetterHelper: AccountGetterHelper;
  readonly transactionGetterHelper: TransactionGetterHelper;
  readonly blockGetterHelper: BlockGetterHelper;
  readonly blockTickGetterHelper: BlockTickGetterHelper;
  /** For answers that several verifiers of the home chain need. */
  readonly memoryCache: MemoryCache;
  readonly blobSha256Reader: BlobSha256Reader;
  readonly blobSha256Writer: BlobSha256Writer;
}

/** An answer may be pending. Nothing means that there is no such thing. */
export type Found<T> = Answer<T | undefined>;
export type Answer<T> = T | Promise<T>;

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
  /** On the home chain an account's record holds its balances. */
  assets?: AccountAssets;
  /** What a round is elected by. */
  readonly vote?: bigint;
  readonly productivity?: number;
  readonly producedblocks?: number;
  readonly numberOfForgeEntities?: number;
}

/** By the magic of the asset's chain, then by its type. */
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

/** What a transaction of the account holds back until others claim it. */
export interface FrozenAsset {
  readonly sourceChainName: string;
  readonly sourceChainMagic: string;
  readonly assetType: string;
  readonly amount: string;
  readonly minEffectiveHeight: number;
  readonly maxEffectiveHeight: number;
  /** Without it there is no limit. */
  readonly remainUnfrozenTimes?: number;
}

/** What is held as a whole: a DApp id, a location name, an entity factory, an entity or a certificate. */
export interface Possession {
  readonly sourceChainName: string;
  readonly sourceChainMagic: string;
  readonly possessorAddress: string;
  /** 0 in use, 17 frozen, 255 gone. */
  readonly status: number;
  /** The signature of the transaction that froze it. */
  readonly frozenId?: string;
  /** Who had it issued. */
  readonly applyAddress: string;
}

export interface DApp extends Possession {
  /** 0 for one whose use is paid for. */
  readonly type: number;
  readonly purchaseAsset?: string;
}

export interface Certificate extends Possession {
  readonly type: number;
}

export interface LocationName extends Possession {
  readonly type: 'TOP_LEVEL' | 'MULTI_LEVEL';
  readonly manager?: string;
  /** By record type, then by the values that the name has of it. */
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
  /** Who is given the entity pays it to the account that had it issued. */
  readonly taxAssetPrealnum: string;
}

/** A chain that is registered here, as its certificate told of it. */
export interface KnownChain {
  readonly genesisBlock: {
    readonly magic: string;
    readonly chainName: string;
    readonly genesisBlockSignature: string;
    readonly genesisAccount: { readonly publicKey: string };
    /** Chains like the home chain list generators. */
    readonly genesisDelegates?: readonly { readonly address: string }[];
    readonly genesisGenerators?: readonly { readonly address: string }[];
  };
}

/** Each call answers with records of its own: verifiers change them in place. */
export interface AccountGetterHelper {
  getAccounts(addresses: readonly string[], round: number): Answer<AccountInfo[]>;
  getAccountInfo(address: string, height?: number): Found<AccountInfo>;
  getAccountInfoAndAssets(address: string, height: number): Found<AccountInfoAndAssets>;
  getAccountAssets(address: string, height: number): Found<AccountAssets>;
  /** In the block that is being built. */
  getAccountTxCountInBlock(address: string): Found<number>;

  getAsset(magic: string, assetType: string): Found<IssuedAsset>;
  getFrozenAsset(address: string, frozenId: string, assetType: string): Found<FrozenAsset>;
  getDApp(magic: string, dappid: string, height: number): Found<DApp>;
  getLocationName(magic: string, name: string, height: number): Found<LocationName>;
  getEntityFactory(magic: string, factoryId: string, height: number): Found<EntityFactory>;
  getEntity(magic: string, entityId: string, height: number): Found<Entity>;
  getCertificate(magic: string, certificateId: string, height: number): Found<Certificate>;

  getChain(magic: string): Found<KnownChain>;
  /** Magics, names of chains and types of assets, and user names are given once. */
  getMagic(magic: string): Found<object>;
  getCurrency(assetTypeOrChainName: string): Found<object>;
  getAlias(alias: string): Found<object>;
  getMigrateCertificate(migrateCertificateId: string): Found<object>;

  isCurrencyForbidden(assetType: string): Answer<boolean>;
  isLocationNameForbidden(name: string): Answer<boolean>;
  isSubLocationNameExist(magic: string, name: string): Answer<boolean>;
  isFrozenAsset(address: string): Answer<boolean>;
  isPossessFrozenAssetExceptMain(address: string): Answer<boolean>;
  isDAppPossessor(magic: string, address: string): Answer<boolean>;
  isLnsPossessorOrManager(magic: string, address: string): Answer<boolean>;
  /** The same question, as the home chain and Dunmore ask it. */
  isLocationNamePossessor(magic: string, address: string): Answer<boolean>;
  isEntityFactoryPossessor(magic: string, address: string): Answer<boolean>;
  isEntityPossessor(magic: string, address: string): Answer<boolean>;
  isCertApplicantOrPossessor(magic: string, address: string): Answer<boolean>;

  // Votes and elections, where delegates forge
  getNextRoundDelegates(): Answer<AccountInfo[]>;
  getDelegates(round: number): Answer<AccountInfo[]>;
  getMemoryDelegates(): Answer<string[]>;
  getNumberOfNewDelegate(): Answer<number>;
  getRecommendedNewDelegates(count: number, height: number): Answer<AccountInfo[]>;
  isVoteForDelegate(voter: string, delegate: string, round: number): Answer<boolean>;
  isVoteRecently(address: string, round: number): Answer<boolean>;
  getAccountVoteInfo(height: number, address: string): Answer<string[]>;
  mergeAccountEquity(height: number, equities: Readonly<Record<string, bigint>>): Answer<void>;
  mergeAccountMissedBlock(height: number, missed: Readonly<Record<string, number>>): Answer<void>;

  // The home chain
  getNextRoundGenerators(): Answer<AccountInfo[]>;
  getAccountsAssetsChange(height: number): Answer<AssetsChange>;
  getShareEntityHolders(): Answer<{ readonly address: string; readonly numberOfShareEntities: number }[]>;
}

/** By address, magic and asset type; what was taken is negative. */
export type AssetsChange = Readonly<
  Record<string, Readonly<Record<string, Readonly<Record<string, bigint>>>>>
>;

// Transactions

export interface TransactionGetterHelper {
  getTransactionBySignature(signature: string, range: HeightRange): Found<TransactionJson>;
  getTransactionAndBlockSignatureBySignature(
    signature: string,
    range: HeightRange,
  ): Found<{ readonly transaction: TransactionJson; readonly blockSignature: string }>;
  countTransactionInBlockChainBySignature(signature: string, range: HeightRange): Answer<number>;
  countTransactionsInBlockChainBySignature(signatures: readonly string[], range: HeightRange): Answer<number>;
  countTransactionInUntreatedBySignature(senderId: string, signature: string): Answer<number>;
  /** Whether the sender has answered the transaction that `storageValue` names, within the range. */
  checkSecondaryTransaction(answer: {
    readonly senderId: string;
    readonly storageValue: string;
    readonly heightRange: HeightRange;
  }): Answer<boolean>;
  getPurchaseDApp(senderId: string, dappid: string): Found<object>;
  getPromiseTransaction(promiseId: string): Found<TransactionJson>;
  getMacroCallTransaction(macroId: string, inputs: Readonly<Record<string, string>>): Found<TransactionJson>;
  /** The addresses that became delegates in the round of that height. */
  getRegisterNewDelegates(height: number): Answer<string[]>;
}

// Blocks

export interface BlockGetterHelper {
  getBlockByHeight(height: number): Found<BlockModel>;
  getBlockBySignature(signature: string): Found<BlockModel>;
  getLastBlock(): Answer<BlockModel>;
  /** Up to `max`, which is not included. */
  getBlocksByRange(min: number, max: number): Answer<BlockModel[]>;
  getCountBlock(query: { readonly signature: string }): Answer<number>;
  /** Takes note of a block that does not continue the stored chain. */
  chainBlockFork(block: BlockModel, reason: string): Answer<unknown>;
  getNewForgingDelegates(
    lastBlock: BlockModel,
    generatorPublicKey: string,
  ): Answer<{ readonly address: string; readonly vote: bigint }[]>;
  getNextRoundGenerators(
    lastBlock: BlockModel,
    generatorPublicKey: string,
  ): Answer<{ readonly address: string; readonly numberOfForgeEntities: number }[]>;
  getVoteForDelegate(
    delegate: string,
    height: number,
  ): Answer<{ readonly address: string; readonly equity: bigint }[]>;
  /** From voter to delegate to votes. */
  getVoteRecords(): Answer<Readonly<Record<string, Readonly<Record<string, bigint>>>>>;

  // Whole blocks are read where these are missing.
  getBlockGeneratorPublicKeyBufferByHeight?(height: number): Found<Uint8Array>;
  getBlockSignatureByHeight?(height: number): Found<Uint8Array>;
  getCurrentGenerateBlock?(): Found<BlockModel>;
  getCurrentReplayingBlockInfo?(): Found<ReplayingBlockInfo>;
}

export interface ReplayingBlockInfo {
  readonly replayingBlock?: BlockModel;
  readonly currentBlock: BlockModel;
  readonly blockGetterHelper: BlockGetterHelper;
  /** The peers from which the blocks come. */
  readonly chainChannelGroup: object;
}

/** Books what a block earns. */
export interface BlockTickGetterHelper {
  updateForgingAccount(block: BlockModel, amount: bigint): Answer<void>;
  updateVotingAccount(block: BlockModel, rewards: Readonly<Record<string, bigint>>): Answer<void>;
  saveVotingAccountEquity(height: number): Answer<void>;
  saveVotingAccountLastInfoAndEquity(height: number): Answer<void>;
  getMaxBeginBalanceAndMaxTxCountAndRate(
    round: number,
  ): Answer<{ readonly maxBeginBalance: string; readonly maxTxCount: number; readonly rate: string }>;
  updateHoldingAccount(
    block: BlockModel,
    holders: readonly { readonly address: string; readonly rewards: bigint }[],
  ): Answer<void>;
  accumulateCirculations(block: BlockModel, magic: string, assetType: string, amount: bigint): Answer<void>;
}

// Cache and blobs

export interface MemoryCache {
  getCache(key: string): Found<unknown>;
  setCache(key: string, value: unknown): Answer<void>;
  clearCache(): Answer<void>;
}

/** A blob goes by the SHA-256 hash of its content: as hex text, on Dunmore as bytes. */
export type BlobHash = string | Uint8Array;

export interface BlobSha256Reader {
  has(hash: BlobHash): Answer<boolean>;
  open(hash: BlobHash): Found<{ readonly descriptor: number; readonly contentType: string }>;
  read(descriptor: number, start: number, end: number): Answer<Uint8Array>;
  close(descriptor: number): Answer<boolean>;
  state(descriptor: number): Answer<{ readonly size: number; readonly contentType: string }>;
}

export interface BlobReference {
  readonly algorithm: string;
  readonly hash: BlobHash;
}

export interface BlobDownload extends BlobReference {
  readonly downloadSize: number;
}

/** The pointer that the writer gives for a blob names it until it is whole. */
export interface BlobSha256Writer {
  requestStorage(
    blob: BlobDownload,
    size: number,
    chunkSize: number,
    contentType: string,
    strategy?: number,
  ): Answer<unknown>;
  /** Chunks may come in any order. */
  saveChunk(pointer: unknown, index: number, bytes: Uint8Array): Answer<unknown>;
  /** Once all chunks are there. What doesn't give the hash is refused. */
  saveAsBlob(pointer: unknown): Answer<unknown>;
  changeBlobStrategy(blob: BlobReference, strategy: number): Answer<unknown>;
}
