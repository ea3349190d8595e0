import { expect, type Page } from '@playwright/test';

/** A finger pulls the page's list down from its top. */
export async function pullDown(page: Page): Promise<void> {
  const touch = await page.context().newCDPSession(page);
  const finger = (type: 'touchStart' | 'touchMove' | 'touchEnd', y?: number) =>
    touch.send('Input.dispatchTouchEvent', { type, touchPoints: y === undefined ? [] : [{ x: 200, y }] });
  await finger('touchStart', 300);
  for (const y of [340, 370, 400]) await finger('touchMove', y);
  await finger('touchEnd');
}

/**
 * Pulls again and again until the page shows the expected content: a pull joins a running load, whose answer may be
 * older.
 */
export function pullUntil(page: Page, shows: (limit: { timeout: number }) => Promise<void>): Promise<void> {
  return expect(async () => {
    await pullDown(page);
    await shows({ timeout: 3000 });
  }).toPass();
}
