import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { Store } from './store';

function newFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'store-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  return folder;
}

test('one operator alone writes into a folder, and only he can begin anew', () => {
  const folder = newFolder();
  const first = new Store(folder);
  first.setFact('a', 'b', 1);
  expect(() => new Store(folder, true)).toThrow('another operator');
  first.close();
  const factAfter = (fresh: boolean) => {
    const store = new Store(folder, fresh);
    const fact = store.fact('a', 'b');
    store.close();
    return fact;
  };
  expect([factAfter(false), factAfter(true), factAfter(false)]).toEqual([1, undefined, undefined]);
});

test('whoever begins anew gets rid of a damaged file', () => {
  const folder = newFolder();
  writeFileSync(join(folder, 'operator.sqlite'), 'damaged'.repeat(1000));
  expect(() => new Store(folder)).toThrow('cannot be opened');
  new Store(folder, true).close();
  new Store(folder).close();
});

test('a full disk is called so, and takes nothing along', () => {
  const store = new Store();
  store.run('PRAGMA max_page_count = 40');
  const fill = () => {
    for (let key = 0; key < 100; key++) store.setFact('much', String(key), 'x'.repeat(3000));
  };
  expect(() => store.atomically(fill)).toThrow('full');
  store.run('PRAGMA max_page_count = 4000');
  expect(store.facts('much', '')).toEqual([]);
  store.atomically(fill);
});
