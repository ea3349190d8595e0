/*
 * Recomputes from this node's chain what a block claims, and throws at the first difference. The
 * checks cover its link to the previous block, its forger's slot, the hashes in its `asset` and
 * the elected forgers of the next round. Each method stands alone and keeps no state, so the
 * caller decides which checks apply to a block and in what order they run. The callers' `Wording`
 * shapes many of the refusal texts, while the comparisons themselves stay the same.
 */
import type { AccountGetterHelper, BlockGetterHelper } from '#chain-core/host/host-modules';
import { HostHelpers } from '#chain-core/host/host-helpers';
import type { BlockModel } from '#chain-core/model/blocks/block-models';
import type { ChainConfig } from '#chain-core/model/config/chain-config';
import { TimeHelper } from '#chain-core/model/config/time-helper';
import { ensure } from '#chain-core/model/errors/refusals';
import { Injectable } from '#toolkit/module-store';
import { BlockHelper } from './block-helper';
import { BlockGeneratorCalculator, type GeneratorSlot } from './generator-schedule';
import { mismatch, type Mismatch, type Wording } from './wordings';

/**
 * The values are message texts that are handed to the host's `chainBlockFork`, so changing one
 * changes what hosts receive.
 */
export enum BlockForkReason {
  DIFFERENT_PRE_BLOCK_SIGNATURE = 'the previous block signature is inconsistent',
  GENERATE_BLOCK_FAIL = 'generate block fail',
  REPLY_BLOCK_FAIL = 'reply block fail',
}

export function ensureSame(isSame: boolean, detail: Mismatch): void {
  ensure(isSame, 'NOT_MATCH', { ...detail });
}

/** Refuses a block's field if this node computes another value. */
export function compareField(name: string, given: unknown, computed: unknown): void {
  // Strict equality without conversion: '1' and 1 differ, while a field that is undefined on both
  // sides passes.
  if (given === computed) return;
  ensureSame(false, mismatch(`${name} ${given as string}`, `${name} ${computed as string}`));
}

/** Compares what a block says about its chain with the chain of this node. */
@Injectable('chainComparer', {
  dependencies: ['config', BlockHelper, TimeHelper, BlockGeneratorCalculator, HostHelpers],
})
export class ChainComparer {
  constructor(
    private readonly config: ChainConfig,
    private readonly blockHelper: BlockHelper,
    private readonly timeHelper: TimeHelper,
    private readonly blockGeneratorCalculator: BlockGeneratorCalculator,
    private readonly hosts: HostHelpers,
  ) {}

  // The place in the chain

  /** @param fork is told if the block continues another chain. */
  async comparePrevious(
    block: BlockModel,
    previous: BlockModel,
    wording: Wording,
    fork?: BlockGetterHelper,
  ): Promise<void> {
    const { previousBlockSignature: given, height, timestamp } = block;
    const continues = given === previous.signature;
    // The fork is reported before the refusal below, which would otherwise end the method first.
    // The report is awaited, so if it fails, its error replaces the mismatch.
    if (!continues) await fork?.chainBlockFork(block, BlockForkReason.DIFFERENT_PRE_BLOCK_SIGNATURE);
    ensureSame(continues, wording.previous(given, previous.signature, height));
    const slot = this.timeHelper.getSlotNumberByTimestamp(timestamp);
    // Slots are compared, not raw timestamps, although the refusal quotes the timestamps. A
    // slightly later timestamp is therefore not enough: the block must reach the slot that follows
    // the previous block's.
    const isLater = slot >= this.timeHelper.getNextSlotNumberByTimestamp(previous.timestamp);
    ensure(isLater, 'PROP_SHOULD_GT_FIELD', {
      prop: `timestamp ${timestamp}`,
      target: 'block',
      field: `lastBlock timestamp ${previous.timestamp}`,
    });
  }

  /**
   * Refuses a block made in another forger's slot. On chains with delegates, the returned slot also knows who missed
   * the slots before it.
   */
  async compareGenerator(
    block: BlockModel,
    previous: BlockModel,
    { blank }: Wording,
    onWindowPassed: (window: number, offline: readonly string[]) => void,
    blockGetterHelper?: BlockGetterHelper,
  ): Promise<GeneratorSlot> {
    const { timestamp, height } = block;
    const { timeHelper } = this;
    // The schedule runs from the previous block to this block's timestamp, so `previous` must be
    // the direct predecessor. `onWindowPassed` is handed on to the calculator, not called here.
    const slot = await this.blockGeneratorCalculator.calcGenerateBlockDelegate(previous, {
      toTimestamp: timestamp,
      blockGetterHelper,
      onWindowPassed,
    });
    const actual = this.blockHelper.addressOf(block.generatorPublicKeyBuffer);
    const spaced = (value: unknown) => `${blank}${value as string}${blank}`;
    // The arguments are evaluated before `ensure` runs, so this text is built for valid blocks
    // too. Anything put into it must not throw for them.
    ensure(slot.address === actual, 'INVALID_BLOCK_GENERATOR', {
      reason:
        `lastBlock.timestamp: ${previous.timestamp} lastBlock.height: ${previous.height}` +
        `, block.timestamp: ${timestamp} curTime: ${timeHelper.getTimeByTimestamp(timestamp)}` +
        ` 该区块的打块人校验不通过，区块signature：${block.signature} height: ${height}` +
        ` 当前slot为${blank}${timeHelper.getSlotNumberByTimestamp(timestamp)}` +
        `，当前应该由委托人${spaced(slot.address)}打块，实际是由${spaced(actual)}打块，校验无法通过`,
    });
    return slot;
  }

  // Checks of a block's `asset`: hashes, and the forgers of the next round

  async compareRoundHash(
    height: number,
    given: string,
    wording: Wording,
    getter?: BlockGetterHelper,
  ): Promise<void> {
    const computed = await this.blockHelper.calcChainOnChainHash(height, getter);
    ensureSame(given === computed, wording.roundHash(given, computed));
  }

  /** Compares the next round's forgers, their order, and the votes or entities with which they were elected. */
  async compareNextRound(block: BlockModel, wording: Wording, given?: BlockGetterHelper): Promise<void> {
    const { delegates } = this.config.generation;
    // The two generations elect through different host methods, and the getter is asked for the
    // one that is called below.
    const getter = this.hosts.blockGetterWith(
      delegates ? 'getNewForgingDelegates' : 'getNextRoundGenerators',
      given,
    );
    // This is the last block of the getter's chain, not the block being checked, whose forger is
    // passed to the election separately.
    const lastBlock = await getter.getLastBlock();
    // Votes are turned into strings because the weights are compared strictly below: a vote of 5
    // must become '5' to equal a listed equity of '5'.
    const computed = delegates
      ? (await getter.getNewForgingDelegates(lastBlock, block.generatorPublicKey)).map(
          ({ address, vote }) => ({ address, equity: String(vote) }),
        )
      : await getter.getNextRoundGenerators(lastBlock, block.generatorPublicKey);
    const list = this.blockHelper.rules.nextRound;
    // The caller must pass a block that has `roundLastAsset`. The assertion checks nothing at run
    // time.
    const listed = block.asset.roundLastAsset![list];
    const check = (isSame: boolean, to: string, be: string) =>
      ensureSame(isSame, mismatch(to, be, wording.nextRoundTarget));
    // Comes before the loop, which goes by the computed list: if the block listed fewer forgers,
    // `listed[i]` would be undefined there.
    check(listed.length === computed.length, ...wording.nextRoundLength(listed.length, computed.length));

    const weight = delegates ? 'equity' : 'numberOfForgeEntities';
    const weightOf = (entry: object) => (entry as Record<string, string | number>)[weight];
    // Entries are matched by position, so the order counts as well: a listed [A, B] against a
    // computed [B, A] is refused at index 0.
    for (const [i, expected] of computed.entries()) {
      const entry = listed[i];
      const named = ({ address }: { address: string }) => `${list} index ${i} address ${address}`;
      check(entry.address === expected.address, named(entry), named(expected));
      // Both texts can use the listed entry's name, since the addresses are known to be equal by
      // now. They differ in the weight alone.
      const weighed = (one: object) => `${named(entry)} ${weight} ${weightOf(one)}`;
      check(weightOf(entry) === weightOf(expected), weighed(entry), weighed(expected));
    }
  }

  /**
   * Compares the hash over the changes of balances by a block of the home chain. Rewards don't count. A block without
   * changes has no hash.
   */
  async compareAssetChange(
    height: number,
    given: string | undefined,
    getter?: AccountGetterHelper,
  ): Promise<void> {
    const helper = this.hosts.get('accountGetterHelper', getter);
    const computed = this.blockHelper.calcAssetChangeHash(await helper.getAccountsAssetsChange(height));
    // An empty hash counts as absent, so it matches a block without changes. A hash given for such
    // a block is refused, and so is a missing one where balances did change.
    compareField('assetChangeHash', given || undefined, computed);
  }
}
