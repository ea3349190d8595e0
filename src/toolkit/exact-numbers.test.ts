/*
 * Checks the exact arithmetic against literal results, first for fractions and then for decimal
 * texts and base units. The cases centre on the direction of rounding, the place of the sign,
 * digits that are cut, and texts that look like numbers but are refused. The tests share no state.
 */
import { describe, expect, it } from 'vitest';
import {
  addFractions,
  compareFractions,
  divideFractions,
  expandExponent,
  fromBaseUnits,
  multiplyByFraction,
  multiplyFractions,
  numberToFraction,
  parseDecimal,
  reduceFraction,
  subtractFractions,
  toBaseUnits,
  toBigInt,
  toFixedText,
  toFraction,
  toFractionTexts,
  toPrecisionText,
  type Rounding,
} from './exact-numbers';

describe('fractions', () => {
  it.each<
    [value: number, numerator: number, denominator: number, floor: number, ceil: number, round: number]
  >([
    [7, 1, 2, 3, 4, 4],
    [5, 1, 4, 1, 2, 1],
    [7, 1, 4, 1, 2, 2],
    [9, 1, 3, 3, 3, 3],
    [10, 6, 25, 2, 3, 2],
    [-7, 1, 2, -3, -4, -4],
    [-7, 1, -2, 3, 4, 4],
  ])('%d × %d/%d', (value, numerator, denominator, ...expected) => {
    // A negative denominator reaches the division as it is: -7 × 1/-2 gives quotient 3 with
    // remainder -1, and equal signs make 'ceil' add 1, so 4.
    const rounded = (['floor', 'ceil', 'round'] as Rounding[]).map((rounding) =>
      Number(multiplyByFraction(value, { numerator, denominator }, rounding)),
    );
    expect(rounded).toEqual(expected);
  });

  it('keeps products unreduced, and signs in the numerator', () => {
    expect(multiplyFractions(toFraction(1, 2), toFraction('2', '4'))).toEqual(toFraction(2, 8));
    expect(addFractions(toFraction(1, 2), toFraction(1, 3))).toEqual(toFraction(5, 6));
    expect(reduceFraction(subtractFractions(toFraction(1, 3), toFraction(1, 2)))).toEqual(toFraction(-1, 6));
    expect(divideFractions(toFraction(1, 2), toFraction(-3))).toEqual({ numerator: -1n, denominator: 6n });
    expect(compareFractions(toFraction(1, 2), { numerator: '2', denominator: 4 })).toBe(0);
    expect(compareFractions(toFraction(1, 2), divideFractions(toFraction(1), toFraction(-3)))).toBe(1);
    // The common divisor of 0 and 0 is 0, and dividing a bigint by it throws the RangeError.
    expect(() => reduceFraction({ numerator: 0, denominator: 0 })).toThrow(RangeError);
  });

  it.each<[number, Rounding, bigint]>([
    [1.05, 'ceil', 106n],
    [1.05, 'round', 105n],
    [0.1, 'ceil', 11n],
    [0.7, 'floor', 69n],
    [0.5, 'ceil', 50n],
  ])('reads the number %d by its binary value, as peers do (%s)', (rate, rounding, expected) => {
    // 1.05 is stored slightly above its decimal form, so 'ceil' goes past 105 to 106; 0.7 is
    // stored slightly below, so 'floor' gives 69. 0.5 is exact.
    expect(multiplyByFraction(100, numberToFraction(rate), rounding)).toBe(expected);
  });

  it('writes binary values with 45 decimals, and refuses infinite and too large numbers', () => {
    expect(numberToFraction(0.5)).toEqual({
      numerator: `05${'0'.repeat(44)}`,
      denominator: `1${'0'.repeat(45)}`,
    });
    // From 1e21 on, `toFixed` writes an exponent instead of plain digits. NaN is refused too,
    // because it isn't less than the limit.
    for (const value of [1e21, Infinity, NaN]) expect(() => numberToFraction(value)).toThrow(RangeError);
  });
});

describe('decimal texts', () => {
  it.each([
    ['1.5', 8, '150000000', '1.50000000'],
    ['0.00000001', 8, '1', '0.00000001'],
    ['-0.5', 18, '-500000000000000000', '-0.500000000000000000'],
    ['12345678901234567890.123456789', 8, '1234567890123456789012345678', '12345678901234567890.12345678'],
    ['1.999', 2, '199', '1.99'],
    ['-1.999', 2, '-199', '-1.99'],
    ['.5', 0, '0', '0'],
    ['5.', 1, '50', '5.0'],
  ])('%s with %d decimals is %s base units', (text, decimals, units, back) => {
    expect(String(toBaseUnits(text, decimals))).toBe(units);
    expect(fromBaseUnits(units, decimals)).toBe(back);
  });

  // `BigInt` alone would read '' as 0, ' 1' as 1 and '0x10' as 16, so the patterns have to refuse
  // them first.
  it.each(['', '-', '.', '1e3', '1,5', ' 1', '1 ', '0x10', '1.2.3', '１', 'NaN', 'Infinity', '1_000'])(
    'refuses %j',
    (text) => {
      expect(() => parseDecimal(text)).toThrow(SyntaxError);
      expect(() => toBigInt(text)).toThrow(SyntaxError);
    },
  );

  it.each([
    ['1.5e-7', '0.00000015'],
    ['-1e+21', '-1000000000000000000000'],
    ['1.25e1', '12.5'],
    ['0.1', '0.1'],
  ])('expands %s to %s', (text, plain) => {
    // 1.5e-7 is 15 with 1 decimal, and 1 + 7 gives 8 decimals. For -1e+21 the count is -21, so the
    // numerator is multiplied by 10^21 instead.
    expect(expandExponent(text)).toBe(plain);
  });

  it('reduces a ratio read from text', () => {
    const read = (text: string) => toFractionTexts(reduceFraction(parseDecimal(text)));
    expect(read('0.003')).toEqual({ numerator: '3', denominator: '1000' });
    expect(read('-0.50')).toEqual({ numerator: '-1', denominator: '2' });
    expect(read('0.0')).toEqual({ numerator: '0', denominator: '1' });
  });

  it('rounds to a fixed number of decimals exactly, and to a precision by one guard digit', () => {
    expect(toFixedText(toFraction(2, 3), 2)).toBe('0.67');
    expect(toFixedText(toFraction(-1, 8), 2)).toBe('-0.13');
    expect(toFixedText(parseDecimal('1.001'), 1, 'ceil')).toBe('1.1');
    // The guard digit step cuts 100.1 to 100, so nothing is left for 'ceil' to round up, while
    // `toFixedText` above still sees 10.01 and gives 11 tenths.
    expect(toPrecisionText(parseDecimal('1.001'), 1, 'ceil')).toBe('1');
    expect(toPrecisionText(toFraction(15, 10), 8)).toBe('1.5');
    expect(toPrecisionText(toFraction(200, 1), 0)).toBe('200');
    // With the guard digit, -0.01 becomes -1. Its magnitude is then cut to 0, but the sign still
    // comes from the -1.
    expect(toPrecisionText(parseDecimal('-0.01'), 1, 'floor')).toBe('-0');
  });
});
