import type { Transaction } from '#chain-core/model/transactions/transaction';
import type { TransactionCore } from '#chain-core/transactions/transaction-core';
import type { Store } from '../store';
import type { Movement } from './bookings';

/** The transactions that wait for a block, by their signatures and in their order. They outlive the process. */
export class TransactionPool extends Map<string, Transaction> {
  private readonly movements = new Map<string, readonly Movement[]>();

  constructor(
    private readonly store: Store,
    private readonly chain: string,
  ) {
    super();
    store.run(`CREATE TABLE IF NOT EXISTS node_waiting (n INTEGER PRIMARY KEY, chain TEXT, signature TEXT,
      since INTEGER, transaction_json TEXT, UNIQUE (chain, signature))`);
  }

  /** Once this is done, a killed process has it again. */
  keep(transaction: Transaction, movements: readonly Movement[]): void {
    const { signature } = transaction;
    this.store
      .prepare('INSERT OR IGNORE INTO node_waiting VALUES (NULL, ?, ?, ?, ?)')
      .run(this.chain, signature, Date.now(), JSON.stringify(transaction));
    this.set(signature, transaction);
    this.movements.set(signature, movements);
  }

  override delete(signature: string): boolean {
    if (!this.has(signature)) return false;
    this.forgetStored([signature]);
    return this.drop(signature);
  }

  /** The part of `delete` that a database transaction can take back. */
  forgetStored(signatures: Iterable<string>): void {
    const statement = this.store.prepare('DELETE FROM node_waiting WHERE chain = ? AND signature = ?');
    for (const signature of signatures) if (this.has(signature)) statement.run(this.chain, signature);
  }

  drop(signature: string): boolean {
    this.movements.delete(signature);
    return super.delete(signature);
  }

  /** What an earlier process has left, in its order. */
  async stored(core: TransactionCore): Promise<Transaction[]> {
    const sql = 'SELECT transaction_json AS json FROM node_waiting WHERE chain = ? ORDER BY n';
    const rows = this.store.all<{ json: string }>(sql, this.chain);
    return Promise.all(rows.map(({ json }) => core.recombineTransaction(JSON.parse(json))));
  }

  /** Milliseconds since 1970. */
  waitingSince(signature: string): number | undefined {
    const sql = 'SELECT since FROM node_waiting WHERE chain = ? AND signature = ?';
    return this.store.get<{ since: number }>(sql, this.chain, signature)?.since;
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
