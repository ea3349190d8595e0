import '@angular/compiler';
import '@angular/localize/init';
import { DOCUMENT, Injector } from '@angular/core';
import { expect, it, vi } from 'vitest';
import { ToastPlugin } from '#shell/device/feedback';
import { LoggerService } from '#shell/framework/logger';
import { NavController } from '#shell/framework/navigation';
import { OpenOverlays } from '#shell/framework/overlays';
import { TesselAppBridge } from '#shell/services/tessel-app-bridge';
import { VersionUpgradeService } from '#shell/services/version-upgrade';
import type { CallerApp } from '#tessel/app-bridge';
import { WALLET_AUTHORIZE_PATH } from '#tessel/request-paths';
import { WalletService } from '#wallet/services/wallet-service';
import { describeCaller } from './caller-app';
import { RequestDesk } from './request-desk';
import { SignatureJobs } from './signature-jobs';

vi.stubGlobal('APP_NAME', 'Ravelin');

it('hides the name of an app that imitates ours or mixes alphabets, and cuts an endless one', () => {
  // Latin next to Chinese is accepted, so this name of 200,000 characters is only cut, to 20
  // pairs.
  const endless = 'a中'.repeat(100_000);
  for (const [said, shown] of [
    ['Ravelin Pro', 'Unknown app'],
    ['RaveIin', 'Unknown app'], // with a capital I in place of the l
    ['Bаnk', 'Unknown app'], // its second letter is Cyrillic
    ['Банк', 'Банк'],
    [endless, endless.slice(0, 40)],
  ] as const)
    expect(describeCaller({ manifest: { name: said } } as CallerApp).name).toBe(shown);
});

it('goes on if the page of a request does not open, and ignores an app that asks again and again', async () => {
  vi.useFakeTimers();
  vi.spyOn(console, 'warn').mockReturnValue();
  const toast = vi.spyOn(ToastPlugin, 'show').mockResolvedValue();
  let ask!: (eventId: string, url: URL, caller?: string) => void;
  // With true, the desk counts a refusal if it had set a request to be shown.
  const removeEventId = vi.fn(() => true);
  const routeTo = vi.fn(async () => true); // as if a guard had opened another page
  const provide = (token: unknown, value: object) => ({ provide: token, useValue: value });
  const injector = Injector.create({
    providers: [
      provide(TesselAppBridge, {
        initAppOndrelEventListener: (listener: typeof ask) => (ask = listener),
        getCallerAppInfo: async () => ({}),
        removeEventId,
      }),
      provide(DOCUMENT, { querySelector: () => null }),
      provide(NavController, { routeTo }),
      provide(OpenOverlays, {}),
      provide(WalletService, { initMainWallet: async () => true }),
      provide(SignatureJobs, {}),
      provide(VersionUpgradeService, { needUpgradeApp: { waitClose: Promise.resolve() } }),
      provide(LoggerService, { createLoggerForService: () => console }),
      { provide: RequestDesk },
    ],
  });
  const desk = injector.get(RequestDesk);
  const started = desk.start();
  // `start` sleeps this long before it registers the listener. Until then, `ask` is undefined.
  await vi.advanceTimersByTimeAsync(1_500);
  await started;
  desk.open();

  const url = new URL(`http://wallet${WALLET_AUTHORIZE_PATH.getAddress}`);
  ask('first', url);
  await vi.advanceTimersByTimeAsync(1);
  expect(removeEventId).toHaveBeenCalledWith('first');

  // `take` makes the desk wait for `leave`, so the second request stays unanswered until then.
  routeTo.mockImplementation(async () => Boolean(desk.take()));
  ask('second', url);
  await vi.advanceTimersByTimeAsync(1);
  expect(removeEventId).toHaveBeenCalledTimes(1);
  desk.leave();
  await vi.advanceTimersByTimeAsync(1);
  expect(removeEventId).toHaveBeenCalledWith('second');

  const refuse = async (app: string) => {
    // Ignored requests also reach `removeEventId`, so only a new call of `routeTo` proves that the
    // user was asked.
    const shown = routeTo.mock.calls.length;
    ask('another', url, app);
    await vi.advanceTimersByTimeAsync(1_000);
    desk.leave();
    await vi.advanceTimersByTimeAsync(1);
    return routeTo.mock.calls.length > shown;
  };
  const areShown: boolean[] = [];
  for (let time = 0; time < 5; time++) areShown.push(await refuse('pushy'));
  // The first three refusals are about a second apart, well within a minute, so the fourth and
  // fifth requests open no page.
  expect(areShown).toEqual([true, true, true, false, false]);
  expect(await refuse('polite')).toBe(true);
  // Ignored requests are not counted as refusals, so they do not prolong the silence.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(await refuse('pushy')).toBe(true);

  toast.mockClear();
  // `x` is not JSON, so reading it throws before any page opens. Each failure shows a toast and
  // counts as one refusal, so after three the app is ignored without a toast.
  const nonsense = new URL(`http://wallet${WALLET_AUTHORIZE_PATH.signature}?signaturedata=x`);
  for (let time = 0; time < 5; time++) {
    ask('nonsense', nonsense, 'noisy');
    await vi.advanceTimersByTimeAsync(1_000);
  }
  expect(toast).toHaveBeenCalledTimes(3);
});
