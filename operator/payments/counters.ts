import type { Store } from '../store';

/** Amounts to add to counters, by the names of the counters. */
export type Changes = Readonly<Record<string, bigint>>;

/** Sums that orders change, such as how much was swapped on a day. */
export class Counters {
  constructor(private readonly store: Store) {}

  get(name: string): bigint {
    return BigInt(this.store.fact<string>('counter', name) ?? 0);
  }

  /** Adds changes to the counters, or with -1 subtracts them again. */
  change(changes: Readonly<Record<string, string>>, direction: 1n | -1n): void {
    for (const [name, amount] of Object.entries(changes)) {
      this.store.setFact('counter', name, String(this.get(name) + direction * BigInt(amount)));
    }
  }
}

/** Converts changes to the form in which orders store them. */
export function toTexts(changes: Changes): Record<string, string> {
  return Object.fromEntries(Object.entries(changes).map(([name, amount]) => [name, String(amount)]));
}
