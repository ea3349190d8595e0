import { existsSync, mkdirSync, renameSync, rmSync, statfsSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync, type SQLInputValue, type StatementSync } from 'node:sqlite';

const SCHEMA = `
  CREATE TABLE block (chain TEXT, height INTEGER, time INTEGER, PRIMARY KEY (chain, height)) WITHOUT ROWID;
  CREATE TABLE balance (chain TEXT, address TEXT, asset TEXT, amount TEXT, PRIMARY KEY (chain, address, asset))
    WITHOUT ROWID;
  CREATE TABLE entry (n INTEGER PRIMARY KEY, chain TEXT, id TEXT, sender TEXT, recipient TEXT, asset TEXT,
    accepted INTEGER, height INTEGER, credits TEXT, record TEXT, UNIQUE (chain, id));
  CREATE INDEX entry_by_sender ON entry (chain, sender);
  CREATE INDEX entry_by_recipient ON entry (chain, recipient);
  CREATE INDEX entry_waiting ON entry (chain) WHERE height IS NULL;
  CREATE TABLE payment_order (n INTEGER PRIMARY KEY, id TEXT UNIQUE, kind TEXT, owner TEXT, state TEXT,
    payment TEXT UNIQUE, content TEXT);
  CREATE INDEX payment_order_by_owner ON payment_order (owner, kind);
  CREATE INDEX payment_order_open ON payment_order (n) WHERE state IN ('taken', 'paying', 'payingOut');
  CREATE TABLE referral_reward (n INTEGER PRIMARY KEY, order_id TEXT, level INTEGER, code TEXT, time INTEGER,
    amount TEXT, address TEXT, paid TEXT, asset TEXT, created INTEGER, UNIQUE (order_id, level));
  CREATE INDEX referral_reward_by_code ON referral_reward (code);
  CREATE TABLE fact (topic TEXT, key TEXT, value TEXT, PRIMARY KEY (topic, key)) WITHOUT ROWID;
`;
/** Raise this only if older data is of no use any more: its file is put aside, and all accounts begin anew. */
const SCHEMA_VERSION = 7;
/** SQLite's error codes for a damaged file, and for a file that is no database. */
const BROKEN = [11, 26];

export type Row = Record<string, SQLInputValue>;

/** The database with everything that must survive the end of the process. Without a folder, it is in memory only. */
export class Store {
  private readonly database: DatabaseSync;
  private readonly statements = new Map<string, StatementSync>();

  constructor(
    private readonly folder?: string,
    fresh = false,
  ) {
    if (folder) mkdirSync(folder, { recursive: true });
    this.database = open(folder ? join(folder, 'operator.sqlite') : ':memory:', fresh);
  }

  /** Runs a query. `values` is one object for the query's `:name` parameters, or a list for its `?` parameters. */
  all<R = Row>(sql: string, ...values: [Row] | SQLInputValue[]): R[] {
    return this.prepare(sql).all(...(values as SQLInputValue[])) as R[];
  }

  get<R = Row>(sql: string, ...values: SQLInputValue[]): R | undefined {
    return this.prepare(sql).get(...values) as R | undefined;
  }

  run(sql: string, ...values: [Row] | SQLInputValue[]): void {
    this.prepare(sql).run(...(values as SQLInputValue[]));
  }

  /** Runs a database transaction: stores all of its changes or none. Once stored, they survive a killed process. */
  atomically<T>(change: () => T): T {
    this.database.exec('BEGIN IMMEDIATE');
    try {
      const result = change();
      this.database.exec('COMMIT');
      return result;
    } catch (error) {
      // On a full disk, SQLite may have rolled back by itself.
      if (this.database.isTransaction) this.database.exec('ROLLBACK');
      throw error;
    }
  }

  /** Reads a stored JSON value. For data that needs no table of its own. */
  fact<T>(topic: string, key: string): T | undefined {
    const row = this.get<{ value: string }>('SELECT value FROM fact WHERE topic = ? AND key = ?', topic, key);
    return row && (JSON.parse(row.value) as T);
  }

  /** All values of a topic whose keys begin with the prefix, each with the rest of its key. */
  facts<T>(topic: string, prefix: string): [rest: string, value: T][] {
    const sql = 'SELECT key, value FROM fact WHERE topic = ?1 AND substr(key, 1, length(?2)) = ?2';
    const rows = this.all<{ key: string; value: string }>(sql, topic, prefix);
    return rows.map(({ key, value }) => [key.slice(prefix.length), JSON.parse(value) as T]);
  }

  setFact(topic: string, key: string, value: unknown): void {
    this.run('INSERT OR REPLACE INTO fact VALUES (?, ?, ?)', topic, key, JSON.stringify(value));
  }

  /** The room for new data, in bytes: free ones on the disk, and unused pages of the database. */
  get room(): number {
    if (!this.folder) return Infinity;
    const { bavail, bsize } = statfsSync(this.folder);
    const sql = 'SELECT freelist_count * page_size AS left FROM pragma_freelist_count, pragma_page_size';
    return bavail * bsize + this.get<{ left: number }>(sql)!.left;
  }

  close(): void {
    this.database.close();
  }

  /** Returns a prepared statement, and the same one for the same SQL: some run thousands of times a second. */
  prepare(sql: string): StatementSync {
    let statement = this.statements.get(sql);
    if (!statement) this.statements.set(sql, (statement = this.database.prepare(sql)));
    return statement;
  }
}

function open(file: string, fresh: boolean): DatabaseSync {
  const database = new DatabaseSync(file, { timeout: 1_000 });
  let version: unknown;
  try {
    // Locks the file: the process caches parts of its chains, which another writer would make wrong.
    database.exec('PRAGMA locking_mode = EXCLUSIVE; PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL');
    version = database.prepare('PRAGMA user_version').get()?.['user_version'];
  } catch (cause) {
    const isBroken = BROKEN.includes((cause as { readonly errcode: number }).errcode);
    if (!fresh || !isBroken) {
      database.close();
      const advice = isBroken
        ? 'It is damaged. Put it aside to begin anew: a node that has joined a chain then fetches all of it again.'
        : 'Does another operator run on it, or is the disk full?';
      throw new Error(`${file} cannot be opened. ${advice}`, { cause });
    }
  }
  if (version === 0) database.exec(`${SCHEMA}; PRAGMA user_version = ${SCHEMA_VERSION}`);
  else if (fresh || version !== SCHEMA_VERSION) {
    database.close();
    if (!fresh) putAside(file, version as number);
    for (const suffix of ['', '-wal', '-shm']) rmSync(file + suffix, { force: true });
    return open(file, false);
  }
  return database;
}

/** Renames the database's file. Close the database before, because an open one consists of several files. */
function putAside(file: string, version: number): void {
  let aside = `${file}.version-${version}`;
  while (existsSync(aside)) aside += '-again';
  renameSync(file, aside);
  console.warn(
    `${file} was written by another version of the operator, which begins anew. It is now ${aside}`,
  );
}
