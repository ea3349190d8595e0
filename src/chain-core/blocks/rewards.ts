import { jsbiHelper } from '#chain-core/model/config/fraction-rules';
import type { FractionLike } from '#toolkit/exact-numbers';

/**
 * The fields of a block on which everybody's share of its reward depends. Amounts are in the main asset's smallest
 * unit.
 */
export interface Earnings {
  readonly magic: string;
  readonly height: number;
  readonly totalFee: string;
  readonly reward: string;
}

export interface VoterEquity {
  readonly address: string;
  readonly equity: bigint;
}

/** The forger's part, and the pool that his voters share. */
export interface VotingSplit {
  readonly blockFee: bigint;
  readonly blockReward: bigint;
  /** `blockFee` and `blockReward` together. */
  readonly reward: bigint;
  readonly vrewards: bigint;
  /** Always 0: `shareAmongVoters` calculates what rounding leaves of the pool. */
  readonly vrewardsRemaining: bigint;
}

/** The last height at which a chain pays out fees, by the chain's magic. */
const feelessAbove: Readonly<Record<string, number>> = {
  Q7KXM: 17100,
  W2RHN: 188613,
  D9FTL: 17800,
  '5JNVC': 0,
  ZKPQ4: 0,
};

export function paysFees({ magic, height }: Pick<Earnings, 'magic' | 'height'>): boolean {
  return !Object.hasOwn(feelessAbove, magic) || height <= feelessAbove[magic];
}

/** The whole reward goes to the forger if the block is the genesis block, or if the forger has no voters. */
export function splitWithVoters(
  height: number,
  fee: bigint,
  reward: bigint,
  totalEquity: bigint,
  votePercent: FractionLike,
): VotingSplit {
  const voters = (amount: bigint) =>
    height !== 1 && totalEquity > 0n ? jsbiHelper.multiplyFloorFraction(amount, votePercent) : 0n;
  const blockFee = fee - voters(fee);
  const blockReward = reward - voters(reward);
  return {
    blockFee,
    blockReward,
    reward: blockFee + blockReward,
    vrewards: voters(fee) + voters(reward),
    vrewardsRemaining: 0n,
  };
}

export function votingShare(equity: bigint, totalEquity: bigint, pool: bigint): bigint {
  return (pool * equity) / totalEquity;
}

export function shareAmongVoters(voters: readonly VoterEquity[], totalEquity: bigint, pool: bigint) {
  const voteRewardList: Record<string, bigint> = {};
  let vrewardsRemaining = pool;
  for (const { address, equity } of voters) {
    const share = votingShare(equity, totalEquity, pool);
    voteRewardList[address] = share;
    vrewardsRemaining -= share;
  }
  return { voteRewardList, vrewardsRemaining };
}

export interface ShareEntityHolder {
  readonly address: string;
  readonly numberOfShareEntities: number;
}

export interface HoldingSplit {
  readonly forgingRewards: bigint;
  readonly holdingRewardsList: readonly { readonly address: string; readonly rewards: bigint }[];
  /** All newly issued coins of the block. */
  readonly circulations: bigint;
}

/** On the home chain, the holders get newly issued coins, and the forger keeps the whole reward. */
export function splitWithHolders(
  { totalFee, reward: text }: Pick<Earnings, 'totalFee' | 'reward'>,
  pool: bigint,
  totalEntities: number,
  holders: readonly ShareEntityHolder[],
): HoldingSplit {
  const reward = BigInt(text);
  const isShared = reward > 0n && pool > 0n && totalEntities > 0;
  const holdingRewardsList = (isShared ? holders : [])
    .map(({ address, numberOfShareEntities }) => ({
      address,
      rewards: (pool * BigInt(numberOfShareEntities)) / BigInt(totalEntities),
    }))
    .filter(({ rewards }) => rewards > 0n);
  return {
    forgingRewards: BigInt(totalFee) + reward,
    holdingRewardsList,
    circulations: holdingRewardsList.reduce((sum, { rewards }) => sum + rewards, reward),
  };
}
