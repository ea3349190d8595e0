/*
 * Runs StageCountdown on fake timers, with a stub for the DestroyRef that a page would provide, to
 * check how it behaves when the clock jumps ahead.
 */
import '@angular/localize/init';
import { DestroyRef } from '@angular/core';
import { afterEach, expect, it, vi } from 'vitest';
import { SwapStatus } from '#chains/vocabulary/payment-types';
import { rootInjector } from '#wallet/testing/root-injector';
import type { SwapMarket } from '../client/swap-service';
import { StageCountdown } from './stage-countdown';

afterEach(() => void vi.useRealTimers());

it('notices that a stage has begun while the phone slept, although no timer ran', () => {
  vi.useFakeTimers();
  const countdown = rootInjector(StageCountdown, {
    provide: DestroyRef,
    useValue: { onDestroy: () => undefined },
  }).get(StageCountdown);
  // The server's time is noon in UTC+8, an hour before the stage at 13:00.
  const market = {
    swapStatus: SwapStatus.NOT_BEGIN,
    serverTime: Date.UTC(2027, 0, 1, 4),
    swapTimeInfos: [{ startTime: { hours: 13, minutes: 0 } }],
  } as unknown as SwapMarket;
  const askAnew = vi.fn();
  countdown.follow(market, askAnew);
  expect(countdown.closed()).toContain('01:00:00');

  // Moves the clock without firing timers, as sleep does. The next tick then has to compare
  // clocks, not count ticks.
  vi.setSystemTime(Date.now() + 3_600_000);
  vi.advanceTimersByTime(1000);
  expect(countdown.closed()).toBeUndefined();
  expect(askAnew).not.toHaveBeenCalled();
  // The operator is asked only after the settling time of three seconds, and only once.
  vi.advanceTimersByTime(3000);
  expect(askAnew).toHaveBeenCalledOnce();
});
