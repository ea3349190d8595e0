import { BaseHelper } from '#chain-core/model/accounts/field-validators';
import type { ChainConfig } from '#chain-core/model/config/chain-config';
import { ensure } from '#chain-core/model/errors/refusals';
import { Injectable } from '#toolkit/module-store';

type Milestones = Pick<ChainConfig, 'milestones' | 'genesisAmount'>;

/**
 * Calculates rewards of blocks, and the amount that has been issued with them. A reward applies up to and including the
 * height of its milestone. Throws on the home chain, which has no milestones: all its blocks have the same reward.
 */
@Injectable('milestonesHelper', { dependencies: ['config', BaseHelper] })
export class MilestonesHelper {
  readonly heights: readonly number[];
  readonly rewards: readonly string[];
  readonly genesisAmount: string;

  constructor(
    private readonly config: Milestones,
    private readonly baseHelper: Pick<BaseHelper, 'isValidChainRewardMilestones' | 'isPositiveInteger'>,
  ) {
    this.isVaildMilestones();
    const { heights, rewards } = config.milestones;
    this.heights = [...heights];
    this.rewards = [...rewards];
    this.genesisAmount = config.genesisAmount;
  }

  isVaildMilestones(): void {
    const isValid = this.baseHelper.isValidChainRewardMilestones(this.config.milestones);
    ensure(isValid, 'PROP_IS_INVALID', { prop: 'milestones', target: 'config' });
  }

  parseHeight(height: number): number {
    const isHeight = this.baseHelper.isPositiveInteger(height);
    ensure(isHeight, 'PROP_IS_INVALID', { prop: 'height', type: 'positive integer' });
    return height;
  }

  /** Returns how many of the ascending heights lie below this one. */
  binarySearchMiles(heights: readonly number[], height: number): number {
    let [from, to] = [0, heights.length];
    while (from < to) {
      const middle = (from + to) >>> 1;
      if (heights[middle] < height) from = middle + 1;
      else to = middle;
    }
    return from;
  }

  calcReward(height: number): string {
    if (this.parseHeight(height) === 1 || this.heights.length === 0) return '0';
    return this.rewards[this.binarySearchMiles(this.heights, height)];
  }

  /** The first supply and all rewards up to this height, even if coins have been destroyed since. */
  calcSupply(height: number): string {
    this.parseHeight(height);
    // The genesis block mints nothing.
    let minted = 1;
    let supply = BigInt(this.genesisAmount);
    for (const [i, reward] of this.rewards.entries()) {
      const last = Math.min(height, this.heights[i] ?? height);
      if (last <= minted) continue;
      supply += BigInt(reward) * BigInt(last - minted);
      minted = last;
    }
    return String(supply);
  }

  /** The first supply and all rewards up to the last milestone. */
  calcAllSupply(): string {
    return this.calcSupply(this.heights.at(-1)!);
  }
}
