/*
 * Assembles `jsbiHelper` from the exact arithmetic of the toolkit. Small factories fix the
 * rounding mode and return the function for it, so the variants of an operation differ in that
 * mode alone. Inputs are fractions, integers with a fraction, or integers with a floating-point
 * rate.
 */
import {
  compareFractions,
  divideFractions,
  greatestCommonDivisor,
  multiplyByFraction,
  multiplyFractions,
  numberToFraction,
  parseDecimal,
  reduceFraction,
  roundFraction,
  subtractFractions,
  toFractionTexts,
  type FractionLike,
  type IntegerLike,
  type Rounding,
} from '#toolkit/exact-numbers';

const whole = (rounding: Rounding) => (fraction: FractionLike) => roundFraction(fraction, rounding);
/**
 * Rounds once, after the exact product: 7/2 × 1/2 = 7/4 gives 1 with "floor" and 2 with "ceil".
 */
const product = (rounding: Rounding) => (a: FractionLike, b: FractionLike) =>
  roundFraction(multiplyFractions(a, b), rounding);
const quotient = (rounding: Rounding) => (a: FractionLike, b: FractionLike) =>
  roundFraction(divideFractions(a, b), rounding);
const times = (rounding: Rounding) => (value: IntegerLike, by: FractionLike) =>
  multiplyByFraction(value, by, rounding);
/** Uses the binary value of the rate, not the decimal one: 0.7 is a little less than 7/10. */
const timesRate = (rounding: Rounding) => (value: IntegerLike, rate: number) =>
  multiplyByFraction(value, numberToFraction(rate), rounding);

/**
 * The chain core's arithmetic of amounts and fractions. "floor" rounds towards zero, and "ceil" away from it.
 */
export const jsbiHelper = {
  floorFraction: whole('floor'),
  ceilFraction: whole('ceil'),
  compareFraction: compareFractions,
  multiplyFraction: multiplyFractions,
  multiplyFractionAndFloor: product('floor'),
  multiplyFractionAndCeil: product('ceil'),
  divisionFraction: divideFractions,
  divisionFractionAndFloor: quotient('floor'),
  divisionFractionAndCeil: quotient('ceil'),

  multiplyFloorFraction: times('floor'),
  /** Despite its name, returns a big integer, like `multiplyFloorFraction`. */
  multiplyFloorFractionString: times('floor'),
  multiplyCeilFraction: times('ceil'),
  multiplyRoundFraction: times('round'),
  // Divides by multiplying with the swapped fraction: 10 ÷ 3/1 becomes 10 × 1/3, rounded up to 4.
  // A numerator of zero thus ends up as the denominator.
  divisionCeilFraction: (value: IntegerLike, { numerator, denominator }: FractionLike) =>
    multiplyByFraction(value, { numerator: denominator, denominator: numerator }, 'ceil'),

  numberToFraction,
  multiplyFloor: timesRate('floor'),
  multiplyCeil: timesRate('ceil'),
  multiplyRound: timesRate('round'),

  greatestCommonDivisor,
  // Only texts with a point are parsed and reduced, as "0.25" to 1/4. Others pass unchanged, so
  // "007" keeps its zeros.
  toFraction: (text: string) =>
    text.includes('.')
      ? toFractionTexts(reduceFraction(parseDecimal(text)))
      : { numerator: text, denominator: '1' },
  minusFraction: (a: FractionLike, b: FractionLike) =>
    toFractionTexts(reduceFraction(subtractFractions(a, b))),
};
