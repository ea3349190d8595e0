import type { Transaction } from '#chain-core/model/transactions/transaction';
import type { Bookings } from './bookings';
import type { TransactionPool } from './transaction-pool';

/**
 * Applies the waiting transactions to the state, so that a new transaction is checked after them. Each new block begins
 * again with the state of the last block.
 */
export class Lookahead {
  /** Whether the state includes the waiting transactions that are possible, or some of them if `reach` failed. */
  isReached = false;

  constructor(
    private readonly pool: TransactionPool,
    private readonly bookings: Bookings,
    /** Applies a transaction if a block can include it after those that are applied already. */
    private readonly tryNext: (transaction: Transaction) => Promise<void>,
  ) {}

  /** Applies the waiting transactions, except those that no block can include at the moment. */
  async reach(): Promise<void> {
    if (this.isReached) return;
    // Sets this first: after a failure, for example of the disk, another call must not apply the same transactions
    // again.
    this.isReached = true;
    const noteRefusal = this.pool.refusalListener();
    for (const transaction of this.pool.values()) {
      try {
        await this.add(transaction);
      } catch (reason) {
        noteRefusal(transaction, reason);
      }
    }
  }

  /** Adds a transaction to the pool. If the chain would refuse it, throws and leaves the state unchanged. */
  async add(transaction: Transaction): Promise<void> {
    const { movements, state } = this.bookings;
    const begin = movements.length;
    await state.attempt(() => this.tryNext(transaction));
    this.pool.keep(transaction, movements.slice(begin));
  }
}
