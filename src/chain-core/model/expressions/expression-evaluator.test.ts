/*
 * Tests formulas from text to result, then the exact fractions and their rounding. The first two
 * tables pair a formula with its result or its error message, both evaluated with the same
 * `scope`. Further tests cover the parsed tree, operators added by a host, and `BigFraction`
 * alone. Added operators are shared by the whole process, so the test that adds them also empties
 * the list.
 */
import { expect, it } from 'vitest';
import { BigFraction, FractionRoundingMode } from './big-fraction';
import { addCustomOperator, CustomOperator, customOperators } from './custom-operators';
import { ExpressionEvaluator } from './expression-evaluator';

const { FLOOR, CEIL, ROUND } = FractionRoundingMode;

/** A name with a character that is no letter yet, but may be one for a newer machine. */
const newName = '价\u0378';
/**
 * `amount` is above 2^53, so a calculation with ordinary numbers would lose its last digit.
 * `toString` is also a member of plain objects: the scope's own value must be found, while
 * `valueOf`, which is only inherited, is refused below.
 */
const scope = { amount: '1000000000000000001', rate: '0.03', toString: '5', text: 'x', [newName]: '5' };

// Division stays exact until the result is written: "1 / 3 * 3" is 1, while a quotient cut to 8
// decimals would give 0.99999999. A lone number or name, even in brackets or after "+", comes back
// as written, so "5." keeps its point and "+text" gives "x".
it.each([
  ['', '0'],
  [' 42 ', '42'],
  ['2 + 3 * 4 - 10 / 4', '11.5'],
  ['(2 + 3) * 4', '20'],
  ['10 - 2 - 3', '5'],
  ['1 / 3 * 3', '1'],
  ['2 / 3', '0.66666667'],
  ['--5 - -1', '6'],
  ['1_000 + .5 + 1.5e-3 + 2E2', '1200.5015'],
  ['-12345678901234567890', '-12345678901234567890'],
  ['-1e3', '-1000'],
  ['-2.5e-3', '-0.0025'],
  ['-1e-9', '-1e-9'],
  ['--0.123456789', '0.123456789'],
  ['-0.0', '0'],
  ['amount*rate', '30000000000000000.03'],
  ['toString', '5'],
  [`2*${newName}\u3000+ 1`, '11'],
  ['+text', 'x'],
  ['(0.1234567890)', '0.1234567890'],
  ['5.', '5.'],
])('"%s" is %s', (formula, value) => {
  expect(ExpressionEvaluator.evaluate(formula, scope)).toBe(value);
});

// Positions count from 0 in the formula text. Brackets have a nesting limit, but the chain of
// 50,000 factors fails on the size of its numbers instead: with 19 digits per `amount`, the
// product of twelve already has 217.
it.each([
  ['1 2', 'Unexpected token 2 at position 2'],
  ['1)', 'Unexpected token ) at position 1'],
  ['(1', 'Unexpected end of input'],
  ['1 +', 'Unexpected end of input'],
  ['2 ** 3', 'Unexpected token * at position 3'],
  ['amount.length', 'Unexpected token l at position 7'],
  ['1..2', 'Unexpected token . at position 2'],
  ['1__0', 'Unexpected token _ at position 2'],
  ['1_', 'Unexpected token _ at position 1'],
  ['.', 'Unexpected token . at position 0'],
  ['1e5e3', 'Unexpected token e at position 3'],
  ['1e+', 'Unexpected token + at position 2'],
  ['('.repeat(5_000) + '1', 'The formula is nested too deeply'],
  ['valueOf', 'The scope name `valueOf` is not initialized'],
  ['-text', '"x" is not a decimal number'],
  ['1 / (1 - 1)', 'Division by zero'],
  ['1e150 * 1e150', 'A number in the formula has more than 200 digits'],
  [`-0.${'7'.repeat(400_000)}`, 'A number in the formula has more than 200 digits'],
  ['amount*'.repeat(50_000) + '1', 'A number in the formula has more than 200 digits'],
])('"%.20s" is refused: %s', (formula, message) => {
  expect(() => ExpressionEvaluator.evaluate(formula, scope)).toThrow(message);
});

it('parses a formula once, and evaluates it for any scope', () => {
  const evaluator = new ExpressionEvaluator(' a * (1_0 - b)');
  const calculate = evaluator.compile();
  // 2 * (10 - 3) is 14 and 3 * (10 - 4) is 18: one compiled function serves both scopes, which may
  // mix texts and numbers.
  expect([calculate({ a: '2', b: 3 }), calculate({ a: '3', b: '4' })]).toEqual(['14', '18']);
  // `start` skips the leading blank and `end` is exclusive. The inner node spans 6 to 13, without
  // its brackets, whereas the outer one includes the closing bracket and ends at 14.
  expect(evaluator.node).toMatchObject({
    start: 1,
    end: 14,
    expression: {
      operator: '*',
      left: { type: 'Identifier', name: 'a' },
      right: { operator: '-', start: 6, end: 13, left: { rawValue: '1_0', value: '10' } },
    },
  });
});

it('uses the operators that a host has added', () => {
  const larger = (a: string, b: string) => (Number(a) > Number(b) ? a : b);
  addCustomOperator(new CustomOperator('max', 5, larger));
  addCustomOperator(new CustomOperator('~', 12, (value) => (value === '0' ? '1' : '0'), true));
  // With precedence 5, "max" binds more loosely than "+" and "*", so this compares 3, 10 and the
  // "0" that "~7" gives. The prefix may follow "max" because 12 is at least 5.
  expect(ExpressionEvaluator.evaluate('1 + 2 max 2 * 5 max ~7')).toBe('10');
  for (const [text, precedence, message] of [
    ['a b', 1, 'should be a non-empty string'],
    ['+', 1, 'cannot use reserved character'],
    ['.x', 1, 'cannot start with a possible number'],
    ['?x', 1, 'cannot start with `?`'],
    ['x', -1, 'The precedence should be a number greater than 0'],
  ] as const) {
    // Validation runs before the operator is stored, so a refused one doesn't get into the shared
    // list.
    expect(() => addCustomOperator(new CustomOperator(text, precedence, larger))).toThrow(message);
  }
  // Empties the shared array in place, since importers hold the same array.
  customOperators.length = 0;
});

// 1.0000000001 rounded up to 8 decimals gives 1, because the ninth decimal is 0 and later ones
// don't count. A denominator of 1 returns before the digits are checked, so -1 digits is accepted
// for 5.
it.each<[fraction: BigFraction, digits: number, rounding: FractionRoundingMode, text: string]>([
  [BigFraction.from('1.50'), 8, ROUND, '1.5'],
  [BigFraction.from(' 42 '), 8, ROUND, '42'],
  [BigFraction.from('7', -2), 8, ROUND, '-3.5'],
  [BigFraction.from('1.5', 3), 8, ROUND, '1.5'],
  [new BigFraction(2n, 3n), 8, ROUND, '0.66666667'],
  [new BigFraction(2n, 3n), 8, FLOOR, '0.66666666'],
  [new BigFraction(-1n, 3n), 8, ROUND, '-0.33333333'],
  [new BigFraction(5n, 2n), 0, CEIL, '3'],
  [new BigFraction(5n, 2n), 0, FLOOR, '2'],
  [new BigFraction(10n ** 10n + 1n, 10n ** 10n), 8, CEIL, '1'],
  [new BigFraction(5n, 1n), -1, ROUND, '5'],
  [new BigFraction(-1n, 0n), 8, ROUND, '-Infinity'],
  [new BigFraction(0n, 0n), 8, ROUND, 'NaN'],
])('%o with %d digits in mode %d is written %s', (fraction, digits, rounding, text) => {
  expect(fraction.toPrecision(digits, rounding)).toBe(text);
});
