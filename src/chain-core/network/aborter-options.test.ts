/*
 * Checks when waiting ends early, by a time-out, a deadline or a rejection, along with the
 * resettable timer and the time-out computed for a peer. Fake timers drive the clock, so a test
 * must advance it before a timer can fire.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { sampleModules } from '#chain-core/blocks/testing/sample-chain';
import { PromiseOut } from '#toolkit/deferred';
import { Resolve } from '#toolkit/module-store';
import { SleepPromiseOut, type AborterOptions } from './aborter-options';
import { ChainChannelHelper } from './chain-channel-helper';

const helper = Resolve(ChainChannelHelper, sampleModules('general'));

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

it.each<[string, (now: number) => AborterOptions<number>, number | undefined]>([
  ['a time-out', () => ({ timeout: 500 }), 500],
  ['a time-out for the peer', () => ({ timeout: (context) => context }), 70],
  ['an earlier deadline', (now) => ({ timeout: 500, deadlineTime: now + 200 }), 200],
  ['a later deadline', (now) => ({ timeout: 500, deadlineTime: now + 900 }), 500],
  ['only a deadline', (now) => ({ timeout: 0, deadlineTime: now + 300 }), 300],
  ['a time-out of 0', () => ({ timeout: 0 }), 1],
  ['a past deadline', (now) => ({ deadlineTime: now - 5 }), 1],
  ['no end', () => ({ timeoutException: new Error() }), undefined],
  ['disabled options', () => ({ disabledAborterOptions: true, timeout: 5 }), undefined],
])('ends work with %s at the right time', async (_, options, expected) => {
  const start = Date.now();
  // The context is 70, which the row with a function returns as its wait. Rows without an end
  // yield undefined, so `taken` stays unset.
  const out = helper.parserAborterOptions(options(helper['timeHelper'].now()), 70);
  let taken: number | undefined;
  out?.onError(() => (taken = Date.now() - start));
  await vi.advanceTimersByTimeAsync(1000);
  // Allows a difference of 1 ms: where 1 is expected, 0 and 2 pass as well.
  expect(taken === undefined ? taken : Math.abs(taken - expected!) <= 1).toBe(
    expected === undefined ? undefined : true,
  );
});

it('fails with the first reason to end, unless the result comes before', async () => {
  const [aborted, rejected] = [new PromiseOut<never>(), new PromiseOut<never>()];
  const timeoutException = (context: string) => new Error(`too late for ${context}`);
  const options = {
    aborter: { abortedPromise: aborted.promise },
    rejected: rejected.promise,
    timeout: 50,
    timeoutException,
  };
  const work = [0, 1, 2].map(() => new PromiseOut<string>());
  const outs = work.map((one) => helper.wrapOutAborterOptions(one, options, 'a'));
  work[0].resolve('done');
  expect(await outs[0].promise).toBe('done');
  // Attached before the clock moves, so that the rejection has a handler when it comes. The work
  // itself must fail, because the wrapper passes its reason back.
  const late = expect(work[1].promise).rejects.toThrow('too late for a');
  await vi.advanceTimersByTimeAsync(51);
  await late;
  rejected.reject(new Error('No more'));
  // The clock stands still here, so the new 50 ms timer can't fire before the rejection.
  await expect(helper.wrapAborterOptions(new Promise(() => {}), options, 'a')).rejects.toThrow('No more');
});

it('runs the callback once if the timer is reset', async () => {
  const out = new SleepPromiseOut();
  const ring = vi.fn();
  out.setTimeout(100, ring);
  await vi.advanceTimersByTimeAsync(50);
  out.setTimeout(200, ring);
  // The first timer was due at 100 ms. Now, at 249 ms, neither has rung.
  await vi.advanceTimersByTimeAsync(199);
  expect([ring.mock.calls.length, out.sleepTime]).toEqual([0, 200]);
  await vi.advanceTimersByTimeAsync(1);
  expect(ring).toHaveBeenCalledTimes(1);
});

it.each([
  [0, 32_000],
  [2500, 32_500],
  [NaN, 32_000],
])('a peer with a delay of %d ms has a time-out of %d ms', (delay, time) => {
  // Delays below 2000 count as 2000, and NaN first becomes 1000, so 0 and NaN both give 2000 +
  // 30,000.
  expect(helper.getChainChannelTimeout({ delay })).toBe(time);
  expect(helper.getChainChannelTimeout({ delay }, 0)).toBe(time - 30_000);
});
