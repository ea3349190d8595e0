/*
 * Splits the reward and fees of a block and books the parts through the host's
 * `BlockTickGetterHelper`. `BlockTickerCore` picks a ticker class from the chain's generation and
 * the height, and `tick` then calculates the split before it books anything. With delegates, the
 * split goes to the forger and the voters, and a round's last block also triggers the equity
 * updates. On the home chain, it goes to the forger and, at a round's end, to the owners of
 * "share" entities. The tickers keep no amounts between calls, and their bookings run one after
 * the other.
 */
import type {
  AccountGetterHelper,
  BlockGetterHelper,
  BlockTickGetterHelper,
} from '#chain-core/host/host-modules';
import { HostHelpers } from '#chain-core/host/host-helpers';
import { BlockType, type BlockModel } from '#chain-core/model/blocks/block-models';
import type { ChainConfig } from '#chain-core/model/config/chain-config';
import { ensure } from '#chain-core/model/errors/refusals';
import { Inject, Injectable, ModuleStroge, Resolve, type Class } from '#toolkit/module-store';
import { BlockHelper } from './block-helper';
import { serviceFor, type ByKind } from './services-by-kind';
import type { HoldingSplit, ShareEntityHolder, VoterEquity, VotingSplit } from './rewards';

/**
 * Carries the voters and their total along with the split, so booking uses the same votes as the
 * calculation and needn't read them again.
 */
export type ForgingAndVotingReward = VotingSplit & {
  readonly voters: readonly VoterEquity[];
  readonly totalEquity: bigint;
};

/**
 * Pays the rewards of an applied block. Delegates share theirs with their voters. On the home chain, the owners of
 * "share" entities get newly issued coins at the end of a round.
 */
@Injectable('blockTickerBase')
export class BlockTickerBase {
  /**
   * These fields are filled by injection, not by a constructor, so get tickers through `Resolve`
   * or `BlockTickerCore` rather than with `new`.
   */
  @Inject('config') protected readonly configHelper!: ChainConfig;
  @Inject(BlockHelper) protected readonly blockHelper!: BlockHelper;
  @Inject(HostHelpers) protected readonly hosts!: HostHelpers;

  /** Returns undefined. `BlockRewardTicker` returns the figures of the round. */
  async tick(
    block: BlockModel,
    blockGetter?: BlockGetterHelper,
    tickRecorder?: BlockTickGetterHelper,
    accountGetter?: AccountGetterHelper,
  ): Promise<object | undefined> {
    const { delegates } = this.configHelper.generation;
    // Picks the getter by the same flag that `tickBlockBase` tests, which is what makes the casts
    // there hold. On the home chain a passed `blockGetter` has no effect.
    await this.tickBlockBase(block, delegates ? blockGetter : accountGetter, tickRecorder);
    return undefined;
  }

  /** @param getter reads the votes for the forger on chains with delegates, and accounts on the home chain. */
  async tickBlockBase(
    block: BlockModel,
    getter?: BlockGetterHelper | AccountGetterHelper,
    tickRecorder?: BlockTickGetterHelper,
  ): Promise<void> {
    if (this.configHelper.generation.delegates) {
      const reward = await this.calcForgingAndVotingReward(block, getter as BlockGetterHelper);
      await this.updateForgingAndVotingAccount(block, reward, tickRecorder);
    } else {
      const reward = await this.calcForginAndHoldingRewards(block, getter as AccountGetterHelper);
      await this.updateForgingAndHoldingAccount(block, reward, tickRecorder);
    }
  }

  // Delegates and their voters

  async getVoteForDelegate(delegate: string, height: number, given?: BlockGetterHelper) {
    const getter = this.hosts.blockGetterWith('getVoteForDelegate', given);
    // Voters without equity are dropped here, so they get no entry in the reward list. If nobody
    // is left, the total is 0n, which `updateForgingAndVotingAccount` takes as "no voters".
    const voters = (await getter.getVoteForDelegate(delegate, height)).filter(({ equity }) => equity > 0n);
    return { voters, totalEquity: voters.reduce((sum, { equity }) => sum + equity, 0n) };
  }

  async calcForgingAndVotingReward(
    block: BlockModel,
    getter?: BlockGetterHelper,
  ): Promise<ForgingAndVotingReward> {
    const forger = this.blockHelper.addressOf(block.generatorPublicKeyBuffer);
    const { voters, totalEquity } = await this.getVoteForDelegate(forger, block.height, getter);
    return this.blockHelper.calcForgingAndVotingReward(block, voters, totalEquity);
  }

  /** The forger also gets the remainder that can't be divided among the voters. */
  async updateForgingAndVotingAccount(
    block: BlockModel,
    { reward, vrewards, voters, totalEquity }: ForgingAndVotingReward,
    given?: BlockTickGetterHelper,
  ): Promise<void> {
    const recorder = this.hosts.get('blockTickGetterHelper', given);
    let forged = reward;
    // The genesis block and a forger without voters skip the division, so it isn't run with a
    // total of 0n. `vrewards` is then booked for nobody, so the split must already hold the full
    // amount in `reward`.
    if (block.height !== 1 && totalEquity > 0n) {
      const shares = this.blockHelper.calcBlockVotesRewards(voters, totalEquity, vrewards);
      // If 10 coins go to three voters with equal equity, each gets 3 and the remaining 1 is added
      // to the forger's part. The voters are booked first, and a failure there keeps the forger
      // from being booked.
      forged += shares.vrewardsRemaining;
      await recorder.updateVotingAccount(block, shares.voteRewardList);
    }
    await recorder.updateForgingAccount(block, forged);
  }

  // Generators and holders

  private async calcForginAndHoldingRewards(
    block: BlockModel,
    accountGetter?: AccountGetterHelper,
  ): Promise<HoldingSplit> {
    const { blockHelper } = this;
    const accounts = this.hosts.get('accountGetterHelper', accountGetter);
    const blocks = this.hosts.get('blockGetterHelper');
    // The reward is a decimal string, hence the comparison with '0'. Inside a round, or without a
    // reward, the pool and the holders are empty and just the forger is paid.
    if (!blockHelper.isRoundLastBlock(block.height) || block.reward === '0') {
      return blockHelper.calcForginAndHoldingRewards(block, 0n, 0, []);
    }
    const holders: readonly ShareEntityHolder[] = await accounts.getShareEntityHolders();
    // The total number of entities is the divisor for the pool: owners with 3 and 1 entities share
    // it as 3/4 and 1/4.
    const entities = holders.reduce((sum, { numberOfShareEntities }) => sum + numberOfShareEntities, 0);
    const pool = await this.holdingPool(block, accounts, blocks);
    return blockHelper.calcForginAndHoldingRewards(block, pool, entities, holders);
  }

  /**
   * The amount for the owners of "share" entities: the fees of the round without its last block, but no more than is
   * left to issue.
   */
  private async holdingPool(
    { height, reward }: BlockModel,
    accounts: AccountGetterHelper,
    blocks: BlockGetterHelper,
  ): Promise<bigint> {
    const hasRange = { prop: 'blockGetterHelper.getBlocksByRange', target: 'moduleStroge' };
    // The range is read directly from the host's getter, without the block-by-block reading in
    // `BlockLookup`, so the host must offer this method itself.
    ensure(blocks.getBlocksByRange as unknown, 'NOT_EXIST', hasRange);
    const start = this.blockHelper.calcRoundStartHeightByHeight(height);
    // Relies on the upper bound being left out. With two blocks per round, height 4 reads from 3
    // up to 4 and so counts the fees of block 3 alone.
    const round = await blocks.getBlocksByRange(start, height);
    const fees = round.reduce((sum, { totalFee }) => sum + BigInt(totalFee), 0n);
    const { magic, assetType } = this.configHelper;
    const asset = await accounts.getAsset(magic, assetType);
    ensure(asset, 'NOT_EXIST', { prop: `asset(${magic}-${assetType})`, target: 'blockChain' });
    // The block's own reward is also newly issued, so it is set aside before the owners get
    // anything. With 60 issuable coins, none in circulation and a reward of 50, 10 are left, and
    // fees of 100 are cut to 10. An asset without a circulated amount counts as 0n.
    const left = asset.issuedAssetPrealnum - (asset.circulatedAssetPrealnum ?? 0n) - BigInt(reward);
    return left < fees ? left : fees;
  }

  private async updateForgingAndHoldingAccount(
    block: BlockModel,
    { holdingRewardsList, forgingRewards, circulations }: HoldingSplit,
    given?: BlockTickGetterHelper,
  ): Promise<void> {
    const recorder = this.hosts.get('blockTickGetterHelper', given);
    const { magic, assetType } = this.configHelper;
    // Holders, forger and circulation are booked in this order. An empty list or a zero amount
    // makes no call, so hosts can't count on getting all three for a block.
    if (holdingRewardsList.length) await recorder.updateHoldingAccount(block, holdingRewardsList);
    await recorder.updateForgingAccount(block, forgingRewards);
    if (circulations > 0n) await recorder.accumulateCirculations(block, magic, assetType, circulations);
  }
}

/**
 * Pays the rewards of a round's last block on chains with delegates. Also updates the equity that accounts can vote
 * with.
 */
@Injectable('blockRewardTicker')
export class BlockRewardTicker extends BlockTickerBase {
  override async tick(
    block: BlockModel,
    blockGetter?: BlockGetterHelper,
    tickRecorder?: BlockTickGetterHelper,
    accountGetter?: AccountGetterHelper,
  ): Promise<object> {
    // Hands on the block getter without asking for the generation, so this class fits just chains
    // with delegates. `getBlockTickerFromBaseType` picks it for no others.
    await this.tickBlockBase(block, blockGetter, tickRecorder);
    const round = this.blockHelper.calcRoundByHeight(block.height);
    return this.roundEnd(block, round, accountGetter, blockGetter, tickRecorder);
  }

  /**
   * Watch the order of the getters: the account getter comes first here, but second in
   * `saveDelegatesVoteAndTotalVote` and last in `tick`.
   */
  async roundEnd(
    { height }: BlockModel,
    round: number,
    accountGetter?: AccountGetterHelper,
    blockGetter?: BlockGetterHelper,
    tickRecorder?: BlockTickGetterHelper,
  ) {
    // The votes are merged into the accounts before the recorder saves the equity, and the round's
    // figures are asked for last. Each step is awaited, so a failure stops those after it.
    const equities = await this.saveDelegatesVoteAndTotalVote(height, blockGetter, accountGetter);
    await this.saveVotingAccountEquity(height, tickRecorder);
    await this.saveVotingAccountLastInfoAndEquity(height, tickRecorder);
    const figures = await this.getMaxBeginBalanceAndMaxTxCountAndRate(round, tickRecorder);
    // The figures are spread last, so a host's figure named `equities` would replace the total.
    return { equities, ...figures };
  }

  /**
   * Can return more than the sum of all votes: each vote adds the delegate's total so far. Don't correct the result,
   * because hosts may rely on it.
   */
  async saveDelegatesVoteAndTotalVote(
    height: number,
    blockGetter?: BlockGetterHelper,
    accountGetter?: AccountGetterHelper,
  ): Promise<bigint> {
    const accounts = this.hosts.get('accountGetterHelper', accountGetter);
    const blocks = this.hosts.blockGetterWith('getVoteRecords', blockGetter);
    const equities: Record<string, bigint> = {};
    let total = 0n;
    for (const votes of Object.values(await blocks.getVoteRecords())) {
      for (const [delegate, equity] of Object.entries(votes)) {
        equities[delegate] = (equities[delegate] ?? 0n) + equity;
        // Adds the delegate's running total, not the single vote. Votes of 10 and 20 for the same
        // delegate give 10 + 30 = 40 here, while `equities` holds the plain sum of 30.
        total += equities[delegate];
      }
    }
    // Merged once, after all records have been added up, so an error while reading votes leaves
    // the accounts untouched.
    await accounts.mergeAccountEquity(height, equities);
    return total;
  }

  async saveVotingAccountEquity(height: number, given?: BlockTickGetterHelper): Promise<void> {
    await this.hosts.get('blockTickGetterHelper', given).saveVotingAccountEquity(height);
  }

  async saveVotingAccountLastInfoAndEquity(height: number, given?: BlockTickGetterHelper): Promise<void> {
    await this.hosts.get('blockTickGetterHelper', given).saveVotingAccountLastInfoAndEquity(height);
  }

  async getMaxBeginBalanceAndMaxTxCountAndRate(round: number, given?: BlockTickGetterHelper) {
    return this.hosts.get('blockTickGetterHelper', given).getMaxBeginBalanceAndMaxTxCountAndRate(round);
  }
}

const withDelegates: ByKind<BlockTickerBase> = {
  [BlockType.GENESIS]: BlockTickerBase,
  [BlockType.COMMON]: BlockTickerBase,
  [BlockType.ROUNDEND]: BlockRewardTicker,
};
/**
 * The override must follow the spread to take effect. The home chain needs no class of its own for
 * a round's end, because `calcForginAndHoldingRewards` checks for the last block itself.
 */
const onHomeChain: ByKind<BlockTickerBase> = { ...withDelegates, [BlockType.ROUNDEND]: BlockTickerBase };

/**
 * The dependencies stand in the order of the constructor's parameters. Change both together.
 */
@Injectable('blockTicker', { dependencies: ['config', BlockHelper, ModuleStroge] })
export class BlockTickerCore {
  constructor(
    private readonly config: ChainConfig,
    private readonly blockHelper: BlockHelper,
    private readonly moduleMap: ModuleStroge,
  ) {}

  getBlockTicker<Ticker extends BlockTickerBase>(ticker: Class<Ticker>): Ticker {
    return Resolve(ticker, this.moduleMap);
  }

  getBlockTickerFromBaseType(type: BlockType): BlockTickerBase {
    const tickers = this.config.generation.delegates ? withDelegates : onHomeChain;
    return serviceFor(tickers, type, this.moduleMap);
  }

  /**
   * With two blocks per round and delegates, heights 1 and 3 give `BlockTickerBase`, and height 4
   * gives `BlockRewardTicker`.
   */
  getBlockTickerFromHeight(height: number): BlockTickerBase {
    return this.getBlockTickerFromBaseType(this.blockHelper.parseTypeByHeight(height));
  }
}
