import { EasyMap } from './collections';
import { PromiseOut, isPromiseLike } from './deferred';
import { captureCallerStack, hasDevFlag, renameFunction } from './platform';

export interface HandlerOptions {
  /** Names the registration in logs. */
  readonly taskname?: string;
  readonly once?: boolean;
}

/** Tells `clear` what to keep. By default, it removes all handlers and rejects the promises that still wait. */
export interface ClearOptions {
  /** Keeps the handlers of `onError`. */
  readonly ignoreCustomErrorHanlder?: boolean;
  /** Despite its name, keeps the handlers of `onEmit`, not error handlers. */
  readonly ignoreCommonErrorHanlder?: boolean;
  /** Doesn't reject the promises that `before` has returned. */
  readonly ignoreBeforeTask?: boolean;
  /** Doesn't reject the promises that `after` has returned. */
  readonly ignoreAfterTask?: boolean;
}

export type Listener<Args extends unknown[]> = (...args: Args) => unknown;

/** In `emit`, `next` runs the following listener and returns its result. */
export type ChainListener<Argument> = (argument: Argument, next: () => unknown) => unknown;

/** `args` is the list of the event's arguments; in a `WildcardQueneEventEmitter`, the single argument. */
export type WildcardHandler<Args = unknown> = (emission: { eventname: string; args: Args }) => unknown;

/** The argument list of each event. */
type ArgumentLists<Events> = { [E in keyof Events]: unknown[] };

type AnyHandler = (...args: never[]) => unknown;

/** Whether emissions are logged: both development flags were set at start. */
const TRACING = hasDevFlag('eventemitter') && hasDevFlag('browser');

/** Returns the next handler at each call, and undefined at the end. */
type Cursor = () => [AnyHandler, HandlerOptions] | undefined;

/** Handlers in the order of their registration, each once. */
class HandlerList {
  private readonly registrations = new Map<AnyHandler, HandlerOptions>();

  get size(): number {
    return this.registrations.size;
  }

  has(handler: AnyHandler): boolean {
    return this.registrations.has(handler);
  }

  /** Registering a handler again logs a warning, keeps its place and replaces its options. */
  add(handler: AnyHandler, options: HandlerOptions, duplicateWarning: string): void {
    if (this.registrations.has(handler)) console.warn(duplicateWarning);
    this.registrations.set(handler, options);
  }

  /** Removes one handler, or all of them. */
  remove(handler?: AnyHandler): boolean {
    if (handler) return this.registrations.delete(handler);
    this.registrations.clear();
    return true;
  }

  /**
   * Walks the live list: skips handlers that `remove` takes out meanwhile, and reaches added ones. Removes a `once`
   * handler before running it, so that it can't run twice. If it registers itself again, it waits for the next walk.
   */
  walk(): Cursor {
    const registrations = this.registrations.entries();
    let fired: Set<AnyHandler> | undefined;
    return () => {
      for (;;) {
        const registration = registrations.next().value;
        if (!registration) return undefined;
        const [handler, { once }] = registration;
        if (fired?.has(handler)) continue;
        if (once) {
          this.registrations.delete(handler);
          (fired ??= new Set()).add(handler);
        }
        return registration;
      }
    };
  }
}

/** The base of all emitters: handlers of single events, handlers of every event, and error handlers. */
abstract class Emitter<Context extends { readonly eventname: string }> {
  protected readonly handlers = new Map<string, HandlerList>();
  protected wildcardHandlers?: HandlerList;
  private errorHandlers?: HandlerList;

  protected abstract readonly family: string;
  protected abstract readonly traceStyle: string;

  /**
   * From the first call on, failures go to the error handlers; before, `emit` throws those of synchronous handlers. If
   * `offError` or `clear` has removed all error handlers, failures are lost.
   */
  onError(handler: (error: unknown, context: Context) => unknown, name?: string): void {
    if (name) renameFunction(handler, name);
    const warning = `hanlder '${handler.name}' already exits in custom error hanlder event set.`;
    (this.errorHandlers ??= new HandlerList()).add(handler, {}, warning);
  }

  offError(handler?: (error: unknown, context: Context) => unknown): boolean {
    return this.errorHandlers?.remove(handler) ?? false;
  }

  /** If one of an event's handlers calls `clear`, the emission still reaches the event's other handlers. */
  clear(options: ClearOptions = {}): void {
    this.handlers.clear();
    if (!options.ignoreCustomErrorHanlder) this.errorHandlers?.remove();
    if (!options.ignoreCommonErrorHanlder) this.wildcardHandlers?.remove();
  }

  removeAllListeners(options?: ClearOptions): void {
    this.clear(options);
  }

  protected register(
    event: string,
    handler: AnyHandler,
    options: HandlerOptions,
    duplicateWarning: string,
  ): void {
    let list = this.handlers.get(event);
    if (!list) this.handlers.set(event, (list = new HandlerList()));
    list.add(handler, named(options), duplicateWarning);
  }

  protected registerWildcard(handler: AnyHandler, options: HandlerOptions): void {
    const warning = `hanlder '${handler.name}' already exits in common hanlder event set.`;
    (this.wildcardHandlers ??= new HandlerList()).add(handler, named(options), warning);
  }

  /**
   * Runs the handlers one after another without awaiting them. If `onError` was never called, the first exception stops
   * them.
   */
  protected runEach(list: HandlerList, args: unknown[], context: Context): void {
    const cursor = list.walk();
    for (let step = cursor(); step; step = cursor()) {
      const [handler, { taskname }] = step;
      if (TRACING) console.log(...this.traceLine('%s RUN [%s]', this, taskname ?? handler.name));
      try {
        const result = handler(...(args as never[]));
        if (isPromiseLike(result)) result.then(undefined, (error) => this.fail(error, context));
      } catch (error) {
        this.fail(error, context);
      }
    }
  }

  protected fail(error: unknown, context: Context): void {
    if (!this.errorHandlers) {
      if (TRACING) {
        console.error(`${this.family} '${this.constructor.name}' emit '${context.eventname}' fail:`, error);
      }
      throw error;
    }
    const cursor = this.errorHandlers.walk();
    for (let step = cursor(); step; step = cursor()) step[0](error as never, context as never);
  }

  protected traceLine(format: string, ...details: unknown[]): unknown[] {
    const style = `color:${this.traceStyle};text-decoration: underline;font-weight: bold;`;
    return [`%c${format}`, style, ...details];
  }
}

/** Names a registration after the call stack that made it, if it has no name and emissions are logged. */
function named(options: HandlerOptions): HandlerOptions {
  return TRACING ? { taskname: captureCallerStack(named), ...options } : options;
}

/** Calls the handlers of an event with its arguments, in the order of their registration. */
export class EventEmitter<Events extends ArgumentLists<Events> = Record<string, unknown[]>> extends Emitter<{
  readonly eventname: string;
  readonly args: unknown[];
}> {
  protected readonly family = 'EventEmitter';
  protected readonly traceStyle = 'midnightblue';

  on<E extends keyof Events & string>(
    event: E,
    handler: Listener<Events[E]>,
    options: HandlerOptions = {},
  ): void {
    this.register(event, handler, options, `hanlder '${handler.name}' already exits in event set ${event}.`);
  }

  once<E extends keyof Events & string>(
    event: E,
    handler: Listener<Events[E]>,
    options?: HandlerOptions,
  ): void {
    this.on(event, handler, { ...options, once: true });
  }

  /**
   * Removes the handler, or all handlers of the event. Returns whether the event had any handler: this one, another, or
   * a `once` handler that has already run.
   */
  off<E extends keyof Events & string>(event: E, handler?: Listener<Events[E]>): boolean {
    const list = this.handlers.get(event);
    list?.remove(handler);
    if (list?.size === 0) this.handlers.delete(event);
    return !!list;
  }

  addListener<E extends keyof Events & string>(...registration: Parameters<typeof this.on<E>>): void {
    this.on(...registration);
  }

  removeListener<E extends keyof Events & string>(event: E, handler?: Listener<Events[E]>): boolean {
    return this.off(event, handler);
  }

  emit<E extends keyof Events & string>(event: E, ...args: Events[E]): void {
    this._emit(event, args);
  }

  protected _emit(event: string, args: unknown[]): void {
    const list = this.handlers.get(event);
    if (TRACING) {
      console.group(...this.traceLine('%s EMIT [%s]', this, event));
      console.log(...this.traceLine('%s ARGS:', this, ...args));
    }
    try {
      if (list) this.runEach(list, args, { eventname: event, args });
    } finally {
      if (TRACING) console.groupEnd();
    }
  }
}

type Moment = 'before' | 'after';

/** Adds handlers that see every event, and promises for the next emission of an event. */
export class WildcardEventEmitter<
  Events extends ArgumentLists<Events> = Record<string, unknown[]>,
> extends EventEmitter<Events> {
  private waiters?: Record<Moment, EasyMap<string, PromiseOut<unknown[]>>>;

  onEmit(handler: WildcardHandler<unknown[]>, options: HandlerOptions = {}): void {
    this.registerWildcard(handler, options);
  }

  offEmit(handler?: WildcardHandler<unknown[]>): boolean {
    return this.wildcardHandlers?.remove(handler) ?? false;
  }

  /**
   * Resolves with the arguments of the event's next emission, before its handlers run. But `await` only continues after
   * the synchronous part of all handlers.
   */
  before<E extends keyof Events & string>(event: E): Promise<Events[E]> {
    return this.wait('before', event) as Promise<Events[E]>;
  }

  /** Resolves after the handlers of the event's next emission were called, unless one of them made `emit` throw. */
  after<E extends keyof Events & string>(event: E): Promise<Events[E]> {
    return this.wait('after', event) as Promise<Events[E]>;
  }

  abortBefore(event: keyof Events & string, reason?: unknown): Promise<unknown> | undefined {
    return this.abort('before', event, reason);
  }

  abortAfter(event: keyof Events & string, reason?: unknown): Promise<unknown> | undefined {
    return this.abort('after', event, reason);
  }

  override clear(options: ClearOptions = {}): void {
    super.clear(options);
    const error = new Error('Remove all listeners');
    if (!options.ignoreBeforeTask) this.waiters?.before.forEach((waiter) => waiter.reject(error));
    if (!options.ignoreAfterTask) this.waiters?.after.forEach((waiter) => waiter.reject(error));
  }

  protected override _emit(event: string, args: unknown[]): void {
    this.release('before', event, args);
    if (this.wildcardHandlers?.size) {
      if (TRACING)
        console.log(...this.traceLine('%s EMIT WILDCARDS * [%s]', this, { eventname: event, args }));
      this.runEach(this.wildcardHandlers, [{ eventname: event, args }], { eventname: event, args });
    }
    super._emit(event, args);
    this.release('after', event, args);
  }

  private wait(moment: Moment, event: string): Promise<unknown[]> {
    const waiting = () => new EasyMap<string, PromiseOut<unknown[]>>(() => new PromiseOut());
    this.waiters ??= { before: waiting(), after: waiting() };
    return this.waiters[moment].forceGet(event).promise;
  }

  /** Keeps the rejected promise until the next emission: until then, `before` or `after` return it again. */
  private abort(moment: Moment, event: string, reason: unknown): Promise<unknown> | undefined {
    const waiter = this.waiters?.[moment].get(event);
    waiter?.reject(reason);
    return waiter?.promise;
  }

  private release(moment: Moment, event: string, args: unknown[]): void {
    const waiter = this.waiters?.[moment].get(event);
    this.waiters?.[moment].delete(event);
    waiter?.resolve(args);
  }
}

/**
 * Chains the handlers of an event: each gets the event's argument and `next`, which continues with the following
 * handler. `emit` returns the result of the first handler.
 */
export class QueneEventEmitter<Events extends object = Record<string, unknown>> extends Emitter<{
  readonly eventname: string;
  readonly arg: unknown;
}> {
  protected readonly family = 'QueneEventEmitter';
  protected readonly traceStyle = 'darkviolet';

  on<E extends keyof Events & string>(
    event: E,
    handler: ChainListener<Events[E]>,
    options: HandlerOptions = {},
  ): void {
    this.register(event, handler, options, `重复监听[${options.taskname ?? event}]事件，可能存在异常`);
  }

  once<E extends keyof Events & string>(
    event: E,
    handler: ChainListener<Events[E]>,
    options?: HandlerOptions,
  ): void {
    this.on(event, handler, { ...options, once: true });
  }

  has<E extends keyof Events & string>(event: E, handler?: ChainListener<Events[E]>): boolean {
    const list = this.handlers.get(event);
    return !!list && (handler ? list.has(handler) : list.size > 0);
  }

  off<E extends keyof Events & string>(event: E, handler: ChainListener<Events[E]>): boolean {
    return this.handlers.get(event)?.remove(handler) ?? false;
  }

  addListener<E extends keyof Events & string>(...registration: Parameters<typeof this.on<E>>): void {
    this.on(...registration);
  }

  removeListener<E extends keyof Events & string>(event: E, handler: ChainListener<Events[E]>): boolean {
    return this.off(event, handler);
  }

  emit<E extends keyof Events & string>(event: E, argument: Events[E]): unknown {
    const cursor = this.start(event, argument);
    const failed = (error: unknown) => this.fail(error, { eventname: event, arg: argument });
    const next = (): unknown => {
      const handler = cursor?.()?.[0];
      if (!handler) return undefined;
      if (TRACING) console.log(...this.traceLine('RUN [%s]', handler.name));
      try {
        const result = finalValue(handler(argument as never, next as never));
        return isPromiseLike(result) ? result.then(finalValue).then(undefined, failed) : result;
      } catch (error) {
        return failed(error);
      }
    };
    return next();
  }

  /**
   * Like `emit`, but yields undefined before each handler runs, so that the consumer can stop there. Here, `next`
   * returns a generator: the following handler only runs if the handler returns or iterates this generator.
   */
  emitToAsyncGenerator<E extends keyof Events & string>(event: E, argument: Events[E]): AsyncGenerator {
    const cursor = this.start(event, argument);
    const failed = (error: unknown) => this.fail(error, { eventname: event, arg: argument });
    const trace = (handler: AnyHandler) =>
      TRACING && console.log(...this.traceLine('RUN [%s]', handler.name));
    async function* next(): AsyncGenerator {
      const handler = cursor?.()?.[0];
      if (!handler) return undefined;
      try {
        trace(handler);
        yield undefined;
        const result = await handler(argument as never, next as never);
        return isSequence(result) ? yield* result : result;
      } catch (error) {
        return failed(error);
      }
    }
    return next();
  }

  /** All handlers of an emission share one cursor: a second call of `next` runs a later handler, not the same again. */
  private start(event: string, argument: unknown): Cursor | undefined {
    const list = this.handlers.get(event);
    if (TRACING && list?.size) console.log(...this.traceLine('%s QUENE EMIT [%s]', this, event, argument));
    return list?.walk();
  }
}

/**
 * A handler may return a generator, whose return value is the result. `emit` drops the items of the generator,
 * `emitToAsyncGenerator` yields them.
 */
function isSequence(value: unknown): value is Generator | AsyncGenerator {
  const sequence = value as (Generator & AsyncGenerator) | null | undefined;
  return (
    typeof sequence?.next === 'function' &&
    typeof sequence.return === 'function' &&
    typeof sequence.throw === 'function' &&
    (sequence[Symbol.iterator]?.() === sequence || sequence[Symbol.asyncIterator]?.() === sequence)
  );
}

function finalValue(value: unknown): unknown {
  if (!isSequence(value)) return value;
  if (Symbol.asyncIterator in value) return finalAsyncValue(value);
  let step = value.next();
  while (!step.done) step = value.next();
  return step.value;
}

async function finalAsyncValue(sequence: AsyncGenerator): Promise<unknown> {
  let step = await sequence.next();
  while (!step.done) step = await sequence.next();
  return step.value;
}

/**
 * Adds handlers that `emit` calls for every event, before the event's own handlers. `emitToAsyncGenerator` doesn't call
 * them.
 */
export class WildcardQueneEventEmitter<
  Events extends object = Record<string, unknown>,
> extends QueneEventEmitter<Events> {
  onEmit(handler: WildcardHandler, options: HandlerOptions = {}): void {
    this.registerWildcard(handler, options);
  }

  offEmit(handler?: WildcardHandler): boolean {
    return this.wildcardHandlers?.remove(handler) ?? false;
  }

  override emit<E extends keyof Events & string>(event: E, argument: Events[E]): unknown {
    if (this.wildcardHandlers?.size) {
      if (TRACING) console.log(...this.traceLine('%s QUENE EMIT WILDCARDS * [%s]', this, event, argument));
      this.runEach(this.wildcardHandlers, [{ eventname: event, args: argument }], {
        eventname: event,
        arg: argument,
      });
    }
    return super.emit(event, argument);
  }
}

/**
 * Remembers the handlers that one owner adds to a shared emitter, so that the owner can remove only these. `off`
 * doesn't remove handlers that were added with `once`.
 */
export class BoundEventListeners<Events extends ArgumentLists<Events> = Record<string, unknown[]>> {
  readonly BINDED_EVENTS_MAP = new EasyMap<keyof Events & string, Set<(...args: never[]) => unknown>>(
    () => new Set(),
  );

  constructor(readonly eventEmitter: EventEmitter<Events>) {}

  on<E extends keyof Events & string>(
    event: E,
    handler: Listener<Events[E]>,
    options?: HandlerOptions,
  ): this {
    this.eventEmitter.on(event, handler, options);
    this.BINDED_EVENTS_MAP.forceGet(event).add(handler);
    return this;
  }

  once<E extends keyof Events & string>(
    event: E,
    handler: Listener<Events[E]>,
    options?: HandlerOptions,
  ): this {
    const wrapper = (...args: Events[E]) => {
      this.BINDED_EVENTS_MAP.get(event)?.delete(wrapper);
      return handler(...args);
    };
    return this.on(event, wrapper, { ...options, once: true });
  }

  off<E extends keyof Events & string>(event: E, handler: Listener<Events[E]>): this {
    if (this.BINDED_EVENTS_MAP.get(event)?.delete(handler)) this.eventEmitter.off(event, handler);
    return this;
  }

  emit<E extends keyof Events & string>(event: E, ...args: Events[E]): this {
    this.eventEmitter.emit(event, ...args);
    return this;
  }

  removeAllListeners(): this {
    for (const [event, handlers] of this.BINDED_EVENTS_MAP) {
      for (const handler of handlers) this.eventEmitter.off(event, handler as Listener<Events[typeof event]>);
    }
    this.BINDED_EVENTS_MAP.clear();
    return this;
  }

  clear(): this {
    return this.removeAllListeners();
  }

  addListener<E extends keyof Events & string>(...registration: Parameters<typeof this.on<E>>): this {
    return this.on(...registration);
  }

  removeListener<E extends keyof Events & string>(event: E, handler: Listener<Events[E]>): this {
    return this.off(event, handler);
  }
}
