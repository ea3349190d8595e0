/*
 * Pins down how records merge, once into a result with copied nested records and once through a
 * proxy that reads the originals.
 */
import { expect, it } from 'vitest';
import { deepMerge, mergeProxy } from './config-map';

it('merges records into the first, and leaves the others unchanged', () => {
  const patch = { a: { y: 2 }, list: [2] };
  const merged = deepMerge({ a: { x: 1 }, list: [1] }, patch, { a: { y: 3, z: { deep: true } } }, undefined);
  expect(merged).toEqual({ a: { x: 1, y: 3, z: { deep: true } }, list: [2] });
  expect(patch).toEqual({ a: { y: 2 }, list: [2] });
  expect(deepMerge<typeof patch>(null, patch).a).not.toBe(patch.a);
  // `JSON.parse` makes `__proto__` an own key, which an object literal wouldn't, so the merge
  // really meets it as an entry.
  deepMerge({}, JSON.parse('{"__proto__": {"polluted": true}}') as object);
  expect('polluted' in {}).toBe(false);
});

it.each<[records: object[], view: object]>([
  [[{ a: 1 }, { a: 2 }], { a: 2 }],
  [[{ a: { x: 1 } }, { a: { y: 2 } }], { a: { x: 1, y: 2 } }],
  [[{ a: { x: 1 } }, { a: 5 }], { a: { x: 1 } }],
  [
    [
      { a: 1, b: 1 },
      { b: 2, c: 2 },
    ],
    { a: 1, b: 2, c: 2 },
  ],
])('shows %j as one record', (records, view) => {
  // Comparing the JSON texts also checks the order of the keys, which `toEqual` would ignore.
  expect(JSON.stringify(mergeProxy(records))).toBe(JSON.stringify(view));
});

it('writes into the first of several records, also a key that only another one has', () => {
  const records = [{ a: 1 }, { b: 2 }];
  Object.assign(mergeProxy(records), { b: 5 });
  expect(records).toEqual([{ a: 1, b: 5 }, { b: 2 }]);
});
