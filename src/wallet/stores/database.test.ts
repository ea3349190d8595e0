/*
 * Checks how `Database` copes with data newer than its release and with a window that holds an old
 * version, and what `isStorageKept` answers on a phone. The databases live in `fake-indexeddb`,
 * and the tests that open one use different names, because nothing deletes them in between.
 * Stubbed globals are restored after each test.
 */
import '@angular/localize/init';
import 'fake-indexeddb/auto';
import { openDB } from 'idb';
import { afterEach, expect, it, vi } from 'vitest';
import { sleep } from '#toolkit/deferred';
import { Database, isStorageKept } from './database';

vi.mock('#shell/device/phone', () => ({ onPhone: true }));
afterEach(() => vi.unstubAllGlobals());

/** Creates a database as another release would have left it. */
const leave = async (name: string, version: number) => (await openDB(name, version)).close();

it('a window whose release is older than the data reloads once, then reports that the data is newer', async () => {
  const marks = new Map<string, string>();
  const sessionStorage = {
    // Must give null for a missing mark: undefined would count as an earlier reload, and the first
    // one would be skipped.
    getItem: (key: string) => marks.get(key) ?? null,
    setItem: (key: string, value: string) => void marks.set(key, value),
    removeItem: (key: string) => void marks.delete(key),
  };
  const reload = vi.fn();
  vi.stubGlobal('sessionStorage', sessionStorage);
  vi.stubGlobal('location', { reload });
  await leave('newer', 2);
  // Not awaited, because this promise stays pending after the call to `reload`.
  void new Database('newer', 1, []).open();
  await vi.waitFor(() => expect(reload).toHaveBeenCalledOnce());
  await expect(new Database('newer', 1, []).open()).rejects.toThrow('newer version of Ravelin');
  // With the new release, the data opens, and the window may reload again at the next update.
  await new Database('newer', 2, []).open();
  expect([reload.mock.calls.length, marks.size]).toEqual([1, 0]);
});

it('asks phones to keep the data, too, and trusts them if they do not answer', async () => {
  const persist = vi.fn(async () => false);
  vi.stubGlobal('navigator', { storage: { persist } });
  expect(await isStorageKept()).toBe(true);
  expect(persist).toHaveBeenCalledOnce();
});

it('names another window that blocks an upgrade, and opens the data once that window is closed', async () => {
  const held = await openDB('held', 1); // never closes when asked to, like a window that the browser has put to sleep
  const database = new Database('held', 2, ['table']);
  const table = database.table<number>('table');
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  const waiting = expect(table.get('a')).rejects.toThrow('open in another window');
  // The timer starts only once the upgrade is reported as blocked.
  await vi.waitFor(() => expect(vi.getTimerCount()).toBe(1));
  vi.runAllTimers();
  vi.useRealTimers();
  await waiting;
  // Fails without a new wait: `connection` still holds the rejected promise while the upgrade is
  // pending.
  await expect(table.get('a')).rejects.toThrow('open in another window');
  held.close();
  // Lets the pending upgrade finish, which puts its connection in place of the rejected one.
  await sleep(50);
  expect(await table.put('a', 1)).toBe(true);
});
