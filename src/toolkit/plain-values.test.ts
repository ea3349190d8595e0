/*
 * Checks the record helpers, the deep comparison and the enum tables by what they return for plain
 * data. The keys include awkward ones: names that exist only on a prototype, and "__proto__",
 * which a plain assignment would turn into the prototype of the copy. The comparison runs over a
 * table of pairs, and the enum helpers work on one table of two entries.
 */
import { expect, it, test } from 'vitest';
import { defineEnumHelpers } from './enum-tables';
import * as values from './plain-values';

it('picks and omits keys, even "__proto__"', () => {
  // JSON.parse makes "__proto__" an own key, while an object literal would set the prototype
  // instead.
  const record = JSON.parse('{"a":1,"__proto__":{"x":1}}') as Record<string, unknown>;
  expect(values.objectKeys(values.pickKeys(record, ['a', 'b', 'constructor']))).toEqual(['a']);
  expect(values.objectKeys(values.pickKeys(record, ['__proto__']))).toEqual(['__proto__']);
  expect(values.objectEntries(values.omitKeys(record, ['__proto__']))).toEqual([['a', 1]]);
  expect(values.objectKeys(record)).toHaveLength(2);
  expect([values.hasOwn(record, 'a'), values.hasOwn(record, 'toString')]).toEqual([true, false]);
  expect([{}, null, 'text', record, Object.create({ inherited: 1 })].map(values.hasAnyKey)).toEqual([
    false,
    false,
    false,
    true,
    true,
  ]);
  expect([...values.iterateItems({ length: 2, item: (index) => 'ab'[index]! })]).toEqual(['a', 'b']);
});

// The records { a: undefined } and { b: undefined } have the same size and the same values, so
// only the check that the key exists tells them apart.
test.each<[one: unknown, other: unknown, equal: boolean]>([
  [NaN, NaN, true],
  [{ a: [1, { b: null }] }, { a: [1, { b: null }] }, true],
  [{ a: undefined }, { b: undefined }, false],
  [[1, 2], [1, 2, 3], false],
  [[], {}, false],
  [Uint8Array.of(1, 2), Uint8Array.of(1, 2), true],
  [Uint8Array.of(1, 2), Uint8Array.of(1, 3), false],
  [new Date(5), new Date(5), true],
  [new Date(5), new Date(6), false],
  [new Map([['a', { n: 1 }]]), new Map([['a', { n: 1 }]]), true],
  [new Map([['a', { n: 1 }]]), new Map([['a', { n: 2 }]]), false],
  [new Set([1, 2]), new Set([2, 1]), true],
  [new Set([1, 2]), new Set([1, 3]), false],
  [null, {}, false],
])('isEqual(%o, %o) is %s', (one, other, equal) => {
  // Both directions count: the entries of [1, 2] all occur in [1, 2, 3], but not the reverse.
  expect([values.isEqual(one, other), values.isEqual(other, one)]).toEqual([equal, equal]);
});

it('defineEnumHelpers searches a table, and leaves its keys unchanged', () => {
  const levels = defineEnumHelpers({ low: 1, high: 2 });
  expect([levels.$enumHas('low'), levels.$enumHas('$enumHas'), levels.$enumHas('toString')]).toEqual([
    true,
    false,
    false,
  ]);
  expect([levels.$enumGet('high'), levels.$enumGet('constructor')]).toEqual([2, undefined]);
  expect(levels.$enumFind(({ value }) => value > 1)).toEqual({ key: 'high', value: 2 });
  expect(levels.$enumMap(({ value }, index) => value * 10 + index)).toEqual({ low: 10, high: 21 });
  const seen: unknown[] = [];
  levels.$enumEach(({ key }, index) => seen.push([key, index]));
  expect(seen).toEqual([
    ['low', 0],
    ['high', 1],
  ]);
  // Holds only while helpers such as $enumHas stay out of the enumerable keys.
  expect([...levels].map(({ key }) => key)).toEqual(Object.keys(levels));
});
