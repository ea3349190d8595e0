/*
 * Checks that a tuple's identity depends on the identity and order of its items, which is what
 * lets a map use it as a key.
 */
import { expect, it } from 'vitest';
import { toTupleKey, TupleWeakMap } from './tuples';

it('returns the same tuple for equal lists, so that a map finds its value', () => {
  const [a, b] = [{ a: 1 }, { b: 1 }];
  const pair = toTupleKey([a, b]);
  expect(toTupleKey([a, b])).toBe(pair);
  expect(toTupleKey(pair)).toBe(pair);
  // A tuple has at least two items, so a missing second one counts as undefined.
  expect(toTupleKey([a])).toBe(toTupleKey([a, undefined]));
  const three = toTupleKey([a, b, 'x']);
  expect(three).toEqual([a, b, 'x']);
  // A tuple in first place is extended, not nested.
  expect(toTupleKey([pair, 'x'])).toBe(three);
  // The last list differs because its first object is a new one, though its content is equal.
  expect(new Set([pair, three, toTupleKey([b, a]), toTupleKey([{ a: 1 }, b])]).size).toBe(4);
  expect(() => toTupleKey(['text', b])).toThrow(TypeError); // keyed by a text, the tuple would stay in memory for ever

  const map = new TupleWeakMap<[object, string], number>([[[a, 'fee'], 1]]);
  map.set([b, 'fee'], 2);
  expect([map.get([a, 'fee']), map.get([b, 'fee']), map.has([a, 'tax'])]).toEqual([1, 2, false]);
  expect([map.delete([a, 'fee']), map.delete([a, 'fee']), map.has([a, 'fee'])]).toEqual([true, false, false]);
});
