import { SystemBars, SystemBarsStyle, SystemBarType } from '@capacitor/core';
import { BehaviorSubject, filter, firstValueFrom } from 'rxjs';
import { registerDevHandle } from '#shell/framework/dev-registry';
import { once } from '#toolkit/call-once';
import { AppPlugin, DevicePlugin } from './app';
import { onPhone } from './phone';

/** Named after the bar: "Dark" has light text, "Light" dark text. */
export type StatusBarStyle = 'Dark' | 'Light' | 'Default';

/** The colours of the browser's own bars. */
const BROWSER_BARS: Record<string, string> = { Dark: '#222222', Light: '#ffffff' };

export const StatusBarPlugin = {
  async setBackgroundColor(red: number, green: number, blue: number, alpha = 1): Promise<void> {
    const pairs = [red, green, blue, 255 * alpha].map((part) => (part & 255).toString(16).padStart(2, '0'));
    const color = `#${pairs.join('')}`;
    if (onPhone) await (await statusBar()).StatusBar.setBackgroundColor({ color });
    else paintBrowserBars(color);
  },

  /** Sets the style. Unknown words give the platform's default. */
  async setStyle(style: string): Promise<void> {
    if (!onPhone) return paintBrowserBars(BROWSER_BARS[style] ?? '');
    const { StatusBar, Style } = await statusBar();
    const known = style === 'Dark' || style === 'Light' ? style : 'Default';
    // Both plugins need the style: when Android switches between light and dark mode, each sets its own last style
    // again.
    await Promise.all([
      StatusBar.setStyle({ style: Style[known] }),
      SystemBars.setStyle({ style: SystemBarsStyle[known], bar: SystemBarType.StatusBar }),
    ]);
  },

  /** Throws if there is no native status bar. */
  async getStyle(): Promise<StatusBarStyle> {
    const { StatusBar, Style } = await statusBar();
    const { style } = await StatusBar.getInfo();
    return style === Style.Dark ? 'Dark' : style === Style.Light ? 'Light' : 'Default';
  },

  async setOverlaysWebView(overlay: boolean): Promise<void> {
    if (onPhone) await (await statusBar()).StatusBar.setOverlaysWebView({ overlay });
  },

  async isOverlays(): Promise<boolean> {
    return !onPhone || (await (await statusBar()).StatusBar.getInfo()).overlays;
  },
};
registerDevHandle('statusBar', StatusBarPlugin);

const statusBar = () => import('@capacitor/status-bar');

function paintBrowserBars(color: string): void {
  const name = 'theme-color';
  const meta =
    document.querySelector<HTMLMetaElement>(`meta[name=${name}]`) ?? document.createElement('meta');
  document.head.append(Object.assign(meta, { name, content: color }));
}

export const NavigationBarColor = { TRANSPARENT: '#00000000', WHITE: '#ffffff', BLACK: '#000000' };

const navigationBar$ = new BehaviorSubject(NavigationBarColor.TRANSPARENT);

/** Colours the strip that the app draws under Android's navigation bar. Not visible if the app doesn't draw there. */
export const NavigationBarPlugin = {
  getNavigationBarColorChange$: async (): Promise<BehaviorSubject<string>> => navigationBar$,
  getNavigationBarColor: async (): Promise<string> => navigationBar$.value,

  async setNavigationBarColor(color: string): Promise<void> {
    if (DevicePlugin.platform() !== 'ios') setRootVariable('--navigation-bar-color', color);
    navigationBar$.next(color);
  },
};

export const SplashScreenPlugin = {
  async show(options?: { autoHide?: boolean; fadeInDuration?: number }): Promise<void> {
    if (onPhone) await (await import('@capacitor/splash-screen')).SplashScreen.show(options);
  },
  async hide(options?: { fadeOutDuration?: number }): Promise<void> {
    if (onPhone) await (await import('@capacitor/splash-screen')).SplashScreen.hide(options);
  },
};

const SIDES = ['top', 'bottom', 'left', 'right'] as const;
/** In px. */
export type SafeAreaInsets = Record<(typeof SIDES)[number], number>;

export const SafeAreaPlugin = {
  async getSafeAreaInsets(): Promise<SafeAreaInsets> {
    const root = getComputedStyle(document.documentElement);
    const inset = (side: string) => parseFloat(root.getPropertyValue(`--env-safe-area-inset-${side}`)) || 0;
    return Object.fromEntries(SIDES.map((side) => [side, inset(side)])) as SafeAreaInsets;
  },
};

/** Sets `--ddpx`, the width of hairlines: one device pixel, but at least half a CSS pixel. */
export const setupSafeAreaStyles = once((): { ddpx: number; safeArea: Promise<SafeAreaInsets> } => {
  const ddpx = 1 / Math.min(window.devicePixelRatio, 2);
  setRootVariable('--ddpx', `${ddpx}px`);
  return { ddpx, safeArea: SafeAreaPlugin.getSafeAreaInsets() };
});

function setRootVariable(name: string, value: string): void {
  document.documentElement.style.setProperty(name, value);
}

let secretPages = 0;

/**
 * On phones, hides the screen in the app switcher, and on Android in screenshots, too. The screen is shown again when
 * every caller has called the returned function, but not in the background: the phone may take its picture for the
 * switcher after a page has closed.
 */
export function hideFromSwitcher(): () => void {
  secretPages++;
  void followSecretPages();
  return () => {
    secretPages--;
    void followSecretPages();
  };
}

async function followSecretPages(): Promise<void> {
  if (!onPhone) return;
  if (secretPages === 0)
    await firstValueFrom((await AppPlugin.getIsPaused$()).pipe(filter((isPaused) => !isPaused)));
  const { PrivacyScreen } = await import('@capacitor/privacy-screen');
  await (secretPages > 0 ? PrivacyScreen.enable() : PrivacyScreen.disable());
}
