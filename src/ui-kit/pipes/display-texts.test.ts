/*
 * Pins the exact texts that users see for amounts, prices, addresses and dates, and the way back
 * from a typed amount to base units. The tables hold one input per row and compare whole strings,
 * so a changed zero, separator or digit fails. Each case is a plain call with no shared state, and
 * locales are passed in wherever the output depends on them.
 */
import { expect, it } from 'vitest';
import type { LiquidityPool } from '#chains/vocabulary/liquidity-pool';
import {
  addressHidden,
  amountFixed,
  amountInBaseUnits,
  dayFormat,
  formatNumber,
  numberFormat,
  toZUSK,
} from './display-texts';

// Surplus digits are cut, not rounded: 99999999999 with 11 decimals is 0.99999999999 and shows as
// 0.99999999. With `floor`, negatives go down instead, so -1.55 becomes -1.6. Empty or unreadable
// input counts as zero, and the number 1e21 must work although JavaScript prints it in exponent
// form.
it.each([
  ['123456789', 8, {}, '1.23456789'],
  ['99999999999', 11, {}, '0.99999999'],
  ['99999999999', 11, { floor: true }, '0.99999999'],
  ['-15', 1, { preserveDecimals: 0 as const }, '-1.5'],
  ['-155', 2, { preserveDecimals: 1, floor: true }, '-1.6'],
  ['1999', '2', { preserveDecimals: 1 }, '19.9'],
  ['100000000', 8, { removeZero: true }, '1'],
  ['100000000', 8, { round: true }, '1'],
  ['12.6', 0, {}, '12'],
  [1, 18, {}, '0.00000000'],
  [1, 18, { removeZero: true }, '0'],
  [1, 18, { forceDecimals: true }, '0.000000000000000001'],
  [
    '340282366920938463463374607431768211455',
    18,
    { forceDecimals: true },
    '340282366920938463463.374607431768211455',
  ],
  [1e21, 18, { removeZero: true }, '1000'],
  ['', 2, {}, '0.00'],
  [' ', 2, { removeZero: true }, '0'],
  [undefined, 0, {}, '0'],
  ['12x', 8, {}, '0.00000000'],
  ['123456750000000', 8, { useGrouping: true }, '1,234,567.5'],
])('amountFixed(%j, %j, %j) is %s', (value, decimals, options, text) => {
  expect(amountFixed(value, decimals, options)).toBe(text);
});

// A ninth digit is dropped at 8 decimals, and a decimal comma makes the text unreadable, which
// gives 0 rather than 1.5 or 15.
it.each([
  ['1.5', 8, '150000000'],
  ['0.123456789', 8, '12345678'],
  ['', 8, '0'],
  ['1,5', 8, '0'],
])('reads %j back with %i decimals as %s', (text, decimals, units) => {
  expect(amountInBaseUnits(text, decimals)).toBe(units);
});

// Zero is a value and gets digits, while missing or unreadable input becomes dashes. 999999 stays
// at 999.99K because cutting does not carry it over to 1.00M.
it.each([
  [undefined, '--'],
  ['abc', '--'],
  ['', '--'],
  [0, '0.00'],
  ['0.00', '0.00'],
  ['1234.5678', '1.23K'],
  [5, '5.00'],
  [1.999, '1.99'],
  [1500000, '1.50M'],
  [999999, '999.99K'],
  [0.5, '0.5'],
  [1, '1'],
  ['0.9999999999', '0.99999999'],
  [0.000000001, '0'],
  [-1500, '-1.5K'],
])('formatNumber(%j) is %s', (value, text) => {
  expect(formatNumber(value)).toBe(text);
});

it('numberFormat groups digits and keeps all of them', () => {
  // This text has more digits than a double can hold, so a detour through `Number` would change
  // it.
  expect(numberFormat('123456789012345678.123456789', {}, 'en-US')).toBe('123,456,789,012,345,678.123456789');
  expect(numberFormat(1234.5, { maximumFractionDigits: 0 }, 'de')).toBe('1.235');
  expect(numberFormat('x', { maximumFractionDigits: 50 }, 'en-US')).toBe('0');
});

it('toZUSK prices an amount by its pool', () => {
  const pool = (anchors: string, quotes: string) =>
    ({
      anchorCoinsChainName: 'VIRELLE',
      anchorCoinsName: 'VRLX',
      anchorCoinsAmount: anchors,
      quoteCoinsChainName: 'VIRELLE',
      quoteCoinsName: 'ZUSK',
      quoteCoinsAmount: quotes,
      feeRatio: '0',
      anchorAssociatedCoins: [],
      quoteAssociatedCoins: [],
    }) as unknown as LiquidityPool;
  const [deep, cheap] = [
    pool('1000000000000000000', '1234500000000000000'),
    pool('10000000000000000', '12300000000000'),
  ];
  // The pool's ratio is the price: 1.2345 × 1000 coins of 10^8 base units each.
  expect(toZUSK('100000000000', { poolInfo: deep, useGrouping: true })).toBe('$1,234.50');
  expect(toZUSK('100000000', { poolInfo: cheap, prefix: '' })).toBe('0.001230');
  expect(toZUSK('5')).toBe('$0');
  expect(toZUSK('5', { poolInfo: {} as LiquidityPool })).toBe('$0');
  expect(() => toZUSK('1.5', { poolInfo: deep })).toThrow('1.5');
});

it('addressHidden keeps both ends of a long address', () => {
  const address = '0123456789abcdefghijkl';
  expect(addressHidden(address)).toBe('0123456789...efghijkl');
  // At 21 characters, the shortened form would be just as long, so the address stays whole.
  expect(addressHidden(address.slice(1))).toBe(address.slice(1));
  expect(addressHidden('short', {}, true)).toBe('short...short');
  // An end of 0 must give no tail, although `slice(-0)` returns the whole text.
  expect(addressHidden(address, { startIndex: 4, endIndex: 0, placeText: '…' })).toBe('0123…');
  expect(addressHidden(undefined)).toBeUndefined();
});

// The pattern picks the parts; their order and separators come from the locale.
it.each([
  [undefined, 'en-US', '3/5/2024 14:07:09'],
  ['hh-mm', 'en-US', '14:07'],
  ['YYYY', 'en-US', '2024'],
  ['YYYY-MM-DD', 'zh-Hans', '2024/3/5'],
  ['none', 'en-US', ''],
])('dayFormat writes the parts of %j in %s', (pattern, locale, text) => {
  const date = new Date(2024, 2, 5, 14, 7, 9);
  expect(dayFormat(date, pattern, locale)).toBe(text);
  // `Date` cannot parse a timestamp given as text, so it has to be turned into a number first.
  expect(dayFormat(String(+date), pattern, locale)).toBe(text);
});

it('dayFormat returns an empty text for an invalid date', () => {
  expect(dayFormat('next week')).toBe('');
});
