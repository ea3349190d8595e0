/*
 * Pins the results of `jsbiHelper` in one table of pairs, the computed value first and the
 * expected one second. Expected types count as well: rounded results are big integers, while
 * `minusFraction` and `toFraction` give texts.
 */
import { expect, it } from 'vitest';
import { jsbiHelper as math } from './fraction-rules';

const f = (numerator: number | string, denominator: number | string) => ({ numerator, denominator });

it('computes as the chains do', () => {
  // The binary value of a rate decides the edge cases: 1.05 and 0.1 are stored slightly too large,
  // so 100 times them rounds up to 106 and 11, whereas 0.5 is exact and stays 50. Products and
  // quotients aren't reduced, hence 2/8 and 4/4.
  const results: [unknown, unknown][] = [
    [math.multiplyCeilFraction(7, f(1, 2)), 4n],
    [math.multiplyFloorFraction(7, f(1, 2)), 3n],
    [math.multiplyFloorFractionString('7', f('1', '2')), 3n],
    [math.multiplyRoundFraction(7, f(1, 2)), 4n],
    [math.multiplyRoundFraction(5, f(1, 4)), 1n],
    [math.multiplyRoundFraction(7, f(1, 4)), 2n],
    [math.divisionCeilFraction(10, f(3, 1)), 4n],
    [math.divisionCeilFraction(9, f(3, 1)), 3n],
    [math.multiplyCeil(100, 1.05), 106n],
    [math.multiplyRound(100, 1.05), 105n],
    [math.multiplyCeil(100, 0.1), 11n],
    [math.multiplyFloor(100, 0.7), 69n],
    [math.multiplyCeil(100, 0.5), 50n],
    [math.numberToFraction(0.5), f('05' + '0'.repeat(44), '1' + '0'.repeat(45))],
    [math.compareFraction(f(1, 2), f(2, 4)), 0],
    [math.compareFraction(f(2, 3), f(1, 2)), 1],
    [math.multiplyFraction(f(1, 2), f(2, 4)), { numerator: 2n, denominator: 8n }],
    [math.divisionFraction(f(1, 2), f(2, 4)), { numerator: 4n, denominator: 4n }],
    [math.divisionFractionAndCeil(f(7, 2), f(2, 1)), 2n],
    [math.multiplyFractionAndFloor(f(7, 2), f(1, 2)), 1n],
    [math.minusFraction(f(1, 2), f(2, 4)), f('0', '1')],
    [math.toFraction('0.25'), f('1', '4')],
    [math.toFraction('007'), f('007', '1')],
  ];
  expect(results.map(([result]) => result)).toEqual(results.map(([, expected]) => expected));
});
