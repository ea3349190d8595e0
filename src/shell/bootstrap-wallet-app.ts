/*
 * Starts the Angular app, on a phone or in a browser. The device setup runs first, so the hairline
 * width and the toast element exist before the first component renders. Angular then boots with
 * the navigation, page and dialog providers, and the caller gets the running app. Beside that,
 * `keepBarsClear` subscribes to the app's paused state and stays subscribed while the app lives.
 */
import { APP_BASE_HREF } from '@angular/common';
import {
  LOCALE_ID,
  provideBrowserGlobalErrorListeners,
  provideZonelessChangeDetection,
  type ApplicationRef,
  type EnvironmentProviders,
  type Provider,
  type Type,
} from '@angular/core';
import { bootstrapApplication } from '@angular/platform-browser';
import type { Routes } from '@angular/router';
import {
  NavigationBarColor,
  NavigationBarPlugin,
  setupSafeAreaStyles,
  StatusBarPlugin,
  type StatusBarStyle,
} from '#shell/device/bars';
import { AppPlugin } from '#shell/device/app';
import { raiseToasts } from '#shell/device/feedback';
import { followTextSize } from '#shell/device/text-size';
import { PAGES_PROVIDERS } from '#ui-kit/page/pages-outlet';
import { StatusBarStyleStack } from '#ui-kit/page/status-bar-styles';
import { NamedDialogs } from './framework/dialogs';
import { AppComponentToken, type AppEnvironment } from './framework/environment';
import { provideNavigation } from './framework/navigation';
import { DEFAULT_STATUSBAR_STYLE } from './framework/theme-storage';
import { RootDialogs } from './services/root-dialogs';

export interface BootstrapConfig {
  readonly environment: AppEnvironment;
  readonly AppComponent: Type<unknown>;
  readonly appRoutes: Routes;
  readonly defaultStatusBarStyle?: StatusBarStyle;
  readonly defaultNavigationBarColor?: string;
  readonly localeId?: string;
}

/** Prepares the phone's bars and starts the app. The first page does not wait for the bars. */
export async function bootstrapWalletApp(
  config: BootstrapConfig,
  providers: readonly (Provider | EnvironmentProviders)[] = [],
): Promise<ApplicationRef> {
  void StatusBarPlugin.setOverlaysWebView(true);
  void keepBarsClear(config);
  setupSafeAreaStyles();
  followTextSize();
  raiseToasts();

  // Where two providers share a token, Angular takes the later one, so the caller's `providers` at
  // the end can replace entries above them. `useExisting` makes `NamedDialogs` the same instance
  // as `RootDialogs`.
  const app = await bootstrapApplication(config.AppComponent, {
    providers: [
      provideZonelessChangeDetection(),
      provideBrowserGlobalErrorListeners(),
      provideNavigation(config.appRoutes),
      // Pages have the same address in all languages. The document's base can be the folder of one language.
      { provide: APP_BASE_HREF, useValue: '/' },
      PAGES_PROVIDERS,
      { provide: NamedDialogs, useExisting: RootDialogs },
      { provide: DEFAULT_STATUSBAR_STYLE, useValue: config.defaultStatusBarStyle },
      { provide: AppComponentToken, useValue: config.AppComponent },
      config.localeId ? { provide: LOCALE_ID, useValue: config.localeId } : [],
      ...providers,
    ],
  });
  // Asking for the service creates it now, even if no component has injected it yet.
  app.injector.get(StatusBarStyleStack);
  return app;
}

/**
 * Lets the app draw behind the phone's bars, and checks that again at every return. In builds for Tessel, the navigation
 * bar is white instead.
 */
async function keepBarsClear({ environment, defaultNavigationBarColor }: BootstrapConfig): Promise<void> {
  const { TRANSPARENT, WHITE } = NavigationBarColor;
  // With '#ffffff' as the default, the bar starts white, and the check below finds the same text
  // and leaves it.
  const isWhite = defaultNavigationBarColor !== undefined || environment.TESSEL_APP;
  await NavigationBarPlugin.setNavigationBarColor(isWhite ? WHITE : TRANSPARENT);
  // The subject starts with false, so the check runs right after subscribing, and again at each
  // return. The colour is awaited first so that this first check already sees it.
  (await AppPlugin.getIsPaused$()).subscribe(async (paused) => {
    if (paused) return;
    if (!(await StatusBarPlugin.isOverlays())) await StatusBarPlugin.setOverlaysWebView(true);
    if (environment.TESSEL_APP) return;
    // This is the last colour set through the plugin, not one read from the phone.
    const color = await NavigationBarPlugin.getNavigationBarColor();
    if (color !== defaultNavigationBarColor && color !== TRANSPARENT) {
      await NavigationBarPlugin.setNavigationBarColor(TRANSPARENT);
    }
  });
}
