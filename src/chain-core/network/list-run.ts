import { PromiseOut } from '#toolkit/deferred';
import type { OrderedResultList } from '#toolkit/result-streams';
import type { SleepPromiseOut } from './aborter-options';
import { stopped, type Progress } from './ask-around';

/** A result, or what happens on the way to it. */
export type Verbose<T> = Progress | { readonly type: 'result'; readonly value: T };

/** Fills a list part by part, each when the reader gets there, until one of the two has enough. */
export class ListRun<T> {
  private change = new PromiseOut();

  /** @param isAwaited when somebody may already be reading the list. */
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

  /** Until the reader waits for an item that is not there. */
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

  /** Part after part, until the work has no more. A part that cannot be had fails the list: a gap would not be seen. */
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
