import { expect, it } from 'vitest';
import { ExpressionEvaluator } from './expression-evaluator';

const scope = { amount: '1000000000000000001', rate: '0.03', toString: '5', text: 'x' };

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
  ['amount*rate', '30000000000000000.03'],
  ['toString', '5'],
])('"%s" is %s', (formula, value) => {
  expect(ExpressionEvaluator.evaluate(formula, scope)).toBe(value);
});

it.each([
  ['1 2', 'Unexpected token 2 at position 2'],
  ['1)', 'Unexpected token ) at position 1'],
  ['(1', 'Unexpected end of input'],
  ['1 +', 'Unexpected end of input'],
  ['2 ** 3', 'Unexpected token * at position 3'],
  ['amount.length', 'Unexpected token . at position 6'],
  ['valueOf', 'The scope name `valueOf` is not initialized'],
  ['text', '"x" is not a decimal number'],
  ['1 / (1 - 1)', 'Division by zero'],
  ['1e150 * 1e150', 'A number in the formula has more than 200 digits'],
  [`0.${'7'.repeat(400_000)}`, 'A number in the formula has more than 200 digits'],
  ['amount*'.repeat(50_000) + '1', 'A number in the formula has more than 200 digits'],
])('"%.20s" is refused: %s', (formula, message) => {
  expect(() => ExpressionEvaluator.evaluate(formula, scope)).toThrow(message);
});
