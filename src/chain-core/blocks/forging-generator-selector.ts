import type { AccountGetterHelper, AccountInfo } from '#chain-core/host/host-modules';
import { HostHelpers } from '#chain-core/host/host-helpers';
import type { ChainConfig } from '#chain-core/model/config/chain-config';
import { TransactionHelper } from '#chain-core/transactions/transaction-helper';
import { Injectable } from '#toolkit/module-store';
import { BlockHelper } from './block-helper';

/** Selects the forgers of the next round. If too few were elected, forgers of earlier rounds take the free places. */
@Injectable('forgingGeneratorSelector', {
  dependencies: ['config', BlockHelper, HostHelpers, TransactionHelper],
})
export class ForgingGeneratorSelector {
  constructor(
    private readonly config: ChainConfig,
    private readonly blockHelper: BlockHelper,
    private readonly hosts: HostHelpers,
    private readonly transactionHelper: TransactionHelper,
  ) {}

  async getNextRoundDelegates(height: number, getter?: AccountGetterHelper): Promise<AccountInfo[]> {
    return this.calcForgingDelegates(this.blockHelper.calcRoundByHeight(height), getter);
  }

  async calcForgingDelegates(round: number, given?: AccountGetterHelper): Promise<AccountInfo[]> {
    const { blockPerRound, generation } = this.config;
    const getter = this.hosts.get('accountGetterHelper', given);
    const elected = generation.delegates
      ? await getter.getNextRoundDelegates()
      : await getter.getNextRoundGenerators();
    if (elected.length >= blockPerRound) return elected;

    const forgers = [...elected];
    // An account that forged in several earlier rounds must come in only once.
    const considered = new Set(elected.map(({ address }) => address));
    for (let earlier = round - 1; earlier > 0 && forgers.length < blockPerRound; earlier--) {
      const others = (await this.forgersOf(earlier)).filter((address) => !considered.has(address));
      for (const address of others) considered.add(address);
      const accounts = await getter.getAccounts(others, earlier);
      const missing = blockPerRound - forgers.length;
      forgers.push(...sortByPivots(accounts, this.activityOf).slice(0, missing));
    }
    return this.blockHelper.sortInRankAccountInfoList(forgers);
  }

  // The home chain has generators in place of delegates.
  readonly getNextRoundGenerators = this.getNextRoundDelegates.bind(this);
  readonly calcForgingGenerators = this.calcForgingDelegates.bind(this);

  private forgersOf(round: number): Promise<string[]> | string[] {
    return round === 1 && this.config.generation.delegates
      ? this.transactionHelper.genesisDelegates()
      : this.blockHelper.forceGetBlockGeneratorAddressByRound(round);
  }

  private readonly activityOf = (account: AccountInfo): number =>
    (this.config.generation.delegates ? account.productivity : account.producedblocks) ?? 0;
}

/**
 * Sorts in descending order. Don't replace this function by `sort`: all nodes must put items with equal keys into the
 * same order, and that order depends on the pivots.
 */
export function sortByPivots<T>(list: readonly T[], keyOf: (item: T) => number): T[] {
  if (list.length <= 1) return [...list];
  const middle = list.length >>> 1;
  const pivot = keyOf(list[middle]);
  const others = list.toSpliced(middle, 1);
  return [
    ...sortByPivots(
      others.filter((item) => keyOf(item) > pivot),
      keyOf,
    ),
    list[middle],
    ...sortByPivots(
      others.filter((item) => !(keyOf(item) > pivot)),
      keyOf,
    ),
  ];
}
