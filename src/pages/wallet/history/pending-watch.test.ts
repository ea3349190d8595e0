/*
 * Counts the requests `watchPending` makes on a bare page under fake timers, while the page is
 * paused and resumed.
 */
import '@angular/compiler';
import { ChangeDetectorRef, ElementRef, Injector, runInInjectionContext } from '@angular/core';
import { expect, it, vi } from 'vitest';
import { PageBase } from '#shell/framework/bases';
import { watchPending } from './pending-watch';

class Page extends PageBase {}

it('asks only while the page is in view, and at once when the user returns', async () => {
  vi.useFakeTimers();
  const injector = Injector.create({
    providers: [
      { provide: ChangeDetectorRef, useValue: {} },
      { provide: ElementRef, useValue: { nativeElement: {} } },
    ],
  });
  const page = runInInjectionContext(injector, () => new Page());
  const ask = vi.fn(async () => undefined);
  watchPending(page, () => true, ask);
  // Clears earlier calls first, so the result covers only the given time span.
  const asked = async (ms: number) => {
    ask.mockClear();
    await vi.advanceTimersByTimeAsync(ms);
    return ask.mock.calls.length;
  };
  // Requests fall at 0, 10 and 20 seconds.
  expect(await asked(20_000)).toBe(3);
  page.ngOnPause('nav');
  page.ngOnPause('app');
  expect(await asked(60_000)).toBe(0);
  page.ngOnResume('app');
  // One of two pause reasons remains, so nothing is asked.
  expect(await asked(60_000)).toBe(0);
  page.ngOnResume('nav');
  expect(await asked(0)).toBe(1);
});
