import { calculateGainByExchange, type LiquidityPool } from '#chains/vocabulary/liquidity-pool';
import {
  divideFractions,
  multiplyByFraction,
  multiplyFractions,
  parseDecimal,
  reduceFraction,
  subtractFractions,
  toBaseUnits,
  toFixedText,
  toFraction,
  toFractionTexts,
  type ExactFraction,
} from '#toolkit/exact-numbers';
import { Counters, type Changes } from './payments/counters';
import { pastPrice } from './price-history';
import { demand, filled, get, paged, post, whole, type Route } from './routes';
import type { Store } from './store';

/** The coins that have a trading pool: each with its chain and its first price in dollars. */
const listed: readonly (readonly [coin: string, chain: string, dollars: string])[] = [
  ['RVLN', 'RAVELIN', '0.02'],
  ['OVT', 'ORVANEV2', '0.5'],
  ['CLQTEST', 'CLQCHAIN', '0.1'],
  ['DNM', 'DUNMORE', '0.003'],
  ['PWZ', 'PELLOR', '0.05'],
  ['VRLX', 'VIRELLE', '0.004'],
  ['ETH', 'ETH', '2500'],
  ['BNB', 'BSC', '600'],
  ['TRX', 'TRON', '0.25'],
  ['USDT', 'ETH', '1'],
  ['USDC', 'ETH', '1'],
];

const DOLLAR = 'ZUSK';
/**
 * The dollars with which each pool begins. Like all amounts here, in units of 8 decimals. All first prices divide them
 * without a remainder.
 */
const POOL_DOLLARS = toBaseUnits('240000', 8);
/** The part of a swap that stays in the pools. `exchange` subtracts this fee itself, so the pools' `feeRatio` is 0. */
export const SWAP_FEE = parseDecimal('0.01');
const ONE = toFraction(1n);
const HOUR = 3_600_000;

/** Coins for a dollar, not dollars for a coin: the wallet wants them so. */
export type Price = ExactFraction;
/** Prices by the names of their coins, in the form that is sent to wallets. */
export type Prices = Readonly<Record<string, { readonly numerator: string; readonly denominator: string }>>;

/** Trading pools, each with one coin and ZUSK. Prices follow from the pools' amounts, so normal swaps change them. */
export class Market {
  private readonly counters: Counters;

  constructor(private readonly store: Store) {
    this.counters = new Counters(store);
    this.storePrices(Date.now());
  }

  get coins(): string[] {
    return [DOLLAR, ...listed.map(([coin]) => coin)];
  }

  price(coin: string): Price {
    if (coin === DOLLAR) return ONE;
    const { coins, dollars } = this.holdings(coin);
    return toFraction(coins, dollars);
  }

  prices(coins: readonly string[]): Prices {
    return Object.fromEntries(coins.map((coin) => [coin, toFractionTexts(reduceFraction(this.price(coin)))]));
  }

  get pools(): (LiquidityPool & { poolId: string })[] {
    return listed.map(([coin]) => this.pool(coin));
  }

  /**
   * Calculates what an amount gives at the prices that were quoted to the customer, and how that changes the pools. The
   * caller applies `changes`. Throws if a pool would lose by the swap, or if the amount is too small to convert.
   */
  exchange(from: string, to: string, amount: bigint, { paid, got }: { paid: Price; got: Price }) {
    const isThroughTwo = from !== DOLLAR && to !== DOLLAR;
    const firstFee = isThroughTwo ? divideFractions(SWAP_FEE, toFraction(2n)) : SWAP_FEE;
    const firstRest = subtractFractions(ONE, firstFee);
    const dollars =
      from === DOLLAR ? amount : multiplyByFraction(amount, divideFractions(firstRest, paid), 'floor');
    const rate = multiplyFractions(divideFractions(got, paid), subtractFractions(ONE, SWAP_FEE));
    const gain = multiplyByFraction(amount, rate, 'floor');

    const changes: Record<string, bigint> = {};
    for (const [coin, given, taken] of [
      [from, amount, dollars],
      [to, dollars, gain],
    ] as const) {
      if (coin === DOLLAR) continue;
      const isPaidIn = coin === from;
      const pool = this.pool(coin);
      const [chain, name] = isPaidIn ? [pool.anchorCoinsChainName, coin] : [pool.quoteCoinsChainName, DOLLAR];
      const isFair = taken > 0n && taken <= calculateGainByExchange(chain, name, given, pool);
      demand(isFair, 'The price has changed, or the amount is too large for the pool. Please refresh');
      changes[`pool ${coin} coins`] = isPaidIn ? given : -taken;
      changes[`pool ${coin} dollars`] = isPaidIn ? -taken : given;
    }
    return { gain, rate, changes: changes as Changes };
  }

  /** Sets a coin's price by changing how many dollars its pool holds. */
  setPrice(coin: string, dollars: string): void {
    demand(listed.some(([name]) => name === coin) && Number(dollars) > 0, `No pool of ${coin} at ${dollars}`);
    const held = this.holdings(coin);
    const wanted = multiplyByFraction(held.coins, parseDecimal(dollars), 'floor');
    this.counters.change({ [`pool ${coin} dollars`]: String(wanted - held.dollars) }, 1n);
    this.storePrices(Date.now());
  }

  /** Stores the current prices as the last ones of this hour. */
  storePrices(now: number): void {
    const hour = Math.floor(now / HOUR);
    const prices = Object.fromEntries(listed.map(([coin]) => [coin, this.dollars(coin)]));
    this.store.setFact('market', `hour ${hour}`, prices);
  }

  /**
   * A coin's prices in dollars: those at the end of each hour or day, then the current one. Those from before the
   * market opened are invented.
   */
  candles(poolId: string, start: number, end: number, step: number): { time: number; price: string }[] {
    const [coin, , firstPrice] = listed.find(([coin, chain]) => poolId === idOf(coin, chain)) ?? [];
    demand(coin && firstPrice, `No such pool: ${poolId}`);
    const stored = this.store
      .facts<Record<string, string>>('market', 'hour ')
      .map(([hour, prices]) => ({ time: Number(hour) * HOUR, price: prices[coin] }))
      .sort((a, b) => a.time - b.time);
    const opened = stored[0]?.time ?? end;
    const candles: { time: number; price: string }[] = [];
    for (let time = Math.ceil(start / step) * step; time <= end; time += step) {
      const last = stored.findLast((entry) => entry.time < time);
      candles.push({ time, price: last?.price ?? pastPrice(firstPrice, (opened - time) / HOUR / 24) });
    }
    return [...candles, { time: end, price: this.dollars(coin) }];
  }

  private dollars(coin: string): string {
    return toFixedText(divideFractions(ONE, this.price(coin)), 8);
  }

  private holdings(coin: string): { coins: bigint; dollars: bigint } {
    const [, , beginning] = listed.find(([name]) => name === coin) ?? [];
    demand(beginning, `${coin} has no price`);
    const coins = multiplyByFraction(POOL_DOLLARS, divideFractions(ONE, parseDecimal(beginning)), 'floor');
    return {
      coins: coins + this.counters.get(`pool ${coin} coins`),
      dollars: POOL_DOLLARS + this.counters.get(`pool ${coin} dollars`),
    };
  }

  private pool(coin: string): LiquidityPool & { poolId: string } {
    const [, chain] = listed.find(([name]) => name === coin)!;
    const { coins, dollars } = this.holdings(coin);
    return {
      poolId: idOf(coin, chain),
      anchorCoinsChainName: chain,
      anchorCoinsName: coin,
      anchorCoinsAmount: String(coins),
      anchorCoinsRecipientAddress: '',
      quoteCoinsChainName: 'RAVELIN',
      quoteCoinsName: DOLLAR,
      quoteCoinsAmount: String(dollars),
      quoteCoinsRecipientAddress: '',
      lpCoinsAmount: String(POOL_DOLLARS),
      feeRatio: '0',
      anchorAssociatedCoins: [],
      quoteAssociatedCoins: [],
      anchorCoinsTotalProfits: '0',
      anchorCoinsReceivedProfits: '0',
      quoteCoinsTotalProfits: '0',
      quoteCoinsReceivedProfits: '0',
    };
  }
}

function idOf(coin: string, chain: string): string {
  return `${chain}-${coin}-${DOLLAR}`;
}

export function marketRoutes(market: Market): Route[] {
  return [
    get('/payment/swap/marketPrice', {}, () => market.prices(market.coins)),
    get('/vorelswap/liquidity/pool/list', {}, () => market.pools),
    post(
      '/vorelswap/liquidity/pool/priceList',
      { id: filled, start: whole, end: whole, page: whole, pageSize: whole, timeSpace: filled },
      ({ id, start, end, page, pageSize, timeSpace }) => {
        const step = timeSpace === 'hour' ? HOUR : 24 * HOUR;
        demand(start < end && (end - start) / step < 10_000, 'PARAMETER ERROR, start');
        const { data: list, ...rest } = paged('data', market.candles(id, start, end, step), page, pageSize);
        return { ...rest, list };
      },
    ),
    get('/desk/market', {}, () => market.pools),
    post('/desk/market', { coin: filled, price: filled }, ({ coin, price }) => market.setPrice(coin, price)),
  ];
}
