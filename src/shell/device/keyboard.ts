import { BehaviorSubject } from 'rxjs';
import { registerDevHandle } from '#shell/framework/dev-registry';
import { once } from '#toolkit/call-once';
import { DevicePlugin } from './app';
import { onPhone } from './phone';

export enum KeyboardStatus {
  WILL_SHOW,
  DID_SHOW,
  WILL_HIDE,
  DID_HIDE,
}

export interface KeyboardInfo {
  readonly status: KeyboardStatus;
  /** In px; 0 while the keyboard hides. */
  readonly height: number;
  /** The covered height of the page, in px. Always 0 in the Android app, where the page gets smaller instead. */
  readonly covered: number;
}

export const KeyboardPlugin = {
  getKeyboardInfo$: once((): BehaviorSubject<KeyboardInfo> => {
    const info$ = new BehaviorSubject<KeyboardInfo>({
      status: KeyboardStatus.DID_HIDE,
      height: 0,
      covered: 0,
    });
    const shrinksPage = onPhone && DevicePlugin.platform() === 'android';
    const report = (status: KeyboardStatus, height = 0) =>
      info$.next({ status, height, covered: shrinksPage ? 0 : height });
    if (onPhone) void followPlugin(report);
    else followViewport(report);
    return info$;
  }),

  async show(): Promise<void> {
    if (onPhone) await (await import('@capacitor/keyboard')).Keyboard.show();
  },

  async hide(): Promise<void> {
    if (onPhone) await (await import('@capacitor/keyboard')).Keyboard.hide();
    else if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
  },
};
registerDevHandle('keyboard', KeyboardPlugin, true);

type Report = (status: KeyboardStatus, height?: number) => void;

async function followPlugin(report: Report): Promise<void> {
  const { Keyboard } = await import('@capacitor/keyboard');
  await Promise.all([
    Keyboard.addListener('keyboardWillShow', (info) => report(KeyboardStatus.WILL_SHOW, info.keyboardHeight)),
    Keyboard.addListener('keyboardDidShow', (info) => report(KeyboardStatus.DID_SHOW, info.keyboardHeight)),
    Keyboard.addListener('keyboardWillHide', () => report(KeyboardStatus.WILL_HIDE)),
    Keyboard.addListener('keyboardDidHide', () => report(KeyboardStatus.DID_HIDE)),
  ]);
}

/** The least height of a keyboard, in px. Smaller changes can come from the browser's own bars. */
const LOWEST_KEYBOARD = 120;

/** Follows the keyboard in a browser: it makes the visible part of the page smaller. */
function followViewport(report: Report): void {
  const viewport = window.visualViewport;
  let shown = 0;
  viewport?.addEventListener('resize', () => {
    const covered = Math.round(document.documentElement.clientHeight - viewport.height * viewport.scale);
    const height = covered < LOWEST_KEYBOARD ? 0 : covered;
    if (height === shown) return;
    shown = height;
    report(height ? KeyboardStatus.WILL_SHOW : KeyboardStatus.WILL_HIDE, height);
    report(height ? KeyboardStatus.DID_SHOW : KeyboardStatus.DID_HIDE, height);
  });
}
