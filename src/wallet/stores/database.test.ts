import '@angular/localize/init';
import 'fake-indexeddb/auto';
import { openDB } from 'idb';
import { afterEach, expect, it, vi } from 'vitest';
import { sleep } from '#toolkit/deferred';
import { Database } from './database';

afterEach(() => vi.unstubAllGlobals());

/** Creates a database as another release would have left it. */
const leave = async (name: string, version: number) => (await openDB(name, version)).close();

it('a window with an older release than the data reloads, and says so when that does not help', async () => {
  const marks = new Map<string, string>();
  const sessionStorage = {
    getItem: (key: string) => marks.get(key) ?? null,
    setItem: (key: string, value: string) => void marks.set(key, value),
    removeItem: (key: string) => void marks.delete(key),
  };
  const reload = vi.fn();
  vi.stubGlobal('sessionStorage', sessionStorage);
  vi.stubGlobal('location', { reload });
  await leave('newer', 2);
  void new Database('newer', 1, []).open();
  await vi.waitFor(() => expect(reload).toHaveBeenCalledOnce());
  await expect(new Database('newer', 1, []).open()).rejects.toThrow('newer version of Ravelin');
  // Once the update is there, it finds its data, and a window may reload again for the next one.
  await new Database('newer', 2, []).open();
  expect([reload.mock.calls.length, marks.size]).toEqual([1, 0]);
});

it('a window that does not let go is named, and once it is closed the data opens', async () => {
  const held = await openDB('held', 1); // listens to nobody, as a window that sleeps
  const database = new Database('held', 2, ['table']);
  const table = database.table<number>('table');
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  const waiting = expect(table.get('a')).rejects.toThrow('open in another window');
  await vi.waitFor(() => expect(vi.getTimerCount()).toBe(1));
  vi.runAllTimers();
  vi.useRealTimers();
  await waiting;
  await expect(table.get('a')).rejects.toThrow('open in another window');
  held.close();
  await sleep(50);
  expect(await table.put('a', 1)).toBe(true);
});
