import { computed, signal } from '@angular/core';
import { sleep } from '#toolkit/deferred';

export interface ListPage<Entry, Cursor = number> {
  readonly entries: readonly Entry[];
  /** The cursor of the next page: its number, or whatever the server uses. Undefined at the end of the list. */
  readonly next?: Cursor;
}

/** Returns the entries to show when a page has arrived. For a first page, `shown` are the entries that it replaces. */
export type MergeRule<Entry> = (
  shown: readonly Entry[],
  page: readonly Entry[],
  isFirst: boolean,
) => readonly Entry[];

/** A rule for lists that grow at their beginning: entries that a later page repeats are left out. */
export const withoutRepeats =
  <Entry>(idOf: (entry: Entry) => unknown): MergeRule<Entry> =>
  (shown, page, isFirst) => {
    if (isFirst) return page;
    const known = new Set(shown.map(idOf));
    return [...shown, ...page.filter((entry) => !known.has(idOf(entry)))];
  };

/** The least time for which an empty list shows that it is loading, so that this does not flash. */
const SHORTEST_LOADING_MS = 350;

/**
 * A list that a server sends in pages. If `loadMore` fails, its next call requests the same page again. While a load
 * runs, further calls join it, whatever they ask for. Only `restart` does not wait: it begins another list, and ignores
 * responses for the earlier one.
 */
export class PagedList<Entry, Cursor = number> {
  private readonly shown = signal<readonly Entry[]>([]);
  private readonly next = signal<Cursor | undefined>(undefined);
  private readonly ready = signal(false);
  private readonly error = signal<unknown>(undefined);
  private running?: Promise<void>;
  private generation = 0;

  readonly entries = this.shown.asReadonly();
  readonly hasMore = computed(() => this.next() !== undefined);
  /** Whether the first page has arrived or failed. */
  readonly isReady = this.ready.asReadonly();
  /** Why the last load failed. */
  readonly failure = this.error.asReadonly();

  /** @param load returns the page at the cursor, or the first one */
  constructor(
    private readonly load: (cursor?: Cursor) => Promise<ListPage<Entry, Cursor>>,
    private readonly merge: MergeRule<Entry> = (shown, page, isFirst) =>
      isFirst ? page : [...shown, ...page],
  ) {}

  /**
   * Loads the next page, or the first one if no next page is known. Fails if the request does, so that an infinite
   * scroll does not repeat it for ever.
   */
  readonly loadMore = (): Promise<void> => (this.running ??= this.run(this.next()));

  /** Loads the first page again. The old entries stay until it has arrived. */
  refresh(): Promise<void> {
    return (this.running ??= this.run());
  }

  /** Loads as many entries again as are shown, so that a user who comes back finds their place. */
  renew(): Promise<void> {
    return (this.running ??= this.run(undefined, this.shown().length));
  }

  /** Loads a list that comes into view, unless it has entries. Does not throw: `failure` has the error. */
  open(): void {
    if (this.shown().length === 0) this.refresh().catch(() => {});
  }

  /** Starts another list, for example for another wallet or filter. */
  restart(): void {
    this.generation++;
    this.running = undefined;
    this.next.set(undefined);
    this.ready.set(false);
    this.error.set(undefined);
    this.shown.set([]);
    this.open();
  }

  private async run(cursor?: Cursor, least = 0): Promise<void> {
    const { generation } = this;
    const pause = this.shown().length === 0 ? sleep(SHORTEST_LOADING_MS) : undefined;
    const [answer] = await Promise.allSettled([this.loadPages(cursor, least), pause]);
    if (generation !== this.generation) return;
    this.running = undefined;
    this.ready.set(true);
    if (answer.status === 'rejected') {
      this.error.set(answer.reason);
      throw answer.reason;
    }
    const { entries, next } = answer.value;
    this.error.set(undefined);
    this.shown.set(this.merge(this.shown(), entries, cursor === undefined));
    // If a server announces more but sends nothing, stop: it would be asked for ever.
    this.next.set(entries.length > 0 ? next : undefined);
  }

  /** Loads one page, or as many as are needed for this number of entries. */
  private async loadPages(cursor: Cursor | undefined, least: number): Promise<ListPage<Entry, Cursor>> {
    let { entries, next } = await this.load(cursor);
    while (next !== undefined && entries.length < least) {
      const page = await this.load(next);
      const known = entries.length;
      entries = this.merge(entries, page.entries, false);
      next = page.next;
      if (entries.length === known) break; // or a server that repeats itself would be asked for ever
    }
    return { entries, next };
  }
}
