import { App } from '@capacitor/app';
import { Capacitor } from '@capacitor/core';
import { BehaviorSubject, Subject, type Observable } from 'rxjs';
import { once } from '#toolkit/call-once';
import { PromiseOut } from '#toolkit/deferred';
import { takeBackSecret } from './clipboard';
import { onPhone } from './phone';

export const AppPlugin = {
  /** Ends the Android app. Before that, removes a copied secret, because no timer of the app can do so later. */
  async exitApp(): Promise<void> {
    if (!onPhone) return;
    await takeBackSecret();
    await App.exitApp();
  },

  /** Emits at each press of the phone's back button. The value tells whether the web view can go back. */
  getBackButton$: once((): Observable<boolean> => {
    const presses$ = new Subject<boolean>();
    if (onPhone) void App.addListener('backButton', ({ canGoBack }) => presses$.next(canGoBack));
    return presses$;
  }),

  /** Resolves when the app may scan the user's face: iPhones refuse that for a moment after a return. */
  async whenActive(): Promise<void> {
    if (!onPhone) return;
    const active = new PromiseOut();
    const listener = await App.addListener('appStateChange', ({ isActive }) => isActive && active.resolve());
    if ((await App.getState()).isActive !== false) active.resolve();
    await active.promise;
    await listener.remove();
  },

  /**
   * Whether the app has gone to the background. In a browser, this needs no plugin: the plugin's code would have to be
   * loaded, and without it, the app would neither lock nor hide its secrets.
   */
  getIsPaused$: once(async (): Promise<BehaviorSubject<boolean>> => {
    const paused$ = new BehaviorSubject(false);
    if (onPhone) {
      await App.addListener('pause', () => paused$.next(true));
      await App.addListener('resume', () => paused$.next(false));
    } else {
      document.addEventListener('visibilitychange', () => paused$.next(document.hidden));
    }
    return paused$;
  }),
};

export const DevicePlugin = {
  async uuid(): Promise<string> {
    const { Device } = await import('@capacitor/device');
    return (await Device.getId()).identifier;
  },

  /** "ios", "android" or "web". */
  platform: (): string => Capacitor.getPlatform(),
};

export const BrowserPlugin = {
  async open(options: { url: string }): Promise<void> {
    if (!onPhone) return void window.open(options.url, '_blank', 'noopener');
    const { Browser } = await import('@capacitor/browser');
    await Browser.open(options);
  },
};
