import type { IDBPDatabase } from 'idb';

/** Opens a database with that store in it; a missing store is added by a step to the next version. */
export async function openIndexedDb(name: string, store: string, version?: number): Promise<IDBPDatabase> {
  const { openDB } = await import('idb');
  const database = await openDB(name, version, {
    upgrade(opened) {
      if (!opened.objectStoreNames.contains(store)) opened.createObjectStore(store);
    },
  });
  if (database.objectStoreNames.contains(store)) return database;
  database.close();
  return openIndexedDb(name, store, database.version + 1);
}

const databases = new Map<string, IDBPDatabase>();
let opening: Promise<unknown> = Promise.resolve();

/** One at a time: two stores of one database must not both take it to the next version. */
function openCached(name: string, store: string): Promise<IDBPDatabase> {
  const opened = opening.then(async () => {
    const known = databases.get(name);
    if (known?.objectStoreNames.contains(store)) return known;
    known?.close();
    databases.delete(name);
    const database = await openIndexedDb(name, store);
    databases.set(name, database);
    // Another tab that needs a newer version waits for this.
    database.addEventListener('versionchange', () => {
      database.close();
      databases.delete(name);
    });
    return database;
  });
  opening = opened.catch(() => undefined);
  return opened;
}

/** Values by key that outlast the app's run. */
export class KeyValueStore<Value = unknown> {
  constructor(
    readonly dbName: string,
    readonly storeName: string,
  ) {}

  async get(key: string): Promise<Value | undefined> {
    return (await this.database()).get(this.storeName, key) as Promise<Value | undefined>;
  }

  async get_or_else(key: string, produce: () => Value | Promise<Value>, save = true): Promise<Value> {
    const stored = await this.get(key);
    if (stored !== undefined) return stored;
    const produced = await produce();
    if (save && produced !== undefined) void this.set(key, produced);
    return produced;
  }

  async set(key: string, value: Value): Promise<void> {
    await (await this.database()).put(this.storeName, value, key);
  }

  async all(): Promise<[key: string, value: Value][]> {
    const { store } = (await this.database()).transaction(this.storeName);
    const [keys, values] = await Promise.all([store.getAllKeys(), store.getAll()]);
    return keys.map((key, index) => [String(key), values[index] as Value]);
  }

  private database(): Promise<IDBPDatabase> {
    return openCached(this.dbName, this.storeName);
  }
}
