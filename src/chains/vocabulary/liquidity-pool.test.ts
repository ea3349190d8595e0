/*
 * Pins down the arithmetic of liquidity pools with small numbers that can be checked by hand:
 * exchanges, deposits, withdrawals, profits, holders' shares and orders at a fixed price. One
 * builder makes the pools, so a case states only the stocks and, where they matter, the pool coins
 * and the fee. Most expected values sit next to a fraction, so that a change in the direction of
 * rounding makes a test fail.
 */
import { describe, expect, it } from 'vitest';
import * as pools from './liquidity-pool';

/**
 * The coin BOTH is associated with both sides, to test which side wins. The received profits
 * differ, 0 and 40, so that mixing up the sides shows.
 */
const pool = (anchors: number, quotes: number, shares = 1000, feeRatio = '0'): pools.LiquidityPool => ({
  anchorCoinsChainName: 'RAVELIN',
  anchorCoinsName: 'RVLN',
  anchorCoinsAmount: String(anchors),
  anchorCoinsRecipientAddress: 'anchor-address',
  quoteCoinsChainName: 'RAVELIN',
  quoteCoinsName: 'ZUSK',
  quoteCoinsAmount: String(quotes),
  quoteCoinsRecipientAddress: 'quote-address',
  lpCoinsAmount: String(shares),
  feeRatio,
  anchorAssociatedCoins: [coin('VIRELLE', 'RVLN'), coin('PELLOR', 'BOTH')],
  quoteAssociatedCoins: [coin('PELLOR', 'ZUSK'), coin('PELLOR', 'BOTH')],
  anchorCoinsTotalProfits: '100',
  anchorCoinsReceivedProfits: '0',
  quoteCoinsTotalProfits: '100',
  quoteCoinsReceivedProfits: '40',
});
/**
 * `pool` calls this, so it must be initialised before the first `describe` below, whose tables
 * build pools at once.
 */
const coin = (chainName: string, coinName: string) => ({
  chainName,
  coinName,
  amount: '7',
  recipientAddress: `${chainName}-address`,
  assetsId: `${chainName}-id`,
});
/**
 * `as const` makes these tuples, which can be spread into the chain and name parameters.
 */
const rvln = ['RAVELIN', 'RVLN'] as const;
const zusk = ['RAVELIN', 'ZUSK'] as const;

describe('exchange', () => {
  // Without a fee, the gain is paid × other stock / (own stock + paid): 100 × 1000 / 1100 = 90.9,
  // so 90. The fee is taken from the payment: 997 × 1000 / 1997 = 499.2. BOTH gives 100 × 2000 /
  // 1100 = 181 as an anchor coin; as a quote coin it would give 47.
  it.each([
    ['rounded down', rvln, 100, pool(1000, 1000), 90n],
    ['after the fee', rvln, 1000, pool(1000, 1000, 1000, '0.003'), 499n],
    ['from the quote side', zusk, 100, pool(1000, 2000), 47n],
    ['with an associated coin', ['PELLOR', 'ZUSK'], 100, pool(1000, 2000), 47n],
    ['for a coin of both sides as for an anchor coin', ['PELLOR', 'BOTH'], 100, pool(1000, 2000), 181n],
  ] as const)('pays out %s', (_, [chain, name], amount, from, gain) => {
    expect(pools.calculateGainByExchange(chain, name, amount, from)).toBe(gain);
  });

  it('asks for just enough to receive what was wanted', () => {
    const from = pool(1_000_003, 777_777, 1000, '0.003');
    for (const wanted of [1n, 99n, 5000n, 999_999n]) {
      // The coin named here is the one to receive, so the spend is in the other coin, and the
      // check pays it in as ZUSK.
      const spend = pools.calculateSpendByExchange(...rvln, wanted, from);
      expect(pools.calculateGainByExchange(...zusk, spend, from)).toBeGreaterThanOrEqual(wanted);
      // One unit less must fall short, which proves that the spend is the smallest that suffices.
      expect(pools.calculateGainByExchange(...zusk, spend - 1n, from)).toBeLessThan(wanted);
    }
    // 1000 × 100 / (1000 - 100) = 111.1, rounded up to 112.
    expect(pools.calculateSpendByExchange(...rvln, 100, pool(1000, 1000))).toBe(112n);
  });

  it('refuses coins that the pool does not have, and amounts above its stock', () => {
    expect(() => pools.calculateGainByExchange('TRON', 'TRX', 1, pool(1, 1))).toThrow(
      'unknown coin TRON-TRX',
    );
    expect(() => pools.calculateSpendByExchange(...rvln, 1001, pool(1000, 1000))).toThrow(
      'the pool holds 1000',
    );
  });

  // Surplus decimals are cut off, not rounded: 0.005 gives "0.00". Shorter results are not padded,
  // zero decimals still leave one, and a zero divisor gives "0" instead of an error.
  it.each([
    [1, 3, 2, '0.33'],
    [5, 2, 2, '2.5'],
    [4, 2, 2, '2'],
    [1, 200, 2, '0.00'],
    [2001, 1000, 2, '2.00'],
    [1, 3, 0, '0.3'],
    [0, 3, 2, '0'],
    [3, 0, 2, '0'],
  ])('writes %i / %i with %i decimals as %s', (a, b, digits, text) => {
    expect(pools.getPercent(a, b, digits)).toBe(text);
  });
});

describe('liquidity', () => {
  it('gives the square root of both amounts for a new pool', () => {
    for (const [a, b, shares] of [
      [2, 8, 4n],
      [3, 5, 3n],
      [1, 3, 1n],
      [10 ** 8, 10 ** 8, 100_000_000n],
    ] as const) {
      expect(pools.calculateLPCoinByCreate(a, b)).toBe(shares);
      // A pool with empty stocks counts as new, even though this one has 1000 pool coins.
      expect(pools.calculateLPCoinByAdd(a, b, pool(0, 0))).toBe(shares);
    }
    expect(() => pools.calculateLPCoinByCreate(-1, 2)).toThrow('nagative');
  });

  it('issues pool coins for the smaller side of a deposit, and counts the excess of the other side as profit', () => {
    const from = pool(1000, 2000);
    // The anchor coins are worth 100 pool coins and the quote coins 150, so 100 are issued. They
    // need only 200 quote coins, which leaves 100 of the 300 as profit.
    expect(pools.calculateLPCoinByAdd(100, 300, from)).toBe(100n);
    expect(pools.calculateLPCoinByAdd(200, 200, from)).toBe(100n);
    expect(pools.calculateProfitsByAdd(100, 300, from)).toEqual({ isAnchor: false, profits: 100n });
    expect(pools.calculateProfitsByAdd(200, 200, from)).toEqual({ isAnchor: true, profits: 100n });
    expect(pools.calculateProfitsByAdd(100, 200, from)).toEqual({ isAnchor: true, profits: 0n });
  });

  it('rounds payouts in favour of the pool, and profits in favour of the holder', () => {
    const from = pool(3000, 5000);
    // One of 1000 pool coins is worth 2.999 anchor and 5.001 quote coins; both are rounded down.
    expect(pools.calculateGainCoinByRemove(1, pool(2999, 5001))).toEqual({
      gainAnchorCoin: 2n,
      gainQuoteCoin: 5n,
    });
    // Without pool coins there is nothing to divide by, and the result is zero.
    expect(pools.calculateGainCoinByRemove(1, pool(0, 0, 0))).toEqual({
      gainAnchorCoin: 0n,
      gainQuoteCoin: 0n,
    });
    // Five anchor coins are worth 1.67 pool coins and four are worth 1.33, so this result goes to
    // the nearest whole number.
    expect(pools.calculateNeedLPCoinAmountByRemove(...rvln, 5, from)).toBe(2n);
    expect(pools.calculateNeedLPCoinAmountByRemove(...rvln, 4, from)).toBe(1n);
    // 15 of 1000 pool coins earn 1.5 of the 100 anchor profits, and 0.9 of the 60 quote profits
    // not yet received; both are rounded up.
    expect(pools.calculateReceivableProfits(15, from)).toEqual({
      anchorCoinsProfits: 2n,
      quoteCoinsProfits: 1n,
    });
  });

  it('shows the large holders and sums up the others', () => {
    const holders = ['0.25', '0.005', '0.5'].map((percent) => ({
      percent,
      lpCoinsAmount: '100',
      name: percent,
    }));
    // The others' amount is the pool's 1000 less the 200 listed, not the sum of the small holders'
    // coins.
    expect(pools.calculateLiquidityPoolPositionPercent(holders, pool(1, 1))).toEqual({
      results: [
        { percent: '25.00', lpCoinsAmount: '100', name: '0.25' },
        { percent: '50.00', lpCoinsAmount: '100', name: '0.5' },
      ],
      otherPercent: '25.00',
      otherLpCoinsAmount: '800',
    });
    expect(pools.calculateLiquidityPoolPositionPercent([holders[1]], pool(1, 1)).otherPercent).toBe('100');
  });
});

it('converts orders at a fixed price, and rounds in favour of the operator', () => {
  // 1.5 × 0.333333 is 499999.5 units at 6 decimals, rounded up. The next case also halves the
  // result, and rounds 249999.75 up.
  expect(pools.calculateSwapFromAmounts('150000000', 8, 6, '0.333333')).toBe(500_000n);
  expect(pools.calculateSwapFromAmounts('150000001', 8, 6, '0.333333', '0.5')).toBe(250_000n);
  // This direction divides by the price and rounds down: 1.5 / 3 is 0.5, and 1 / 3 without
  // decimals is 0.
  expect(pools.calculateSwapToAmounts('150000000', 8, 18, '3')).toBe(500_000_000_000_000_000n);
  expect(pools.calculateSwapToAmounts('100000000', 8, 0, '3')).toBe(0n);
});
