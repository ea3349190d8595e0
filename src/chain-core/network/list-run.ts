import { PromiseOut } from '#toolkit/deferred';
import type { OrderedResultList } from '#toolkit/result-streams';
import type { SleepPromiseOut } from './aborter-options';
import { stopped, type Progress } from './ask-around';

/** A result, or a message about the progress. */
export type Verbose<T> = Progress | { readonly type: 'result'; readonly value: T };

/** Fills a list part by part, as its readers need it. */
export class ListRun<T> {
  private change = new PromiseOut();

  /** @param isAwaited true if somebody may already be reading the list: the first part is then fetched at once. */
  constructor(
    private readonly list: OrderedResultList<Verbose<T>>,
    private isAwaited: boolean,
    aborter: SleepPromiseOut | undefined,
    release: () => unknown,
  ) {
    aborter?.onError((reason) => list.reject(reason));
    const hear = (isEnd: boolean) => (_: unknown, next: () => unknown) => {
      this.isAwaited = true;
      this.change.resolve();
      if (isEnd) {
        aborter?.resolve();
        release();
      }
      return next();
    };
    for (const event of ['requestItem', 'requestAll'] as const) list.on(event, hear(false));
    for (const event of ['done', 'error'] as const) list.on(event, hear(true));
  }

  get isOver(): boolean {
    return this.list.is_done;
  }

  /** Waits until a reader may need an item that is still missing. */
  async demand(): Promise<void> {
    const { list } = this;
    while (!this.isOver && !(this.isAwaited && list.requestProcess >= list.min_next_index)) {
      this.change = new PromiseOut();
      await this.change.promise;
    }
    if (this.isOver) throw stopped();
  }

  readonly tell = (item: Verbose<T>): void => {
    if (!this.isOver) this.list.push(item);
  };

  /** Fetches part after part with `work`. If one fails, the list fails, because readers wouldn't notice a gap. */
  async fill(work: () => Promise<'more' | 'end'>): Promise<void> {
    try {
      do await this.demand();
      while ((await work()) === 'more');
      await this.list.done();
    } catch (error) {
      if (!this.isOver) this.list.reject(error);
    }
  }
}
