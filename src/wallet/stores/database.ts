import { openDB, type IDBPDatabase, type IDBPTransaction } from 'idb';
import { onPhone } from '#shell/device/phone';

/**
 * Whether what is stored stays when space runs out: a browser promises it to some sites, an app's own storage always does.
 * The browser hears the wish with each question.
 */
export async function isStorageKept(): Promise<boolean> {
  return onPhone || (await navigator.storage?.persist?.().catch(() => false)) === true;
}

type Transaction<Mode extends IDBTransactionMode> = IDBPTransaction<unknown, string[], Mode>;

/** A named IndexedDB database of tables whose keys are texts given by the writer. It opens at its first use. */
export class Database {
  private connection?: Promise<IDBPDatabase>;

  /** @param onUpgrade runs when an older version was found; it may wait for nothing but the transaction */
  constructor(
    private readonly name: string,
    private readonly version: number,
    private readonly tables: readonly string[],
    private readonly onUpgrade?: (oldVersion: number, transaction: Transaction<'versionchange'>) => void,
  ) {}

  table<T>(name: string): Table<T> {
    return new Table<T>(this, name);
  }

  open(): Promise<IDBPDatabase> {
    const forget = () => (this.connection = undefined);
    this.connection ??= openDB(this.name, this.version, {
      upgrade: (database, oldVersion, _newVersion, transaction) => {
        const missing = this.tables.filter((table) => !database.objectStoreNames.contains(table));
        for (const table of missing) database.createObjectStore(table);
        if (oldVersion > 0) this.onUpgrade?.(oldVersion, transaction);
      },
      // Another tab wants to upgrade or delete the database, or the system took the connection away.
      blocking: (_oldVersion, _newVersion, event) => {
        (event.target as IDBDatabase).close();
        forget();
      },
      terminated: forget,
    }).catch((error: unknown) => {
      forget();
      throw error;
    });
    return this.connection;
  }

  /**
   * Everything that `change` reads and writes is one step: no other writer comes in between, from other tabs neither. It
   * may wait for nothing but the transaction. Once done, it is on the disk.
   */
  async write<T>(
    tables: readonly string[],
    change: (transaction: Transaction<'readwrite'>) => Promise<T>,
  ): Promise<T> {
    const database = await this.open();
    const transaction = database.transaction([...tables], 'readwrite', { durability: 'strict' });
    const [result] = await Promise.all([change(transaction), transaction.done]);
    return result;
  }

  async clear(...tables: string[]): Promise<void> {
    await this.write(tables, (transaction) =>
      Promise.all(tables.map((table) => transaction.objectStore(table).clear())),
    );
  }
}

export class Table<T> {
  constructor(
    private readonly database: Database,
    readonly name: string,
  ) {}

  async get(key: string): Promise<T | undefined> {
    return (await this.database.open()).get(this.name, key) as Promise<T | undefined>;
  }

  /** In the order of their keys. */
  async values(): Promise<T[]> {
    return (await this.database.open()).getAll(this.name) as Promise<T[]>;
  }

  async keys(): Promise<string[]> {
    return (await this.database.open()).getAllKeys(this.name) as Promise<string[]>;
  }

  async put(key: string, value: T): Promise<true> {
    await this.database.write([this.name], (transaction) =>
      transaction.objectStore(this.name).put(value, key),
    );
    return true;
  }

  async delete(key: string): Promise<true> {
    await this.database.write([this.name], (transaction) => transaction.objectStore(this.name).delete(key));
    return true;
  }

  clear(): Promise<void> {
    return this.database.clear(this.name);
  }

  /** Replaces a value by what is made of the stored one, in one step; nothing is written when that is undefined. */
  async update(key: string, change: (stored: T | undefined) => T | undefined): Promise<T | undefined> {
    return this.database.write([this.name], async (transaction) => {
      const store = transaction.objectStore(this.name);
      const next = change((await store.get(key)) as T | undefined);
      if (next !== undefined) await store.put(next, key);
      return next;
    });
  }
}
