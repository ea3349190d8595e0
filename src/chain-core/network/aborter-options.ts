import type { TimeHelper } from '#chain-core/model/config/time-helper';
import { moduleExceptions } from '#chain-core/model/errors/refusals';
import { PromiseOut, cancelSleep, hookThen, sleep, unhookThen } from '#toolkit/deferred';

const { TimeOutException } = moduleExceptions('CHANNEL', 'RequestAborter');

/** A deferred result with one timer, which can be reset. */
export class SleepPromiseOut<T = void> extends PromiseOut<T> {
  sleepTime = 0;
  private startTime = Date.now();
  private timer?: Promise<unknown>;

  constructor() {
    super();
    this.onFinished(() => this.clearTimeout());
  }

  get endTime(): number {
    return this.startTime + this.sleepTime;
  }

  setTimeout(ms: number, callback: () => unknown): void {
    this.clearTimeout();
    this.startTime = Date.now();
    this.sleepTime = ms;
    this.timer = sleep(ms, callback);
  }

  clearTimeout(): void {
    if (!this.timer) return;
    cancelSleep(this.timer);
    this.timer = undefined;
    this.sleepTime = 0;
  }
}

/** The ways to end a request or a group's task early. The first one wins. */
export interface AborterOptions<Context = never> {
  /** If true, the other options of this interface are ignored. */
  readonly disabledAborterOptions?: boolean;
  readonly aborter?: { readonly abortedPromise: PromiseLike<unknown> };
  /** How long to wait, in milliseconds. A request that has to queue gets this time after it was sent. */
  readonly timeout?: number | ((context: Context) => number);
  /**
   * When to stop waiting, in milliseconds since 1970 by the chain's clock. A request that has to queue ends only after
   * it was sent.
   */
  readonly deadlineTime?: number;
  readonly timeoutException?: Error | ((context: Context) => unknown);
  readonly rejected?: PromiseLike<unknown>;
}

export interface PeerDelay {
  /** The mean time to the peer and back, in milliseconds; 0 until it is measured. */
  readonly delay: number;
}

export class RequestAborter {
  constructor(protected readonly timeHelper: TimeHelper) {}

  /** Returns a result that fails when the work must end. Undefined if the options set no end. */
  parserAborterOptions<Context>(
    options: AborterOptions<Context>,
    context: Context,
  ): SleepPromiseOut | undefined {
    const { aborter, timeout, deadlineTime, timeoutException, rejected } = options;
    if (options.disabledAborterOptions) return undefined;
    let wait = typeof timeout === 'function' ? timeout(context) : timeout;
    if (deadlineTime !== undefined) {
      const left = deadlineTime - this.timeHelper.now();
      wait = wait ? Math.min(wait, left) : left;
    }
    if (!aborter && wait === undefined && !rejected) return undefined;

    const out = new SleepPromiseOut();
    if (aborter) this._bindRejectedToPromiseOut(aborter.abortedPromise, out);
    if (wait !== undefined) {
      out.setTimeout(wait, () => {
        const reason = typeof timeoutException === 'function' ? timeoutException(context) : timeoutException;
        out.reject(reason ?? new TimeOutException());
      });
    }
    if (rejected) this._bindRejectedToPromiseOut(rejected, out);
    return out;
  }

  /** Makes `out` fail if `result` fails. Unhooks finished work: a long-lived `result` must not keep it in memory. */
  _bindRejectedToPromiseOut(result: PromiseLike<unknown>, out: PromiseOut): void {
    hookThen(result, undefined, out.reject);
    out.onFinished(() => unhookThen(result, undefined, out.reject));
  }

  wrapAborterOptions<T, Context>(
    result: Promise<T>,
    options: AborterOptions<Context> | undefined,
    context: Context,
  ): Promise<T> {
    const out = options && (this.parserAborterOptions(options, context) as SleepPromiseOut<T> | undefined);
    if (!out) return result;
    result.then(out.resolve, out.reject);
    return out.promise;
  }

  /** Returns a result that settles together with the given one, whichever is first. */
  wrapOutAborterOptions<T, Context>(
    given: PromiseOut<T>,
    options: AborterOptions<Context> | undefined,
    context: Context,
  ): PromiseOut<T> {
    const out = options && (this.parserAborterOptions(options, context) as SleepPromiseOut<T> | undefined);
    if (!out) return given;
    hookThen(given.promise, out.resolve, out.reject);
    hookThen(out.promise, given.resolve, given.reject);
    return out;
  }

  /** Returns a time-out for requests of any kind, in milliseconds. */
  getChainChannelTimeout(channel: PeerDelay, extraTime = 30_000): number {
    const delay = Number.isFinite(channel.delay) ? channel.delay : 1000;
    return Math.max(delay, 2000) + extraTime;
  }
}
