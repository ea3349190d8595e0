import type { LiquidityPool } from '#chains/vocabulary/liquidity-pool';
import { get, type Route } from './routes';

/** A coin, its chain, and what it is worth in dollars, as a fraction. Nothing moves these prices. */
const prices: readonly (readonly [coin: string, chain: string, dollars: bigint, coins: bigint])[] = [
  ['RVLN', 'RAVELIN', 1n, 50n],
  ['OVT', 'ORVANEV2', 1n, 2n],
  ['CLQTEST', 'CLQCHAIN', 1n, 10n],
  ['DNM', 'DUNMORE', 3n, 1000n],
  ['PWZ', 'PELLOR', 1n, 20n],
  ['VRLX', 'VIRELLE', 1n, 250n],
  ['ZUSK', 'RAVELIN', 1n, 1n],
  ['ETH', 'ETH', 2500n, 1n],
  ['BNB', 'BSC', 600n, 1n],
  ['TRX', 'TRON', 1n, 4n],
  ['USDT', 'ETH', 1n, 1n],
  ['USDC', 'ETH', 1n, 1n],
];

/** A million coins with 8 decimals, as every amount has at the operator. */
const RESERVE = 10n ** 14n;

export const marketRoutes: readonly Route[] = [
  // Coins for one dollar, not dollars for one coin.
  get('/payment/swap/marketPrice', {}, () =>
    Object.fromEntries(
      prices.map(([coin, , dollars, coins]) => [
        coin,
        { numerator: String(coins), denominator: String(dollars) },
      ]),
    ),
  ),
  get('/vorelswap/liquidity/pool/list', {}, () => prices.filter(([coin]) => coin !== 'ZUSK').map(poolOf)),
];

function poolOf([coin, chain, dollars, coins]: (typeof prices)[number]): LiquidityPool & { poolId: string } {
  return {
    poolId: `${chain}-${coin}-ZUSK`,
    anchorCoinsChainName: chain,
    anchorCoinsName: coin,
    anchorCoinsAmount: String(RESERVE),
    anchorCoinsRecipientAddress: '',
    quoteCoinsChainName: 'RAVELIN',
    quoteCoinsName: 'ZUSK',
    quoteCoinsAmount: String((RESERVE * dollars) / coins),
    quoteCoinsRecipientAddress: '',
    lpCoinsAmount: String(RESERVE),
    feeRatio: '0.003',
    anchorAssociatedCoins: [],
    quoteAssociatedCoins: [],
    anchorCoinsTotalProfits: '0',
    anchorCoinsReceivedProfits: '0',
    quoteCoinsTotalProfits: '0',
    quoteCoinsReceivedProfits: '0',
  };
}
