/*
 * Runs the clipboard code in a fake browser with a fake clock, where writing works only during a
 * tap. `tap` opens that moment, fires the click for a waiting listener, and then runs the button's
 * own action. A write outside a tap is counted in `questions` and fails.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { copyText, takeBackSecret } from './clipboard';

let clipboard: string;
/** How often the browser has asked the user whether the page may write to the clipboard. */
let questions: number;
const userActivation = { isActive: false };

/** Taps, and then runs what the tapped button does. */
async function tap(button?: () => Promise<void>): Promise<void> {
  userActivation.isActive = true;
  dispatchEvent(new Event('click'));
  await button?.();
  // Lets pending promises finish while the tap still counts as recent.
  await vi.advanceTimersByTimeAsync(0);
  userActivation.isActive = false;
}

beforeEach(() => {
  vi.useFakeTimers();
  questions = 0;
  const writeText = async (text: string) => {
    if (userActivation.isActive) return void (clipboard = text);
    questions++;
    throw new Error('NotAllowedError');
  };
  vi.stubGlobal('navigator', { clipboard: { writeText }, userActivation });
  const marks = new Map<string, string>();
  vi.stubGlobal('sessionStorage', {
    getItem: (key: string) => marks.get(key) ?? null,
    setItem: (key: string, value: string) => void marks.set(key, value),
    removeItem: (key: string) => void marks.delete(key),
  });
  // A new target for each test, so that a click listener left waiting by one test cannot run in
  // the next.
  const page = new EventTarget();
  vi.stubGlobal('addEventListener', page.addEventListener.bind(page));
  vi.stubGlobal('dispatchEvent', page.dispatchEvent.bind(page));
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

it('removes a copied secret at the first tap after a minute, but no text that was copied later', async () => {
  await tap(() => copyText('phrase', true));
  await vi.advanceTimersByTimeAsync(59_000);
  // After 59 seconds no click listener is waiting yet, so this tap changes nothing.
  await tap();
  expect(clipboard).toBe('phrase');
  await vi.advanceTimersByTimeAsync(1000);
  // The timer has fired at 60 seconds, but without a recent tap the code does not even try to
  // write. It waits for a click, so no question was counted.
  expect([clipboard, questions]).toEqual(['phrase', 0]);
  await tap();
  expect(clipboard).toBe('');

  await tap(() => copyText('phrase', true));
  await tap(() => copyText('address'));
  // Copying the address has removed the mark, so this returns without writing.
  await takeBackSecret();
  await vi.advanceTimersByTimeAsync(60_000);
  await tap();
  expect(clipboard).toBe('address');

  // The first tap may itself copy something.
  await tap(() => copyText('phrase', true));
  await vi.advanceTimersByTimeAsync(60_000);
  await tap(() => copyText('address'));
  // The listener was registered for one click, so this second tap leaves the address alone.
  await tap();
  expect(clipboard).toBe('address');
});

it('removes a secret as soon as the browser allows it, also if the browser cannot tell when', async () => {
  // Without `userActivation`, the code tries to write when the timer fires. The fake refuses, and
  // the secret stays until the next tap.
  vi.stubGlobal('navigator', { clipboard: navigator.clipboard });
  await tap(() => copyText('phrase', true));
  await vi.advanceTimersByTimeAsync(60_000);
  expect(clipboard).toBe('phrase');
  await tap();
  expect(clipboard).toBe('');
});
