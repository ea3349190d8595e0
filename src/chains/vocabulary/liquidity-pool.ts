import {
  compareFractions,
  divideFractions,
  divideInteger,
  type ExactFraction,
  type FractionLike,
  fromBaseUnits,
  type IntegerLike,
  lessThan,
  multiplyByFraction,
  multiplyFractions,
  parseDecimal,
  roundFraction,
  type Rounding,
  subtractFractions,
  toBigInt,
  toFixedText,
  toFraction,
  trimZeros,
} from '#toolkit/exact-numbers';

interface PoolCoin {
  readonly chainName: string;
  readonly coinName: string;
  readonly amount: string;
  readonly recipientAddress: string;
}

/** A further coin that counts as a pool's anchor or quote coin. */
export interface AssociatedCoin extends PoolCoin {
  readonly assetsId: string;
}

/** A constant-product pool as the swap service sends it. Amounts are base units in decimal text. */
export interface LiquidityPool {
  readonly anchorCoinsChainName: string;
  readonly anchorCoinsName: string;
  readonly anchorCoinsAmount: string;
  readonly anchorCoinsRecipientAddress: string;
  readonly quoteCoinsChainName: string;
  readonly quoteCoinsName: string;
  readonly quoteCoinsAmount: string;
  readonly quoteCoinsRecipientAddress: string;
  /** The pool's shares that its liquidity providers hold. */
  readonly lpCoinsAmount: string;
  /** The part of each payment that the pool keeps: 0.003 is 0.3 %. */
  readonly feeRatio: string;
  readonly anchorAssociatedCoins: readonly AssociatedCoin[];
  readonly quoteAssociatedCoins: readonly AssociatedCoin[];
  readonly anchorCoinsTotalProfits: string;
  readonly anchorCoinsReceivedProfits: string;
  readonly quoteCoinsTotalProfits: string;
  readonly quoteCoinsReceivedProfits: string;
}

const ONE = toFraction(1n);

// Exchanging one coin for the other

/** The amount that the pool pays out for an amount of the named coin; its fee is taken from that amount first. */
export function calculateGainByExchange(
  chainName: string,
  coinName: string,
  amount: IntegerLike,
  pool: LiquidityPool,
): bigint {
  const { own, other } = reserves(chainName, coinName, pool);
  const { numerator, denominator } = rest(pool.feeRatio);
  const paid = toBigInt(amount) * numerator;
  return divideInteger(paid * other, own * denominator + paid, 'floor');
}

/** The amount that must be paid in to receive an amount of the named coin. */
export function calculateSpendByExchange(
  chainName: string,
  coinName: string,
  amount: IntegerLike,
  pool: LiquidityPool,
): bigint {
  const { own, other } = reserves(chainName, coinName, pool);
  const wanted = toBigInt(amount);
  if (wanted > own) throw new RangeError(`the pool holds ${own} ${coinName}, less than ${wanted}`);
  const { numerator, denominator } = rest(pool.feeRatio);
  return divideInteger(wanted * other * denominator, (own - wanted) * numerator, 'ceil');
}

export function getPlatformFee(amount: IntegerLike, pool: LiquidityPool): bigint {
  return multiplyByFraction(amount, parseDecimal(pool.feeRatio), 'ceil');
}

/** The price of one anchor unit in quote units. */
export function getAnchorPrice(pool: LiquidityPool, digits = 2): string {
  return getPercent(pool.quoteCoinsAmount, pool.anchorCoinsAmount, digits);
}

/**
 * A quotient with this number of decimals, at least one. Further digits are cut off: 1/3 is "0.33", 1/200 "0.00". An
 * exact quotient has no needless zeros: 4/2 is "2". A division by 0 gives "0".
 */
export function getPercent(numerator: IntegerLike, denominator: IntegerLike, digits = 2): string {
  const [a, b] = [toBigInt(numerator), toBigInt(denominator)];
  if (a === 0n || b === 0n) return '0';
  const decimals = Math.max(digits, 1);
  const scaled = a * 10n ** BigInt(decimals);
  const text = fromBaseUnits(scaled / b, decimals);
  return scaled % b === 0n ? trimZeros(text) : text;
}

// Adding and removing liquidity

/** The shares of a new pool: the square root of the product of both amounts, rounded down. */
export function calculateLPCoinByCreate(anchorAmount: IntegerLike, quoteAmount: IntegerLike): bigint {
  return squareRoot(toBigInt(anchorAmount) * toBigInt(quoteAmount));
}

/** The shares for an addition to the pool. The coin of which less is added, relative to the pool, decides. */
export function calculateLPCoinByAdd(
  anchorAmount: IntegerLike,
  quoteAmount: IntegerLike,
  pool: LiquidityPool,
): bigint {
  if (isEmpty(pool)) return calculateLPCoinByCreate(anchorAmount, quoteAmount);
  const anchorPart = toFraction(anchorAmount, pool.anchorCoinsAmount);
  const quotePart = toFraction(quoteAmount, pool.quoteCoinsAmount);
  return multiplyByFraction(
    pool.lpCoinsAmount,
    lessThan(quotePart, anchorPart) ? quotePart : anchorPart,
    'floor',
  );
}

/** The part of an addition that exceeds the pool's ratio, and that the pool keeps as profit. */
export function calculateProfitsByAdd(
  anchorAmount: IntegerLike,
  quoteAmount: IntegerLike,
  pool: LiquidityPool,
): { isAnchor: boolean; profits: bigint } {
  if (isEmpty(pool)) return { isAnchor: true, profits: 0n };
  const { anchorCoinsAmount: anchors, quoteCoinsAmount: quotes } = pool;
  const order = compareFractions(toFraction(anchorAmount, anchors), toFraction(quoteAmount, quotes));
  if (order === 0) return { isAnchor: true, profits: 0n };
  return order > 0
    ? {
        isAnchor: true,
        profits:
          toBigInt(anchorAmount) - multiplyByFraction(quoteAmount, toFraction(anchors, quotes), 'ceil'),
      }
    : {
        isAnchor: false,
        profits:
          toBigInt(quoteAmount) - multiplyByFraction(anchorAmount, toFraction(quotes, anchors), 'ceil'),
      };
}

/** The amount of the other coin that matches this one at the pool's ratio. */
export function calculateIncreasedAmount(
  chainName: string,
  coinName: string,
  amount: IntegerLike,
  pool: LiquidityPool,
): bigint {
  const { own, other } = reserves(chainName, coinName, pool);
  return divideInteger(toBigInt(amount) * other, own, 'ceil');
}

export function calculateGainCoinByRemove(
  lpAmount: IntegerLike,
  pool: LiquidityPool,
): { gainAnchorCoin: bigint; gainQuoteCoin: bigint } {
  return {
    gainAnchorCoin: partOfPool(pool.anchorCoinsAmount, lpAmount, pool, 'floor'),
    gainQuoteCoin: partOfPool(pool.quoteCoinsAmount, lpAmount, pool, 'floor'),
  };
}

/** The shares to give back for an amount of one coin. */
export function calculateNeedLPCoinAmountByRemove(
  chainName: string,
  coinName: string,
  amount: IntegerLike,
  pool: LiquidityPool,
): bigint {
  const isQuote = getLiquidityPoolSnapshotHelper(pool).isQuoteCoins(chainName, coinName);
  const held = isQuote ? pool.quoteCoinsAmount : pool.anchorCoinsAmount;
  return multiplyByFraction(pool.lpCoinsAmount, toFraction(amount, held), 'round');
}

export function calculateReceivableProfits(
  lpAmount: IntegerLike,
  pool: LiquidityPool,
): { anchorCoinsProfits: bigint; quoteCoinsProfits: bigint } {
  const anchors = toBigInt(pool.anchorCoinsTotalProfits) - toBigInt(pool.anchorCoinsReceivedProfits);
  const quotes = toBigInt(pool.quoteCoinsTotalProfits) - toBigInt(pool.quoteCoinsReceivedProfits);
  return {
    anchorCoinsProfits: partOfPool(anchors, lpAmount, pool, 'ceil'),
    quoteCoinsProfits: partOfPool(quotes, lpAmount, pool, 'ceil'),
  };
}

export function calculateFrozenCoinsAmount(amount: IntegerLike, fraction: FractionLike): bigint {
  return multiplyByFraction(amount, fraction, 'ceil');
}

export interface PoolPosition {
  /** The holder's part of the pool, as a fraction of 1. In results, it is in percent with two decimals. */
  readonly percent: string;
  readonly lpCoinsAmount: string;
}

const SMALLEST_SHOWN_PART = parseDecimal('0.01');
const MOST_SHOWN_POSITIONS = 7;

/** The first holders of at least a hundredth each, at most seven, and what all the others hold together. */
export function calculateLiquidityPoolPositionPercent<P extends PoolPosition>(
  positions: readonly P[],
  pool: LiquidityPool,
): { results: P[]; otherPercent: string; otherLpCoinsAmount: string } {
  if (positions.length === 0) return { results: [], otherPercent: '0', otherLpCoinsAmount: '0' };
  const shown = positions
    .filter(({ percent }) => !lessThan(parseDecimal(percent), SMALLEST_SHOWN_PART))
    .slice(0, MOST_SHOWN_POSITIONS);
  if (shown.length === 0) {
    return { results: [], otherPercent: '100', otherLpCoinsAmount: pool.lpCoinsAmount };
  }
  let otherPart = ONE;
  let otherShares = toBigInt(pool.lpCoinsAmount);
  const results = shown.map((position) => {
    const part = parseDecimal(position.percent);
    otherPart = subtractFractions(otherPart, part);
    otherShares -= toBigInt(position.lpCoinsAmount);
    return { ...position, percent: toPercentText(part) };
  });
  return { results, otherPercent: toPercentText(otherPart), otherLpCoinsAmount: String(otherShares) };
}

// Orders at a fixed price

/** Converts base units of a coin with `fromDecimals` into those of a coin with `toDecimals`, at a price of 1. */
export function transformDecimal(
  fromDecimals: number,
  toDecimals: number,
  amount: IntegerLike,
): ExactFraction {
  return toFraction(toBigInt(amount) * 10n ** BigInt(toDecimals), 10n ** BigInt(fromDecimals));
}

/** Converts an amount by multiplying it with the price. The slippage is the part that is subtracted first. */
export function calculateSwapFromAmounts(
  amount: IntegerLike,
  fromDecimals: number,
  toDecimals: number,
  price: string,
  slippage = '0',
): bigint {
  const net = multiplyFractions(transformDecimal(fromDecimals, toDecimals, amount), rest(slippage));
  return roundFraction(multiplyFractions(net, parseDecimal(price)), 'ceil');
}

/** Converts an amount by dividing it by the price. The slippage is the part that is subtracted first. */
export function calculateSwapToAmounts(
  amount: IntegerLike,
  fromDecimals: number,
  toDecimals: number,
  price: string,
  slippage = '0',
): bigint {
  const net = multiplyFractions(transformDecimal(fromDecimals, toDecimals, amount), rest(slippage));
  return roundFraction(divideFractions(net, parseDecimal(price)), 'floor');
}

// Which coins stand on which side

export function getLiquidityPoolSnapshotHelper(pool: LiquidityPool): LiquidityPoolSnapshotHelper {
  return new LiquidityPoolSnapshotHelper(pool);
}

/**
 * The coins on each side of a pool. `getRemainAnchorCoinsAmount` throws unless `isAnchorCoins` is true for the coin,
 * `getRemainQuoteCoinsAmount` unless `isQuoteCoins` is.
 */
export class LiquidityPoolSnapshotHelper {
  readonly anchorAssociatedCoins: readonly AssociatedCoin[];
  readonly quoteAssociatedCoins: readonly AssociatedCoin[];
  private readonly anchors: ReadonlyMap<string, PoolCoin>;
  private readonly quotes: ReadonlyMap<string, PoolCoin>;

  constructor(pool: LiquidityPool) {
    this.anchorAssociatedCoins = pool.anchorAssociatedCoins;
    this.quoteAssociatedCoins = pool.quoteAssociatedCoins;
    this.anchors = coinsByName([
      ...pool.anchorAssociatedCoins,
      {
        chainName: pool.anchorCoinsChainName,
        coinName: pool.anchorCoinsName,
        amount: pool.anchorCoinsAmount,
        recipientAddress: pool.anchorCoinsRecipientAddress,
      },
    ]);
    this.quotes = coinsByName([
      ...pool.quoteAssociatedCoins,
      {
        chainName: pool.quoteCoinsChainName,
        coinName: pool.quoteCoinsName,
        amount: pool.quoteCoinsAmount,
        recipientAddress: pool.quoteCoinsRecipientAddress,
      },
    ]);
  }

  isAnchorCoins(chainName: string, coinName: string): boolean {
    return this.anchors.has(`${chainName}-${coinName}`);
  }

  isQuoteCoins(chainName: string, coinName: string): boolean {
    return this.quotes.has(`${chainName}-${coinName}`);
  }

  isAnchorCoinsRecipient(chainName: string, coinName: string, address: string): boolean {
    return this.anchors.get(`${chainName}-${coinName}`)?.recipientAddress === address;
  }

  isQuoteCoinsRecipient(chainName: string, coinName: string, address: string): boolean {
    return this.quotes.get(`${chainName}-${coinName}`)?.recipientAddress === address;
  }

  getRemainAnchorCoinsAmount(chainName: string, coinName: string): bigint {
    return toBigInt(this.anchors.get(`${chainName}-${coinName}`)!.amount);
  }

  getRemainQuoteCoinsAmount(chainName: string, coinName: string): bigint {
    return toBigInt(this.quotes.get(`${chainName}-${coinName}`)!.amount);
  }

  getAnchorAssociatedCoinsInfo(chainName: string, coinName: string): AssociatedCoin | undefined {
    return findCoin(this.anchorAssociatedCoins, chainName, coinName);
  }

  getQuoteAssociatedCoinsInfo(chainName: string, coinName: string): AssociatedCoin | undefined {
    return findCoin(this.quoteAssociatedCoins, chainName, coinName);
  }

  getAssociatedCoinsInfo(chainName: string, coinName: string): AssociatedCoin | undefined {
    return (
      this.getQuoteAssociatedCoinsInfo(chainName, coinName) ??
      this.getAnchorAssociatedCoinsInfo(chainName, coinName)
    );
  }
}

function coinsByName(coins: readonly PoolCoin[]): Map<string, PoolCoin> {
  return new Map(coins.map((coin) => [`${coin.chainName}-${coin.coinName}`, coin]));
}

function findCoin(coins: readonly AssociatedCoin[], chainName: string, coinName: string) {
  return coins.findLast((coin) => coin.chainName === chainName && coin.coinName === coinName);
}

/**
 * The pool's stock on the side of the named coin, and on the other side. A coin that belongs to both sides counts as
 * an anchor coin.
 */
function reserves(chainName: string, coinName: string, pool: LiquidityPool): { own: bigint; other: bigint } {
  const anchors = toBigInt(pool.anchorCoinsAmount);
  const quotes = toBigInt(pool.quoteCoinsAmount);
  const helper = getLiquidityPoolSnapshotHelper(pool);
  if (helper.isAnchorCoins(chainName, coinName)) return { own: anchors, other: quotes };
  if (helper.isQuoteCoins(chainName, coinName)) return { own: quotes, other: anchors };
  throw new Error(`unknown coin ${chainName}-${coinName}`);
}

function isEmpty(pool: LiquidityPool): boolean {
  return toBigInt(pool.anchorCoinsAmount) === 0n && toBigInt(pool.quoteCoinsAmount) === 0n;
}

function partOfPool(
  total: IntegerLike,
  lpAmount: IntegerLike,
  pool: LiquidityPool,
  rounding: Rounding,
): bigint {
  const issued = toBigInt(pool.lpCoinsAmount);
  return issued === 0n ? 0n : multiplyByFraction(total, toFraction(lpAmount, issued), rounding);
}

/** 1 minus the ratio. */
function rest(ratio: string): ExactFraction {
  return subtractFractions(ONE, parseDecimal(ratio));
}

function toPercentText({ numerator, denominator }: ExactFraction): string {
  return toFixedText({ numerator: numerator * 100n, denominator }, 2);
}

/** The square root, rounded down, by Newton's method from above. */
function squareRoot(value: bigint): bigint {
  if (value < 0n) throw new RangeError('square root of nagative numbers is not supported');
  if (value < 2n) return value;
  let root = 1n << BigInt((value.toString(2).length + 1) >> 1);
  for (;;) {
    const next = (root + value / root) / 2n;
    if (next >= root) return root;
    root = next;
  }
}
