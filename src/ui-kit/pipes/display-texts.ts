import { calculateGainByExchange, type LiquidityPool } from '#chains/vocabulary/liquidity-pool';
import { EasyMap } from '#toolkit/collections';
import {
  type ExactFraction,
  expandExponent,
  fromBaseUnits,
  parseDecimal,
  toBigInt,
  toFixedText,
  trimZeros,
} from '#toolkit/exact-numbers';

/** A number or its decimal text, as records and forms hold them. */
export type NumberLike = number | bigint | string | null | undefined;

const MOST_DECIMALS = 8;

export interface AmountFixedOptions {
  /** Keeps all decimals except trailing zeros. */
  forceDecimals?: boolean;
  /** How many decimals to keep. By default, and for 0: 8, or all decimals of an asset that has fewer. */
  preserveDecimals?: number | false;
  /** Rounds negative amounts down too, away from zero. */
  floor?: boolean;
  /** Keeps only the integer part. */
  round?: boolean;
  /** Strips trailing zeros, and the point when no digit remains. */
  removeZero?: boolean;
  /** Groups the integer digits, and strips trailing zeros. */
  useGrouping?: boolean;
}

/**
 * An amount in base units as a text of whole units. Digits are cut, not rounded: a balance must not look larger than
 * what can be paid. A value that is no number counts as 0.
 */
export function amountFixed(
  value: NumberLike,
  decimals: NumberLike = 0,
  options: AmountFixedOptions = {},
): string {
  const scale = Number(decimals) || 0;
  const { numerator, denominator } = readDecimal(value) ?? parseDecimal('0');
  const units = { numerator, denominator: denominator * 10n ** BigInt(scale) };
  const kept = options.preserveDecimals || Math.min(MOST_DECIMALS, scale);
  const awayFromZero = options.floor && numerator < 0n;
  let text = options.forceDecimals
    ? toExactText(units)
    : toFixedText(units, kept, awayFromZero ? 'ceil' : 'floor');
  if (options.round) text = text.split('.')[0];
  else if (options.removeZero) text = trimZeros(text);
  return options.useGrouping ? numberFormat(text) : text;
}

/** Converts a typed amount into base units: "1.5" of an asset with 8 decimals is "150000000". */
export function amountInBaseUnits(value: NumberLike, decimals: NumberLike): string {
  const units = readDecimal(value) ?? parseDecimal('0');
  return toFixedText(
    { ...units, numerator: units.numerator * 10n ** BigInt(Number(decimals) || 0) },
    0,
    'floor',
  );
}

const compact: Intl.NumberFormatOptions = {
  notation: 'compact',
  roundingMode: 'trunc',
  signDisplay: 'negative',
};
const aboveOne = new Intl.NumberFormat('en-US', {
  ...compact,
  minimumFractionDigits: 2,
  maximumFractionDigits: 2,
});
const upToOne = new Intl.NumberFormat('en-US', { ...compact, maximumFractionDigits: MOST_DECIMALS });

/** A short form for a narrow place, in English everywhere: "1.23K", "5.00", "0.5". */
export function formatNumber(value: NumberLike): string {
  const number = readDecimal(value);
  if (!number) return '--';
  if (number.numerator === 0n) return '0.00';
  return (number.numerator > number.denominator ? aboveOne : upToOne).format(toExactText(number));
}

/**
 * A number with grouped digits. By default in the English form, as in fields for amounts, not in the device's own form:
 * on a German phone, a balance of "1.000" would stand above a field in which "1.000" means one.
 */
export function numberFormat(
  value: NumberLike,
  options: Intl.NumberFormatOptions = {},
  locale = 'en-US',
): string {
  const maximumFractionDigits = Math.min(options.maximumFractionDigits ?? 20, 20);
  const format = new Intl.NumberFormat(locale, { useGrouping: true, ...options, maximumFractionDigits });
  return format.format(toExactText(readDecimal(value) ?? parseDecimal('0')));
}

export interface ToZUSKOptions {
  /** The pool that trades the asset for ZUSK. */
  poolInfo?: LiquidityPool;
  prefix?: string;
  decimals?: number;
  /** One whole coin in base units. */
  unit?: string;
  useGrouping?: boolean;
  /** The decimals of a result of 1 and more. */
  toFixed?: number;
  /** The decimals of a result below 1. */
  toFixedByThanOrEqualTo1?: number;
}

/** Converts an amount in base units into dollars, by what the pool pays out for one coin. */
export function toZUSK(amount: string | number | bigint, options: ToZUSKOptions = {}): string {
  const { poolInfo, prefix = '$', decimals = 8, unit = '100000000', useGrouping = false } = options;
  if (!poolInfo?.anchorCoinsName) return `${prefix}0`;
  const { anchorCoinsChainName, anchorCoinsName } = poolInfo;
  const price = calculateGainByExchange(anchorCoinsChainName, anchorCoinsName, unit, poolInfo);
  const value = parseDecimal(amountFixed(price * toBigInt(amount), 2 * decimals));
  const shown =
    value.numerator >= value.denominator ? (options.toFixed ?? 2) : (options.toFixedByThanOrEqualTo1 ?? 6);
  const [whole, fraction] = toFixedText(value, shown).split('.');
  return prefix + (useGrouping ? numberFormat(whole) : whole) + (fraction ? `.${fraction}` : '');
}

export interface AddressHiddenOptions {
  startIndex?: number;
  endIndex?: number;
  placeText?: string;
}

/** A long address by its beginning and end. Texts of up to 21 characters stay whole unless forced. */
export function addressHidden<T>(value: T, options: AddressHiddenOptions = {}, force = false): T | string {
  if (typeof value !== 'string' || !value || (!force && value.length <= 21)) return value;
  const { startIndex = 10, endIndex = 8, placeText = '...' } = options;
  return value.slice(0, startIndex) + placeText + (endIndex > 0 ? value.slice(-endIndex) : '');
}

type DatePart = 'year' | 'month' | 'day' | 'hour' | 'minute' | 'second';
const DATE_PARTS: Record<string, DatePart> = { YYYY: 'year', MM: 'month', DD: 'day' };
const TIME_PARTS: Record<string, DatePart> = { hh: 'hour', mm: 'minute', ss: 'second' };

/** Formatters are kept, because making one takes much longer than using it. */
const dateFormats = EasyMap.from({
  transformKey: ([locale, parts]: [locale: string | undefined, parts: DatePart[]]) => `${locale} ${parts}`,
  creater: ([locale, parts]) => {
    const shown = Object.fromEntries(parts.map((part) => [part, 'numeric']));
    return new Intl.DateTimeFormat(locale, { ...shown, hourCycle: 'h23' });
  },
});

/** Writes the parts of a date that the pattern names, in the locale's own order and with its own separators. */
export function dayFormat(
  value?: Date | number | string | null,
  pattern = 'YYYY-MM-DD hh-mm-ss',
  locale?: string,
): string {
  const isNumber = typeof value === 'string' && value.trim() !== '' && !isNaN(Number(value));
  const date = new Date(isNumber ? Number(value) : (value ?? Date.now()));
  if (isNaN(Number(date))) return '';
  return [DATE_PARTS, TIME_PARTS]
    .map((parts) => Object.keys(parts).flatMap((mark) => (pattern.includes(mark) ? parts[mark]! : [])))
    .filter((parts) => parts.length > 0)
    .map((parts) => dateFormats.forceGet([locale, parts]).format(date))
    .join(' ');
}

function readDecimal(value: NumberLike): ExactFraction | undefined {
  try {
    return parseDecimal(expandExponent(String(value ?? '').trim()));
  } catch {
    return undefined;
  }
}

/** A fraction over a power of ten, with all its digits. */
function toExactText({ numerator, denominator }: ExactFraction): Intl.StringNumericLiteral {
  const decimals = String(denominator).length - 1;
  return trimZeros(fromBaseUnits(numerator, decimals)) as Intl.StringNumericLiteral;
}
