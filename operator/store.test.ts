/*
 * Tests `Store` with real database files in temporary folders, and once in memory. An open store
 * locks its file, so each test closes one store before it opens the next on the same folder,
 * except where the lock itself is tested.
 */
import { mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { expect, onTestFinished, test, vi } from 'vitest';
import { Store } from './store';

function newFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'store-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  return folder;
}

test('only one operator at a time can open a folder, and begin it anew', () => {
  const folder = newFolder();
  const first = new Store(folder);
  first.setFact('a', 'b', 1);
  // Even `fresh` must not delete a file that is in use: a lock is not among the errors that count
  // as damage.
  expect(() => new Store(folder, true)).toThrow('another operator');
  first.close();
  const factAfter = (fresh: boolean) => {
    const store = new Store(folder, fresh);
    const fact = store.fact('a', 'b');
    store.close();
    return fact;
  };
  // Runs from left to right: the fact is kept, then dropped by `fresh`, and the third opening
  // shows that it is really gone from the file.
  expect([factAfter(false), factAfter(true), factAfter(false)]).toEqual([1, undefined, undefined]);
});

test('puts data of another version aside, and logs where', () => {
  const folder = newFolder();
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  onTestFinished(() => warn.mockRestore());
  for (const fact of ['first', 'second']) {
    const store = new Store(folder);
    expect(store.fact('a', 'b')).toBeUndefined();
    store.setFact('a', 'b', fact);
    store.run('PRAGMA user_version = 3');
    store.close();
  }
  // Puts the second file aside. Both have version 3, so this one gets "-again" added to its name
  // and does not overwrite the first.
  new Store(folder).close();
  const kept = readdirSync(folder).filter((name) => name !== 'operator.sqlite');
  const facts = kept.map((name) => {
    const database = new DatabaseSync(join(folder, name));
    const value = database.prepare('SELECT value FROM fact').get()?.['value'];
    database.close();
    return value;
  });
  // Sorted, because the folder's listing promises no order. The inner quotes are there because
  // facts are stored as JSON.
  expect(facts.sort()).toEqual(['"first"', '"second"']);
  expect(warn.mock.calls.map(([line]) => kept.some((name) => String(line).includes(name)))).toEqual([
    true,
    true,
  ]);
});

test('refuses a damaged file, and replaces it with `fresh`', () => {
  const folder = newFolder();
  writeFileSync(join(folder, 'operator.sqlite'), 'damaged'.repeat(1000));
  expect(() => new Store(folder)).toThrow('It is damaged');
  new Store(folder, true).close();
  new Store(folder).close();
});

test('reports a full disk, and undoes the whole change', () => {
  const store = new Store();
  // With SQLite's usual pages of 4096 bytes, 40 pages hold about 160 KB, while `fill` writes 300
  // KB.
  store.run('PRAGMA max_page_count = 40');
  const fill = () => {
    for (let key = 0; key < 100; key++) store.setFact('much', String(key), 'x'.repeat(3000));
  };
  expect(() => store.atomically(fill)).toThrow('full');
  store.run('PRAGMA max_page_count = 4000');
  // The first rows had fitted, yet none remains. Filling again then works only if the failed
  // change left no transaction open.
  expect(store.facts('much', '')).toEqual([]);
  store.atomically(fill);
});
