/*
 * Fills a list of delegates for one account in two stages. Memory delegates come first; only if
 * places stay free does it draw on shared candidates, which are worked out from the blocks of past
 * rounds, productivity, votes and new delegates named by the host. From the second round on, these
 * candidates are reused within the round. What concerns a single account is filtered out while its
 * list is filled, so one shared result can serve all accounts. The shuffle makes the order differ
 * between nodes.
 */
import type { AccountGetterHelper, AccountInfo, BlockGetterHelper } from '#chain-core/host/host-modules';
import { HostHelpers } from '#chain-core/host/host-helpers';
import type { ChainConfig } from '#chain-core/model/config/chain-config';
import { jsbiHelper } from '#chain-core/model/config/fraction-rules';
import { EasyMap } from '#toolkit/collections';
import type { FractionLike } from '#toolkit/exact-numbers';
import { Injectable } from '#toolkit/module-store';
import { BlockHelper } from './block-helper';

/**
 * All but `maxNumberOfRecommended` matter only to the call that computes the shared candidates.
 * Calls that reuse the result get it whatever their own values are.
 */
export interface RecommendedDelegatesOptions {
  readonly maxNumberOfRecommended: number;
  /** The number of past rounds whose blocks are counted. */
  readonly numberOfRounds: number;
  /**
   * Inclusive: a delegate with exactly this productivity is still a candidate.
   */
  readonly minBeSelectProductivity: FractionLike;
  // The share of all candidates that is recommended for productivity, forged blocks, transactions and votes
  readonly productivityPercent: FractionLike;
  readonly forgedBlocksPercent: FractionLike;
  readonly applyTxPercent: FractionLike;
  readonly votePercent: FractionLike;
}

export interface ForgeInfo {
  producedblocks: number;
  applyTxNumber: number;
}

export interface PickableDelegate {
  readonly address: string;
  readonly productivity: number;
  readonly forgedBlocks: number;
  readonly applyTxNumber: number;
  readonly vote: bigint;
}

/** Lets the caller stop waiting for a host. */
export interface Aborter {
  wrapAsync<T>(pending: T | PromiseLike<T>): Promise<T>;
}

const noAborter: Aborter = { wrapAsync: async (pending) => pending };

/** Recommends delegates that an account could vote for. The home chain has no votes. */
@Injectable('recommendedDelegatesCalculator', { dependencies: ['config', BlockHelper, HostHelpers] })
export class RecommendedDelegatesCalculator {
  /** The latest candidates, the same for all accounts, and the round in which they were computed. */
  readonly forgingDelegates: { delegates: string[]; curRound: number } = { delegates: [], curRound: 0 };
  private refill?: Promise<void>;

  constructor(
    private readonly config: ChainConfig,
    private readonly blockHelper: BlockHelper,
    private readonly hosts: HostHelpers,
  ) {}

  /**
   * If `extra.delegates` is given, it must hold the accounts of the memory delegates, because it
   * then decides which of them refuse votes. The result is shorter than the quota when the
   * candidates run out.
   */
  async randomAccessDelegates(
    address: string,
    height: number,
    options: RecommendedDelegatesOptions,
    accountGetter?: AccountGetterHelper,
    blockGetter?: BlockGetterHelper,
    extra: { aborter?: Aborter; memoryDelegates?: string[]; delegates?: AccountInfo[] } = {},
  ): Promise<{ delegate: string[] }> {
    const getter = this.hosts.get('accountGetterHelper', accountGetter);
    const { aborter = noAborter } = extra;
    const { blockPerRound } = this.config;
    const excluded = new Set(await aborter.wrapAsync(getter.getAccountVoteInfo(height, address)));
    const round = this.blockHelper.calcRoundByHeight(height);
    // The last block of the round before, or the genesis block in round 1. With 10 blocks per
    // round, round 3 gives 20, and round 1 gives 0, which `||` turns into 1.
    const begin = (round - 1) * blockPerRound || 1;
    const { asset } = await aborter.wrapAsync(this.blockHelper.forceGetBlockByHeight(begin, blockGetter));
    const { nextRoundDelegates } = begin === 1 ? asset.genesisAsset! : asset.roundLastAsset!;
    const current = nextRoundDelegates.map((delegate) => delegate.address);
    // Leaves out the current delegates from round 3 on. With 10 blocks per round, round 2 has
    // `begin` 10, which isn't above 10, so they can still be recommended there.
    if (begin > blockPerRound) current.forEach((delegate) => excluded.add(delegate));

    const memory = extra.memoryDelegates ?? (await aborter.wrapAsync(getter.getMemoryDelegates()));
    const known = extra.delegates ?? (await aborter.wrapAsync(getter.getAccounts(memory, round)));
    for (const account of known) if (!account.isAcceptVote) excluded.add(account.address);

    const delegate: string[] = [];
    const { maxNumberOfRecommended: quota } = options;
    this.allocationQuota(memory, excluded, delegate, quota);
    if (delegate.length >= quota) return { delegate };
    await this.refillFor(round, height, () =>
      this.calRecommendedDelegates(height, options, new Set(current), getter, blockGetter, aborter),
    );
    this.allocationQuota(this.forgingDelegates.delegates, excluded, delegate, quota);
    return { delegate };
  }

  /**
   * Computes the candidates when the round has changed, and in the first round at each call. Calls during a computation
   * wait for its result. After a failure, the next call computes again.
   */
  private async refillFor(round: number, height: number, compute: () => Promise<void>): Promise<void> {
    const { forgingDelegates: cache } = this;
    // No `await` lies between this test and the assignment of `refill`, so two calls can't both
    // start a computation.
    if (this.refill) return this.refill;
    if (round === cache.curRound && height > this.config.blockPerRound) return;
    this.refill = compute();
    try {
      await this.refill;
      // Set after the wait, not before: a failed computation must not mark the old candidates as
      // those of this round.
      cache.curRound = round;
    } finally {
      this.refill = undefined;
    }
  }

  /**
   * Each merit picks from what the earlier ones left. `excluded` applies only to the picks by
   * votes and to the candidates that fill up the new delegates, so the first three picks may
   * contain current delegates.
   */
  async calRecommendedDelegates(
    height: number,
    options: RecommendedDelegatesOptions,
    excluded: ReadonlySet<string>,
    getter: AccountGetterHelper,
    blockGetter?: BlockGetterHelper,
    aborter = noAborter,
  ): Promise<void> {
    const { forgeInfoMap, generatorAddressList } =
      await this.calDelegateNumberOfForgingAndPackagedTransactions(
        height,
        options.numberOfRounds,
        blockGetter,
        aborter,
      );
    let rest = await this.calCanBePickAccounts(
      options.minBeSelectProductivity,
      generatorAddressList,
      forgeInfoMap,
      this.blockHelper.calcRoundByHeight(height),
      getter,
      aborter,
    );
    const { length } = rest;
    const partOf = (percent: FractionLike) => Number(jsbiHelper.multiplyFloorFraction(length, percent));
    /** Takes the best by one merit out of `rest`, so that they don't count again for the next merit. */
    const takeBest = (merit: Merit, percent: FractionLike): string[] => {
      const sorted = this.sortDelegatesByFields(rest, merit);
      rest = sorted.slice(partOf(percent));
      return addressesOf(sorted.slice(0, partOf(percent)));
    };
    const { productivityPercent, forgedBlocksPercent, applyTxPercent, votePercent } = options;
    const byProductivity = takeBest('productivity', productivityPercent);
    const byBlocks = takeBest('forgedBlocks', forgedBlocksPercent);
    const byTransactions = takeBest('applyTxNumber', applyTxPercent);
    const remaining = rest.filter(({ address }) => !excluded.has(address));
    const byVote = addressesOf(this.sortDelegatesByFields(remaining, 'vote').slice(0, partOf(votePercent)));

    const percents = [productivityPercent, forgedBlocksPercent, applyTxPercent, votePercent];
    // The places left by all shares, including what rounding down leaves over. With 10 candidates
    // and four shares of 1/4, each share gives 2, so 10 - 8 = 2 places go to new delegates.
    const places = percents.reduce((left, percent) => left - partOf(percent), length);
    const recommended = await aborter.wrapAsync(getter.getRecommendedNewDelegates(places, height));
    const fresh = addressesOf(recommended.filter(({ isAcceptVote }) => isAcceptVote));
    const others = addressesOf(this.sortDelegatesByFields(remaining, 'productivity'));
    // Productive candidates fill the gap if too few new delegates accept votes. Some may be in
    // `byVote` too; `allocationQuota` skips the repeats. Without `Math.max`, a surplus would give
    // a negative end, and `slice` would count from the back.
    fresh.push(...others.slice(0, Math.max(0, places - fresh.length)));
    // Replaced only after the last `await`, so that an error leaves the earlier list whole.
    this.forgingDelegates.delegates = this.hybridArray(
      byProductivity,
      byBlocks,
      byTransactions,
      byVote,
      fresh,
    );
  }

  /**
   * Counts the blocks of the last rounds and the block before these rounds, if any, but not the very last block. In the
   * first round, counts the blocks below `height`.
   */
  async calDelegateNumberOfForgingAndPackagedTransactions(
    height: number,
    numberOfRounds: number,
    blockGetter?: BlockGetterHelper,
    aborter = noAborter,
  ): Promise<{ forgeInfoMap: Map<string, ForgeInfo>; generatorAddressList: string[] }> {
    const { blockPerRound } = this.config;
    // With 10 blocks per round, height 35 and 2 rounds, the range runs from 10 to 30. Height 15
    // ends at 10 and would start at -10, which becomes 0 and then 1, as there is no block 0.
    const end = height <= blockPerRound ? height : height - (height % blockPerRound);
    const start = Math.max(end - numberOfRounds * blockPerRound, 0) || 1;
    const forgeInfoMap = new EasyMap<string, ForgeInfo>(() => ({ producedblocks: 0, applyTxNumber: 0 }));
    for (const block of await aborter.wrapAsync(this.blockHelper.getBlocksByRange(start, end, blockGetter))) {
      const info = forgeInfoMap.forceGet(this.blockHelper.addressOf(block.generatorPublicKeyBuffer));
      info.producedblocks++;
      info.applyTxNumber += block.numberOfTransactions;
    }
    return { forgeInfoMap, generatorAddressList: [...forgeInfoMap.keys()] };
  }

  /** Returns those who forge reliably and accept votes. Deletes all others from `forgeInfoMap`. */
  async calCanBePickAccounts(
    minBeSelectProductivity: FractionLike,
    addresses: readonly string[],
    forgeInfoMap: Map<string, ForgeInfo>,
    round: number,
    getter: AccountGetterHelper,
    aborter = noAborter,
  ): Promise<PickableDelegate[]> {
    const accounts = await aborter.wrapAsync(getter.getAccounts(addresses, round));
    return accounts.flatMap(({ address, productivity = 0, vote = 0n, isAcceptVote }) => {
      const exact = jsbiHelper.numberToFraction(productivity);
      const info = forgeInfoMap.get(address);
      if (info && isAcceptVote && jsbiHelper.compareFraction(exact, minBeSelectProductivity) >= 0) {
        const { producedblocks: forgedBlocks, applyTxNumber } = info;
        return [{ address, productivity, forgedBlocks, applyTxNumber, vote }];
      }
      forgeInfoMap.delete(address);
      return [];
    });
  }

  /** Sorts the greatest first, and equals by address. */
  sortDelegatesByFields(delegates: readonly PickableDelegate[], field: Merit): PickableDelegate[] {
    // Sorts a copy. Comparing instead of subtracting serves numbers and bigints alike, as a
    // comparator can't return a bigint.
    return delegates.toSorted((a, b) => {
      if (a[field] !== b[field]) return a[field] > b[field] ? -1 : 1;
      return a.address < b.address ? -1 : 1;
    });
  }

  /** Joins the lists and shuffles the result, so that no delegate always comes first. */
  hybridArray(...lists: readonly string[][]): string[] {
    const mixed = lists.flat();
    // Draws the entry for place `i - 1` from places 0 to `i - 1`, and then leaves that place
    // alone. With 3 entries, the first step draws from places 0 to 2 and settles place 2.
    for (let i = mixed.length; i > 0; i--) {
      const other = Math.floor(Math.random() * i);
      [mixed[other], mixed[i - 1]] = [mixed[i - 1], mixed[other]];
    }
    return mixed;
  }

  /**
   * Appends to `result` in the order of `source`. The quota includes what `result` already holds:
   * with a quota of 5 and 2 memory delegates taken, the second call adds at most 3.
   */
  allocationQuota(
    source: readonly string[],
    excluded: ReadonlySet<string>,
    result: string[],
    quota: number,
  ): void {
    for (const address of source) {
      if (result.length >= quota) return;
      if (!excluded.has(address) && !result.includes(address)) result.push(address);
    }
  }
}

type Merit = Exclude<keyof PickableDelegate, 'address'>;

function addressesOf(accounts: readonly { readonly address: string }[]): string[] {
  return accounts.map(({ address }) => address);
}
