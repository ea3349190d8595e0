import { openDB } from 'idb';

/** Every value that the wallet stores, as text; bytes are read as characters, so that a secret would show in them, too. */
export async function readRaw(): Promise<string> {
  const values: unknown[] = [];
  for (const name of ['wallet-idb', 'kyvo-idb']) {
    const database = await openDB(name);
    for (const table of database.objectStoreNames) values.push(...(await database.getAll(table)));
    database.close();
  }
  return JSON.stringify(values, (_key, value: unknown) =>
    value instanceof Uint8Array ? String.fromCharCode(...value) : value,
  );
}
