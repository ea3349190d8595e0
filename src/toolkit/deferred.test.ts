/*
 * Pins down when the promise tools call back, which outcome counts, and how subscriptions and
 * timers are dropped again. Much of this is about order, so many tests first act synchronously,
 * check what has not happened yet, and then wait for the queued callbacks. The sleep tests run on
 * fake timers instead, which are removed after each test.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import {
  AbortError,
  AbortablePromiseOut,
  DelayPromise,
  PromiseOut,
  PromiseRacer,
  PromiseTaskList,
  cancelSleep,
  hookThen,
  safePromiseRace,
  sleep,
  unhookThen,
} from './deferred';

/**
 * A timer fires only after the microtask queue has drained, so callbacks queued before, and those
 * they queue in turn, have run by then.
 */
const settled = () => new Promise((resolve) => setTimeout(resolve));

describe('PromiseOut', () => {
  it('calls back after `resolve` has returned: `then`, `onSuccess`, `onFinished`', async () => {
    const out = new PromiseOut<number>();
    const log: unknown[] = [];
    out.onFinished((record) => log.push(record));
    out.onSuccess((value) => log.push(['success', value]));
    void out.promise.then(() => log.push('continuation'));
    out.resolve(1);
    out.onSuccess(() => log.push('late'));
    // The flags and the value are set at once, while the callbacks are only queued.
    expect([log.length, out.is_resolved, out.value]).toEqual([0, true, 1]);
    await settled();
    // The continuation leads because `resolve` settles the promise before it queues the callbacks.
    // These go by event, success before finished, although `onFinished` was registered first.
    expect(log).toEqual(['continuation', ['success', 1], { status: 'resolved', result: 1 }, 'late']);
  });

  it('follows a promise given as value, and keeps its first outcome', async () => {
    const [out, other] = [new PromiseOut<number>(), new PromiseOut<number>()];
    const records: unknown[] = [];
    out.onFinished((record) => records.push(record));
    out.resolve(other.promise);
    expect([out.is_resolved, out.is_rejected, out.is_finished]).toEqual([false, false, false]);
    other.reject('no');
    await settled();
    // Ignored, since the rejection of `other` has already finished `out`.
    out.resolve(2);
    await expect(out.promise).rejects.toBe('no');
    expect([out.is_resolved, out.value]).toEqual([false, undefined]);
    expect(records).toEqual([{ status: 'rejected', reason: 'no' }]);
  });

  it('logs a callback that fails and runs the others', async () => {
    const log = vi.spyOn(console, 'error').mockImplementation(() => {});
    const out = new PromiseOut();
    const last = vi.fn();
    out.onSuccess(() => Promise.reject(new Error('broken')));
    out.onSuccess(last);
    out.resolve();
    await settled();
    expect(last).toHaveBeenCalledOnce();
    expect(log.mock.calls[0][0]).toBe('Unhandled promise rejection when running onSuccess');
    log.mockRestore();
  });
});

describe('sleep', () => {
  beforeEach(() => void vi.useFakeTimers());
  afterEach(() => void vi.useRealTimers());

  it('waits at least a millisecond and gives the result of its callback', async () => {
    const done = vi.fn();
    const result = sleep(0, () => 'up').then(done);
    await vi.advanceTimersByTimeAsync(0);
    // A delay of 0 is raised to 1 ms, so nothing fires until the clock moves.
    expect(done).not.toHaveBeenCalled();
    await vi.advanceTimersByTimeAsync(1);
    await result;
    expect(done).toHaveBeenCalledWith('up');
  });

  it('can be cancelled until it fires', async () => {
    const callback = vi.fn();
    const [first, second] = [sleep(10, callback), sleep(10, callback)];
    cancelSleep(first);
    await vi.advanceTimersByTimeAsync(20);
    // The second sleep has fired by now, so cancelling it has no effect and its one call remains.
    cancelSleep(second);
    expect(callback).toHaveBeenCalledOnce();
  });
});

describe('races', () => {
  it('settle with the winner and unsubscribe from the rest', async () => {
    const [slow, quick] = [new PromiseOut<number>(), new PromiseOut<number>()];
    const race = safePromiseRace([slow.promise, quick.promise]);
    quick.reject('first');
    await expect(race).rejects.toBe('first');
    await settled();
    // Without callbacks, `hookThen` just returns the existing hook. `slow` hasn't settled, so
    // `cbs` is still there, and its empty set shows that the race removed its callback.
    expect(hookThen(slow.promise).thened.cbs?.resolves.size).toBe(0);
  });

  it('settle with a value that is no promise', async () => {
    // The plain value wins even behind a promise that is already resolved, where `Promise.race`
    // would give `pending`.
    expect(await safePromiseRace([Promise.resolve('pending'), 'plain'])).toBe('plain');
  });

  it('keep an outcome that arrives between two races for the next one', async () => {
    const racer = new PromiseRacer<number>();
    // No race is waiting, so both outcomes are queued. They come out in order of arrival, the
    // failure as a synchronous throw.
    racer.resolve(1);
    racer.reject('broken');
    expect(racer.race()).toBe(1);
    expect(() => racer.race()).toThrow('broken');
    // The queue is empty now, so this race waits. The racer added next settles it and leaves,
    // which brings `size` back to 0.
    const race = racer.race();
    void racer.addRacer(Promise.resolve(3));
    expect([await race, racer.size]).toEqual([3, 0]);
  });

  it('reject without racers if `throwWhenNoRacer` is set', async () => {
    const racer = new PromiseRacer({ throwWhenNoRacer: true });
    // The second round shows that a failed race is cleared and a new one can start.
    for (let round = 0; round < 2; round++) {
      const error: unknown = await Promise.resolve(racer.race()).catch((reason: unknown) => reason);
      expect(PromiseRacer.isNoRacerException(error)).toBe(true);
    }
  });

  it('call no callback that `unhookThen` removed', async () => {
    const out = new PromiseOut<number>();
    const [kept, dropped] = [vi.fn(), vi.fn()];
    hookThen(out.promise, kept);
    hookThen(out.promise, dropped);
    // Both callbacks share one hook on the promise, so removing one must leave the other in place.
    unhookThen(out.promise, dropped);
    out.resolve(5);
    await settled();
    expect(kept).toHaveBeenCalledExactlyOnceWith(5);
    expect(dropped).not.toHaveBeenCalled();
  });
});

it('a task list stays synchronous until it holds a promise', async () => {
  const tasks = new PromiseTaskList<number>();
  tasks.next = 1;
  expect(tasks.tryToPromise()).toEqual([1]);
  tasks.next = Promise.resolve(2);
  const result = tasks.tryToPromise();
  expect(result).toBeInstanceOf(Promise);
  expect(await result).toEqual([1, 2]);
});

it('`abort` rejects once, then calls the abort handlers once', async () => {
  const out = new AbortablePromiseOut();
  // The check runs inside the handler, so it proves that the rejection comes before the handlers.
  const handler = vi.fn(() => expect(out.is_rejected).toBe(true));
  out.onAbort(handler);
  out.abort('enough');
  out.abort('again');
  expect(handler).toHaveBeenCalledOnce();
  const error: unknown = await out.promise.catch((reason: unknown) => reason);
  expect(error).toBeInstanceOf(AbortError);
  expect(error).toMatchObject({ name: 'AbortError', message: 'enough' });
});

it('a DelayPromise starts its work at the first `then`', async () => {
  const work = vi.fn((resolve: (value: number) => void) => resolve(4));
  const delayed = new DelayPromise(work);
  // Follows through `delayThen`, which subscribes without starting the work.
  const follower = AbortablePromiseOut.fromPromise(delayed);
  await settled();
  expect(work).not.toHaveBeenCalled();
  // The first `await` starts the work, and the result also reaches the follower that subscribed
  // earlier. `delayed.promise` is `delayed` itself, so the second `await` finds the work already
  // done.
  expect([await delayed, await delayed.promise, await follower.promise]).toEqual([4, 4, 4]);
  expect(work).toHaveBeenCalledOnce();
});
