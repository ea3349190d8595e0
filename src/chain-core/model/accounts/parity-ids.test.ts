/*
 * Checks that ids get the parity character of their text, that malformed texts are refused, and
 * that random ids have the same form.
 */
import { expect, it } from 'vitest';
import { parityBitHelper } from './parity-ids';

const { createMagic, createDAppId, calcParityBit } = parityBitHelper;

it('adds the parity character to given ids', () => {
  // The character codes of ABCD add up to 266, and 266 % 36 is 14, so E follows.
  expect([createMagic('ABCD'), createMagic('0000'), createMagic('ZZZZ'), createDAppId('ABCDEFG')]).toEqual([
    'ABCDE',
    '0000C',
    'ZZZZ0',
    'ABCDEFG8',
  ]);
  expect(() => createMagic('abcd')).toThrow('Not a valid magic abcd');
  expect(() => createMagic('ABCDE')).toThrow('Not a valid magic ABCDE');
  expect(() => createDAppId('ABCD')).toThrow('Not a valid dappid ABCD');
});

it('makes random ids of the right form', () => {
  for (const id of [createMagic(), createMagic(''), createDAppId()]) {
    expect(id).toMatch(/^([0-9A-Z]{5}|[0-9A-Z]{8})$/);
    expect(id.at(-1)).toBe(calcParityBit(id.slice(0, -1)).toString(36).toUpperCase());
  }
});
