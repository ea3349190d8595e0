import { PromiseOut, PromiseRacer, ignorePromise } from './deferred';
import { QueneEventEmitter } from './emitters';

type Calculation<T> = () => T | PromiseLike<T>;

export interface OrderedResultEvents<T> {
  push: { readonly item: T; readonly index: number };
  pushCalc: { readonly calc: () => Promise<T>; readonly index: number };
  /** A consumer waits for this position. */
  requestItem: number;
  /** Somebody waits for the whole list. */
  requestAll: undefined;
  done: undefined;
  error: unknown;
}

/**
 * A list that a producer fills by position, while any number of consumers read it in order. Events tell the producer
 * what they wait for. Awaiting the list, or returning it from an async function, waits for the whole list.
 */
export class OrderedResultList<T>
  extends QueneEventEmitter<OrderedResultEvents<T>>
  implements PromiseLike<T[]>
{
  readonly list: T[] = [];
  /** The first position without an item. */
  min_next_index = 0;
  /** Calculations whose item is still missing, by position. */
  private readonly calcs = new Map<number, () => Promise<T>>();
  private _is_resolved = false;
  private _is_rejected = false;
  private _reason?: unknown;
  private _requestProcess = 0;
  private whole?: PromiseOut<T[]>;
  /**
   * A promise that is settled and replaced at each change. Readers await it, then check again whether their item is
   * there.
   */
  private change = new PromiseOut();

  get is_done(): boolean {
    return this._is_resolved || this._is_rejected;
  }

  /** The position of the last `requestItem`; infinite after `requestAll`. */
  get requestProcess(): number {
    return this._requestProcess;
  }

  canPush(index: number): boolean {
    return !this.is_done && index >= this.min_next_index && !(index in this.list);
  }

  push(item: T, index = this.min_next_index): unknown {
    this.checkFree(index);
    return this.store(item, index);
  }

  /** Adds an item that is only calculated when a consumer needs it. */
  pushCalc(calculation: Calculation<T>, index = this.min_next_index): unknown {
    this.checkFree(index);
    let item: Promise<T> | undefined;
    const calc = () => (item ??= this.calculate(calculation, index));
    this.calcs.set(index, calc);
    this.wake();
    return this.emit('pushCalc', { calc, index });
  }

  private checkFree(index: number): void {
    if (index < this.min_next_index) {
      throw new RangeError(`push into wrong index:${index}, should be ${this.min_next_index}`);
    }
    if (index in this.list || this.calcs.has(index)) throw new TypeError(`index:${index} already have value`);
  }

  private store(item: T, index: number): unknown {
    this.list[index] = item; // throws if the list is frozen, because it has ended
    while (this.min_next_index in this.list) this.min_next_index++;
    this.wake();
    return this.emit('push', { item, index });
  }

  private async calculate(calculation: Calculation<T>, index: number): Promise<T> {
    try {
      const item = await calculation();
      this.calcs.delete(index);
      if (!this._is_rejected) await this.store(item, index);
      return item;
    } catch (error) {
      this.calcs.delete(index);
      // Until `done` is called, another item may still take the position. Afterwards, the whole list fails.
      if (this._is_resolved) this.close(error);
      await this.report(error);
      throw error;
    }
  }

  private wake(): void {
    const { change } = this;
    this.change = new PromiseOut();
    change.resolve();
  }

  /** Fails all readers that wait for an item now, without closing the list. */
  private report(error: unknown): unknown {
    const { change } = this;
    this.change = new PromiseOut();
    change.promise.catch(ignorePromise);
    change.reject(error);
    return this.emit('error', error);
  }

  /**
   * Ends the list. The first call waits for calculations, which only start when a consumer needs them, and fails if one
   * fails.
   */
  async done(): Promise<unknown> {
    if (this.is_done) return undefined;
    this._is_resolved = true;
    this.wake();
    if (this.whole) this.calculateAll();
    while (this.calcs.size > 0 && !this._is_rejected) await this.change.promise.catch(ignorePromise);
    if (this._is_rejected) throw this._reason;
    Object.freeze(this.list);
    this.whole?.resolve(this.list);
    this.wake();
    return this.emit('done', undefined);
  }

  reject(reason: unknown): unknown {
    if (this.is_done) return undefined;
    this.close(reason);
    return this.emit('error', reason);
  }

  resolve(): Promise<unknown> {
    return this.done();
  }

  throw(reason: unknown): unknown {
    return this.reject(reason);
  }

  toAsyncIterableIterator(): AsyncGenerator<T, void> {
    return this[Symbol.asyncIterator]();
  }

  private close(reason: unknown): void {
    this._is_resolved = false;
    this._is_rejected = true;
    this._reason = reason;
    Object.freeze(this.list);
    this.whole?.reject(reason);
    this.wake();
  }

  /** Awaiting the whole list also needs the items that no reader has reached. */
  private calculateAll(): void {
    for (const calc of this.calcs.values()) calc().catch(ignorePromise);
  }

  then<A = T[], B = never>(
    onfulfilled?: ((list: T[]) => A | PromiseLike<A>) | null,
    onrejected?: ((reason: unknown) => B | PromiseLike<B>) | null,
  ): Promise<A | B> {
    if (!this.whole) {
      this.whole = new PromiseOut();
      if (this._is_rejected) this.whole.reject(this._reason);
      else if (Object.isFrozen(this.list)) this.whole.resolve(this.list);
      else if (this._is_resolved) this.calculateAll();
      else {
        this._requestProcess = Infinity;
        this.emit('requestAll', undefined);
      }
    }
    return this.whole.promise.then(onfulfilled, onrejected);
  }

  catch<B = never>(onrejected?: ((reason: unknown) => B | PromiseLike<B>) | null): Promise<T[] | B> {
    return this.then(undefined, onrejected);
  }

  /** Yields the items in order. A consumer that stops early ends the list for everybody. */
  async *[Symbol.asyncIterator](): AsyncGenerator<T, void> {
    let stoppedEarly = false;
    try {
      for (let index = 0; ; index++) {
        let asked: unknown;
        while (!(index in this.list)) {
          if (this._is_rejected) throw this._reason;
          const calc = this.calcs.get(index);
          if (this._is_resolved && !calc) return;
          const { change } = this;
          const wanted = calc ?? 'an item';
          if (wanted !== asked) void this.request(index, calc);
          asked = wanted;
          await change.promise;
        }
        stoppedEarly = true;
        yield this.list[index];
        stoppedEarly = false;
      }
    } finally {
      if (stoppedEarly) this.done().catch(ignorePromise);
    }
  }

  private async request(index: number, calc?: () => Promise<T>): Promise<void> {
    if (calc) return calc().then(ignorePromise, ignorePromise);
    if (this._requestProcess !== Infinity) this._requestProcess = index;
    try {
      await this.emit('requestItem', index);
    } catch (error) {
      await this.report(error);
    }
  }
}

export type Mapped<T> =
  | { readonly filter: false }
  | { readonly filter: boolean; readonly multi?: false; readonly map: T }
  | { readonly filter: boolean; readonly multi: true; readonly maps: readonly T[] };

/**
 * Fills the target with the mapped items of the source that pass the filter: each request maps the next of these items,
 * and awaiting the whole target maps all. The end or a failure of one list is passed on to the other.
 */
export function mapOrderedResultList<S, T>(
  source: OrderedResultList<S>,
  target: OrderedResultList<T>,
  mapping: (item: S) => Mapped<T> | { readonly async: true; readonly value: PromiseLike<Mapped<T>> },
): void {
  let request = new PromiseOut();
  let unlimited = target.requestProcess === Infinity;

  async function pump(): Promise<void> {
    if (!unlimited) await request.promise;
    for await (const item of source) {
      // Throwing would leave the loop, which ends the source as if it had succeeded.
      await pass(item).catch(fail);
      if (target.is_done) return;
    }
    await target.done();
  }

  async function pass(item: S): Promise<void> {
    const answer = mapping(item);
    const mapped = 'async' in answer ? await answer.value : answer;
    if (!mapped.filter) return;
    const results = mapped.multi ? mapped.maps : [mapped.map];
    for (const result of results) target.push(result);
    if (!unlimited && results.length > 0) await request.promise;
  }

  const fail = (error: unknown): void => void target.reject(error);

  target.on('requestItem', (_, next) => {
    request.resolve();
    request = new PromiseOut();
    return next();
  });
  target.on('requestAll', (_, next) => {
    unlimited = true;
    request.resolve();
    return next();
  });
  target.on('done', (_, next) => {
    source.done().catch(ignorePromise);
    return next();
  });
  target.on('error', (reason, next) => {
    source.reject(reason);
    return next();
  });
  pump().catch(fail);
}

export interface ParallelPoolOptions {
  readonly onError?: (error: unknown) => void;
  /** Goes on after a failure. By default, a failure ends the run. */
  readonly ignoreError?: boolean;
}

interface PoolTask<R> {
  readonly executor: () => R | PromiseLike<R>;
  readonly result: PromiseOut<R>;
}

/** Runs queued tasks, a limited number in parallel, and delivers their results as they complete. */
export class ParallelPool<R> {
  private readonly _waitingQuene: PoolTask<R>[] = [];
  /** The number of started tasks whose outcome hasn't been delivered yet. */
  private running = 0;
  private readonly outcomes = new PromiseRacer<{ readonly run: symbol; readonly task: PromiseOut<R> }>();
  private run?: AsyncGenerator<R, void>;

  constructor(readonly maxParallelNum = 2) {}

  get isDone(): boolean {
    return !this.hasTask;
  }

  get hasTask(): boolean {
    return this.running + this._waitingQuene.length > 0;
  }

  get isFull(): boolean {
    return this.running + this._waitingQuene.length >= this.maxParallelNum;
  }

  /** Queues a task. It only starts while somebody reads the results. */
  addTaskExecutor(executor: PoolTask<R>['executor']): Promise<R> {
    const result = new PromiseOut<R>();
    result.promise.catch(ignorePromise); // callers may ignore this promise
    this._waitingQuene.push({ executor, result });
    return result.promise;
  }

  /** Returns the current run, whatever the options, or a new one. Tasks only start while somebody asks for results. */
  yieldResults(options: ParallelPoolOptions = {}): AsyncGenerator<R, void> {
    return (this.run ??= this.start(options));
  }

  async doAll(options?: ParallelPoolOptions): Promise<R[]> {
    const results: R[] = [];
    for await (const result of this.yieldResults(options)) results.push(result);
    return results;
  }

  /** The first result; tasks that did not start stay queued. */
  async doRace(options?: ParallelPoolOptions): Promise<R | undefined> {
    for await (const result of this.yieldResults(options)) return result;
    return undefined;
  }

  private async *start({ onError, ignoreError }: ParallelPoolOptions): AsyncGenerator<R, void> {
    const run = Symbol();
    try {
      for (;;) {
        while (this.running < this.maxParallelNum && this._waitingQuene.length) {
          void this.execute(this._waitingQuene.shift()!, run);
        }
        if (!this.running) return;
        const outcome = await this.outcomes.race();
        this.running--;
        if (outcome.run !== run) continue; // an earlier run, which has ended, started the task
        const { is_resolved, value, reason } = outcome.task;
        if (is_resolved) {
          yield value as R;
        } else {
          onError?.(reason);
          if (!ignoreError) throw reason;
        }
      }
    } finally {
      this.run = undefined;
    }
  }

  private async execute({ executor, result }: PoolTask<R>, run: symbol): Promise<void> {
    this.running++;
    try {
      result.resolve(await executor());
    } catch (error) {
      result.reject(error);
    }
    this.outcomes.resolve({ run, task: result });
  }
}
