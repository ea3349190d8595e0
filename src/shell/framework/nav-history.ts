import type { NavAnimationType } from './navigation';

export interface NavHistoryEntry {
  readonly id: number;
  /** The address, as the browser shows it. */
  readonly url: string;
  /** Values that the outlet and pages keep with the entry, only in memory. */
  readonly state: Record<string, unknown> & { animationType?: NavAnimationType };
  /** The page object, while it exists. */
  readonly instance?: object;
}

/**
 * The stack of pages, in step with the browser's history. The entries after the current one are for the browser's
 * "forward" button.
 */
export class NavHistory {
  entries: readonly NavHistoryEntry[] = [];
  pos = -1;

  at(distance: number): NavHistoryEntry | undefined {
    return this.entries[this.pos + distance];
  }

  /** The distance to the nearest entry that passes the test. Earlier entries are tried first. */
  find(test: (entry: NavHistoryEntry) => boolean): number | undefined {
    const back = this.entries.slice(0, this.pos + 1).findLastIndex(test);
    const index = back < 0 ? this.entries.findIndex(test) : back;
    return index < 0 ? undefined : index - this.pos;
  }

  /** Puts an entry at this distance from the current one. It replaces all entries from there on. */
  put(distance: number, entry: NavHistoryEntry): void {
    this.pos = Math.max(this.pos + distance, 0);
    this.entries = [...this.entries.slice(0, this.pos), entry];
  }

  /** Makes the entry at this distance the current one. The pages after it are destroyed. */
  go(distance: number, instance: object): void {
    this.pos += distance;
    this.entries = this.entries.map((entry, index) =>
      index < this.pos ? entry : { ...entry, instance: index === this.pos ? instance : undefined },
    );
  }
}
