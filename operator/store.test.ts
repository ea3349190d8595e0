import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { Store } from './store';

test('one operator alone writes into a folder, and only he can begin anew', () => {
  const folder = mkdtempSync(join(tmpdir(), 'store-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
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
