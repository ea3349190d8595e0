/*
 * Checks that overlapping calls share one run, which is cleared after success or failure, and that
 * the idle wait falls back to counting frames, driven here by a fake clock.
 */
import '@angular/compiler';
import { computed } from '@angular/core';
import { afterEach, expect, test, vi } from 'vitest';
import { singleFlight, whenIdle } from './pacing';

afterEach(() => vi.unstubAllGlobals());

test('further calls join the run in progress, and templates see that it runs', async () => {
  let finish = (_: string) => {};
  const run = vi.fn((_name: string) => new Promise<string>((resolve) => (finish = resolve)));
  const send = singleFlight(run);
  const isBusy = computed(() => send.running !== undefined);
  // This read caches false in the computed, so the later true proves that `running` notifies its
  // readers.
  expect(isBusy()).toBe(false);
  const both = [send('first'), send('second')];
  expect(isBusy()).toBe(true);
  finish('done');
  expect(await Promise.all(both)).toEqual(['done', 'done']);
  expect(run).toHaveBeenCalledExactlyOnceWith('first');
  await vi.waitFor(() => expect(isBusy()).toBe(false));

  const failing = singleFlight(() => Promise.reject(new Error('no')));
  await expect(failing()).rejects.toThrow('no');
  await vi.waitFor(() => expect(failing.running).toBeUndefined());
});

test('without idle callbacks, three quick frames in a row count as idle', async () => {
  const lengths = [16, 50, 16, 16, 34, 16, 16]; // 34: a phone that saves its battery
  let frames = 0;
  let now = 0;
  vi.stubGlobal('performance', { now: () => now });
  vi.stubGlobal('requestAnimationFrame', (callback: (time: number) => void) => {
    now += lengths[frames++]!;
    callback(now);
  });
  await whenIdle();
  // The 50 ms frame resets the count; the next three (16, 16, 34) stay under 40 ms.
  expect(frames).toBe(5);
  await whenIdle({ timeout: 0 });
  // The sixth frame already reaches a timeout of 0, so one quick frame is enough.
  expect(frames).toBe(6);
});
