import { CustomError } from './platform';

type Callback<T> = (value: T) => unknown;

export type FinishRecord<T> =
  | { readonly status: 'resolved'; readonly result: T }
  | { readonly status: 'rejected'; readonly reason: unknown };

/** A promise that its owner settles with `resolve` or `reject`. Only the first outcome counts. */
export class PromiseOut<T = void> {
  is_resolved = false;
  is_rejected = false;
  is_finished = false;
  value?: T;
  reason?: unknown;
  readonly promise: Promise<T>;

  private settlePromise!: [resolve: (value: T) => void, reject: (reason: unknown) => void];
  private callbacks?: Record<string, Callback<never>[] | undefined>;
  /** The arguments for the callbacks, by event; undefined until the promise settles. */
  private callbackArguments?: Map<string, unknown>;

  constructor() {
    this.promise = new Promise((...settle) => (this.settlePromise = settle));
  }

  /** A promise given as value doesn't set the flags before it has settled. */
  readonly resolve = (value: T | PromiseLike<T>): void => {
    if (this.is_finished) return;
    if (isPromiseLike(value)) {
      try {
        value.then(this.resolve, this.reject);
      } catch (error) {
        this.reject(error);
      }
      return;
    }
    this.is_resolved = true;
    this.value = value;
    this.settlePromise[0](value);
    this.finish({ status: 'resolved', result: value }, 'onSuccess', value);
  };

  readonly reject = (reason?: unknown): void => {
    if (this.is_finished) return;
    this.is_rejected = true;
    this.reason = reason;
    this.settlePromise[1](reason);
    this.finish({ status: 'rejected', reason }, 'onError', reason);
  };

  onSuccess(callback: Callback<T>): void {
    this.register('onSuccess', callback);
  }

  onError(callback: Callback<unknown>): void {
    this.promise.catch(ignorePromise);
    this.register('onError', callback);
  }

  onFinished(callback: Callback<FinishRecord<T>>): void {
    this.promise.catch(ignorePromise);
    this.register('onFinished', callback);
  }

  private register(event: string, callback: Callback<never>): void {
    if (!this.callbackArguments) ((this.callbacks ??= {})[event] ??= []).push(callback);
    else if (this.callbackArguments.has(event)) runLater(callback, this.callbackArguments.get(event), event);
  }

  private finish(record: FinishRecord<T>, event: string, outcome: unknown): void {
    this.is_finished = true;
    this.callbackArguments = new Map([
      [event, outcome],
      ['onFinished', Object.freeze(record)],
    ]);
    for (const [event, argument] of this.callbackArguments) {
      this.callbacks?.[event]?.forEach((callback) => runLater(callback, argument, event));
    }
    this.callbacks = undefined;
  }
}

export function isPromiseLike<T = unknown>(value: unknown): value is PromiseLike<T> {
  return typeof (value as PromiseLike<T> | null | undefined)?.then === 'function';
}

/** Runs a callback in its own microtask, and only logs its failure. */
function runLater(callback: Callback<never>, value: unknown, event: string): void {
  queueMicrotask(async () => {
    try {
      await callback(value as never);
    } catch (error) {
      console.error(`Unhandled promise rejection when running ${event}`, callback, error);
    }
  });
}

/** A handler for results and failures that are ignored on purpose. */
export function ignorePromise(_result: unknown): void {}

// Sleeping

const sleeps = new WeakMap<Promise<unknown>, ReturnType<typeof setTimeout>>();

/** Waits, then runs the callback and returns its result. */
export function sleep(ms: number): Promise<void>;
export function sleep<T>(ms: number, callback?: () => T | PromiseLike<T>): Promise<T>;
export function sleep<T>(ms: number, callback?: () => T | PromiseLike<T>): Promise<T | undefined> {
  const timeout = new PromiseOut();
  const result = timeout.promise.then(() => callback?.());
  sleeps.set(result, setTimeout(timeout.resolve, ms > 0 ? ms : 1));
  return result;
}

/** Stops a sleep that hasn't ended yet: its promise never settles, and its callback never runs. */
export function cancelSleep(result: Promise<unknown>): void {
  clearTimeout(sleeps.get(result));
}

// Races that unsubscribe from the losers

interface Hook {
  /** The callbacks; undefined once the result has settled. */
  cbs?: { readonly resolves: Set<Callback<never>>; readonly rejects: Set<Callback<never>> };
  readonly promise: PromiseLike<void>;
}

const hooks = new WeakMap<PromiseLike<unknown>, Hook>();

/** Calls back like `then`, but until the promise settles, `unhookThen` can remove the callbacks. */
export function hookThen<T>(
  result: PromiseLike<T>,
  onfulfilled?: Callback<T>,
  onrejected?: Callback<unknown>,
): { thened: Hook; toPromise: PromiseLike<unknown> } {
  const thened = hooks.get(result) ?? hook(result);
  if (!thened.cbs) return { thened, toPromise: result.then(onfulfilled, onrejected) };
  if (onfulfilled) thened.cbs.resolves.add(onfulfilled);
  if (onrejected) thened.cbs.rejects.add(onrejected);
  return { thened, toPromise: thened.promise };
}

function hook(result: PromiseLike<unknown>): Hook {
  const cbs = { resolves: new Set<Callback<never>>(), rejects: new Set<Callback<never>>() };
  const settled = (callbacks: Set<Callback<never>>, event: string) => (value: unknown) => {
    thened.cbs = undefined;
    callbacks.forEach((callback) => runLater(callback, value, event));
  };
  const promise = result.then(settled(cbs.resolves, 'onfulfilled'), settled(cbs.rejects, 'onrejected'));
  const thened: Hook = { cbs, promise };
  hooks.set(result, thened);
  return thened;
}

export function unhookThen<T>(
  result: PromiseLike<T>,
  onfulfilled?: Callback<T>,
  onrejected?: Callback<unknown>,
): void {
  const cbs = hooks.get(result)?.cbs;
  if (onfulfilled) cbs?.resolves.delete(onfulfilled);
  if (onrejected) cbs?.rejects.delete(onrejected);
}

export interface RacerOptions {
  /**
   * Rejects a race that would wait without any racers. `race(deferred)` doesn't check this itself. By default, races
   * wait for new racers.
   */
  readonly throwWhenNoRacer: boolean;
}

interface Racer<T> {
  readonly onfulfilled: Callback<T>;
  readonly onrejected: Callback<unknown>;
  readonly toPromise: PromiseLike<unknown>;
}

/**
 * Runs race after race between promises. A promise that settles leaves the races. If it settles between two races, its
 * outcome is kept for the next one.
 */
export class PromiseRacer<T> {
  static isNoRacerException(error: unknown): boolean {
    return error instanceof RangeError && error.message === 'no racer to race';
  }

  static mergeOptions(options?: Partial<RacerOptions>): RacerOptions {
    return { throwWhenNoRacer: false, ...options };
  }

  private readonly options: RacerOptions;
  private readonly rankList: { readonly fulfilled: boolean; readonly value: unknown }[] = [];
  private readonly thenedMap = new Map<PromiseLike<T>, Racer<T>>();
  private waitingRace?: PromiseOut<T>;

  constructor(options?: Partial<RacerOptions>) {
    this.options = PromiseRacer.mergeOptions(options);
  }

  get size(): number {
    return this.thenedMap.size;
  }

  hasRacer(result: PromiseLike<T>): boolean {
    return this.thenedMap.has(result);
  }

  addRacer(result: PromiseLike<T>): PromiseLike<unknown> {
    const known = this.thenedMap.get(result);
    if (known) return known.toPromise;
    const arrive = (fulfilled: boolean) => (value: unknown) => {
      this.thenedMap.delete(result);
      this.arrive(fulfilled, value);
    };
    const [onfulfilled, onrejected] = [arrive(true), arrive(false)];
    const { thened, toPromise } = hookThen(result, onfulfilled, onrejected);
    if (thened.cbs) this.thenedMap.set(result, { onfulfilled, onrejected, toPromise });
    return toPromise;
  }

  removeRacer(result: PromiseLike<T>): boolean {
    const racer = this.thenedMap.get(result);
    if (!racer) return false;
    unhookThen(result, racer.onfulfilled, racer.onrejected);
    this.thenedMap.delete(result);
    this.checkEndOfRace();
    return true;
  }

  resolve(value: T): void {
    this.arrive(true, value);
  }

  reject(reason: unknown): void {
    this.arrive(false, reason);
  }

  private arrive(fulfilled: boolean, value: unknown): void {
    const race = this.waitingRace;
    this.waitingRace = undefined;
    if (!race) this.rankList.push({ fulfilled, value });
    else if (fulfilled) race.resolve(value as T);
    else race.reject(value);
  }

  /** Returns or throws a kept outcome at once, without settling `deferred`. Otherwise waits for the next outcome. */
  race(deferred?: PromiseOut<T>): T | Promise<T> {
    const first = this.rankList.shift();
    if (first?.fulfilled) return first.value as T;
    if (first) throw first.value;
    if (!deferred) {
      this.checkEndOfRace();
      return (this.waitingRace ??= new PromiseOut<T>()).promise;
    }
    if (!this.waitingRace) this.waitingRace = deferred;
    else if (this.waitingRace !== deferred) this.waitingRace.promise.then(deferred.resolve, deferred.reject);
    return deferred.promise;
  }

  private checkEndOfRace(): void {
    if (!this.options.throwWhenNoRacer) return;
    queueMicrotask(() => {
      if (!this.size && this.waitingRace) this.reject(new RangeError('no racer to race'));
    });
  }

  clear(reason?: unknown): void {
    for (const [result, racer] of this.thenedMap) unhookThen(result, racer.onfulfilled, racer.onrejected);
    this.thenedMap.clear();
    this.rankList.length = 0;
    if (this.waitingRace) this.reject(reason);
  }
}

/**
 * Like `Promise.race`, but unsubscribes from the losers, so that a long-lived promise doesn't collect callbacks. A
 * value that is no promise always wins.
 */
export function safePromiseRace<T>(values: Iterable<T | PromiseLike<T>>): Promise<T> {
  const winner = new PromiseOut<T>();
  const racer = new PromiseRacer<T>();
  const racers = [...values];
  const settled = racers.findIndex((value) => !isPromiseLike(value));
  if (settled >= 0) {
    winner.resolve(racers[settled]);
  } else if (racers.length === 0) {
    console.warn('safePromiseRace got empty array');
  } else {
    winner.onFinished(() => racer.clear());
    for (const value of racers) racer.addRacer(value as PromiseLike<T>);
    void racer.race(winner);
  }
  return winner.promise;
}

/** Collects results that may be promises. Without any promise, `tryToPromise` returns the list at once. */
export class PromiseTaskList<T = unknown> {
  private readonly _task_list: (T | PromiseLike<T>)[] = [];

  set next(task: T | PromiseLike<T>) {
    this._task_list.push(task);
  }

  toPromise(): Promise<T[]> {
    return Promise.all(this._task_list);
  }

  tryToPromise(): T[] | Promise<T[]> {
    return this._task_list.some(isPromiseLike) ? this.toPromise() : ([...this._task_list] as T[]);
  }
}

// Aborting, and starting on demand

export class AbortError extends CustomError {
  readonly ABORT_ERROR_FLAG = true;

  constructor(
    message?: string,
    readonly silence?: boolean,
  ) {
    super(message);
  }

  override get name(): string {
    return 'AbortError';
  }
}

type AbortHandler<T> = (error: AbortError, aborted: AbortablePromiseOut<T>) => void;

export class AbortablePromiseOut<T = void> extends PromiseOut<T> {
  static fromPromise<T>(other: PromiseLike<T>): AbortablePromiseOut<T> {
    const out = new AbortablePromiseOut<T>();
    if (other instanceof DelayPromise) void other.delayThen(out.resolve, out.reject);
    else void out.follow(other);
    return out;
  }

  abort_error?: AbortError;
  private abortHandlers?: Set<AbortHandler<T>>;

  get is_done(): boolean {
    return this.is_finished;
  }

  onAbort(handler: AbortHandler<T>): void {
    (this.abortHandlers ??= new Set()).add(handler);
  }

  abort(reason = 'Abort'): void {
    if (this.is_done) return;
    const error = new AbortError(reason);
    this.abort_error = error;
    this.reject(error);
    this.abortHandlers?.forEach((handler) => handler(error, this));
  }

  follow(other: PromiseLike<T>): Promise<T> {
    other.then(this.resolve, this.reject);
    return this.promise;
  }

  finally(callback: () => void): Promise<T> {
    return this.promise.finally(callback);
  }
}

type Executor<T> = ConstructorParameters<typeof Promise<T>>[0];

/**
 * Runs its executor at the first `then`, `catch` or `await`, not when it is created. If the executor throws, the next
 * `then` runs it again.
 */
export class DelayPromise<T> extends Promise<T> {
  /** `then` and `catch` return ordinary promises. */
  static override get [Symbol.species]() {
    return Promise;
  }

  private start?: () => void;

  constructor(executor: Executor<T>) {
    let settle!: Parameters<Executor<T>>;
    super((...functions) => (settle = functions));
    this.start = () => executor(...settle);
  }

  get promise(): Promise<T> {
    return this;
  }

  override then: Promise<T>['then'] = (onfulfilled, onrejected) => {
    try {
      this.start?.();
      this.start = undefined;
    } catch (error) {
      return Promise.reject(error).then(onfulfilled, onrejected);
    }
    return super.then(onfulfilled, onrejected);
  };

  /** Subscribe without starting the executor. */
  delayThen: Promise<T>['then'] = (onfulfilled, onrejected) => super.then(onfulfilled, onrejected);
  delayCatch: Promise<T>['catch'] = (onrejected) => super.then(undefined, onrejected);
}
