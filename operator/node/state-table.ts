import type { SQLInputValue, SQLOutputValue, StatementSync } from 'node:sqlite';
import { RecentlyUsed } from '#toolkit/recently-used';
import type { Store } from '../store';

/** How the values of a field are written to the database and read from it. */
export interface Column<T> {
  readonly type: 'TEXT' | 'INTEGER';
  write(value: T): SQLInputValue;
  read(value: SQLOutputValue): T;
}

export const text = plain<string>('TEXT');
export const integer = plain<number>('INTEGER');
export const maybeText = plain<string | undefined>('TEXT');
export const maybeInteger = plain<number | undefined>('INTEGER');
export const amount: Column<bigint> = {
  type: 'TEXT',
  write: String,
  read: (stored) => BigInt(stored as string),
};
/** Stores a value as JSON: for fields that are seldom read or written. */
export function json<T>(): Column<T> {
  return { type: 'TEXT', write: JSON.stringify, read: (stored) => JSON.parse(stored as string) as T };
}

function plain<T extends string | number | undefined>(type: 'TEXT' | 'INTEGER'): Column<T> {
  return { type, write: (value) => value ?? null, read: (stored) => (stored ?? undefined) as T };
}

export interface TableShape<Row> {
  readonly name: string;
  readonly columns: { readonly [Name in keyof Row]-?: Column<Row[Name]> };
  /** The columns that identify a row. `columns` must begin with them, in this order. */
  readonly key: readonly (keyof Row & string)[];
  /** Further groups of columns by which rows are looked up. */
  readonly indexes?: readonly (readonly (keyof Row & string)[])[];
}

type Key = readonly (string | number)[];

/** A function that undoes one change. */
export type Change = () => void;

/**
 * Rows of one kind: those after the last block, which are never changed in place, and on top all later changes. For
 * each of the latest blocks, the rows from before it are stored, too, so that it can be undone.
 */
export class StateTable<Row extends object> {
  /**
   * Changes that are not in the database yet, because they are written only with a complete block. Null stands for a
   * deleted row.
   */
  private changes = new Map<string, Row | null>();
  private readonly stored = new RecentlyUsed<string, Row | null>(100_000);
  /** About how many characters `stored` has got since it was last emptied. */
  private storedLength = 0;
  private readonly names: readonly (keyof Row & string)[];
  private readonly sql: ReturnType<typeof statements>;

  constructor(
    private readonly store: Store,
    private readonly chain: string,
    private readonly shape: TableShape<Row>,
    private readonly journal: Change[],
  ) {
    this.names = Object.keys(shape.columns) as (keyof Row & string)[];
    for (const sql of schema(shape)) store.run(sql);
    this.sql = statements(store, shape);
  }

  get(...key: Key): Row | undefined {
    const id = key.length === 1 ? String(key[0]) : key.join(SEPARATOR);
    const change = this.changes.get(id);
    return (change === undefined ? this.load(id) : change) ?? undefined;
  }

  /** The row after the last block, without later changes. */
  settled(...key: Key): Row | undefined {
    return this.load(key.join(SEPARATOR)) ?? undefined;
  }

  put(row: Row): void {
    this.change(this.idOf(row), row);
  }

  remove(row: Row): void {
    this.change(this.idOf(row), null);
  }

  /** All rows with these values. @param by the column whose index is used, by default the primary key */
  find(values: Partial<Row>, by?: keyof Row & string): Row[] {
    const conditions = Object.keys(values).map((name) => `AND ${name} = ?`);
    return this.select(by, conditions.join(' '), Object.values(values), (row) => isLike(row, values));
  }

  /**
   * Whether there is a row with these values. Skips rows that have all values of one of the `others`. Reads no further
   * than the first row that counts.
   * @param by as for `find`
   */
  has(values: Partial<Row>, others: readonly Partial<Row>[], by?: keyof Row & string): boolean {
    for (const row of this.changes.values())
      if (row && isLike(row, values) && !others.some((other) => isLike(row, other))) return true;
    const all = [values, ...others].map((like) => Object.entries(like) as [keyof Row & string, never][]);
    const conditions = all.map((like) => `(${like.map(([name]) => `${name} = ?`).join(' AND ')})`);
    const sql = `SELECT ${this.shape.key} FROM ${this.foundBy(by)}
      WHERE chain = ? AND ${conditions.join(' AND NOT ')}`;
    const written = all.flat().map(([name, value]) => this.shape.columns[name].write(value));
    for (const key of this.store.prepare(sql).iterate(this.chain, ...written))
      if (!this.changes.has(Object.values(key).join(SEPARATOR))) return true;
    return false;
  }

  /** Counts the rows with these values, for each value of another column. */
  count(by: keyof Row & string, values: Partial<Row>): Map<string, number> {
    const conditions = Object.keys(values).map((name) => `AND ${name} = ?`);
    const sql = `SELECT ${by} AS value, COUNT(*) AS count FROM state_${this.shape.name}
      WHERE chain = ? ${conditions.join(' ')} GROUP BY ${by}`;
    const wanted = Object.values(values) as SQLInputValue[];
    const found = this.store.all<{ value: string; count: number }>(sql, this.chain, ...wanted);
    const counts = new Map(found.map(({ value, count }) => [value, count]));
    const add = (row: Row | null, change: 1 | -1) => {
      if (!row || !isLike(row, values)) return;
      const value = String(row[by]);
      const count = (counts.get(value) ?? 0) + change;
      if (count) counts.set(value, count);
      else counts.delete(value);
    };
    for (const [id, row] of this.changes) {
      add(this.load(id), -1);
      add(row, 1);
    }
    return counts;
  }

  /** All rows whose value in the column is between these two, or equal to one of them. */
  findBetween(name: keyof Row & string, least: number, most: number): Row[] {
    const isInside = (row: Row) => (row[name] as number) >= least && (row[name] as number) <= most;
    return this.select(name, `AND ${name} BETWEEN ? AND ?`, [least, most], isInside);
  }

  /**
   * The rows after the last block whose value in the column is below the limit: at most `count`, in the order of the
   * value and then of the key, which is the same on all nodes.
   */
  settledBelow(name: keyof Row & string, limit: number, count: number): Row[] {
    const sql = `SELECT * FROM ${this.foundBy(name)} WHERE chain = ? AND ${name} < ?
      ORDER BY ${name}, ${this.shape.key} LIMIT ?`;
    const found = this.store.prepare(sql).all(this.chain, limit, count);
    return found.map((record) => this.read(record));
  }

  private select(
    by: (keyof Row & string) | undefined,
    conditions: string,
    values: readonly SQLInputValue[],
    matches: (row: Row) => boolean,
  ): Row[] {
    const sql = `SELECT * FROM ${this.foundBy(by)} WHERE chain = ? ${conditions}`;
    const found = this.store.prepare(sql).all(this.chain, ...values);
    const rows = found.map((record) => this.read(record)).filter((row) => !this.changes.has(this.idOf(row)));
    for (const row of this.changes.values()) if (row && matches(row)) rows.push(row);
    return rows;
  }

  /** The table with the index to use. Left to itself, SQLite may choose another one and read the whole table. */
  private foundBy(column: (keyof Row & string) | undefined): string {
    const { name, indexes = [] } = this.shape;
    const index = indexes.find(([first]) => first === column);
    return `state_${name} ${index ? `INDEXED BY ${indexName(name, index)}` : 'NOT INDEXED'}`;
  }

  /** The row as it was after the block of that height. Works only as far back as blocks can be undone. */
  at(height: number, ...key: Key): Row | undefined {
    const before = this.sql.before.get(this.chain, ...key, height);
    if (!before) return this.settled(...key);
    return before['existed'] ? this.read(before) : undefined;
  }

  // Blocks

  /** Writes a block's changes. To be called within the database transaction that stores the block. */
  save(height: number): void {
    const { insert, remove, keep } = this.sql;
    for (const [id, row] of this.changes) {
      const before = this.load(id);
      const key = id.split(SEPARATOR);
      keep.run(
        this.chain,
        height,
        before ? 1 : 0,
        ...(before ? this.write(before) : [...key, ...this.names.slice(key.length).map(() => null)]),
      );
      if (row) {
        const values = this.write(row);
        insert.run(this.chain, ...values);
        this.makeRoom(values);
      } else remove.run(this.chain, ...key);
    }
  }

  /** To be called after `save`: the changes now belong to the last block. */
  settle(): void {
    for (const [id, row] of this.changes) this.stored.set(id, row);
    this.changes = new Map();
  }

  /** Whether the former rows of the block are still stored. Also false if the block changed no row of this table. */
  hasChanged(height: number): boolean {
    return !!this.sql.changed.get(this.chain, height);
  }

  /** Undoes the last block in the database. Call `clearCache` afterwards: the cache still has the old rows. */
  restore(height: number): void {
    for (const statement of this.sql.restore) statement.run(this.chain, height);
  }

  /** Deletes the stored rows from before a block, which can then never be undone. */
  forget(height: number): void {
    this.sql.forget.run(this.chain, height);
  }

  clearCache(): void {
    this.stored.clear();
    this.storedLength = 0;
  }

  /** Every value of every stored row, in the order of the keys. */
  *values(): Iterable<SQLOutputValue> {
    for (const record of this.sql.all.iterate(this.chain)) yield* Object.values(record);
  }

  // Details

  private change(id: string, row: Row | null): void {
    const { changes } = this;
    const before = changes.get(id);
    this.journal.push(() => (before === undefined ? changes.delete(id) : changes.set(id, before)));
    changes.set(id, row);
  }

  private load(id: string): Row | null {
    const known = this.stored.get(id);
    if (known !== undefined) return known;
    const key = id.split(SEPARATOR);
    // Strangers ask for any key, also one with a line break in it. No row has such a key.
    const record = key.length === this.shape.key.length ? this.sql.get.get(this.chain, ...key) : undefined;
    this.makeRoom(record ? Object.values(record) : key);
    const row = record ? this.read(record) : null;
    this.stored.set(id, row);
    return row;
  }

  /**
   * To be called before the cache gets a row with these values, or a key that no row has. Strangers choose how long both
   * are, and many long ones would fill the memory.
   */
  private makeRoom(values: readonly SQLInputValue[]): void {
    for (const value of values) if (typeof value === 'string') this.storedLength += value.length;
    if (this.storedLength >= LONGEST_STORED) this.clearCache();
  }

  private idOf(row: Row): string {
    const { key } = this.shape;
    return key.length === 1 ? String(row[key[0]]) : key.map((name) => row[name]).join(SEPARATOR);
  }

  private write(row: Row): SQLInputValue[] {
    const { columns } = this.shape;
    return this.names.map((name) => columns[name].write(row[name]));
  }

  private read(record: Record<string, SQLOutputValue>): Row {
    const row: Partial<Row> = {};
    for (const name of this.names) row[name] = this.shape.columns[name].read(record[name]);
    return row as Row;
  }
}

function isLike<Row extends object>(row: Row, values: Partial<Row>): boolean {
  return Object.entries(values).every(([name, value]) => row[name as keyof Row] === value);
}

/** A character that never occurs in the key of a row. */
const SEPARATOR = '\n';

/** The most characters of rows and keys that a table's cache gets before it is emptied. */
const LONGEST_STORED = 50_000_000;

function schema({ name, columns, key, indexes = [] }: TableShape<Record<string, unknown>>): string[] {
  const fields = Object.entries(columns).map(([field, { type }]) => `${field} ${type}`);
  return [
    `CREATE TABLE IF NOT EXISTS state_${name} (chain TEXT, ${fields}, PRIMARY KEY (chain, ${key})) WITHOUT ROWID`,
    `CREATE TABLE IF NOT EXISTS before_${name} (chain TEXT, height INTEGER, existed INTEGER, ${fields},
      PRIMARY KEY (chain, ${key}, height)) WITHOUT ROWID`,
    `CREATE INDEX IF NOT EXISTS before_${name}_by_height ON before_${name} (chain, height)`,
    ...indexes.map(
      (index) => `CREATE INDEX IF NOT EXISTS ${indexName(name, index)} ON state_${name} (chain, ${index})`,
    ),
  ];
}

function indexName(table: string, columns: readonly string[]): string {
  return `state_${table}_by_${columns.join('_')}`;
}

function statements(store: Store, { name, columns, key }: TableShape<Record<string, unknown>>) {
  const fields = Object.keys(columns);
  const marks = fields.map(() => '?');
  const isKey = key.map((field) => `AND ${field} = ?`).join(' ');
  const [state, before] = [`state_${name}`, `before_${name}`];
  // Finds the rows of one block. Without this index, SQLite would use the primary key and read the rows of all blocks.
  const ofBlock = `${before} INDEXED BY ${before}_by_height WHERE chain = ? AND height = ?`;
  const prepare = (sql: string): StatementSync => store.prepare(sql);
  return {
    get: prepare(`SELECT * FROM ${state} WHERE chain = ? ${isKey}`),
    all: prepare(`SELECT ${fields} FROM ${state} WHERE chain = ? ORDER BY ${key}`),
    insert: prepare(`INSERT OR REPLACE INTO ${state} VALUES (?, ${marks})`),
    remove: prepare(`DELETE FROM ${state} WHERE chain = ? ${isKey}`),
    keep: prepare(`INSERT INTO ${before} VALUES (?, ?, ?, ${marks})`),
    before: prepare(
      `SELECT * FROM ${before} WHERE chain = ? ${isKey} AND height > ? ORDER BY height LIMIT 1`,
    ),
    changed: prepare(`SELECT 1 FROM ${ofBlock} LIMIT 1`),
    forget: prepare(`DELETE FROM ${ofBlock}`),
    restore: [
      prepare(`DELETE FROM ${state} WHERE (chain, ${key}) IN (SELECT chain, ${key} FROM ${ofBlock})`),
      prepare(`INSERT INTO ${state} SELECT chain, ${fields} FROM ${ofBlock} AND existed`),
      prepare(`DELETE FROM ${ofBlock}`),
    ],
  };
}
