import type { Page } from '@playwright/test';
import type { IDBPDatabase } from 'idb';
import { readFileSync } from 'node:fs';

const idb = readFileSync('node_modules/idb/build/umd.js', 'utf8');

/**
 * Runs a function in the page with one of its databases. What it reads and then writes belongs in one transaction: the
 * app may write at the same moment.
 */
export function inDatabase<Result, Argument = undefined>(
  page: Page,
  name: string,
  run: (database: IDBPDatabase, argument: Argument) => Promise<Result>,
  argument?: Argument,
): Promise<Result> {
  return page.evaluate<Result>(`${idb};
    idb.openDB('${name}').then((database) =>
      (${String(run)})(database, ${JSON.stringify(argument)}).finally(() => database.close()))`);
}

/**
 * All keys and values in these databases, or in all, as text. Bytes are read as characters, so that a secret would show
 * in them, too.
 */
export async function readRaw(page: Page, ...names: string[]): Promise<string> {
  const all = () => page.evaluate(async () => (await indexedDB.databases()).map(({ name }) => name!));
  const texts: string[] = [];
  for (const name of names.length ? names : await all()) {
    const read = async (database: IDBPDatabase) => {
      const found: unknown[] = [];
      for (const table of database.objectStoreNames)
        found.push(...(await database.getAllKeys(table)), ...(await database.getAll(table)));
      const readable = (_key: string, value: unknown) =>
        value instanceof Uint8Array ? String.fromCharCode(...value) : value;
      return found.map((value) => JSON.stringify(value, readable)).join('\n');
    };
    texts.push(await inDatabase(page, name, read));
  }
  return texts.join('');
}
