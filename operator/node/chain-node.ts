import { sha256 } from '@noble/hashes/sha2.js';
import { BlockUtils } from '#chain-core/blocks/applied-transactions';
import { GenerateBlockCore } from '#chain-core/blocks/generate-block';
import { TransactionPassage } from '#chain-core/blocks/transaction-passage';
import type { HostModules } from '#chain-core/host/host-modules';
import { blockModels, BlockType, type BlockModel } from '#chain-core/model/blocks/block-models';
import { ChainConfig } from '#chain-core/model/config/chain-config';
import type { GenerationName } from '#chain-core/model/generation';
import type { Transaction } from '#chain-core/model/transactions/transaction';
import { chainPatches, type ApplyTransactionEvent, type GenesisDocument } from '#chain-core/node';
import { LarkspireChainBundleCore, type BundleCoreModule } from '#chain-core/transactions/setup';
import { MAX_DEPTH } from '#chain-core/transactions/types/composite-types';
import { encodeOnce } from '#chain-core/model/wire/embedded';
import { ModuleStroge, Resolve } from '#toolkit/module-store';
import { RecentlyUsed } from '#toolkit/recently-used';
import { Store } from '../store';
import { accountGetter } from './account-getter';
import { blockGetter, blockTicks } from './block-getter';
import { blobStore, NoRoom, type BlobKeeper } from './blob-store';
import { BlockLoop, type Forgers, type OnRefused } from './block-loop';
import { BlockStore } from './block-store';
import { Bookings } from './bookings';
import { ChainState, type Account } from './chain-state';
import { Elections } from './elections';
import { Lookahead } from './lookahead';
import { useNativeSignatures, verifyAhead } from './native-signatures';
import { transactionGetter } from './transaction-getter';
import { TransactionPool } from './transaction-pool';

useNativeSignatures();

/** Starts a node from its last stored block, or with the first block of its chain. */
export async function startNode(
  genesis: GenesisDocument,
  generation: GenerationName,
  store = new Store(),
): Promise<ChainNode> {
  const node = new ChainNode(genesis, generation, store);
  if (node.height === 0) {
    const Genesis = blockModels(generation).KM.get(BlockType.GENESIS)!;
    await node.applyBlock(Genesis.fromObject(genesis) as BlockModel);
  }
  await node.followRules();
  await node.loadWaiting();
  return node;
}

export interface ForgeOptions {
  /** The time of the block's slot, by default the next slot whose block this node can sign. */
  readonly timestamp?: number;
  /** The transactions for the block, by default all waiting ones. */
  readonly transactions?: Iterable<Transaction>;
  /** Called for each transaction that the block refuses. Later blocks try it again as long as it is in the pool. */
  readonly onRefused?: OnRefused;
}

/** The steps that change a chain, one block at a time. */
export interface ChainSteps {
  /** Makes the next block. Throws if it is the turn of none of the forgers. */
  forge(forgers: Forgers, options?: ForgeOptions): Promise<BlockModel>;
  /** Checks a finished block in full, and applies it. */
  replay(block: BlockModel): Promise<void>;
  /** Undoes the last block. Its transactions wait for another block, even if the process is killed at this moment. */
  rollBack(): Promise<void>;
}

/** Stores one chain: its blocks, and the state that follows from their transactions. */
export class ChainNode implements ChainSteps {
  /** Each node has a chain core of its own, so that two nodes of one chain can run in one process. */
  readonly bundle: LarkspireChainBundleCore;
  readonly core: BundleCoreModule;
  readonly config: ChainConfig;
  readonly host: HostModules;
  readonly blocks: BlockStore;
  readonly pool: TransactionPool;
  readonly blobs: BlobKeeper;
  private readonly lookahead: Lookahead;
  /**
   * Data that the chain core caches until the next block. Holds only the latest entries, because refused transactions
   * leave some, too.
   */
  private readonly cache = new RecentlyUsed<string, unknown>(100);
  private readonly state: ChainState;
  private readonly bookings: Bookings;
  private readonly loop: BlockLoop;
  private readonly utils: BlockUtils;
  private readonly passage: TransactionPassage;
  private readonly generator: GenerateBlockCore;
  /**
   * The error if the rules for the next height could not be loaded. The node then accepts no more blocks: with wrong
   * rules it could leave its peers' chain.
   */
  private failure: unknown;
  private lastTurn: Promise<unknown> = Promise.resolve();

  constructor(
    genesis: GenesisDocument,
    generation: GenerationName,
    private readonly store: Store,
  ) {
    this.config = new ChainConfig(genesis, 'node', generation);
    const modules = new ModuleStroge([
      ['config', this.config],
      ['customTrsRemark', {}],
    ]);
    for (const patch of chainPatches[this.config.chainName] ?? []) Resolve(patch, modules);
    this.bundle = Resolve(LarkspireChainBundleCore, modules);
    this.core = this.bundle.orvaneCore;

    const { transaction } = this.core;
    const { blobKeeper, ...blobHelpers } = blobStore(store, this.config.magic, (one) =>
      transaction.transactionHelper.blobsOf(one),
    );
    this.blobs = blobKeeper;
    this.pool = new TransactionPool(store, this.config.magic, transaction, blobKeeper);
    this.blocks = new BlockStore(store, this.config, this.core.block);
    this.state = new ChainState(store, this.config.magic);
    this.bookings = new Bookings(this.state, this.config);
    const { bookings, blocks, core } = this;
    const elections = new Elections(bookings, blocks, core.blockHelper);
    this.host = {
      accountGetterHelper: accountGetter(bookings, elections),
      transactionGetterHelper: transactionGetter(bookings, blocks, elections, this.pool, core.transaction),
      blockGetterHelper: blockGetter(bookings, blocks, core.forgingGeneratorSelector),
      blockTickGetterHelper: blockTicks(bookings, elections),
      memoryCache: {
        getCache: (key) => this.cache.get(key),
        setCache: (key, value) => void this.cache.set(key, value),
        clearCache: () => this.cache.clear(),
      },
      ...blobHelpers,
    };
    for (const [name, helper] of Object.entries(this.host)) modules.set(name, helper);
    this.utils = Resolve(BlockUtils, modules);
    this.passage = Resolve(TransactionPassage, modules);
    this.generator = Resolve(GenerateBlockCore, modules);
    this.lookahead = new Lookahead(this.pool, bookings, (transaction) => this.tryNext(transaction));
    this.loop = new BlockLoop(core, this.config, this.host, bookings);
    core.patchInstaller.on('error', (failure) => (this.failure = failure));
    if (this.height) this.bookings.begin(this.height + 1);
  }

  get height(): number {
    return this.blocks.height;
  }

  // Each step waits for its turn. `inTurn` runs several steps in one turn.

  forge(forgers: Forgers, options?: ForgeOptions): Promise<BlockModel> {
    return this.inTurn((steps) => steps.forge(forgers, options));
  }

  replay(block: BlockModel): Promise<void> {
    return this.inTurn((steps) => steps.replay(block));
  }

  rollBack(): Promise<void> {
    return this.inTurn((steps) => steps.rollBack());
  }

  /**
   * Runs a change of the chain after all earlier ones. Inside, change the chain only by the given `steps`: the node's
   * own `forge`, `replay`, `rollBack`, `accept` and `ahead` would wait for themselves.
   */
  inTurn<T>(change: (steps: ChainSteps) => Promise<T>): Promise<T> {
    const turn = this.lastTurn.then(() => change(this.steps));
    this.lastTurn = turn.catch(() => undefined);
    return turn;
  }

  readonly steps: ChainSteps = {
    forge: (forgers, { timestamp, transactions = this.pool.values(), onRefused } = {}) => {
      const noteRefusal = this.pool.refusalListener();
      const refuse: OnRefused = (transaction, reason) => {
        noteRefusal(transaction, reason);
        onRefused?.(transaction, reason);
      };
      return this.build(() => this.loop.forge(transactions, forgers, refuse, timestamp));
    },
    replay: async (block) => {
      await this.build(async () => {
        this.checkFollows(block);
        await this.checkAhead(block.transactions.map(({ transaction }) => transaction));
        await this.loop.replay(block);
        return block;
      });
    },
    rollBack: async () => {
      const { height, state } = this;
      if (height <= 1) throw new RangeError('The first block stays');
      const transactions = this.blocks.last.transactions.map(({ transaction }) => transaction);
      state.discard();
      try {
        this.store.atomically(() => {
          state.restore(height);
          this.blocks.remove(height);
          this.pool.savePutBack(transactions);
        });
      } finally {
        state.clearCache();
        this.beginNextBlock();
      }
      this.pool.putBack(transactions);
      await this.followRules();
    },
  };

  /** Adds a transaction to the pool, where it waits for a block. */
  async accept(transaction: Transaction): Promise<void> {
    await this.checkAhead([transaction]);
    const add = async () => {
      const known = this.pool.get(transaction.signature);
      if (known && !Buffer.compare(encodeOnce(known), encodeOnce(transaction))) return;
      await this.lookahead.reach();
      await this.lookahead.add(transaction);
    };
    await this.blobs.use([transaction], async () => {
      await this.inTurn(add);
      try {
        await this.pool.saved();
      } catch (error) {
        // The pool has dropped the transactions that it could not store, but the state still includes them.
        await this.inTurn(async () => this.returnToLastBlock());
        throw error;
      }
    });
  }

  /**
   * Applies a transaction to the state. Throws if no block can include it after all that waits before it, or if other
   * nodes could not accept that block: the caller then undoes the changes. So this runs nearly the same checks as
   * making a block does.
   */
  private async tryNext(transaction: Transaction): Promise<void> {
    const { bookings, loop, passage, pool } = this;
    const height = this.height + 1;
    await this.admit(transaction);
    await loop.checkBlobs(transaction);
    // Where transactions need proof of work, a block includes one without it from each sender. So a new transaction
    // must have proof of work if it would expire before its turn.
    const turn = height + (bookings.notes.sent.get(transaction.senderId) ?? 0);
    const isLate = transaction.effectiveBlockHeight < turn && !pool.has(transaction.signature);
    if (isLate) await passage.checkWork(transaction, height);
    // Counts only the statistics of this transaction: the others may come into other blocks.
    bookings.notes.statistics.clear();
    await this.apply(transaction);
    loop.checkStatistics();
  }

  /** The first checks of `tryNext`, which need no blobs. Other classes call it inside `ahead`. */
  async admit(transaction: Transaction): Promise<void> {
    await this.passage.admit(transaction, this.height + 1);
    await this.generator.checkRoom(encodeOnce(transaction).length, transaction.getBlobSize());
  }

  /**
   * Checks signatures in parallel, in other threads, also those of carried transactions: they can be a thousand. When
   * the chain core checks them again, those that were right cost almost no time.
   */
  private async checkAhead(transactions: readonly Transaction[]): Promise<void> {
    await Promise.all(
      withCarried(transactions).map((transaction) => {
        const message = sha256(transaction.freeze().getBytes(true, true));
        return verifyAhead(message, transaction.signatureBuffer, transaction.senderPublicKeyBuffer);
      }),
    );
  }

  /** Reads the state with the effects of the waiting transactions, as far as they could be applied. */
  ahead<T>(read: (state: ChainState) => T): Promise<T> {
    return this.inTurn(async () => {
      await this.lookahead.reach();
      return read(this.state);
    });
  }

  /**
   * Loads the transactions that waited when the node stopped, and tries them again: the node does not store how they
   * change balances.
   */
  async loadWaiting(): Promise<void> {
    this.pool.restore();
    await this.ahead(() => undefined);
  }

  /** Undoes the effects of waiting transactions on the state. */
  private returnToLastBlock(): void {
    this.state.discard();
    this.beginNextBlock();
  }

  /** To be called when the state is that of the last block. */
  private beginNextBlock(): void {
    this.lookahead.isReached = false;
    this.cache.clear();
    this.bookings.begin(this.height + 1);
  }

  /** Applies the next block without checking its content: for a chain's first block, and for tests. */
  async applyBlock(block: BlockModel): Promise<void> {
    const apply = async () => {
      this.checkFollows(block);
      if (block.height === 1) this.bookings.beginChain();
      for (const { transaction } of block.transactions) await this.apply(transaction);
      await this.core.blockTicker.getBlockTickerFromHeight(block.height).tick(block);
      return block;
    };
    await this.inTurn(() => this.build(apply));
  }

  private checkFollows({ height }: BlockModel): void {
    if (height !== this.height + 1) throw new RangeError(`Block ${height} does not follow ${this.height}`);
  }

  /** Stores all changes together with their block, or none of them. */
  private async build(work: () => Promise<BlockModel>): Promise<BlockModel> {
    if (this.failure) throw this.failure;
    if (this.lookahead.isReached) this.returnToLastBlock();
    try {
      const block = await work();
      this.commit(block);
      await this.followRules();
      return block;
    } catch (error) {
      this.state.discard();
      throw error;
    } finally {
      this.beginNextBlock();
    }
  }

  /** Whether the node itself failed, for example its disk or its rules, and not the block or transaction. */
  isOwnFailure(error: unknown): boolean {
    return (
      error === this.failure ||
      error instanceof NoRoom ||
      (error as { readonly code?: unknown } | undefined)?.code === 'ERR_SQLITE_ERROR'
    );
  }

  /** Loads the rules for the next height, because some rules change as the chain grows. */
  async followRules(): Promise<void> {
    try {
      await this.core.patchInstaller.changeHeight(this.height);
    } catch (failure) {
      this.failure = failure;
      throw failure;
    }
  }

  /** The account after the last block, without the changes of a block that is being made. */
  account(address: string): Account {
    return this.state.settledAccount(address);
  }

  /** The supply of an asset of this chain after the last block, frozen amounts included. */
  supplyOf(assetType: string): bigint {
    const { config, core, height } = this;
    const asset = this.state.assets.settled(config.magic, assetType);
    if (!asset) return 0n;
    const isMinted = config.generation.delegates && assetType === config.assetType;
    const given = isMinted ? BigInt(core.milestonesHelper.calcSupply(height)) : asset.circulated;
    return given - asset.destroyed;
  }

  /** A hash of the whole state. Nodes with the same blocks have the same hash. */
  stateHash(): string {
    return this.state.hash();
  }

  private async apply(transaction: Transaction): Promise<void> {
    const emit = (_: string, event: object) => this.bookings.apply(event as ApplyTransactionEvent);
    await this.utils.applyTransaction({ emit }, this.host.transactionGetterHelper, transaction);
  }

  private commit(block: BlockModel): void {
    const { height } = block;
    const taken = new Set(block.transactions.map(({ transaction }) => transaction.signature));
    const expired = [...this.pool.expiredAt(height)].filter(({ signature }) => !taken.has(signature));
    const gone = [...taken, ...expired.map(({ signature }) => signature)];
    this.store.atomically(() => {
      this.state.save(height, height - this.config.maxApplyAndConfirmedBlockHeightDiff);
      this.blocks.save(block, this.bookings.notes.applied);
      this.pool.forgetSaved(gone);
      this.pool.saveExpired(expired);
      this.blobs.keep(block.transactions.map(({ transaction }) => transaction));
      this.blobs.release(expired);
    });
    this.state.settle();
    for (const signature of gone) this.pool.drop(signature);
  }
}

/** The transactions and all that they carry, down to the deepest level that the chain allows. */
function withCarried(transactions: readonly Transaction[], depth = MAX_DEPTH): readonly Transaction[] {
  const carried = transactions.flatMap((transaction) => transaction.carried);
  return carried.length && depth ? [...transactions, ...withCarried(carried, depth - 1)] : transactions;
}
