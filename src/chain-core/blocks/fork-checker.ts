import type { BlockGetterHelper } from '#chain-core/host/host-modules';
import type { BlockModel } from '#chain-core/model/blocks/block-models';
import type { ChainConfig } from '#chain-core/model/config/chain-config';
import { ensure, refusal } from '#chain-core/model/errors/refusals';
import { MessageModel } from '#chain-core/model/wire/message-model';
import { Injectable } from '#toolkit/module-store';
import { BlockHelper } from './block-helper';
import { logStep } from './log';
import type { BlockPlotChecker, BlockSummary } from './plot-checker';

/** A node's reaction to a peer's block. */
export enum BlockPlot {
  /** Keeps its own chain. */
  KEEP = 'KEEP',
  /** Goes back to the given height, and follows the other chain from there. */
  FORK = 'FORK',
  /** Accepts the block: it belongs to the node's chain, or continues it. */
  MERGE = 'MERGE',
  /**
   * Undecided: the blocks have the same height, but different parents. All blocks since the fork are compared. If the
   * fork is too old for that, the node keeps its own chain.
   */
  PUZZLED = 'PUZZLED',
}

export interface PlotCheckerResult {
  readonly plot: BlockPlot;
  readonly height?: number;
  readonly blockPlotChecker?: BlockPlotChecker;
}

export interface BlockPlotResult {
  readonly plot: BlockPlot;
  readonly height: number;
  readonly block?: BlockModel;
}

interface ChainEnd {
  readonly pc: BlockPlotChecker;
  readonly blockGetterHelper?: BlockGetterHelper;
}

/** A peer's chain, as far as this service needs it. */
export interface PeerChain {
  toBlockGetterHelper(options: { readonly maxHeight: number }): BlockGetterHelper;
}

interface PeerGroup {
  addChainChannels(channel: PeerChain): unknown;
}

/** Decides between this node's chain and another one. Changes neither. */
@Injectable('blockForkChecker', { dependencies: [BlockHelper, 'config'] })
export class BlockForkChecker {
  constructor(
    private readonly blockHelper: BlockHelper,
    private readonly config: ChainConfig,
  ) {}

  /** If the block is accepted during a replay, its peer also becomes a source of blocks. */
  async checkNewBlockFromChainChannel(
    newBlock: BlockModel,
    chainChannel: PeerChain,
    localGetter = this.blockHelper.blockGetterHelper,
  ): Promise<BlockPlotResult> {
    const otherGetter = chainChannel.toBlockGetterHelper({ maxHeight: newBlock.height });
    const result = await this.checkNewBlock(newBlock, otherGetter, localGetter);
    if (result.plot === BlockPlot.MERGE) {
      const replay = await this.blockHelper.getCurrentReplayingBlockInfo(localGetter);
      const group = replay?.chainChannelGroup as PeerGroup | undefined;
      await group?.addChainChannels(chainChannel);
    }
    return result;
  }

  async checkNewBlock(
    newBlock: BlockModel | BlockPlotChecker,
    otherGetter: BlockGetterHelper,
    localGetter = this.blockHelper.blockGetterHelper,
  ): Promise<BlockPlotResult> {
    const { blockHelper } = this;
    const last = await blockHelper.getLastBlock(localGetter);
    const ours = blockHelper.parseBlockToPlotChecker(last);
    const theirs =
      newBlock instanceof MessageModel ? blockHelper.parseBlockToPlotChecker(newBlock) : newBlock;
    const keep = { plot: BlockPlot.KEEP, height: ours.height, block: last };
    const merge = {
      plot: BlockPlot.MERGE,
      height: theirs.height,
      block: blockHelper.getBlockFromPlotChecker(theirs),
    };
    const fork = (height: number, block?: BlockModel) => ({ plot: BlockPlot.FORK, height, block });

    const { plot, height } = await this.checkBlockGetterPlot(ours, localGetter, theirs, otherGetter);
    if (plot === BlockPlot.MERGE) return merge;
    if (plot === BlockPlot.KEEP) return keep;
    if (height !== undefined) return fork(height, height === ours.height ? last : undefined);
    const common = await this.findNearestSameBlock(ours.height - 1, localGetter, otherGetter);
    if (plot === BlockPlot.FORK) return fork(common.height, common);

    // Without this limit, a forged chain could make the node read all blocks of its own chain.
    if (ours.height - common.height > this.config.maxApplyAndConfirmedBlockHeightDiff) return keep;
    const ourRun: BlockPlotChecker[] = [];
    const theirRun: BlockPlotChecker[] = [];
    for (let at = common.height + 1; at <= Math.max(ours.height, theirs.height); at++) {
      if (at <= theirs.height) theirRun.push(await this.recordAt(at, otherGetter));
      if (at <= ours.height) ourRun.push(await this.recordAt(at, localGetter));
    }
    const winner = this.checkSameHeightBlockListPlot_(ourRun, theirRun);
    if (winner === BlockPlot.KEEP) return keep;
    if (winner === BlockPlot.FORK) return fork(common.height, common);
    console.warn(`should not happen. pc1 and pc2 are puzzled. should not 'MERGE'!`);
    return merge;
  }

  /** Returns a summary without a reference to its block: the blocks of a long run could fill the memory. */
  private async recordAt(height: number, getter?: BlockGetterHelper): Promise<BlockPlotChecker> {
    const block = await this.blockHelper.forceGetBlockByHeight(height, getter);
    return this.blockHelper.parseNewBlockToPlotChecker(summaryOf(block));
  }

  // Comparing

  async checkBlockGetterPlot(
    ours: BlockPlotChecker,
    localGetter: BlockGetterHelper | undefined,
    theirs: BlockPlotChecker,
    otherGetter: BlockGetterHelper,
  ): Promise<PlotCheckerResult> {
    const [local, other] = await Promise.all([
      this.getBlockPlotCheckerEnd_(localGetter, ours),
      this.getBlockPlotCheckerEnd_(otherGetter, theirs),
    ]);
    const keep = { plot: BlockPlot.KEEP, height: ours.height, blockPlotChecker: ours };
    const merge = { plot: BlockPlot.MERGE, height: theirs.height, blockPlotChecker: theirs };
    if (local.pc.height > other.pc.height) {
      const { plot } = await this.checkBlockGetterPlotEnd(other.pc, local.pc, local.blockGetterHelper);
      return plot === BlockPlot.MERGE ? merge : keep;
    }
    const result = await this.checkBlockGetterPlotEnd(local.pc, other.pc, other.blockGetterHelper);
    if (result.plot === BlockPlot.KEEP) return keep;
    if (result.plot === BlockPlot.MERGE) return merge;
    return result;
  }

  /** @param upperGetter reads the chain of `upper`. */
  async checkBlockGetterPlotEnd(
    lower: BlockPlotChecker,
    upper: BlockPlotChecker,
    upperGetter?: BlockGetterHelper,
  ): Promise<PlotCheckerResult> {
    const { height } = lower;
    const merge = { plot: BlockPlot.MERGE, height: upper.height, blockPlotChecker: upper };
    const keep = { plot: BlockPlot.KEEP, height, blockPlotChecker: lower };
    if (height > upper.height) return keep;
    if (height < upper.height) {
      const signature =
        height === upper.height - 1
          ? upper.previousBlockSignature
          : await this.blockHelper.forceGetBlockSignatureByHeight(height, upperGetter);
      return signature === lower.signature ? merge : { plot: BlockPlot.FORK };
    }
    if (lower.signature === upper.signature) return merge;
    if (lower.previousBlockSignature !== upper.previousBlockSignature) return { plot: BlockPlot.PUZZLED };
    const plot = this.checkSameHeightBlockPlot_(lower, upper);
    if (plot === BlockPlot.MERGE) return merge;
    return plot === BlockPlot.KEEP ? keep : { plot, height: height - 1 };
  }

  /**
   * The earlier block wins. If both have the same time and parent, participation, transactions, fees and signature
   * decide.
   */
  checkSameHeightBlockPlot_(ours: BlockPlotChecker, theirs: BlockPlotChecker): BlockPlot {
    const { KEEP, FORK, MERGE } = BlockPlot;
    if (ours.timestamp !== theirs.timestamp) return ours.timestamp > theirs.timestamp ? FORK : KEEP;
    if (ours.previousBlockSignature !== theirs.previousBlockSignature) return FORK;
    if (ours.blockParticipation !== theirs.blockParticipation) {
      return ours.blockParticipation > theirs.blockParticipation ? KEEP : FORK;
    }
    // If our block has fewer transactions, it can still win by its fees.
    if (ours.numberOfTransactions > theirs.numberOfTransactions) return KEEP;
    if (ours.totalFee !== theirs.totalFee) return ours.totalFee > theirs.totalFee ? KEEP : FORK;
    if (ours.signature === theirs.signature) return MERGE;
    return ours.signature > theirs.signature ? KEEP : FORK;
  }

  checkSameHeightBlockListPlot_(
    ours: readonly BlockPlotChecker[],
    theirs: readonly BlockPlotChecker[],
  ): BlockPlot {
    const [run, otherRun] = [ours, theirs].map((list) =>
      this.blockHelper.parseBlockPlotCheckerListToPlotChecker(list),
    );
    return this.checkSameHeightBlockPlot_(run, otherRun);
  }

  /**
   * Finds the last block of a chain, including blocks that this node is replaying or making. Peers don't report such
   * blocks.
   */
  async getBlockPlotCheckerEnd_(
    getter: BlockGetterHelper | undefined,
    pc: BlockPlotChecker,
  ): Promise<ChainEnd> {
    const { blockHelper } = this;
    let end: ChainEnd = { pc, blockGetterHelper: getter };
    const replay = getter && (await blockHelper.getCurrentReplayingBlockInfo(getter));
    if (replay) {
      const { blockGetterHelper } = replay;
      const last = await blockHelper.getLastBlock(blockGetterHelper);
      end = { pc: blockHelper.parseBlockToPlotChecker(last), blockGetterHelper };
    }
    const generated = getter && (await blockHelper.getCurrentGenerateBlock(getter));
    if (!generated) return end;
    return { ...end, pc: blockHelper.parseNewBlockToPlotChecker(summaryOf(generated)) };
  }

  // Searching

  /**
   * Finds the last common block of both chains: searches the round of `height` first, then compares the hashes of
   * earlier rounds.
   */
  async findNearestSameBlock(
    height: number,
    localGetter: BlockGetterHelper | undefined,
    otherGetter: BlockGetterHelper,
  ): Promise<BlockModel> {
    ensure(height >= 1, 'GENESIS_BLOCK_MAYBE_NO_EQUAL', {});
    const { blockHelper } = this;
    const { blockPerRound } = this.config;
    const previousEnd = blockHelper.calcRoundEndHeight(blockHelper.calcRoundByHeight(height) - 1);
    const near = await this.findNearestSameBlockInOneRound(height, previousEnd, localGetter, otherGetter);
    if (near) return near;

    const hashAt = async (end: number, getter: BlockGetterHelper | undefined) => {
      const { asset } = await blockHelper.forceGetBlockByHeight(end, getter);
      return asset.roundLastAsset?.[blockHelper.rules.roundHash];
    };
    let end = previousEnd;
    while (end > 1 && (await hashAt(end, localGetter)) !== (await hashAt(end, otherGetter))) {
      end -= blockPerRound;
    }
    const wrong = end + blockPerRound;
    logStep(
      `链上链于 ${wrong} 高度的轮次出错，所以从这里开始往回查询58个块能发现分叉 (上一个轮的轮末块也要判断)`,
    );
    const found = await this.findNearestSameBlockInOneRound(wrong, end, localGetter, otherGetter);
    if (!found) throw refusal('FAILED_TO_FIND_NEAREST_SAME_BLOCK_IN_ONE_ROUND');
    return found;
  }

  /** Searches down to `to - 1`. */
  async findNearestSameBlockInOneRound(
    from: number,
    to: number,
    localGetter: BlockGetterHelper | undefined,
    otherGetter: BlockGetterHelper,
  ): Promise<BlockModel | undefined> {
    for (let height = from; height >= to - 1; height--) {
      const theirs = await this.blockHelper.forceGetBlockByHeight(height, otherGetter);
      const ours = await this.blockHelper.forceGetBlockByHeight(height, localGetter);
      if (ours.signature === theirs.signature) return ours;
      ensure(height !== 1, 'GENESIS_BLOCK_NOT_MATCH', {});
    }
    return undefined;
  }
}

/** Leaves out an empty signature: with it, a block that this node is still making would lose every tie. */
function summaryOf(block: BlockModel): BlockSummary {
  const { height, timestamp, blockParticipation, numberOfTransactions, totalFee } = block;
  const { previousBlockSignature, signature } = block;
  return {
    height,
    timestamp,
    blockParticipation,
    numberOfTransactions,
    totalFee,
    previousBlockSignature,
    signature: signature || undefined,
  };
}
