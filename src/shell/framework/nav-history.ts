import type { NavAnimationType } from './navigation';

export interface NavHistoryEntry {
  readonly id: number;
  /** The address as it stands in the browser. */
  readonly url: string;
  /** What the outlet and pages keep with the entry, in memory alone. */
  readonly state: Record<string, unknown> & { animationType?: NavAnimationType };
  /** The page object, while it exists. */
  readonly instance?: object;
}

/** The stack of pages, in step with the browser's history; one can go forward to the entries after the current one. */
export class NavHistory {
  entries: readonly NavHistoryEntry[] = [];
  pos = -1;

  at(distance: number): NavHistoryEntry | undefined {
    return this.entries[this.pos + distance];
  }

  /** The distance to the nearest entry that passes, looking back first. */
  find(test: (entry: NavHistoryEntry) => boolean): number | undefined {
    const back = this.entries.slice(0, this.pos + 1).findLastIndex(test);
    const index = back < 0 ? this.entries.findIndex(test) : back;
    return index < 0 ? undefined : index - this.pos;
  }

  /** Puts the entry `distance` after the current one, in place of all that stood there and later. */
  put(distance: number, entry: NavHistoryEntry): void {
    this.pos = Math.max(this.pos + distance, 0);
    this.entries = [...this.entries.slice(0, this.pos), entry];
  }

  /** Makes another entry the current one. The pages after it are gone. */
  go(distance: number, instance: object): void {
    this.pos += distance;
    this.entries = this.entries.map((entry, index) =>
      index < this.pos ? entry : { ...entry, instance: index === this.pos ? instance : undefined },
    );
  }
}
