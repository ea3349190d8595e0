import { expect, it, vi } from 'vitest';
import { loadOnce, once } from './call-once';
import { createLazyProxy } from './lazy-proxy';
import { debounce, memoize } from './repeated-calls';

it('loads once for all callers, and again after a failure', async () => {
  const count = vi.fn((start: number) => start + 1);
  const counted = once(count);
  expect([counted(1), counted(5)]).toEqual([2, 2]);

  const load = vi.fn().mockRejectedValueOnce(new Error('offline')).mockResolvedValue('code');
  const loaded = loadOnce(load);
  expect(await Promise.allSettled([loaded(), loaded()])).toMatchObject([
    { status: 'rejected' },
    { status: 'rejected' },
  ]);
  expect([await loaded(), await loaded()]).toEqual(['code', 'code']);
  expect(load).toHaveBeenCalledTimes(2);
});

it('memoizes results by key, and debounces a burst of calls into one', () => {
  vi.useFakeTimers();
  const sum = vi.fn((a: number, b: number) => a + b);
  const bySum = memoize(sum, (a, b) => `${a} ${b}`);
  expect([bySum(1, 2), bySum(1, 3), bySum(1, 2), memoize(sum)(4, 5)]).toEqual([3, 4, 3, 9]);
  expect(sum).toHaveBeenCalledTimes(3);

  const run = vi.fn();
  const later = debounce(run, 30);
  later('a');
  vi.advanceTimersByTime(29);
  later('b');
  vi.advanceTimersByTime(30);
  later('c');
  later.cancel();
  vi.advanceTimersByTime(30);
  expect(run.mock.calls).toEqual([['b']]);
  vi.useRealTimers();
});

it('a lazy proxy loads its object at the first call of a function', async () => {
  const library = {
    version: 2,
    units: {
      digits: 3,
      format(value: number) {
        return value.toFixed(this.digits);
      },
    },
  };
  const load = vi.fn().mockRejectedValueOnce(new Error('offline')).mockResolvedValue(library);
  const onLoaded = vi.fn();
  const proxy = createLazyProxy<typeof library, { version: number }>(load, onLoaded, { version: 2 });

  const { units } = await Promise.resolve(proxy); // awaiting the proxy must not load the library
  expect([proxy.version, JSON.stringify({ version: proxy.version })]).toEqual([2, '{"version":2}']);
  expect(load).not.toHaveBeenCalled();
  await expect(units.format(1)).rejects.toThrow('offline');
  expect(await Promise.all([units.format(1), proxy.units.format(2)])).toEqual(['1.000', '2.000']);
  expect(load).toHaveBeenCalledTimes(2);
  expect(onLoaded).toHaveBeenCalledExactlyOnceWith(library);
});
