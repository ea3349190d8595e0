/*
 * Checks how much of the page a phone's keyboard is reported to cover, by calling the listeners
 * that the code registers with a mocked plugin.
 */
import { expect, test, vi } from 'vitest';

const phone = { platform: '' };
const listeners = new Map<string, (info: { keyboardHeight: number }) => void>();

vi.mock('@capacitor/app', () => ({ App: {} }));
vi.mock('@capacitor/core', () => ({
  Capacitor: { isNativePlatform: () => true, getPlatform: () => phone.platform },
}));
vi.mock('@capacitor/keyboard', () => ({
  Keyboard: { addListener: async (event: string, listener: never) => listeners.set(event, listener) },
}));

test.each([
  ['ios', 270],
  ['android', 0], // the web view itself has become smaller
])('on %s, a keyboard of 270 px covers %i of the page', async (platform, covered) => {
  // The stream reads the platform when it is created, so each case needs a fresh copy of the
  // module.
  vi.resetModules();
  listeners.clear();
  phone.platform = platform;
  const { KeyboardPlugin } = await import('./keyboard');
  const info$ = KeyboardPlugin.getKeyboardInfo$();
  await vi.waitFor(() => expect(listeners.size).toBe(4));
  listeners.get('keyboardWillShow')!({ keyboardHeight: 270 });
  expect(info$.value).toMatchObject({ height: 270, covered });
});
