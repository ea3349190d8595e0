import { openDB, type IDBPDatabase } from 'idb';

/** Values by key, in a store of one of the device's databases. Both are created at the first use. */
export class KeyValueStore<T> {
  constructor(
    readonly dbName: string,
    readonly storeName: string,
  ) {}

  async get(key: string): Promise<T | undefined> {
    return (await this.database()).get(this.storeName, key) as Promise<T | undefined>;
  }

  /**
   * Returns the stored value. If there is none, produces a value and, unless `save` is false, stores it in the
   * background.
   */
  async get_or_else<Other extends T | undefined>(
    key: string,
    produce: () => Other | Promise<Other>,
    save = true,
  ): Promise<T | Other> {
    const stored = await this.get(key);
    if (stored !== undefined) return stored;
    const produced = await produce();
    if (save && produced !== undefined) this.set(key, produced).catch(() => {});
    return produced;
  }

  /** Stores a value. Resolves when the value is written. */
  async set(key: string, value: T): Promise<void> {
    await (await this.database()).put(this.storeName, value, key);
  }

  async all(): Promise<[key: string, value: T][]> {
    const { store } = (await this.database()).transaction(this.storeName);
    const [keys, values] = await Promise.all([store.getAllKeys(), store.getAll()]);
    return keys.map((key, index) => [key as string, values[index] as T]);
  }

  /** Opens one database at a time: two new stores in the same one would otherwise both create its next version. */
  private database(): Promise<IDBPDatabase> {
    const database = lastOpened.then(async () => {
      const known = databases.get(this.dbName);
      if (known?.objectStoreNames.contains(this.storeName)) return known;
      known?.close();
      const opened = await openIndexedDb(this.dbName, this.storeName);
      databases.set(this.dbName, opened);
      for (const end of ['versionchange', 'close'] as const) {
        opened.addEventListener(end, () => databases.delete(this.dbName));
      }
      return opened;
    });
    lastOpened = database.catch(() => {});
    return database;
  }
}

const databases = new Map<string, IDBPDatabase>();
let lastOpened: Promise<unknown> = Promise.resolve();

/** Opens a database that contains the store. If the store is missing, the database gets a new version. */
export async function openIndexedDb(name: string, store: string, version?: number): Promise<IDBPDatabase> {
  const database = await openDB(name, version, {
    upgrade: (fresh) => {
      if (!fresh.objectStoreNames.contains(store)) fresh.createObjectStore(store);
    },
    // Another connection needs a new version of the database, or deletes it.
    blocking: (_from, _to, event) => (event.target as IDBDatabase).close(),
  });
  if (database.objectStoreNames.contains(store)) return database;
  database.close();
  return openIndexedDb(name, store, database.version + 1);
}
