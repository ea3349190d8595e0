import { openDB, type IDBPDatabase, type IDBPTransaction } from 'idb';
import { onPhone } from '#shell/device/phone';
import { PromiseOut } from '#toolkit/deferred';
import { UserFacingError } from '#toolkit/user-facing-error';

/**
 * Asks the system to keep the stored data even if space runs out, and returns whether it will. On phones, returns true
 * whatever the system answers.
 */
export async function isStorageKept(): Promise<boolean> {
  const isKept = await navigator.storage?.persist?.().catch(() => false);
  return onPhone || isKept === true;
}

/** The data was written by a newer release, which can still read it. */
export class NewerDataError extends UserFacingError {
  constructor() {
    super(
      $localize`:@@stores.newer:The data on this device is from a newer version of Ravelin. Please update the app`,
    );
  }
}

/**
 * Milliseconds to wait for other windows to close an older version of the database. They do so at once, unless the
 * browser has put them to sleep.
 */
const LET_GO_MS = 5000;

type Transaction<Mode extends IDBTransactionMode> = IDBPTransaction<unknown, string[], Mode>;

/** An IndexedDB database with tables whose keys are texts. It opens at its first use. */
export class Database {
  private connection?: Promise<IDBPDatabase>;

  /** @param onUpgrade runs when an older version was found; it must not wait for anything but the transaction */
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
    return (this.connection ??= this.connect());
  }

  private connect(): Promise<IDBPDatabase> {
    const held = new PromiseOut<never>();
    const heldText = () =>
      $localize`:@@stores.held:Ravelin is open in another window. Please close it, then try again`;
    const opening = this.openOrReload(() => held.reject(new UserFacingError(heldText())));
    // After `LET_GO_MS`, calls fail at once until the other window lets go of the database.
    opening.then(
      () => (this.connection = opening),
      () => (this.connection = undefined),
    );
    return Promise.race([opening, held.promise]);
  }

  private async openOrReload(onHeld: () => void): Promise<IDBPDatabase> {
    const forget = () => (this.connection = undefined);
    const reloads = `reloadsFor:${this.name}`;
    try {
      const database = await openDB(this.name, this.version, {
        upgrade: (database, oldVersion, _newVersion, transaction) => {
          const missing = this.tables.filter((table) => !database.objectStoreNames.contains(table));
          for (const table of missing) database.createObjectStore(table);
          if (oldVersion > 0) this.onUpgrade?.(oldVersion, transaction);
        },
        blocked: () => void setTimeout(onHeld, LET_GO_MS),
        // Another tab wants to upgrade or delete the database, or the system took the connection away.
        blocking: (_oldVersion, _newVersion, event) => {
          (event.target as IDBDatabase).close();
          forget();
        },
        terminated: forget,
      });
      globalThis.sessionStorage?.removeItem(reloads);
      return database;
    } catch (error) {
      if ((error as Error).name !== 'VersionError') throw error;
      // A window that was open during an update reloads once to get the new release. If that one was withdrawn,
      // reloading again would not help.
      if (globalThis.sessionStorage?.getItem(reloads) !== null) throw new NewerDataError();
      sessionStorage.setItem(reloads, '1');
      location.reload();
      return new Promise(() => undefined);
    }
  }

  /**
   * Reads and writes in one step: no other writer comes in between, not even from another tab. `change` must not wait
   * for anything but the transaction. When this resolves, the data is on the disk, at least in most browsers.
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

  /** All values, in the order of their keys. */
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

  /** Replaces a value by the result of `change`, in one step. Writes nothing if the result is undefined. */
  async update(key: string, change: (stored: T | undefined) => T | undefined): Promise<T | undefined> {
    return this.database.write([this.name], async (transaction) => {
      const store = transaction.objectStore(this.name);
      const next = change((await store.get(key)) as T | undefined);
      if (next !== undefined) await store.put(next, key);
      return next;
    });
  }
}
