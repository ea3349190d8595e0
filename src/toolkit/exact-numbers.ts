/** A whole number: a big integer, a number without fraction, or a decimal text such as '-0042'. */
export type IntegerLike = bigint | number | string;

export interface FractionLike {
  readonly numerator: IntegerLike;
  readonly denominator: IntegerLike;
}

/**
 * A fraction of big integers. The functions in this file put its sign into the numerator. Only `reduceFraction` reduces.
 */
export interface ExactFraction {
  readonly numerator: bigint;
  readonly denominator: bigint;
}

/**
 * `floor` rounds towards zero, `ceil` away from zero, `round` to the nearest, halves away from zero: -1.5 gives -1, -2,
 * -2.
 */
export type Rounding = 'floor' | 'ceil' | 'round';

export function toBigInt(value: IntegerLike): bigint {
  if (typeof value === 'bigint') return value;
  if (typeof value === 'string' && !/^[+-]?\d+$/.test(value)) {
    throw new SyntaxError(`"${value}" is not a whole number`);
  }
  return BigInt(value);
}

export function divideInteger(numerator: bigint, denominator: bigint, rounding: Rounding = 'floor'): bigint {
  const quotient = numerator / denominator;
  const remainder = numerator % denominator;
  if (remainder === 0n || rounding === 'floor') return quotient;
  if (rounding === 'round' && magnitude(remainder) * 2n < magnitude(denominator)) return quotient;
  return numerator < 0n === denominator < 0n ? quotient + 1n : quotient - 1n;
}

/** Never negative, whatever the signs of the operands. */
export function greatestCommonDivisor(a: bigint, b: bigint): bigint {
  while (b !== 0n) [a, b] = [b, a % b];
  return magnitude(a);
}

function magnitude(value: bigint): bigint {
  return value < 0n ? -value : value;
}

// Fractions

export function toFraction(numerator: IntegerLike, denominator: IntegerLike = 1n): ExactFraction {
  const n = toBigInt(numerator);
  const d = toBigInt(denominator);
  return d < 0n ? { numerator: -n, denominator: -d } : { numerator: n, denominator: d };
}

export function reduceFraction(fraction: FractionLike): ExactFraction {
  const { numerator, denominator } = toFraction(fraction.numerator, fraction.denominator);
  const divisor = greatestCommonDivisor(numerator, denominator);
  return { numerator: numerator / divisor, denominator: denominator / divisor };
}

export function addFractions(a: FractionLike, b: FractionLike): ExactFraction {
  const [an, ad, bn, bd] = members(a, b);
  return toFraction(an * bd + bn * ad, ad * bd);
}

export function subtractFractions(a: FractionLike, b: FractionLike): ExactFraction {
  const [an, ad, bn, bd] = members(a, b);
  return toFraction(an * bd - bn * ad, ad * bd);
}

export function multiplyFractions(a: FractionLike, b: FractionLike): ExactFraction {
  return toFraction(
    toBigInt(a.numerator) * toBigInt(b.numerator),
    toBigInt(a.denominator) * toBigInt(b.denominator),
  );
}

export function divideFractions(a: FractionLike, b: FractionLike): ExactFraction {
  return multiplyFractions(a, { numerator: b.denominator, denominator: b.numerator });
}

export function compareFractions(a: FractionLike, b: FractionLike): -1 | 0 | 1 {
  const { numerator } = subtractFractions(a, b);
  return numerator < 0n ? -1 : numerator > 0n ? 1 : 0;
}

export const greaterThan = (a: FractionLike, b: FractionLike) => compareFractions(a, b) > 0;
export const greaterThanOrEqualTo = (a: FractionLike, b: FractionLike) => compareFractions(a, b) >= 0;
export const lessThan = (a: FractionLike, b: FractionLike) => compareFractions(a, b) < 0;
export const lessThanOrEqualTo = (a: FractionLike, b: FractionLike) => compareFractions(a, b) <= 0;
export const equalTo = (a: FractionLike, b: FractionLike) => compareFractions(a, b) === 0;

/** The fraction as a whole number. */
export function roundFraction(fraction: FractionLike, rounding: Rounding): bigint {
  return divideInteger(toBigInt(fraction.numerator), toBigInt(fraction.denominator), rounding);
}

/** value × fraction as a whole number, rounded once at the end. */
export function multiplyByFraction(value: IntegerLike, fraction: FractionLike, rounding: Rounding): bigint {
  const product = toBigInt(value) * toBigInt(fraction.numerator);
  return divideInteger(product, toBigInt(fraction.denominator), rounding);
}

/** The same fraction as decimal texts, as records and messages contain it. */
export function toFractionTexts(fraction: ExactFraction): { numerator: string; denominator: string } {
  return { numerator: String(fraction.numerator), denominator: String(fraction.denominator) };
}

/**
 * The exact binary value of a number to 45 decimals: 0.7 is 0.69999999999999995559…. Nodes compute the difficulty of
 * proofs of work from these digits, so the shortest decimal form could give other results.
 */
export function numberToFraction(value: number): { numerator: string; denominator: string } {
  if (!(Math.abs(value) < 1e21)) throw new RangeError(`${value} is too large for an exact fraction`);
  return { numerator: value.toFixed(45).replace('.', ''), denominator: '1' + '0'.repeat(45) };
}

function members(a: FractionLike, b: FractionLike): [bigint, bigint, bigint, bigint] {
  const [first, second] = [toFraction(a.numerator, a.denominator), toFraction(b.numerator, b.denominator)];
  return [first.numerator, first.denominator, second.numerator, second.denominator];
}

// Decimal texts and base units

/** '0.030' gives 30/1000. Accepts only digits, with at most one point and a sign: no exponents and no spaces. */
export function parseDecimal(text: string): ExactFraction {
  const [, sign, whole, fraction = ''] = /^([+-]?)(\d*)(?:\.(\d*))?$/.exec(text) ?? [];
  if (!whole && !fraction) throw new SyntaxError(`"${text}" is not a decimal number`);
  return { numerator: BigInt(`${sign}${whole}${fraction}`), denominator: 10n ** BigInt(fraction.length) };
}

/** '1.5' with 8 decimals gives 150000000n. Digits beyond the decimals are cut, never rounded. */
export function toBaseUnits(text: string, decimals: number): bigint {
  return multiplyByFraction(10n ** BigInt(decimals), parseDecimal(text), 'floor');
}

/** 150000000 with 8 decimals gives '1.50000000'. */
export function fromBaseUnits(units: IntegerLike, decimals: number): string {
  const value = toBigInt(units);
  const digits = String(magnitude(value)).padStart(decimals + 1, '0');
  const point = digits.length - decimals;
  const text = decimals > 0 ? `${digits.slice(0, point)}.${digits.slice(point)}` : digits;
  return value < 0n ? `-${text}` : text;
}

/** The fraction with exactly that many decimals. */
export function toFixedText(fraction: FractionLike, decimals: number, rounding: Rounding = 'round'): string {
  return fromBaseUnits(multiplyByFraction(10n ** BigInt(decimals), fraction, rounding), decimals);
}

/**
 * The fraction with at most that many decimals. Only the first digit cut off decides the rounding: 1.001 with one
 * decimal and 'ceil' gives '1'. A small negative value can give '-0'.
 */
export function toPrecisionText(
  fraction: FractionLike,
  decimals: number,
  rounding: Rounding = 'round',
): string {
  const guarded = multiplyByFraction(10n ** BigInt(decimals + 1), fraction, 'floor');
  const text = fromBaseUnits(divideInteger(magnitude(guarded), 10n, rounding), decimals);
  return (guarded < 0n ? '-' : '') + trimZeros(text);
}

/** '1.50' gives '1.5', '2.00' gives '2', '200' stays. */
export function trimZeros(text: string): string {
  return text.includes('.') ? text.replace(/\.?0*$/, '') : text;
}

/** '1.5e-7', as JavaScript writes very small and large numbers, gives '0.00000015', which `parseDecimal` accepts. */
export function expandExponent(text: string): string {
  const [, mantissa, exponent] = /^([^e]+)e([+-]?\d{1,4})$/i.exec(text) ?? [];
  if (!exponent) return text;
  const { numerator, denominator } = parseDecimal(mantissa);
  const decimals = String(denominator).length - 1 - Number(exponent);
  return decimals > 0
    ? trimZeros(fromBaseUnits(numerator, decimals))
    : String(numerator * 10n ** BigInt(-decimals));
}
