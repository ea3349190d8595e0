import { bytesToHex } from '@noble/hashes/utils.js';
import type { RoundFigures } from '#chain-core/blocks/block-factories';
import type { HostModules } from '#chain-core/host/host-modules';
import type { Keypair } from '#chain-core/model/accounts/account-keys';
import type { BlockModel } from '#chain-core/model/blocks/block-models';
import type { ChainConfig } from '#chain-core/model/config/chain-config';
import { ensure, refusal } from '#chain-core/model/errors/refusals';
import type { Transaction } from '#chain-core/model/transactions/transaction';
import type { TransactionInBlock } from '#chain-core/model/transactions/transaction-in-block';
import { transactionModels } from '#chain-core/model/transactions/transaction-models';
import { encodeOnce } from '#chain-core/model/wire/embedded';
import {
  BlockVerifyMode,
  CommonBlockFactory,
  RoundEndBlockFactory,
  type ApplyTransactionEvent,
  type BlockEmitter,
} from '#chain-core/node';
import type { BundleCoreModule } from '#chain-core/transactions/setup';
import type { Bookings } from './bookings';

/** The keys of all accounts that forge at this node, by their addresses. */
export type Forgers = ReadonlyMap<string, Keypair>;

export type OnRefused = (transaction: Transaction, reason: unknown) => void;

/** The most bytes of a header, not counting missed turns and statistics. Peers fetch many headers at once. */
export const LARGEST_HEADER = 4 * 1024 * 1024;
/** The most bytes that a block adds to a transaction. Peers fetch up to a hundred transactions at once. */
const MOST_AROUND = 2000;
/**
 * The most entries of a block's statistics, one for each asset and type of transaction. With 35 % more, nodes of some
 * chains could not decode the header, not even that of their own last block.
 */
const MOST_STATISTICS = 15_000;

type Listeners = Readonly<Record<string, (payload: never) => unknown>>;

/**
 * Lets the chain core make or check the next block, and applies the events that it reports. The caller stores or drops
 * the result.
 */
export class BlockLoop {
  constructor(
    private readonly core: BundleCoreModule,
    private readonly config: ChainConfig,
    private readonly host: HostModules,
    private readonly bookings: Bookings,
  ) {}

  /**
   * Makes the block of a slot, by default the next one whose block this node can sign.
   * @param refused called for each transaction that the block refuses.
   */
  async forge(
    transactions: Iterable<Transaction>,
    forgers: Forgers,
    refused: OnRefused,
    timestamp?: number,
  ): Promise<BlockModel> {
    const last = await this.host.blockGetterHelper.getLastBlock();
    const height = last.height + 1;
    const slot = await this.core.blockGeneratorCalculator.calcGenerateBlockDelegate(last, {
      toTimestamp: timestamp ?? (await this.nextSlot(last, forgers)),
    });
    const keypair = forgers.get(slot.address);
    if (!keypair) throw new ReferenceError(`${slot.address}, whose slot it is, does not forge here`);
    const generatorPublicKey = bytesToHex(keypair.publicKey);
    const isRoundEnd = this.core.blockHelper.isRoundLastBlock(height);
    const body = {
      version: this.config.version,
      height,
      timestamp: slot.timestamp,
      previousBlockSignature: last.signature,
      generatorPublicKey,
      generatorEquity: '0',
      roundOfflineGeneratersHashMap: slot.roundOfflineGeneratersHashMap,
    };
    let isFull = false;
    let failure: unknown;
    const emitter = this.emitterFor(last, {
      // Ignores the event `nearMaxBlobSize`, because payments without blobs still fit.
      nearMaxPayloadLength: () => void (isFull = true),
      beforeSignatureBlock: async (made: BlockModel) =>
        made.assign({ asset: await this.assetOf(made, await this.figuresOf(height)) }),
      blockError: ({ error }: { error: unknown }) => void (failure = error),
      error({ error, transactionInBlock }: { error: unknown; transactionInBlock: TransactionInBlock }) {
        refused(transactionInBlock.transaction, error);
        return { continue: true };
      },
    });
    const { TransactionInBlock: Record } = transactionModels(this.config.generation.name);
    function* records() {
      for (const transaction of transactions) {
        if (isFull) return;
        yield new Record({ transaction });
      }
    }
    const block = await this.core.block.generateBlock(
      isRoundEnd ? RoundEndBlockFactory : CommonBlockFactory,
      body,
      isRoundEnd ? await this.emptyRound(height) : {},
      records(),
      keypair,
      undefined,
      emitter,
    );
    if (failure) throw failure;
    await this.core.blockTicker.getBlockTickerFromHeight(height).tick(block);
    return block;
  }

  /**
   * Finds the next slot whose block this node can sign. Skips slots of elected strangers, and of forgers with a pay
   * password, whose blocks need a second signature. Searches until the chain's first forgers must have another turn:
   * with a shorter search, the chain could stop for ever. Returns the very next slot if the search finds none.
   */
  private async nextSlot(last: BlockModel, forgers: Forgers): Promise<number> {
    const { bookings, config, core } = this;
    const toTimestamp = last.timestamp + (last.height + 2 * config.blockPerRound) * config.forgeInterval;
    const slots = core.blockGeneratorCalculator.calcGenerateBlockDelegateGenerator(last, { toTimestamp });
    for await (const { address, timestamp } of slots)
      if (forgers.has(address) && !bookings.state.settledAccount(address).secondPublicKey) return timestamp;
    return last.timestamp + config.forgeInterval;
  }

  /**
   * Throws if a blob is missing here, or has another size. Other nodes fetch a block's blobs before they accept the
   * block: if one is missing, their chains stop.
   */
  async checkBlobs(transaction: Transaction): Promise<void> {
    const { blobSha256Reader: reader } = this.host;
    for (const { hash, downloadSize: size } of this.core.transaction.transactionHelper.blobsOf(transaction)) {
      const blob = await reader.open(hash);
      const isHere = size > 0 && blob && (await reader.state(blob.descriptor)).size === size;
      const name = typeof hash === 'string' ? hash : bytesToHex(hash);
      ensure(isHere, 'NOT_EXIST', { prop: `Blob ${name} of ${size} bytes`, target: 'node' });
    }
  }

  /** Throws if `bookings.notes` counts more than `MOST_STATISTICS` entries for the block's statistics. */
  checkStatistics(): void {
    const { size } = this.bookings.notes.statistics;
    if (size <= MOST_STATISTICS) return;
    const detail = { prop: `statistics ${size}`, target: 'block', field: MOST_STATISTICS };
    // With "minor", the pool does not mark a waiting transaction as impossible: the next block may have room.
    throw Object.assign(refusal('PROP_SHOULD_LTE_FIELD', detail), { SEVERIFY: 'minor' });
  }

  /** Checks a finished block in full, and applies it. */
  async replay(block: BlockModel): Promise<void> {
    const { core } = this;
    // Allows for clocks that differ a little. After a block from the far future, no other block could follow for long.
    const slot = core.time.getSlotNumberByTimestamp(block.timestamp);
    if (slot > core.time.getNextSlotNumberByTimestamp())
      throw new RangeError(`Block ${block.height} lies in the future`);
    checkSizes(block);
    const last = await this.host.blockGetterHelper.getLastBlock();
    const generator = await this.host.accountGetterHelper.getAccountInfo(
      core.blockHelper.addressOf(block.generatorPublicKeyBuffer),
      block.height,
    );
    const verifier = core.blockLogicVerifier.getBlockLogicVerifierFromHeight(block.height);
    await verifier.verifyBlockWithTransactions(block, BlockVerifyMode.REPLAY);
    await verifier.verifyBlockBase(block, BlockVerifyMode.REPLAY, generator);
    await core.block.replayBlock(block, block.transactions, this.emitterFor(last), { verifyAsset: true });
    const figures = await this.figuresOf(block.height);
    if (figures) verifier.checkMaxBeginBalanceAndMaxTxCount(block, figures);
    await core.blockTicker.getBlockTickerFromHeight(block.height).tick(block);
  }

  /** Checks transactions' blobs, and applies their events. If a new block refuses a transaction, undoes its changes. */
  private emitterFor(last: BlockModel, listeners: Listeners = {}): BlockEmitter {
    const { bookings, config } = this;
    const { state } = bookings;
    let index = nextIndex(last);
    let accepted = state.mark;
    const own: Listeners = {
      ...listeners,
      beginDealTransaction: ({ transaction }: { transaction: Transaction }) => this.checkBlobs(transaction),
      endDealTransaction: () => {
        this.checkStatistics();
        index++;
        accepted = state.mark;
      },
      error(refusal: never) {
        state.revert(accepted);
        return listeners['error']?.(refusal);
      },
    };
    return {
      has: (event) => event in own,
      emit: (event, payload) =>
        event in own ? own[event](payload as never) : bookings.apply(payload as ApplyTransactionEvent),
      blockRewardsGetter: () => config.basicRewards,
      tIndexGetter: () => index,
      startTindexGetter: () => index,
    };
  }

  // The `asset` of a block

  private async assetOf(block: BlockModel, figures: RoundFigures | undefined): Promise<object> {
    const { accountGetterHelper, blockGetterHelper, transactionGetterHelper } = this.host;
    const { height, generatorPublicKey } = block;
    const { delegates } = this.config.generation;
    const changes = delegates ? {} : await accountGetterHelper.getAccountsAssetsChange(height);
    const assetChangeHash = this.core.blockHelper.calcAssetChangeHash(changes);
    if (!block.asset.roundLastAsset) return delegates ? {} : { commonAsset: { assetChangeHash } };

    const last = await blockGetterHelper.getLastBlock();
    const { hash, chainOnChainHash } = block.asset.roundLastAsset;
    if (!delegates) {
      const nextRoundGenerators = await blockGetterHelper.getNextRoundGenerators(last, generatorPublicKey);
      return { roundLastAsset: { nextRoundGenerators, chainOnChainHash, assetChangeHash } };
    }
    const forgers = await blockGetterHelper.getNewForgingDelegates(last, generatorPublicKey);
    const nextRoundDelegates = forgers.map(({ address, vote }) => ({ address, equity: String(vote) }));
    const newDelegates = await transactionGetterHelper.getRegisterNewDelegates(height);
    return { roundLastAsset: { ...figures, nextRoundDelegates, newDelegates, hash } };
  }

  /** The round's data before the block's transactions are known. Only the hashes are final. */
  private async emptyRound(height: number): Promise<object> {
    const hash = await this.core.blockHelper.calcChainOnChainHash(height);
    const nobody = { nextRoundDelegates: [], newDelegates: [], nextRoundGenerators: [] };
    const figures = { maxBeginBalance: '0', maxTxCount: 0, rate: '0' };
    return { roundLastAsset: { ...nobody, ...figures, hash, chainOnChainHash: hash } };
  }

  private async figuresOf(height: number): Promise<RoundFigures | undefined> {
    const { blockHelper } = this.core;
    if (!this.config.generation.delegates || !blockHelper.isRoundLastBlock(height)) return undefined;
    return this.host.blockTickGetterHelper.getMaxBeginBalanceAndMaxTxCountAndRate(
      blockHelper.calcRoundByHeight(height),
    );
  }
}

/**
 * Throws if the forger has added so much to a block that other nodes may fail to download it. Missed turns and
 * statistics may be long: they follow from the chain and the transactions.
 */
function checkSizes(block: BlockModel): void {
  const { height, statisticInfo, roundOfflineGeneratersHashMap: missedTurns = {} } = block;
  const computed = Object.values(missedTurns).join().length + (statisticInfo?.getBytes().length ?? 0);
  if (block.getBytes(false, false, true).length - computed > LARGEST_HEADER)
    throw new RangeError(`The header of block ${height} is too large`);
  const isLarge = (record: TransactionInBlock) =>
    encodeOnce(record).length - encodeOnce(record.transaction).length > MOST_AROUND;
  if (block.transactions.some(isLarge))
    throw new RangeError(`Block ${height} has too much data around a transaction`);
}

/** The index of the next transaction in the chain. In the Dunmore generation, each block begins with 0. */
function nextIndex({ transactions, startTindex }: BlockModel): number {
  if (startTindex === undefined) return 0;
  return startTindex + transactions.length;
}
