import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { copyText, takeBackSecret } from './clipboard';

let clipboard: string;
let isInFront: boolean;

beforeEach(() => {
  vi.useFakeTimers();
  isInFront = true;
  const writeText = async (text: string) => {
    if (!isInFront) throw new Error('Document is not focused');
    clipboard = text;
  };
  vi.stubGlobal('navigator', { clipboard: { writeText } });
  const page = new EventTarget();
  vi.stubGlobal('addEventListener', page.addEventListener.bind(page));
  vi.stubGlobal('dispatchEvent', page.dispatchEvent.bind(page));
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

it('removes a copied secret after a minute, but no text that was copied later', async () => {
  await copyText('phrase', true);
  await vi.advanceTimersByTimeAsync(59_000);
  expect(clipboard).toBe('phrase');
  await vi.advanceTimersByTimeAsync(1000);
  expect(clipboard).toBe('');

  await copyText('phrase', true);
  await copyText('address');
  await takeBackSecret();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(clipboard).toBe('address');
});

it('removes a secret as soon as the browser allows it', async () => {
  await copyText('phrase', true);
  isInFront = false;
  await vi.advanceTimersByTimeAsync(60_000);
  expect(clipboard).toBe('phrase');
  isInFront = true;
  dispatchEvent(new Event('focus'));
  await vi.advanceTimersByTimeAsync(0);
  expect(clipboard).toBe('');
});
