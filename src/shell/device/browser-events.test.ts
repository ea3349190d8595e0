/*
 * Checks that browser events alone tell the app that its page is hidden or its network has
 * changed. The plugin fakes reject, so code that relied on them would fail here.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';

// The network has failed while the plugins' files for browsers were loaded.
vi.mock('@capacitor/app', () => ({ App: { addListener: () => Promise.reject(new Error('lost')) } }));
vi.mock('@capacitor/network', () => Promise.reject(new Error('lost')));

/**
 * One event target plays both the document and the window, so a test can fire the events of
 * either.
 */
const page = Object.assign(new EventTarget(), { hidden: false });

beforeEach(() => {
  vi.stubGlobal('document', page);
  vi.stubGlobal('addEventListener', page.addEventListener.bind(page));
  vi.stubGlobal('navigator', { onLine: false });
});
afterEach(() => vi.unstubAllGlobals());

it('notices without any plugin that the user leaves the app in a browser', async () => {
  const { AppPlugin } = await import('./app');
  const isPaused$ = await AppPlugin.getIsPaused$();
  for (const hidden of [true, false]) {
    // Set before the event, because the listener reads `document.hidden` when the event arrives.
    page.hidden = hidden;
    page.dispatchEvent(new Event('visibilitychange'));
    expect(isPaused$.value).toBe(hidden);
  }
});

it('notices without any plugin that a browser is online again, and offline', async () => {
  const { NetworkPlugin } = await import('./network');
  const isOnline$ = NetworkPlugin.getOnlineStatus$();
  expect(isOnline$.value).toBe(false);
  page.dispatchEvent(new Event('online'));
  expect(isOnline$.value).toBe(true);
  page.dispatchEvent(new Event('offline'));
  expect(isOnline$.value).toBe(false);
});
