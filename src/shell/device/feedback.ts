import type * as HapticsModule from '@capacitor/haptics';
import { onPhone } from './phone';

/** Vibrations. Does nothing on devices without them. */
export const HapticsPlugin = {
  impactLight: () => feel(({ Haptics, ImpactStyle }) => Haptics.impact({ style: ImpactStyle.Light }), [20]),
  notificationWarning: () =>
    feel(
      ({ Haptics, NotificationType }) => Haptics.notification({ type: NotificationType.Warning }),
      [30, 40, 30, 50, 60],
    ),
  vibrateClick: () => feel(({ Haptics }) => Haptics.vibrate({ duration: 1 }), [1]),
  vibrateDisabled: () => vibrate([1, 63, 1, 119, 1, 129, 1]),
  vibrateDoubleClick: () => vibrate([10, 1]),
  vibrateHeavyClick: () => vibrate([1, 100, 1, 1]),
  vibrateTick: () => vibrate([10, 999, 1, 1]),
};

async function feel(
  onPlugin: (plugin: typeof HapticsModule) => Promise<void>,
  inBrowser: number[],
): Promise<void> {
  if (onPhone) await onPlugin(await import('@capacitor/haptics')).catch(() => {});
  else vibrate(inBrowser);
}

/** Times in milliseconds, on and off in turn. iOS has no such function. */
function vibrate(pattern: number[]): void {
  navigator.vibrate?.(pattern);
}

const TOAST_MS = { short: 2000, long: 3500 };

/** Whether a message can lie above a page's dialogs. Before iOS 17 and Chromium 114, nothing can. */
const hasPopovers = (): boolean => typeof HTMLElement === 'function' && 'popover' in HTMLElement.prototype;

export const ToastPlugin = {
  async show(text: string, duration: keyof typeof TOAST_MS = 'long'): Promise<void> {
    // Android's own messages are cut after two lines.
    if (hasPopovers() || !onPhone) return showInPage(text, TOAST_MS[duration]);
    const { Toast } = await import('@capacitor/toast');
    await Toast.show({ text, duration, position: 'bottom' });
  },
};

let pageToast: HTMLElement | undefined;

/** Shows a text for exactly this time. The phone's own messages have only two durations. */
export function showInPage(text: string, ms: number): void {
  pageToast?.remove();
  const toast = (pageToast = document.createElement('output'));
  toast.className = 'toast';
  toast.textContent = text;
  document.body.append(toast);
  if (hasPopovers()) {
    toast.popover = 'manual'; // above dialogs, which lie in the browser's top layer, too
    toast.showPopover();
  }
  setTimeout(() => toast.remove(), ms);
}
