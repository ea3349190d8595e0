import 'fake-indexeddb/auto';
import { expect, test, vi } from 'vitest';
import { KeyValueStore, openIndexedDb } from './key-value-store';

test('stores of one database appear when first used, also at the same moment', async () => {
  (await openIndexedDb('cache', 'older')).close();
  const heights = new KeyValueStore<string>('cache', 'heights');
  const names = new KeyValueStore<number>('cache', 'names');
  await Promise.all([heights.set('a', '1px'), names.set('b', 2), heights.set('c', '3px')]);
  expect(await heights.all()).toEqual([
    ['a', '1px'],
    ['c', '3px'],
  ]);
  expect(await names.get('b')).toBe(2);
  expect(await names.get('a')).toBeUndefined();
});

test('a missing value is produced once and kept, unless it is not to be saved', async () => {
  const store = new KeyValueStore<number>('cache', 'made');
  const produce = vi.fn(() => 7);
  expect(await store.get_or_else('a', produce, false)).toBe(7);
  expect(await store.get_or_else('a', produce)).toBe(7);
  expect(await store.get_or_else('a', produce)).toBe(7);
  expect(produce).toHaveBeenCalledTimes(2);
});
