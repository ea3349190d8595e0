import type { BlockGetterHelper } from '#chain-core/host/host-modules';
import type { BlockModel } from '#chain-core/model/blocks/block-models';
import type { ChainConfig } from '#chain-core/model/config/chain-config';
import { TimeHelper } from '#chain-core/model/config/time-helper';
import { ensure, moduleExceptions } from '#chain-core/model/errors/refusals';
import { EasyMap } from '#toolkit/collections';
import { cacheGetter } from '#toolkit/members';
import { Injectable } from '#toolkit/module-store';
import { BlockHelper } from './block-helper';
import { hasRulesOf } from './dunmore-versions';
import { addressKey, assignSlots, seedOf, windowOf, windowStart, type SlotGrid } from './slots';

const { ArgumentIllegalException } = moduleExceptions('BLOCK', 'BlockGeneratorCalculator');

type Place = Pick<BlockModel, 'timestamp' | 'height'>;

export interface ScheduleOptions {
  /**
   * The end of the search: no later slot is returned. If undefined, `calcGenerateBlockDelegateGenerator` never ends.
   */
  readonly toTimestamp?: number;
  readonly blockGetterHelper?: BlockGetterHelper;
  /** Starts with the window of `toTimestamp`, so only that window's missed slots are recorded. */
  readonly ignoreOfflineGeneraters?: boolean;
  /** Returns only every n-th slot, and the one at `toTimestamp`. */
  readonly yieldSkip?: number;
  /** Blocks that the host may not have yet, by height. */
  readonly blockCache?: Readonly<Record<number, BlockModel>>;
  /**
   * On chains with delegates, called for each window that the search passes. May throw to stop the search: a forged
   * timestamp in the far future must not keep the node busy.
   */
  readonly onWindowPassed?: (window: number, offline: readonly string[]) => void;
}

/** A time at which this account may make one block. */
export class GeneratorSlot {
  constructor(
    readonly address: string,
    readonly timestamp: number,
    /**
     * The accounts that missed their slots before this one, by window. The map grows while the schedule continues.
     * Undefined on the home chain.
     */
    readonly roundOfflineGeneratersReadonlyMap?: ReadonlyMap<number, readonly string[]>,
  ) {}

  /**
   * `roundOfflineGeneratersReadonlyMap` in the form in which blocks store it. Computed only at the first read, so slots
   * that are missed later don't appear.
   */
  @cacheGetter
  get roundOfflineGeneratersHashMap(): Readonly<Record<string, string>> | undefined {
    const map = this.roundOfflineGeneratersReadonlyMap;
    return map && Object.fromEntries([...map].map(([window, addresses]) => [window, addresses.join(',')]));
  }
}

/** Calculates who must make the block of each slot. */
@Injectable('blockGeneratorCalculator', { dependencies: ['config', TimeHelper, BlockHelper] })
export class BlockGeneratorCalculator {
  constructor(
    private readonly config: ChainConfig,
    private readonly timeHelper: TimeHelper,
    private readonly blockHelper: BlockHelper,
  ) {}

  /** The slots after the block, in order. The options can leave some out. */
  async *calcGenerateBlockDelegateGenerator(
    lastBlock: Place,
    options: ScheduleOptions = {},
  ): AsyncGenerator<GeneratorSlot, void> {
    const { toTimestamp = Infinity, yieldSkip = 1, onWindowPassed } = options;
    const { forgeInterval } = this.config;
    const round = await this.readRound(lastBlock, options);
    const { grid, keyOf } = round;
    const offline = this.config.generation.delegates ? new EasyMap<number, string[]>(() => []) : undefined;
    let cursor = lastBlock.timestamp + forgeInterval;
    if (options.ignoreOfflineGeneraters) {
      if (!Number.isSafeInteger(toTimestamp)) {
        throw new RangeError('toTimestamp must be an integer, when you ignore Offline Generaters.');
      }
      const target = windowOf(toTimestamp, grid);
      if (target > windowOf(cursor, grid)) cursor = windowStart(target, grid);
    }

    for (let skipped = 0; cursor <= toTimestamp;) {
      const window = windowOf(cursor, grid);
      const end = windowStart(window + 1, grid);
      const candidates = await this.candidatesOf(window, round);
      const isWhole = cursor === windowStart(window, grid);
      ensure(candidates.length > 0 || !isWhole, 'INVALID_BLOCK_GENERATOR', {
        reason: `nobody can forge in window ${window} after height ${lastBlock.height}`,
      });
      while (cursor < end && candidates.length > 0) {
        for (const address of assignSlots(candidates, (end - cursor) / forgeInterval, keyOf)) {
          const isWanted = ++skipped >= yieldSkip || cursor === toTimestamp;
          if (isWanted) {
            skipped = 0;
            const timestamp = this.timeHelper.getTimestampBySlotNumber(
              this.timeHelper.getSlotNumberByTimestamp(cursor),
            );
            yield new GeneratorSlot(address, timestamp, offline);
          }
          offline?.forceGet(window).push(address);
          cursor += forgeInterval;
          if (cursor > toTimestamp) return;
        }
      }
      // Without candidates, nobody can forge in the rest of the window.
      cursor = end;
      if (offline) onWindowPassed?.(window, offline.get(window) ?? []);
    }
  }

  /** The slot that begins at `toTimestamp`. */
  async calcGenerateBlockDelegate(
    lastBlock: Place,
    options: ScheduleOptions & { readonly toTimestamp: number },
  ): Promise<GeneratorSlot> {
    // The home chain doesn't record missed slots, so the search can begin with the last window.
    const ignoreOfflineGeneraters = options.ignoreOfflineGeneraters ?? !this.config.generation.delegates;
    const slots = this.calcGenerateBlockDelegateGenerator(lastBlock, { ...options, ignoreOfflineGeneraters });
    for await (const slot of slots) if (slot.timestamp === options.toTimestamp) return slot;
    throw new Error();
  }

  /** Finds the forger of a slot, by default the next one. Fast, because it doesn't go through earlier windows. */
  async fastCalcGenerateBlockDelegate(
    lastBlock: Place,
    options: Pick<ScheduleOptions, 'toTimestamp' | 'blockGetterHelper'> & {
      readonly nowTimestamp?: number;
    } = {},
  ): Promise<{ address: string; timestamp: number }> {
    const { blockGetterHelper, nowTimestamp } = options;
    const toTimestamp =
      options.toTimestamp ??
      this.timeHelper.getTimestampBySlotNumber(this.timeHelper.getNextSlotNumberByTimestamp(nowTimestamp));
    if (lastBlock.timestamp >= toTimestamp) {
      throw new ArgumentIllegalException(
        `lastblock timestamp(${lastBlock.timestamp}) should not be greater than toTimestamp(${toTimestamp})`,
      );
    }
    const { address, timestamp } = await this.calcGenerateBlockDelegate(lastBlock, {
      toTimestamp,
      blockGetterHelper,
      ignoreOfflineGeneraters: true,
    });
    return { address, timestamp };
  }

  // The home chain has generators in place of delegates.
  readonly calcGenerateBlockGeneratorIterator = this.calcGenerateBlockDelegateGenerator.bind(this);
  readonly calcGenerateBlockGenerator = this.calcGenerateBlockDelegate.bind(this);
  readonly fastCalcGenerateBlockGenerator = this.fastCalcGenerateBlockDelegate.bind(this);

  /** The slot right after the block. The host need not have the block yet. */
  async calcNextBlockGenerator(block: BlockModel): Promise<GeneratorSlot> {
    return this.calcGenerateBlockDelegate(block, {
      toTimestamp: block.timestamp + this.config.forgeInterval,
      blockCache: { [block.height]: block },
    });
  }

  /** @param height of the last block. On Dunmore, version 4 changed the numbers by which forgers are sorted. */
  getAddressSeedMap(seed: number, height = Infinity): EasyMap<string, number> {
    const isReduced = hasRulesOf(4, height, this.config);
    return new EasyMap((address) => addressKey(address, seed, isReduced));
  }

  /** Reads what the schedule after the block depends on, except earlier rounds: see `candidatesOf`. */
  private async readRound(lastBlock: Place, { blockGetterHelper: getter, blockCache = {} }: ScheduleOptions) {
    const { height } = lastBlock;
    const { blockPerRound, forgeInterval } = this.config;
    const read = async (at: number) =>
      blockCache[at] ?? (await this.blockHelper.forceGetBlockByHeight(at, getter));

    const roundEnd = await read(Math.max(1, height - (height % blockPerRound)));
    const grid: SlotGrid = { reference: roundEnd.timestamp, blockPerRound, forgeInterval };
    const last = await read(height);
    /** The accounts that have already had a turn, by window. On the home chain, only those that made a block. */
    const served = new EasyMap<number, Set<string>>(() => new Set());
    for (let at = height; at % blockPerRound > 0; at--) {
      const block = await read(at);
      const forger = this.blockHelper.addressOf(block.generatorPublicKeyBuffer);
      served.forceGet(windowOf(block.timestamp, grid)).add(forger);
      if (!this.config.generation.delegates) continue;
      for (const [window, addresses] of block.roundOfflineGeneratersReadonlyMap) {
        for (const address of addresses) served.forceGet(window).add(address);
      }
    }

    const keys = this.getAddressSeedMap(seedOf(last[this.blockHelper.rules.seedBuffer]), height);
    return {
      grid,
      served,
      height,
      getter,
      round: this.blockHelper.calcRoundByHeight(roundEnd.height + 1),
      elected: this.nextRoundOf(roundEnd),
      keyOf: (address: string) => keys.forceGet(address),
    };
  }

  private async candidatesOf(
    window: number,
    { served, elected, round, height, getter }: Awaited<ReturnType<typeof this.readRound>>,
  ): Promise<string[]> {
    const { generation, blockPerRound, genesisBlock } = this.config;
    // If a round isn't complete after its first window, chains with delegates continue it with the forgers of an
    // earlier round, one round further back for each window, and with the elected ones if those are too few. Once this
    // leads to round 1, all chains take the forgers listed in the genesis block.
    const earlier = round - window;
    let candidates = elected;
    if (window > 0 && earlier <= 1) candidates = this.nextRoundOf(genesisBlock as BlockModel);
    else if (window > 0 && generation.delegates) {
      const forgers = new Set<string>();
      const end = Math.min(this.blockHelper.calcRoundEndHeight(earlier), height);
      for (let at = this.blockHelper.calcRoundStartHeight(earlier); at <= end; at++) {
        forgers.add(await this.blockHelper.forceGetBlockGeneratorAddressByHeight(at, getter));
      }
      candidates = [...forgers];
      if (forgers.size < blockPerRound) candidates = [...new Set([...candidates, ...elected])];
    }
    return candidates.filter((address) => !served.get(window)?.has(address));
  }

  private nextRoundOf({ height, asset }: BlockModel): string[] {
    const round = height === 1 ? asset.genesisAsset! : asset.roundLastAsset!;
    return round[this.blockHelper.rules.nextRound].map(({ address }) => address);
  }
}
