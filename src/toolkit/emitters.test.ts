/*
 * Checks the emitters through their public methods, mainly the order of calls, changes to the
 * handlers during an emission, and the path of failures. Handlers push to a shared log or are
 * spies, so one comparison covers both order and arguments. Most emissions are asserted
 * synchronously, because handlers run inside `emit`; a test awaits only where a promise or an
 * asynchronous generator takes part. Within a test the steps depend on each other: later emissions
 * rely on handlers, waits or error handlers left by earlier ones.
 */
import { describe, expect, it, vi } from 'vitest';
import {
  BoundEventListeners,
  EventEmitter,
  QueneEventEmitter,
  WildcardEventEmitter,
  WildcardQueneEventEmitter,
} from './emitters';

/**
 * A timer callback runs after the pending microtasks, so rejections of already rejected promises
 * have reached their handlers by then.
 */
const settled = () => new Promise((resolve) => setTimeout(resolve));

describe('EventEmitter', () => {
  it('calls handlers in order, and lets them add and remove handlers', () => {
    const emitter = new EventEmitter<{ x: [number] }>();
    const log: string[] = [];
    const third = () => log.push('third');
    emitter.on('x', (value) => {
      log.push(`first ${value}`);
      // The walk reads the live map: `third` is deleted before its turn and is skipped, while the
      // handler added on the next line is still reached in this same emission.
      emitter.off('x', third);
      emitter.once('x', () => log.push('added'));
    });
    emitter.on('x', () => log.push('second'));
    emitter.on('x', third);
    emitter.emit('x', 1);
    expect(log).toEqual(['first 1', 'second', 'added']);
  });

  it('runs a `once` handler once, even if it emits again, registers itself again or fails', () => {
    const emitter = new EventEmitter<{ x: [] }>();
    // The handler leaves the list before it runs, so the inner emission finds nothing to call and
    // the recursion ends.
    const nested = vi.fn(() => emitter.emit('x'));
    emitter.once('x', nested);
    emitter.emit('x');
    expect(nested).toHaveBeenCalledOnce();

    // Each run puts the handler back at the end of the list, but the current walk remembers that
    // it fired and skips it. Two emissions therefore give two calls, not an endless loop.
    const rearmed = vi.fn(() => emitter.once('x', rearmed));
    emitter.once('x', rearmed);
    emitter.emit('x');
    emitter.emit('x');
    expect(rearmed).toHaveBeenCalledTimes(2);
    // The second run has registered `rearmed` once more; without this it would also run in the
    // emissions below.
    emitter.clear();

    emitter.once('x', () => {
      throw new Error('broken');
    });
    expect(() => emitter.emit('x')).toThrow('broken');
    expect(() => emitter.emit('x')).not.toThrow();
  });

  it('keeps the place of a handler that is registered again, with its new options', () => {
    const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
    const emitter = new EventEmitter<{ x: [] }>();
    const log: string[] = [];
    const first = () => log.push('first');
    emitter.once('x', first);
    emitter.on('x', () => log.push('second'));
    // Setting an existing map key keeps its position but replaces `once: true` with empty options,
    // so `first` still precedes `second` and now runs in both emissions.
    emitter.on('x', first);
    emitter.emit('x');
    emitter.emit('x');
    expect(log).toEqual(['first', 'second', 'first', 'second']);
    expect(warn).toHaveBeenCalledExactlyOnceWith("hanlder 'first' already exits in event set x.");
    warn.mockRestore();
  });

  it('throws failures to the caller until an error handler is registered', async () => {
    const emitter = new EventEmitter<{ x: [number] }>();
    const error = new Error('broken');
    const last = vi.fn();
    emitter.on('x', () => {
      throw error;
    });
    emitter.on('x', () => Promise.reject(error));
    emitter.on('x', last);
    // The first exception leaves the loop, so neither the rejecting handler nor `last` is reached.
    expect(() => emitter.emit('x', 1)).toThrow(error);
    expect(last).not.toHaveBeenCalled();

    const onError = vi.fn();
    // Removing from an emitter without error handlers returns false.
    expect(emitter.offError(onError)).toBe(false);
    emitter.onError(onError);
    emitter.emit('x', 2);
    await settled();
    expect(last).toHaveBeenCalledOnce();
    // One entry comes from the synchronous throw and one from the rejection, both with the
    // arguments of the second emission; the first emission was never reported here.
    expect(onError.mock.calls).toEqual(Array(2).fill([error, { eventname: 'x', args: [2] }]));

    emitter.offError(onError);
    // The list of error handlers is now empty but still exists, so the failure is neither thrown
    // nor reported.
    expect(() => emitter.emit('x', 3)).not.toThrow();
  });

  it('`off` returns whether the event had any handler', () => {
    const emitter = new EventEmitter<{ x: [] }>();
    const [one, other] = [() => 1, () => 2];
    emitter.on('x', one);
    // Removing `other` gives true because `one` is still listed. Removing `one` empties the list
    // and drops it, so the third call finds none.
    expect([emitter.off('x', other), emitter.off('x', one), emitter.off('x', one)]).toEqual([
      true,
      true,
      false,
    ]);
  });
});

it.each([new EventEmitter(), new QueneEventEmitter()])(
  "has the method names of Node's emitters",
  (emitter) => {
    const [first, second] = [vi.fn(), vi.fn()];
    emitter.addListener('x', first);
    emitter.emit('x', 1);
    expect([emitter.removeListener('x', first), first.mock.calls.length]).toEqual([true, 1]);
    emitter.addListener('x', second);
    emitter.removeAllListeners();
    emitter.emit('x', 2);
    expect([first.mock.calls.length, second.mock.calls.length]).toEqual([1, 0]);
  },
);

describe('WildcardEventEmitter', () => {
  it('settles `before`, then calls the wildcard handlers, then settles `after`', async () => {
    const emitter = new WildcardEventEmitter<{ x: [number]; y: [] }>();
    const log: unknown[] = [];
    emitter.onEmit((emission) => log.push(emission));
    emitter.on('x', (value) => log.push(value));
    const before = emitter.before('x');
    // Waits for the same event and moment share one promise until an emission releases it.
    expect(emitter.before('x')).toBe(before);
    const after = emitter.after('x');
    emitter.emit('x', 1);
    emitter.emit('y');
    expect(log).toEqual([{ eventname: 'x', args: [1] }, 1, { eventname: 'y', args: [] }]);
    expect([await before, await after]).toEqual([[1], [1]]);
  });

  it('rejects an aborted wait, and new ones, until the next emission', async () => {
    const emitter = new WildcardEventEmitter<{ x: [] }>();
    const waits = [emitter.before('x')];
    void emitter.abortBefore('x', 'reason');
    // The aborted entry stays in place, so this is the same rejected promise again.
    waits.push(emitter.before('x'));
    for (const wait of waits) await expect(wait).rejects.toBe('reason');
    // Emitting deletes the rejected entry, which lets the next `before` start a fresh wait.
    emitter.emit('x');
    const next = emitter.before('x');
    // The pending `before` survives this call, so the emission below can still resolve it with its
    // empty argument list.
    emitter.clear({ ignoreBeforeTask: true });
    emitter.emit('x');
    expect(await next).toEqual([]);
    const cleared = emitter.after('x');
    emitter.clear();
    await expect(cleared).rejects.toThrow('Remove all listeners');
  });
});

describe('QueneEventEmitter', () => {
  it('chains handlers through `next`, synchronously if they are synchronous', async () => {
    const emitter = new QueneEventEmitter<{ x: number[] }>();
    // The three calls of `next` share one cursor: the first runs the second handler and gives 2,
    // the next gives the promise of 3, and the last finds no handler and gives undefined.
    emitter.on('x', (log, next) => [log.push(1), next(), next(), next()]);
    emitter.on('x', (log) => log.push(2));
    emitter.on('x', async (log) => log.push(3));
    const log: number[] = [];
    const [, second, third, end] = emitter.emit('x', log) as unknown[];
    // The log already holds 3 before anything is awaited, since an async function runs
    // synchronously up to its first `await`.
    expect([log, second, end]).toEqual([[1, 2, 3], 2, undefined]);
    expect(await third).toBe(3);
  });

  it.each([
    ['a plain value', () => 7],
    ['a promise', async () => 7],
    [
      'a generator',
      function* () {
        // This item must be dropped: the result is 7, not 1.
        yield 1;
        return 7;
      },
    ],
    [
      'an asynchronous generator',
      async function* () {
        yield 1;
        return 7;
      },
    ],
  ])('uses the return value of %s', async (_, handler) => {
    const emitter = new QueneEventEmitter<{ x: undefined }>();
    expect(emitter.emit('x', undefined)).toBeUndefined();
    emitter.on('x', handler);
    expect(await emitter.emit('x', undefined)).toBe(7);
  });

  it.each([
    [
      'at once',
      () => {
        throw 'broken';
      },
    ],
    ['later', () => Promise.reject('broken')],
  ])('sends a failure that comes %s to the error handlers', async (_, handler) => {
    const emitter = new QueneEventEmitter<{ x: number }>();
    emitter.on('x', (_argument, next) => next());
    emitter.on('x', handler);
    // The async wrapper turns a synchronous throw into a rejection, so both cases fit one
    // assertion.
    await expect((async () => emitter.emit('x', 1))()).rejects.toBe('broken');
    const onError = vi.fn();
    emitter.onError(onError);
    expect(await emitter.emit('x', 1)).toBeUndefined();
    // The inner `next` handles the failure and returns undefined, so the first handler sees a
    // normal result and the error isn't reported twice.
    expect(onError).toHaveBeenCalledExactlyOnceWith('broken', { eventname: 'x', arg: 1 });
  });

  it('can run step by step, and stop early', async () => {
    const emitter = new QueneEventEmitter<{ x: string[] }>();
    const run = (name: string) => (log: string[], next: () => unknown) => {
      log.push(name);
      // The generator from `next` must be returned here, or the following handler would not run.
      return next();
    };
    emitter.once('x', run('first'));
    emitter.on('x', run('second'));
    const left: string[] = [];
    // Stopping at the first item comes before `first` runs, yet the cursor has already removed it
    // as a `once` handler. It is thus missing from the second run.
    for await (const _ of emitter.emitToAsyncGenerator('x', left)) break;
    expect(left).toEqual([]);
    emitter.on('x', run('third'));
    const log: string[] = [];
    let items = 0;
    for await (const _ of emitter.emitToAsyncGenerator('x', log)) items++;
    // Each of the two handlers accounts for one item; the last `next` finds no handler and yields
    // nothing.
    expect([items, log]).toEqual([2, ['second', 'third']]);
  });

  it('calls wildcard handlers first', () => {
    const emitter = new WildcardQueneEventEmitter<{ x: number }>();
    const log: unknown[] = [];
    emitter.on('x', (value) => log.push(value));
    emitter.onEmit((emission) => log.push(emission), { once: true });
    emitter.emit('x', 1);
    emitter.emit('x', 2);
    // The wildcard handler was registered later but comes first, and `once` limits it to the first
    // emission. Its `args` is the bare 1, not a list.
    expect(log).toEqual([{ eventname: 'x', args: 1 }, 1, 2]);
  });
});

it('BoundEventListeners removes only its own handlers', () => {
  const emitter = new EventEmitter<{ x: [number] }>();
  const [own, once, foreign] = [vi.fn(), vi.fn(), vi.fn()];
  emitter.on('x', foreign);
  const group = new BoundEventListeners(emitter).addListener('x', own).once('x', once);
  // `foreign` isn't in the group's own set, so removing it through the group does nothing. All
  // three handlers get 1; `clear` then removes `own` and the newly added `once` wrapper, leaving
  // only `foreign` to get 2.
  group.removeListener('x', foreign).emit('x', 1).once('x', once).clear().emit('x', 2);
  expect([own.mock.calls, once.mock.calls, foreign.mock.calls]).toEqual([[[1]], [[1]], [[1], [2]]]);
});
