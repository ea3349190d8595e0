import { expect, type Page } from '@playwright/test';

/** A finger touches the page at the first point, moves over the others, and leaves. */
async function touch(page: Page, ...[start, ...points]: readonly { x: number; y: number }[]): Promise<void> {
  const screen = await page.context().newCDPSession(page);
  await screen.send('Input.dispatchTouchEvent', { type: 'touchStart', touchPoints: [start!] });
  for (const point of points)
    await screen.send('Input.dispatchTouchEvent', { type: 'touchMove', touchPoints: [point] });
  await screen.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] });
}

/** A finger pulls the page's list down from its top. */
export const pullDown = (page: Page) => touch(page, ...[300, 340, 370, 400].map((y) => ({ x: 200, y })));

/** A finger moves the page's content to the left. */
export const swipeLeft = (page: Page) =>
  touch(page, ...[350, 320, 270, 220, 170, 120, 70].map((x) => ({ x, y: 400 })));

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
