import type { Transaction } from '#chain-core/model/transactions/transaction';
import type { Bookings } from './bookings';
import type { TransactionPool } from './transaction-pool';

/**
 * Applies all waiting transactions to the state, so that the next one is checked after them. Each new block begins
 * again from the state of the last one.
 */
export class Lookahead {
  /** Whether the state includes the waiting transactions, or is that of the last block. */
  isReached = false;

  constructor(
    private readonly pool: TransactionPool,
    private readonly bookings: Bookings,
    /** Checks and applies a transaction as the next block would. */
    private readonly tryNext: (transaction: Transaction) => Promise<void>,
  ) {}

  /**
   * Applies all waiting transactions. Those that have become impossible meanwhile go on waiting, and change nothing.
   */
  async reach(): Promise<void> {
    if (this.isReached) return;
    const setAside = this.pool.sieve();
    for (const transaction of this.pool.values()) {
      try {
        await this.add(transaction);
      } catch (reason) {
        setAside(transaction, reason);
      }
    }
    this.isReached = true;
  }

  /** Adds a transaction to the pool. Fails, and changes nothing, when the chain would refuse it. */
  async add(transaction: Transaction): Promise<void> {
    const { movements, state } = this.bookings;
    const begin = movements.length;
    await state.attempt(() => this.tryNext(transaction));
    this.pool.keep(transaction, movements.slice(begin));
  }
}
