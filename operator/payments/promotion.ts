import { parseDecimal, toFractionTexts } from '#toolkit/exact-numbers';
import type { Store } from '../store';

const MONTH = 30 * 86_400_000;

/**
 * The tiers of the mint promotion: what one deposited dollar gives, and after how much minted ZUSK the tier begins even
 * before its date. In the last tier, the promotion is over.
 */
const tiers = [
  { zusk: '1', rvln: '0.5', minted: 0 },
  { zusk: '1', rvln: '0.4', minted: 1_000_000 },
  { zusk: '1', rvln: '0.3', minted: 10_000_000 },
  { zusk: '1', rvln: '0.2', minted: 100_000_000 },
  { zusk: '1', rvln: '0.1', minted: 1_000_000_000 },
  { zusk: '1', rvln: '0', minted: 10_000_000_000 },
];

export class Promotion {
  private readonly start: number;

  /** The first tier begins on the operator's first day. */
  constructor(store: Store) {
    this.start = store.fact<number>('payments', 'promotion start') ?? Date.now();
    store.setFact('payments', 'promotion start', this.start);
  }

  /** The tier at a time. Each tier begins on its date, or earlier if enough ZUSK was minted. */
  current(now: number, minted: number) {
    const begun = tiers.findLastIndex(
      (tier, i) => now >= this.startOf(i) || (i > 0 && minted >= tier.minted),
    );
    const depositId = Math.max(begun, 0) + 1;
    return { depositId, tier: tiers[depositId - 1], depositFactor: factorsOf(tiers[depositId - 1]) };
  }

  get rule() {
    return {
      depositFactor: Object.fromEntries(tiers.map((tier, i) => [i + 1, factorsOf(tier)])),
      depositCumulativeRule: tiers.map(({ minted }, i) => ({ depositId: i + 1, cumulativeDeposit: minted })),
      depositTimeRule: tiers.map((_, i) => ({
        depositId: i + 1,
        startDate: new Date(this.startOf(i)).toISOString(),
      })),
    };
  }

  private startOf(i: number): number {
    return this.start + i * MONTH;
  }
}

function factorsOf({ zusk, rvln }: (typeof tiers)[number]) {
  return {
    mainRewardFactor: toFractionTexts(parseDecimal(rvln)),
    zuskRewardFactor: toFractionTexts(parseDecimal(zusk)),
  };
}
