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
} from '#toolkit/exact-numbers';

/**
 * The chain core's arithmetic of amounts and fractions, under the names that its parts call it by. Amounts are never
 * negative here, so "floor" rounds down and "ceil" up.
 */
export const jsbiHelper = {
  floorFraction: (fraction: FractionLike) => roundFraction(fraction, 'floor'),
  ceilFraction: (fraction: FractionLike) => roundFraction(fraction, 'ceil'),
  multiplyFraction: multiplyFractions,
  multiplyFractionAndFloor: (a: FractionLike, b: FractionLike) =>
    roundFraction(multiplyFractions(a, b), 'floor'),
  multiplyFractionAndCeil: (a: FractionLike, b: FractionLike) =>
    roundFraction(multiplyFractions(a, b), 'ceil'),
  divisionFraction: divideFractions,
  divisionFractionAndFloor: (a: FractionLike, b: FractionLike) =>
    roundFraction(divideFractions(a, b), 'floor'),
  divisionFractionAndCeil: (a: FractionLike, b: FractionLike) => roundFraction(divideFractions(a, b), 'ceil'),
  compareFraction: compareFractions,

  multiplyFloorFraction: (value: IntegerLike, by: FractionLike) => multiplyByFraction(value, by, 'floor'),
  /** The text in its name is what it takes: the result is a big integer like the others'. */
  multiplyFloorFractionString: (value: string, by: FractionLike) => multiplyByFraction(value, by, 'floor'),
  multiplyCeilFraction: (value: IntegerLike, by: FractionLike) => multiplyByFraction(value, by, 'ceil'),
  multiplyRoundFraction: (value: IntegerLike, by: FractionLike) => multiplyByFraction(value, by, 'round'),
  divisionCeilFraction: (value: IntegerLike, { numerator, denominator }: FractionLike) =>
    multiplyByFraction(value, { numerator: denominator, denominator: numerator }, 'ceil'),

  // A rate counts with the exact binary value of its number: 0.7 is a little less than 7/10.
  numberToFraction,
  multiplyFloor: (value: IntegerLike, rate: number) =>
    multiplyByFraction(value, numberToFraction(rate), 'floor'),
  multiplyCeil: (value: IntegerLike, rate: number) =>
    multiplyByFraction(value, numberToFraction(rate), 'ceil'),
  multiplyRound: (value: IntegerLike, rate: number) =>
    multiplyByFraction(value, numberToFraction(rate), 'round'),

  greatestCommonDivisor,
  toFraction: (text: string) =>
    text.includes('.')
      ? toFractionTexts(reduceFraction(parseDecimal(text)))
      : { numerator: text, denominator: '1' },
  minusFraction: (a: FractionLike, b: FractionLike) =>
    toFractionTexts(reduceFraction(subtractFractions(a, b))),
};
