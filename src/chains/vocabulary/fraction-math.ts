/*
 * Turns whole numbers and fractions given as texts, numbers or bigints into bigints, and does
 * exact arithmetic on them. Comparisons, sums and differences pass both operands through one
 * reader, so a malformed part throws before anything is calculated. Sums and differences are also
 * reduced. The three multiplications share one helper and differ only in their rounding.
 */
import {
  addFractions,
  compareFractions,
  equalTo,
  greaterThan,
  greaterThanOrEqualTo,
  greatestCommonDivisor,
  lessThan,
  lessThanOrEqualTo,
  multiplyByFraction,
  parseDecimal,
  reduceFraction,
  subtractFractions,
  toFractionTexts,
  type ExactFraction,
  type FractionLike,
  type IntegerLike,
  type Rounding,
} from '#toolkit/exact-numbers';

/** Converts a value into a whole number. Rounds numbers down. Refuses texts with anything but digits and "-". */
export function parseBigIntParam(value: IntegerLike): bigint {
  if (typeof value === 'bigint') return value;
  if (typeof value === 'number') {
    // `BigInt` throws on a number with a fraction, so the floor comes first. It goes towards minus
    // infinity: -1.5 becomes -2n.
    if (Number.isFinite(value)) return BigInt(Math.floor(value));
    throw new Error(`param ${value} is invalid`);
  }
  // Unlike numbers, texts are not rounded: "1.5" throws here, while the number 1.5 gives 1n.
  if (/[^\d-]/.test(value)) throw new Error(`param ${value} is invalid`);
  const [digits] = /^-?\d+/.exec(value) ?? [];
  // Texts such as "" and "-" pass the check above but have no digits to read.
  if (!digits) throw new Error('param NaN is invalid');
  return BigInt(digits);
}

type Operation<Result> = (a: FractionLike, b: FractionLike) => Result;

const read = ({ numerator, denominator }: FractionLike): ExactFraction => ({
  numerator: parseBigIntParam(numerator),
  denominator: parseBigIntParam(denominator),
});
const onRead =
  <Result>(operation: Operation<Result>): Operation<Result> =>
  (a, b) =>
    operation(read(a), read(b));
const times = (rounding: Rounding) => (value: IntegerLike, fraction: FractionLike) =>
  multiplyByFraction(parseBigIntParam(value), fraction, rounding);

/** The exact arithmetic of the pools, under the names by which the operator's other clients call it. */
export const FractionMath = {
  greatestCommonDivisor,
  // A text without a point becomes the numerator unchecked; comparisons, sums and differences
  // parse it later.
  toFraction: (text: string): FractionLike =>
    text.includes('.')
      ? toFractionTexts(reduceFraction(parseDecimal(text)))
      : { numerator: text, denominator: '1' },
  compareFraction: onRead(compareFractions),
  greaterThan: onRead(greaterThan),
  greaterThanOrEqualTo: onRead(greaterThanOrEqualTo),
  lessThan: onRead(lessThan),
  lessThanOrEqualTo: onRead(lessThanOrEqualTo),
  equalTo: onRead(equalTo),
  addFraction: onRead((a, b) => reduceFraction(addFractions(a, b))),
  minusFraction: onRead((a, b) => reduceFraction(subtractFractions(a, b))),
  multiplyFloorFraction: times('floor'),
  multiplyCeilFraction: times('ceil'),
  multiplyRoundFraction: times('round'),
};
