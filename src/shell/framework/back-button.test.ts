/*
 * Drives the back button service through sequences of presses and counts its warnings and exits. A
 * subject replaces the button's stream and a stub the navigation, so that each press meets a
 * chosen result. Fake timers move the clock, which decides whether a second press still comes in
 * time.
 */
import '@angular/compiler';
import { Injector } from '@angular/core';
import { Subject } from 'rxjs';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { AppPlugin } from '#shell/device/app';
import { BackButtonService } from './back-button';
import { NavBackResult, NavController } from './navigation';

const { wentBack, nothingToDo, dialogStays, closedDialog } = NavBackResult;

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** Each press with its result, or a pause in milliseconds before the next press. */
test.each<
  [what: string, presses: (NavBackResult | { pause: number } | 'held')[], warnings: number, exits: number]
>([
  ['a second press leaves the app', [nothingToDo, nothingToDo], 1, 1],
  ['a late second press only warns again', [nothingToDo, { pause: 3000 }, nothingToDo], 2, 0],
  ['after a press that closes a dialog, the next only warns', [nothingToDo, closedDialog, nothingToDo], 2, 0],
  ['a dialog that stays counts as nothing to do', [dialogStays, dialogStays], 1, 1],
  ['presses on a held page do nothing', [nothingToDo, 'held', nothingToDo, 'held', 'held'], 2, 0],
  ['presses that go back neither warn nor leave', [wentBack, wentBack], 0, 0],
])('%s', async (_, presses, warnings, exits) => {
  const button$ = new Subject<boolean>();
  vi.spyOn(AppPlugin, 'getBackButton$').mockReturnValue(button$);
  const exitApp = vi.spyOn(AppPlugin, 'exitApp').mockClear().mockResolvedValue();
  const nav = { isHeld: false, back: vi.fn<() => NavBackResult>() };
  const service = Injector.create({
    providers: [
      { provide: NavController, useValue: nav },
      { provide: BackButtonService, useClass: BackButtonService, deps: [] },
    ],
  }).get(BackButtonService);
  const onWillExit = vi.fn();
  service.registry({ onWillExit });
  for (const press of presses) {
    // A pause of 3000 lands exactly on the default deadline, which no longer counts as in time, so
    // the next press warns again.
    if (typeof press === 'object') vi.advanceTimersByTime(press.pause);
    else {
      // A held page is handled without calling back(), but the press still clears the deadline.
      nav.isHeld = press === 'held';
      if (press !== 'held') nav.back.mockReturnValue(press);
      button$.next(true);
      // The service sets its deadline only after awaiting onWillExit. Without these turns, the
      // next press would find none.
      await Promise.resolve();
      await Promise.resolve();
    }
  }
  expect([onWillExit.mock.calls.length, exitApp.mock.calls.length]).toEqual([warnings, exits]);
});
