import { ErrorCodeTable } from '#chain-core/model/errors/error-codes';
import { baseTypeOf, type Transaction } from '#chain-core/model/transactions/transaction';
import { encodeOnce } from '#chain-core/model/wire/embedded';
import type { TransactionCore } from '#chain-core/transactions/transaction-core';
import { EasyMap } from '#toolkit/collections';
import type { Exception } from '#toolkit/exceptions';
import type { Store } from '../store';
import type { BlobKeeper } from './blob-store';
import type { OnRefused } from './block-loop';
import type { Movement } from './bookings';

interface WaitingRow {
  readonly since: number;
  readonly type: string;
  readonly bytes: Uint8Array;
}

/** An expired transaction, and since when it had waited, in milliseconds since 1970. */
export interface Expired {
  readonly transaction: Transaction;
  readonly since: number;
}

const SCHEMA = [
  `CREATE TABLE IF NOT EXISTS node_waiting (n INTEGER PRIMARY KEY, chain TEXT, signature TEXT, since INTEGER,
    type TEXT, bytes BLOB, UNIQUE (chain, signature))`,
  `CREATE TABLE IF NOT EXISTS node_missed (n INTEGER PRIMARY KEY, chain TEXT, sender TEXT, since INTEGER, type TEXT,
    bytes BLOB)`,
  'CREATE INDEX IF NOT EXISTS node_missed_by_sender ON node_missed (chain, sender)',
];

/**
 * The most transactions that stay in the pool after a run through it has marked them as impossible. Later blocks try
 * them again, and strangers can send many.
 */
const MOST_IMPOSSIBLE = 1000;
const MOST_EXPIRED = 20_000;
const EXPIRED_LISTED_FOR = 3 * 86_400_000;

/**
 * The transactions that wait for a block, by their signatures and in their order. Once a new one is stored (see
 * `saved`), it survives the end of the process.
 */
export class TransactionPool extends Map<string, Transaction> {
  private readonly times = new Map<string, number>();
  /**
   * The balance changes that each transaction caused when it was last applied. Empty if the transaction was loaded at
   * the start or comes from an undone block, until it is applied again. Missing if it is marked as impossible for now.
   */
  private readonly movements = new Map<string, readonly Movement[]>();
  private readonly byAddress = new EasyMap((_address: string) => new Set<string>());
  private unsaved: string[] = [];
  private saving = Promise.resolve();

  constructor(
    private readonly store: Store,
    private readonly chain: string,
    private readonly core: TransactionCore,
    private readonly blobs: BlobKeeper,
  ) {
    super();
    for (const sql of SCHEMA) store.run(sql);
  }

  /**
   * Adds a transaction, or notes that a waiting one is possible.
   * @param movements the balance changes that it will cause
   */
  keep(transaction: Transaction, movements: readonly Movement[]): void {
    const { signature } = transaction;
    if (this.has(signature)) this.dropMovements(signature);
    else {
      this.add(transaction, Date.now());
      if (!this.unsaved.length) this.saveSoon();
      this.unsaved.push(signature);
    }
    this.movements.set(signature, movements);
    for (const { address } of movements) this.byAddress.forceGet(address).add(signature);
  }

  private add(transaction: Transaction, since: number): void {
    const { signature, senderId } = transaction;
    this.set(signature, transaction);
    this.times.set(signature, since);
    this.movements.set(signature, []);
    this.byAddress.forceGet(senderId).add(signature);
  }

  // On the disk

  /**
   * Resolves when all transactions in the pool are on the disk, where they survive the end of the process. Those that
   * arrive together are written together.
   */
  saved(): Promise<void> {
    return this.saving;
  }

  private saveSoon(): void {
    const saving = new Promise((resolve) => setImmediate(resolve)).then(() => this.save());
    this.saving = saving;
    // Only callers that already wait for `saved` get the error, not later callers.
    saving.catch(() => {
      if (this.saving === saving) this.saving = Promise.resolve();
    });
  }

  private save(): void {
    const insert = this.store.prepare('INSERT OR IGNORE INTO node_waiting VALUES (NULL, ?, ?, ?, ?, ?)');
    // Skips transactions that a block has included meanwhile. IGNORE skips rows that `savePutBack` has stored.
    const signatures = this.unsaved.filter((signature) => this.has(signature));
    this.unsaved = [];
    try {
      this.store.atomically(() => {
        for (const signature of signatures) {
          const transaction = this.get(signature)!;
          const since = this.waitingSince(signature);
          insert.run(this.chain, signature, since, transaction.type, encodeOnce(transaction));
          this.blobs.keep([transaction]);
        }
      });
    } catch (error) {
      // The senders of these transactions get an error, so no later block may include them.
      for (const signature of signatures) this.drop(signature);
      throw error;
    }
  }

  /** Loads the transactions that waited when the last process ended, in their order. */
  restore(): void {
    const sql = 'SELECT since, type, bytes FROM node_waiting WHERE chain = ? ORDER BY n';
    for (const row of this.store.all<WaitingRow>(sql, this.chain)) this.add(this.read(row), row.since);
  }

  private read({ type, bytes }: WaitingRow): Transaction {
    return this.core.models.getModel(baseTypeOf(type)).decode(bytes).freeze() as Transaction;
  }

  // Blocks

  /**
   * Stores the transactions of an undone block, within the database transaction that undoes the block. They come first:
   * others that already wait may spend their coins.
   */
  savePutBack(transactions: readonly Transaction[]): void {
    const first = this.store.get<{ n: number | null }>('SELECT min(n) AS n FROM node_waiting')?.n ?? 1;
    const insert = this.store.prepare('INSERT OR REPLACE INTO node_waiting VALUES (?, ?, ?, ?, ?, ?)');
    for (const [i, transaction] of transactions.entries()) {
      const { signature, type } = transaction;
      const n = first - transactions.length + i;
      insert.run(n, this.chain, signature, this.waitingSince(signature), type, encodeOnce(transaction));
    }
  }

  /** Adds the transactions of an undone block in memory, after `savePutBack`. */
  putBack(transactions: readonly Transaction[]): void {
    if (!transactions.length) return;
    const others = [...this.values()];
    for (const { signature } of others) super.delete(signature);
    for (const transaction of transactions) this.add(transaction, this.waitingSince(transaction.signature));
    for (const transaction of others) this.set(transaction.signature, transaction);
  }

  /** Transactions that expire with the block of this height, unless that block includes them. */
  *expiredAt(height: number): Iterable<Transaction> {
    for (const transaction of this.values())
      if (transaction.effectiveBlockHeight <= height) yield transaction;
  }

  /**
   * Stores expired transactions, which their senders can still list for a while. To be called within the database
   * transaction that stores a block.
   */
  saveExpired(transactions: readonly Transaction[]): void {
    if (!transactions.length) return;
    const insert = this.store.prepare('INSERT INTO node_missed VALUES (NULL, ?, ?, ?, ?, ?)');
    for (const transaction of transactions) {
      const { signature, senderId, type } = transaction;
      insert.run(this.chain, senderId, this.waitingSince(signature), type, encodeOnce(transaction));
    }
    const old = 'DELETE FROM node_missed WHERE n <= (SELECT max(n) FROM node_missed) - ?';
    this.store.run(old, MOST_EXPIRED);
  }

  /** The account's transactions of the last three days that have expired, the latest first. */
  expiredBy(sender: string): Expired[] {
    const sql = `SELECT since, type, bytes FROM node_missed WHERE chain = ? AND sender = ? AND since > ?
      ORDER BY n DESC`;
    const rows = this.store.all<WaitingRow>(sql, this.chain, sender, Date.now() - EXPIRED_LISTED_FOR);
    return rows.map((row) => ({ transaction: this.read(row), since: row.since }));
  }

  override delete(signature: string): boolean {
    const transaction = this.get(signature);
    if (!transaction) return false;
    this.store.atomically(() => {
      this.forgetSaved([signature]);
      this.blobs.release([transaction]);
    });
    return this.drop(signature);
  }

  /** The part of `delete` that deletes stored transactions. It does not release their blobs. */
  forgetSaved(signatures: Iterable<string>): void {
    const statement = this.store.prepare('DELETE FROM node_waiting WHERE chain = ? AND signature = ?');
    for (const signature of signatures) if (this.has(signature)) statement.run(this.chain, signature);
  }

  /** The part of `delete` that changes the memory. */
  drop(signature: string): boolean {
    const transaction = this.get(signature);
    if (!transaction) return false;
    this.dropMovements(signature);
    this.times.delete(signature);
    this.leave(transaction.senderId, signature);
    return super.delete(signature);
  }

  // Transactions that no block can include at the moment

  /**
   * Returns a listener for one run through the pool. The listener marks refused transactions as impossible for now, and
   * deletes those above `MOST_IMPOSSIBLE`. Once a transaction is refused only because it is early, the listener marks no
   * later ones, which may need its coins.
   */
  refusalListener(): OnRefused {
    let isEarly = false;
    let impossible = 0;
    return ({ signature }, reason) => {
      isEarly ||= isOnlyEarly(reason as Exception);
      if (isEarly || !this.has(signature)) return;
      this.dropMovements(signature);
      if (++impossible > MOST_IMPOSSIBLE) this.delete(signature);
    };
  }

  /** Whether the transaction waits, and is not marked as impossible for now. */
  isPossible(signature: string): boolean {
    return this.movements.has(signature);
  }

  private dropMovements(signature: string): void {
    const { senderId } = this.get(signature)!;
    for (const { address } of this.movements.get(signature) ?? [])
      if (address !== senderId) this.leave(address, signature);
    this.movements.delete(signature);
  }

  private leave(address: string, signature: string): void {
    const signatures = this.byAddress.get(address);
    signatures?.delete(signature);
    if (!signatures?.size) this.byAddress.delete(address);
  }

  // Accounts

  /** When the transaction arrived, or came back from an undone block, in milliseconds since 1970. */
  waitingSince(signature: string): number {
    return this.times.get(signature) ?? Date.now();
  }

  /** The account's waiting transactions, in the order in which they were added. */
  sentBy(address: string): Transaction[] {
    const transactions = Array.from(this.byAddress.get(address) ?? [], (signature) => this.get(signature)!);
    return transactions.filter(({ senderId }) => senderId === address);
  }

  /** The changes that waiting transactions make to the account's balances, as far as `movements` has them. */
  *movementsOf(address: string): Iterable<Movement & { readonly sender: string }> {
    for (const signature of this.byAddress.get(address) ?? []) {
      const sender = this.get(signature)!.senderId;
      for (const movement of this.movements.get(signature) ?? [])
        if (movement.address === address) yield { ...movement, sender };
    }
  }
}

/**
 * Whether a transaction was refused only because it is too early, or because of others in the same block. For example,
 * some payments need a proof of work only if the block already has other transactions of their sender.
 */
function isOnlyEarly({ SEVERIFY, CODE }: Exception): boolean {
  return SEVERIFY === 'minor' || CODE === ErrorCodeTable.VERIFY_TRANSACTION_POW_OF_WORK_ERROR.code;
}
