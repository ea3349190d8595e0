import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { BaseTimeHelper } from './clock';

let monotonic: number;
const platform = { performance: { timeOrigin: 1_000_000, now: () => monotonic } };

beforeEach(() => {
  monotonic = 0;
  vi.useFakeTimers({ now: 1_000_000 });
});
afterEach(() => void vi.useRealTimers());

it('follows the wall clock forwards and never back', () => {
  const clock = new BaseTimeHelper(platform);
  monotonic = 10.5;
  expect([clock.now(), clock.now(true)]).toEqual([1_000_010.5, 1_000_010]);
  vi.setSystemTime(1_050_000);
  expect(clock.now()).toBe(1_050_000);
  vi.setSystemTime(900_000);
  monotonic += 5;
  expect(clock.now()).toBe(1_050_005);
});

it.each([
  [2, 2],
  [0, 1],
  [-3, 1],
  ['4' as unknown as number, 1],
])('a speed of %j counts as %d, for timers too', (speed, expected) => {
  const clock = new BaseTimeHelper(platform, speed);
  monotonic = 1_000;
  expect(clock.now()).toBe(1_000_000 + expected * 1_000);
  const callback = vi.fn();
  clock.setTimeout(callback, 1_000);
  vi.advanceTimersByTime(1_000 / expected - 1);
  expect(callback).not.toHaveBeenCalled();
  vi.advanceTimersByTime(1);
  expect(callback).toHaveBeenCalled();
});

it('shifts `Date.now` of the whole process, and restores it', () => {
  const clock = new BaseTimeHelper(platform);
  const original = Date.now;
  clock.changeNowByDiff(60_000);
  clock.changeNowByDiff(120_000);
  expect([Date.now(), clock.now()]).toEqual([1_120_000, 1_120_000]);
  clock.changeNowByTime(5_000_000);
  expect(Date.now()).toBe(5_000_000);
  clock.changeNowByDiff(0);
  expect([Date.now, Date.now(), clock.now()]).toEqual([original, 1_000_000, 1_000_000]);
});

it('formats dates', () => {
  const clock = new BaseTimeHelper(platform);
  const date = new Date(2024, 2, 5, 7, 8, 9, 45);
  const texts = [undefined, 'yy/M/d h:m:s S', 'E W q', "yyyy'yy"].map((pattern) =>
    clock.formatDate(date, pattern),
  );
  expect(texts).toEqual(['2024-03-05 07:08:09', '24/3/5 7:8:9 45', '春 二 1', "2024'yy"]);
  expect(clock.formatDate(new Date(2024, 11, 31), 'E q')).toBe('冬 4');
  expect(clock.formatDateTime(date.getTime())).toBe(texts[0]);
  expect(clock.formatYMDHMS(987, 1, 2, 3, 4, 5)).toBe('0987-01-02 03:04:05');
});
