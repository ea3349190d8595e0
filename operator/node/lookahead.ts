import type { Transaction } from '#chain-core/model/transactions/transaction';
import type { Bookings } from './bookings';
import type { TransactionPool } from './transaction-pool';

/**
 * Brings the state to where the waiting transactions will lead, so that the next one is judged with all of them. Each block
 * begins again with the state of the one before.
 */
export class Lookahead {
  /** Whether the state is that after all that wait, not that after the last block. */
  isReached = false;

  constructor(
    private readonly pool: TransactionPool,
    private readonly bookings: Bookings,
    /** Judges and applies a transaction as the next block would. */
    private readonly tryNext: (transaction: Transaction) => Promise<void>,
  ) {}

  /** Some may have become impossible meanwhile. They go on waiting, and change nothing. */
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

  /** Fails, and changes nothing, when the chain would not take it. */
  async add(transaction: Transaction): Promise<void> {
    const { movements, state } = this.bookings;
    const begin = movements.length;
    await state.attempt(() => this.tryNext(transaction));
    this.pool.keep(transaction, movements.slice(begin));
  }
}
