import { ErrorCodeTable } from '#chain-core/model/errors/error-codes';
import { baseTypeOf, type Transaction } from '#chain-core/model/transactions/transaction';
import { encodeOnce } from '#chain-core/model/wire/embedded';
import type { TransactionCore } from '#chain-core/transactions/transaction-core';
import type { Exception } from '#toolkit/exceptions';
import type { Store } from '../store';
import type { OnRefused } from './block-loop';
import type { Movement } from './bookings';

interface WaitingRow {
  readonly since: number;
  readonly type: string;
  readonly bytes: Uint8Array;
}

/** The transactions that wait for a block, by their signatures and in their order. They outlive the process. */
export class TransactionPool extends Map<string, Transaction> {
  private readonly times = new Map<string, number>();
  private readonly movements = new Map<string, readonly Movement[]>();
  private unsaved: string[] = [];
  private saving = Promise.resolve();

  constructor(
    private readonly store: Store,
    private readonly chain: string,
  ) {
    super();
    store.run(`CREATE TABLE IF NOT EXISTS node_waiting (n INTEGER PRIMARY KEY, chain TEXT, signature TEXT,
      since INTEGER, type TEXT, bytes BLOB, UNIQUE (chain, signature))`);
  }

  /** @param movements what it will change, for `movementsOf`. */
  keep(transaction: Transaction, movements: readonly Movement[] = []): void {
    const { signature } = transaction;
    this.set(signature, transaction);
    this.movements.set(signature, movements);
    if (!this.times.has(signature)) {
      this.times.set(signature, Date.now());
      if (!this.unsaved.length) this.saveSoon();
      this.unsaved.push(signature);
    }
  }

  /** Takes back the transactions of a block. Those that wait may live on what these bring, so they come after them. */
  putBack(transactions: readonly Transaction[]): void {
    if (!transactions.length) return;
    const others = [...this.values()];
    for (const { signature } of others) super.delete(signature);
    for (const transaction of transactions) this.keep(transaction);
    for (const transaction of others) this.set(transaction.signature, transaction);
    this.unsaved = [...this.keys()];
  }

  /** Once this is done, a killed process has all again that were kept. Many are written as quickly as one. */
  saved(): Promise<void> {
    return this.saving;
  }

  private saveSoon(): void {
    this.saving = new Promise((resolve) => setImmediate(resolve)).then(() => this.save());
    // Whoever waits for it hears of a failure.
    this.saving.catch(() => undefined);
  }

  private save(): void {
    // One that is there already gets a new place.
    const insert = this.store.prepare('INSERT OR REPLACE INTO node_waiting VALUES (NULL, ?, ?, ?, ?, ?)');
    const signatures = this.unsaved;
    this.unsaved = [];
    this.store.atomically(() => {
      for (const signature of signatures) {
        const transaction = this.get(signature);
        // Some are in a block already.
        if (!transaction) continue;
        const { type } = transaction;
        insert.run(this.chain, signature, this.waitingSince(signature), type, encodeOnce(transaction));
      }
    });
  }

  /** What an earlier process has left, in its order. */
  restore({ models }: TransactionCore): void {
    const sql = 'SELECT since, type, bytes FROM node_waiting WHERE chain = ? ORDER BY n';
    for (const { since, type, bytes } of this.store.all<WaitingRow>(sql, this.chain)) {
      const transaction = models.getModel(baseTypeOf(type)).decode(bytes).freeze() as Transaction;
      this.set(transaction.signature, transaction);
      this.times.set(transaction.signature, since);
    }
  }

  override delete(signature: string): boolean {
    if (!this.has(signature)) return false;
    this.forgetSaved([signature]);
    return this.drop(signature);
  }

  /** The part of `delete` that a database transaction can take back. */
  forgetSaved(signatures: Iterable<string>): void {
    const statement = this.store.prepare('DELETE FROM node_waiting WHERE chain = ? AND signature = ?');
    for (const signature of signatures) if (this.has(signature)) statement.run(this.chain, signature);
  }

  /**
   * Hears what a run through the pool has refused, and lets go of it. Those behind one that only comes too early may
   * live on it, so they wait with it.
   */
  sieve(): OnRefused {
    let isWaiting = false;
    return ({ signature }, reason) => {
      isWaiting ||= isOnlyEarly(reason as Exception);
      if (!isWaiting) this.delete(signature);
    };
  }

  drop(signature: string): boolean {
    this.movements.delete(signature);
    this.times.delete(signature);
    return super.delete(signature);
  }

  /** In milliseconds since 1970. */
  waitingSince(signature: string): number {
    return this.times.get(signature) ?? Date.now();
  }

  /** What the waiting transactions will change of an account's assets. */
  *movementsOf(address: string): Iterable<Movement & { readonly sender: string }> {
    for (const [signature, movements] of this.movements) {
      for (const movement of movements) {
        if (movement.address === address) yield { ...movement, sender: this.get(signature)!.senderId };
      }
    }
  }
}

/** A later block may take it: some payments need work only where their sender has others in the block. */
function isOnlyEarly({ SEVERIFY, CODE }: Exception): boolean {
  return SEVERIFY === 'minor' || CODE === ErrorCodeTable.VERIFY_TRANSACTION_POW_OF_WORK_ERROR.code;
}
