import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { Store } from './store';

test('one operator alone writes into a folder', () => {
  const folder = mkdtempSync(join(tmpdir(), 'store-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const first = new Store(folder);
  first.setFact('a', 'b', 1);
  expect(() => new Store(folder)).toThrow('another operator');
  first.close();
  const second = new Store(folder);
  expect(second.fact('a', 'b')).toBe(1);
  second.close();
});
