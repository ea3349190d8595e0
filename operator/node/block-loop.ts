import { bytesToHex } from '@noble/hashes/utils.js';
import type { RoundFigures } from '#chain-core/blocks/block-factories';
import type { HostModules } from '#chain-core/host/host-modules';
import type { Keypair } from '#chain-core/model/accounts/account-keys';
import type { BlockModel } from '#chain-core/model/blocks/block-models';
import type { ChainConfig } from '#chain-core/model/config/chain-config';
import { ensure } from '#chain-core/model/errors/refusals';
import type { Transaction } from '#chain-core/model/transactions/transaction';
import type { TransactionInBlock } from '#chain-core/model/transactions/transaction-in-block';
import { transactionModels } from '#chain-core/model/transactions/transaction-models';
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

type Listeners = Readonly<Record<string, (payload: never) => unknown>>;

/**
 * Has the chain core make or check the next block, and books the events that it reports. The caller stores the result
 * or drops it.
 */
export class BlockLoop {
  constructor(
    private readonly core: BundleCoreModule,
    private readonly config: ChainConfig,
    private readonly host: HostModules,
    private readonly bookings: Bookings,
  ) {}

  /**
   * Makes the block of a slot, by default the next one that belongs to a forger.
   * @param refused hears of each transaction that the block does not take.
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
      // Blobs alone fill no block: payments without any still have room.
      nearMaxPayloadLength: () => void (isFull = true),
      beginDealTransaction: ({ transaction }: { transaction: Transaction }) => this.checkBlobs(transaction),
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
   * The next slot whose block can be signed here: that of a forger with a pay password needs a second signature. Strangers
   * can be elected, too, and their slots pass without a block. The search goes on until the accounts that began the chain
   * have their turn again; otherwise it could stop for ever.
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
   * Fails when a blob is missing here, or has another size. Other nodes fetch the blobs of a block before they take it:
   * without one of them, all would stop there.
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

  /** Checks a finished block from elsewhere in full, and applies it. */
  async replay(block: BlockModel): Promise<void> {
    const { core } = this;
    // Clocks differ a little. But a block from the far future would keep out all others until its time has come.
    const slot = core.time.getSlotNumberByTimestamp(block.timestamp);
    if (slot > core.time.getNextSlotNumberByTimestamp())
      throw new RangeError(`Block ${block.height} has a time to come`);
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

  /** Books what transactions change, and undoes the changes of a refused one. */
  private emitterFor(last: BlockModel, listeners: Listeners = {}): BlockEmitter {
    const { bookings, config } = this;
    const { state } = bookings;
    let place = nextPlace(last);
    let accepted = state.mark;
    const own: Listeners = {
      ...listeners,
      endDealTransaction() {
        place++;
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
        event in own ? own[event](payload as never) : bookings.take(payload as ApplyTransactionEvent),
      blockRewardsGetter: () => config.basicRewards,
      tIndexGetter: () => place,
      startTindexGetter: () => place,
    };
  }

  // What a block says of the chain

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

  /** The round's data in a block before its transactions are known. */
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

/** The number of the next transaction in the chain. Dunmore's blocks number their own. */
function nextPlace({ transactions, startTindex }: BlockModel): number {
  if (startTindex === undefined) return 0;
  return startTindex + transactions.length;
}
