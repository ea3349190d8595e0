/*
 * Gathers the arithmetic of blocks and rounds behind one injectable service: signature checks,
 * block summaries, round hashes, weights, ranking and the division of rewards. Heights, rounds and
 * stored blocks come from the inherited `BlockLookup`, and what differs between generations comes
 * from `rules` or from checks of the config. Amounts are calculated as bigints, so large balances
 * stay exact, and divisions are left to the reward functions. The state it keeps itself is a pair
 * of maps that link stored blocks to their checkers.
 */
import { sha256 } from '@noble/hashes/sha2.js';
import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js';
import type { AssetsChange, BlockGetterHelper } from '#chain-core/host/host-modules';
import { HostHelpers } from '#chain-core/host/host-helpers';
import { BaseHelper } from '#chain-core/model/accounts/field-validators';
import { verifySignatures } from '#chain-core/model/accounts/signature-pairs';
import type { BlockModel } from '#chain-core/model/blocks/block-models';
import type { ChainConfig } from '#chain-core/model/config/chain-config';
import { ensure } from '#chain-core/model/errors/refusals';
import { EasyWeakMap } from '#toolkit/collections';
import { toBigInt, type IntegerLike } from '#toolkit/exact-numbers';
import { Injectable } from '#toolkit/module-store';
import { BlockLookup } from './block-lookup';
import { blockRules, rankCandidates, type Ranked } from './block-rules';
import { hasRulesOf } from './dunmore-versions';
import { BlockPlotChecker, combineRun, type BlockSummary } from './plot-checker';
import {
  paysFees,
  shareAmongVoters,
  splitWithHolders,
  splitWithVoters,
  votingShare,
  type Earnings,
  type ShareEntityHolder,
  type VoterEquity,
} from './rewards';

/** Calculations and lookups for blocks and rounds. */
@Injectable('blockHelper', { dependencies: ['config', BaseHelper, HostHelpers] })
export class BlockHelper extends BlockLookup {
  /**
   * Field initialisers run after `super` returns, so `this.config` is set by then. The rules name
   * the round asset's hash fields and steer the ranking.
   */
  readonly rules = blockRules[this.config.generation.name];
  /**
   * Keyed by the block object, not by its signature: an equal copy of a block gets a checker of
   * its own.
   */
  private readonly checkers = new EasyWeakMap((block: BlockModel) => new BlockPlotChecker(block));
  /**
   * The way back from checker to block. Entries are weak, so one lasts no longer than its checker.
   */
  private readonly blocks = new WeakMap<BlockPlotChecker, BlockModel>();

  constructor(
    config: ChainConfig,
    private readonly baseHelper: BaseHelper,
    hosts: HostHelpers,
  ) {
    super(config, hosts);
  }

  // Signatures and version

  /** The signature covers the figures about the transactions, such as their hash, but not the transactions. */
  async verifyBlockSignature(block: BlockModel, { taskLabel = 'Block' } = {}): Promise<void> {
    const message = {
      publicKey: block.generatorPublicKeyBuffer,
      signature: block.signatureBuffer,
      secondPublicKey: block.generatorSecondPublicKeyBuffer,
      signSignature: block.signSignatureBuffer,
      // The first flag is true for the generator's signature and false for the second one. Whoever
      // signs a block must pass the same flags, or the check fails.
      getBytes: (isSecond: boolean) => block.getBytes(!isSecond, true, true),
    };
    // A failed check throws, which reaches the caller as a rejected promise because the method is
    // async.
    verifySignatures(message, taskLabel);
  }

  /** Despite its name, returns a digest of the block with its transactions. */
  generateSignature(block: BlockModel): string {
    return bytesToHex(sha256(block.getBytes(true, true)));
  }

  isValidSignature(signature: unknown): boolean {
    return this.baseHelper.isValidSignature(signature);
  }

  /** Refuses a block whose version is newer than the chain's. */
  verifyBlockVersion({ version }: Pick<BlockModel, 'version'>, config: ChainConfig = this.config): void {
    // An older or equal version passes: a chain of version 1 accepts 1 and refuses 2.
    ensure(version <= config.version, 'NOT_MATCH', {
      to_compare_prop: `block version ${version}`,
      be_compare_prop: `blockChain version ${config.version}`,
      to_target: 'block',
      be_target: 'config',
    });
  }

  // Plot checkers

  /** Returns the same checker at each call with the same block object. */
  parseBlockToPlotChecker(block: BlockModel): BlockPlotChecker {
    const checker = this.checkers.forceGet(block);
    // Without this entry, `getBlockFromPlotChecker` could not find the block again.
    this.blocks.set(checker, block);
    return checker;
  }

  /**
   * Gives undefined for checkers made by `parseNewBlockToPlotChecker`, which are not recorded.
   */
  getBlockFromPlotChecker(checker: BlockPlotChecker): BlockModel | undefined {
    return this.blocks.get(checker);
  }

  /** Returns a new checker at each call, because a block that is being made still changes. */
  parseNewBlockToPlotChecker(block: BlockSummary): BlockPlotChecker {
    return new BlockPlotChecker(block);
  }

  parseBlockPlotCheckerListToPlotChecker(run: readonly BlockPlotChecker[]): BlockPlotChecker {
    return combineRun(run);
  }

  async getCurrentProcessingBlockPlotChecker(
    getter?: BlockGetterHelper,
  ): Promise<BlockPlotChecker | undefined> {
    // A block being made goes before one being replayed. It gets a fresh checker, while a replayed
    // block can share the stored one.
    const generated = await this.getCurrentGenerateBlock(getter);
    if (generated) return this.parseNewBlockToPlotChecker(generated);
    const replay = await this.getCurrentReplayingBlockInfo(getter);
    // Falls back to the current block while no replaying block is set, and gives undefined if no
    // replay is going on.
    return replay && this.parseBlockToPlotChecker(replay.replayingBlock ?? replay.currentBlock);
  }

  // Hashes

  /** The hash that ties the last block of a round to the signatures of all blocks before it. */
  async calcChainOnChainHash(height: number, getter?: BlockGetterHelper): Promise<string> {
    const hash = sha256.create();
    // Starts at the last block of the round before. With rounds of four, height 8 gives 5 - 1 = 4.
    // In the first round 1 - 1 is 0, so `|| 1` starts at the genesis block.
    const start = this.calcRoundStartHeightByHeight(height) - 1 || 1;
    if (start !== 1) {
      // This block must be a round end, since its round asset holds the hash that links the
      // rounds. The field read depends on the generation.
      const { asset } = await this.forceGetBlockByHeight(start, getter);
      hash.update(asset.roundLastAsset![this.rules.roundHashBuffer]);
    }
    // Stops before `height`, because that block carries the result and its own signature cannot be
    // part of it. The signatures must go in by height, as their order changes the hash.
    for (let at = start; at < height; at++) {
      hash.update(await this.forceGetBlockSignatureBufferByHeight(at, getter));
    }
    return bytesToHex(hash.digest());
  }

  /** The hash over a home-chain block's changes of balances, before rewards. Undefined if there are none. */
  calcAssetChangeHash(changes: AssetsChange): string | undefined {
    const texts = Object.entries(changes).flatMap(([address, chains]) =>
      Object.entries(chains).flatMap(([magic, assets]) =>
        Object.entries(assets).map(([assetType, change]) => `${address}-${magic}-${assetType}-${change}`),
      ),
    );
    // Sorting makes the hash independent of the order of keys in the objects. The default sort
    // goes by character code, so another, such as one by locale, would change the hash.
    return texts.length ? bytesToHex(sha256(utf8ToBytes(texts.sort().join('')))) : undefined;
  }

  // Weights and order

  calcTpowParticipation(numberOfTransactions: IntegerLike, weight: IntegerLike): bigint {
    // The added one keeps the result above zero for an account without transactions: with weight
    // 10, none gives 10 and two give 30.
    return (toBigInt(numberOfTransactions) + 1n) * toBigInt(weight);
  }

  /**
   * On Dunmore, before version 4, the weight of transactions was multiplied by the `rate` in the round's last block.
   */
  calcAccountRoundEquity(
    numberOfTransactions: IntegerLike,
    balance: IntegerLike,
    lastBlock?: Pick<BlockModel, 'height' | 'asset'>,
  ): string {
    const { balanceWeight, numberOfTransactionsWeight } = this.config.accountParticipationWeightRatio;
    const isWeighed = lastBlock && !hasRulesOf(4, lastBlock.height, this.config);
    // Where the older rules apply, `lastBlock` must be a round's last block, as others have no
    // round asset to read. Without `lastBlock` the rate is 1.
    const rate = isWeighed ? BigInt(lastBlock.asset.roundLastAsset!.rate) : 1n;
    const transactions = toBigInt(numberOfTransactions) * BigInt(numberOfTransactionsWeight) * rate;
    // With weights 5 and 3, a balance of 100, two transactions and a rate of 2 this is 500 + 12 =
    // 512. Returned as decimal text, so no digits are lost.
    return String(toBigInt(balance) * BigInt(balanceWeight) + transactions);
  }

  calcBlockParticipation({
    totalChainAsset,
    numberOfTransactions,
  }: {
    readonly totalChainAsset: IntegerLike;
    readonly numberOfTransactions: IntegerLike;
  }): string {
    const { balanceWeight, numberOfTransactionsWeight } = this.config.blockParticipationWeightRatio;
    const transactions = toBigInt(numberOfTransactions) * BigInt(numberOfTransactionsWeight);
    return String(toBigInt(totalChainAsset) * BigInt(balanceWeight) + transactions);
  }

  calcParticipationOfBlock({ statisticInfo, numberOfTransactions }: BlockModel): string {
    // A block without statistics counts as having moved no assets, so its participation comes from
    // the number of transactions alone.
    const totalChainAsset = statisticInfo?.totalChainAsset || 0;
    return this.calcBlockParticipation({ totalChainAsset, numberOfTransactions });
  }

  /** Sorts the list in place. */
  sortInRankAccountInfoList<T extends Ranked>(candidates: T[]): T[] {
    return rankCandidates(candidates, this.rules);
  }

  // Rewards

  calcRewardsForForginAndVoting(block: Earnings, totalEquity: bigint) {
    // The exemption exists on the general generation alone. It drops the fee from the split, but
    // the reward is still divided.
    const isExempt = this.config.generation.name === 'general' && !paysFees(block);
    const fee = isExempt ? 0n : BigInt(block.totalFee);
    const { votePercent } = this.config.rewardPercent;
    return splitWithVoters(block.height, fee, BigInt(block.reward), totalEquity, votePercent);
  }

  /**
   * Adds the voters and their total to the split, for a later step that divides the voters' part.
   * The total is taken as given and not compared with the voters.
   */
  calcForgingAndVotingReward(block: Earnings, voters: readonly VoterEquity[], totalEquity: bigint) {
    return { ...this.calcRewardsForForginAndVoting(block, totalEquity), voters, totalEquity };
  }

  /**
   * These two are the plain functions themselves and use nothing from the helper's config.
   */
  readonly calcVotingRewards = votingShare;
  readonly calcBlockVotesRewards = shareAmongVoters;

  calcForginAndHoldingRewards(
    block: Pick<Earnings, 'totalFee' | 'reward'>,
    holdingPool: bigint,
    totalShareEntities: number,
    holders: readonly ShareEntityHolder[],
  ) {
    // The total must be the sum of the holders' entities. A pool of 10 over 3 and 4 entities then
    // gives 4 and 5, rounded down.
    return splitWithHolders(block, holdingPool, totalShareEntities, holders);
  }
}
