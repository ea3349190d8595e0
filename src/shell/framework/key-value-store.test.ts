/*
 * Exercises the store against an in-memory IndexedDB. The first test takes one database through
 * creation, two added stores, an outside upgrade and a deletion, so its steps depend on their
 * order. The second follows one key from missing to stored.
 */
import 'fake-indexeddb/auto';
import { deleteDB, openDB } from 'idb';
import { expect, it } from 'vitest';
import { KeyValueStore } from './key-value-store';

it('adds its store to an existing database, and keeps working when another connection upgrades or deletes it', async () => {
  const before = await openDB('cache', 3, { upgrade: (fresh) => void fresh.createObjectStore('old') });
  await before.put('old', 'kept', 'key');
  before.close();

  // Two new stores at the same moment.
  const [heights, names] = ['heights', 'names'].map((store) => new KeyValueStore<string>('cache', store));
  // The calls queue up: `heights` raises the database from version 3 to 4, then `names` from 4 to
  // 5.
  await Promise.all([heights.set('a', '1px'), names.set('a', 'Ann'), heights.set('b', '2px')]);
  expect([await heights.all(), await names.all()]).toEqual([
    [
      ['a', '1px'],
      ['b', '2px'],
    ],
    [['a', 'Ann']],
  ]);
  expect(await new KeyValueStore('cache', 'old').get('key')).toBe('kept');

  // The upgrade can only proceed once the store's open connection closes itself. The next read
  // then opens version 9.
  const newer = await openDB('cache', 9);
  newer.close();
  expect(await heights.get('b')).toBe('2px');
  await deleteDB('cache');
  expect(await heights.get('b')).toBeUndefined();
});

it('produces a missing value, and stores it unless told otherwise', async () => {
  const store = new KeyValueStore<number>('counts', 'all');
  expect(await store.get_or_else('a', () => 1, false)).toBe(1);
  expect(await store.get_or_else('a', async () => 2)).toBe(2);
  // The write of 2 was not awaited, but it was queued before this read, so 3 is never produced.
  expect(await store.get_or_else('a', () => 3)).toBe(2);
  expect(await store.get_or_else('b', () => undefined)).toBeUndefined();
  expect(await store.all()).toEqual([['a', 2]]);
});
