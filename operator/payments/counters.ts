import type { Store } from '../store';

/** Sums that orders change, such as what a pool holds or how much was swapped on a day. */
export type Changes = Readonly<Record<string, bigint>>;

export class Counters {
  constructor(private readonly store: Store) {}

  get(name: string): bigint {
    return BigInt(this.store.fact<string>('counter', name) ?? 0);
  }

  /** Adds an order's changes when it is taken, and subtracts them (-1) when its payment is refused. */
  change(changes: Readonly<Record<string, string>>, direction: 1n | -1n): void {
    for (const [name, amount] of Object.entries(changes)) {
      this.store.setFact('counter', name, String(this.get(name) + direction * BigInt(amount)));
    }
  }
}

/** The changes in the form in which an order stores them. */
export function toTexts(changes: Changes): Record<string, string> {
  return Object.fromEntries(Object.entries(changes).map(([name, amount]) => [name, String(amount)]));
}
