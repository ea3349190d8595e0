/*
 * Pins single table entries and hashes to fixed numbers, so that a change to the seed, the order
 * of draws or the 32-bit arithmetic shows up.
 */
import { expect, it } from 'vitest';
import { StringHashHelper } from './string-hash';

it('hashes with the table of the archive format', () => {
  const entries = [0, 1, 2, 256, 1279].map((index) => StringHashHelper.cryptTable[index] >>> 0);
  expect(entries).toEqual([0x55c636e2, 0x02be0170, 0x584b71d4, 0x76f8c1b1, 0x7303286c]);
  const hashes = [0, 1, 2, 3, 4].map((type) => StringHashHelper.hashString('abc', type));
  expect(hashes).toEqual([-667302166, -1158292316, 1808935168, 2002646520, 920017919]);
  expect(StringHashHelper.hashString('', 3)).toBe(2146271213);
});

// The empty text tests the upper end: its hash, 2146271213, lies at about 0.9997 of the hash
// range, which gives about 19.997.
it('places a text in a range, always at the same point', () => {
  const points = ['abc', 'ABC', ''].map((text) => StringHashHelper.hashToRandom(text, 0, 10, 20));
  expect(points.every((point) => point >= 10 && point < 20)).toBe(true);
  expect(StringHashHelper.hashToRandom('abc', 0, 10, 20, true)).toBe(Math.floor(points[0]));
});
