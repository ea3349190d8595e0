import type * as HapticsModule from '@capacitor/haptics';
import { onPhone } from './phone';

/** Vibrations. Does nothing on devices without them. */
export const HapticsPlugin = {
  impactLight: () => buzz(({ Haptics, ImpactStyle }) => Haptics.impact({ style: ImpactStyle.Light }), [20]),
  notificationWarning: () =>
    buzz(
      ({ Haptics, NotificationType }) => Haptics.notification({ type: NotificationType.Warning }),
      [30, 40, 30, 50, 60],
    ),
  vibrateClick: () => buzz(({ Haptics }) => Haptics.vibrate({ duration: 1 }), [1]),
  vibrateDisabled: () => vibrate([1, 63, 1, 119, 1, 129, 1]),
  vibrateDoubleClick: () => vibrate([10, 1]),
  vibrateHeavyClick: () => vibrate([1, 100, 1, 1]),
  vibrateTick: () => vibrate([10, 999, 1, 1]),
};

async function buzz(
  onPlugin: (plugin: typeof HapticsModule) => Promise<void>,
  inBrowser: number[],
): Promise<void> {
  if (onPhone) await onPlugin(await import('@capacitor/haptics')).catch(() => {});
  else vibrate(inBrowser);
}

/** Vibrates for these milliseconds, on and off in turn. iOS has no such function. */
function vibrate(pattern: number[]): void {
  navigator.vibrate?.(pattern);
}

const TOAST_MS = { short: 2000, long: 3500 };

/** Whether the browser has popovers, which can lie above a page's dialogs. Added in iOS 17 and Chromium 114. */
const hasPopovers = (): boolean => typeof HTMLElement === 'function' && 'popover' in HTMLElement.prototype;

export const ToastPlugin = {
  async show(text: string, duration: keyof typeof TOAST_MS = 'long'): Promise<void> {
    // Android's own messages may be cut after two lines.
    if (hasPopovers() || !onPhone) return showInPage(text, TOAST_MS[duration]);
    const { Toast } = await import('@capacitor/toast');
    await Toast.show({ text, duration, position: 'bottom' });
  },
};

let pageToast: HTMLElement | undefined;
let emptying: ReturnType<typeof setTimeout> | undefined;

/**
 * Puts the element for messages above everything that is open, also above dialogs. The element stays in the page,
 * because screen readers only announce changes of elements that they know.
 */
export function raiseToasts(): HTMLElement {
  const toast = (pageToast ??= document.body.appendChild(document.createElement('output')));
  toast.className = 'toast';
  if (hasPopovers()) {
    toast.popover = 'manual';
    if (toast.matches(':popover-open')) toast.hidePopover();
    toast.showPopover();
  }
  return toast;
}

/** Shows a text in the page for `ms`, or longer if reading takes longer. The next text replaces it. */
export function showInPage(text: string, ms: number): void {
  const toast = pageToast ?? raiseToasts();
  toast.textContent = text;
  clearTimeout(emptying);
  emptying = setTimeout(() => toast.replaceChildren(), Math.max(ms, readingTime(text)));
}

/** In milliseconds, with a second to notice the text. A Chinese character counts as three letters. */
function readingTime(text: string): number {
  const signs = text.match(/\p{Script=Han}/gu)?.length ?? 0;
  return 1000 + 60 * (text.length + 2 * signs);
}
