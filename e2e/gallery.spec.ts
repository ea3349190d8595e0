/*
 * Tries out single components on the pages of the gallery sample, which open picks by the path.
 * Some pages share objects with the tests as globals: lists and motion are read and changed from
 * here through page.evaluate. Where a state would pass too quickly to be seen, holdWork keeps the
 * work of the page pending until the test has looked at it. The number of loads matters in the
 * tests of lists, since the second load fails unless a test sets the counter to a higher number.
 */
import { expect, type Page, test } from '@playwright/test';
import type { CssRuleHolder, CssStyleSheet } from '#shell/framework/style-sheets';
import { SAMPLES_PORT } from '../playwright.config';
import { holdWork } from './support/held-work';
import type { SampleNav } from './support/sample-nav';
import { pullDown } from './support/touch';

test.use({ baseURL: `http://localhost:${SAMPLES_PORT}` });

async function open(page: Page, name: string): Promise<void> {
  await page.goto(`/${name}?sample=gallery`);
  await expect(page.getByRole('heading', { level: 1 })).toBeVisible();
}

test('every icon of the table draws something', async ({ page }) => {
  await open(page, 'icons');
  await page.waitForLoadState('networkidle');
  // A page cannot read its own pixels, so the screenshot goes back into it as an image and is
  // drawn on a canvas there.
  const screen = `data:image/png;base64,${(await page.screenshot()).toString('base64')}`;
  const icons = await page.evaluate(async (source) => {
    const picture = new Image();
    picture.src = source;
    await picture.decode();
    const canvas = new OffscreenCanvas(picture.width, picture.height).getContext('2d')!;
    canvas.drawImage(picture, 0, 0);
    return Array.from(document.querySelectorAll('ky-icon'), (icon) => {
      const { x, y, width, height } = icon.getBoundingClientRect();
      // Leaves out three pixels at each side, then converts to the device pixels of the
      // screenshot. With a ratio of 2, an icon of 24 pixels at x = 10 is read from 26 on, 36
      // pixels wide.
      const area = [x + 3, y + 3, width - 6, height - 6].map((length) => length * devicePixelRatio);
      // Seen as 32-bit numbers, each pixel is one value, so the size of the set is the number of
      // different colors.
      const pixels = new Uint32Array(
        canvas.getImageData(...(area as [number, number, number, number])).data.buffer,
      );
      return { name: icon.getAttribute('title'), colors: new Set(pixels).size };
    });
  }, screen);
  // Without this check, a page with no icons would pass. An icon outside the screenshot has only
  // transparent pixels and is reported like an empty one, so the whole table has to fit on the
  // screen.
  expect(icons.length).toBeGreaterThan(200);
  expect(icons.filter(({ colors }) => colors < 3)).toEqual([]);
});

test('an icon with a new name shows nothing of the old icon', async ({ page }) => {
  await open(page, 'components');
  const lock = page.getByRole('button', { name: 'Password lock' });
  const layers = lock.locator('.--icon');
  // Each click changes the icon for the next round. A layer left over from the icon with three
  // would break the count of one.
  for (const count of [3, 1, 3]) {
    await expect(layers).toHaveCount(count);
    await lock.click();
  }
});

test('an amount is typed in whole units and kept in base units', async ({ page }) => {
  await open(page, 'amounts');
  const shown = (symbol: string) => page.locator(`[data-symbol=${symbol}] .text-right`);
  // The short form is cut, not rounded: rounding would turn 999.99999999 into 1000.00.
  await expect(shown('ZUSK')).toHaveText('999.99999999 999.99');
  await expect(shown('ETH')).toHaveText('1.99999999 1.99');
  const field = page.getByRole('textbox');
  await field.fill('0.');
  // Typed key by key, because a field that formats its number after each key could lose the zero
  // at the end. With eight decimals, 0.50 is 50000000 base units, which is below the minimum of 1.
  await field.pressSequentially('50');
  await expect(field).toHaveValue('0.50');
  await expect(page.getByText('50000000 base units')).toBeVisible();
  await expect(page.getByText('At least 1.00000000 RVLN')).toBeVisible();
  await field.fill('2');
  await expect(page.getByText('At least')).toBeHidden();
});

declare const lists: { loads: number; entries: string[]; nav: SampleNav };

test('a list loads entries until the screen is full; after a failure, it waits until it is scrolled', async ({
  page,
}) => {
  await open(page, 'lists');
  const entries = page.getByRole('listitem');
  const list = page.locator('[wInfiniteScroll]');
  const toEnd = () => list.evaluate((element) => element.scrollTo(0, element.scrollHeight));
  await expect(entries).toHaveCount(15);
  await holdWork(page, true);
  await toEnd();
  await expect(page.getByText('Loading')).toBeVisible();
  await holdWork(page, false);
  await expect(page.getByText('Loading')).toBeHidden();
  // Time enough for a wrong automatic retry to show up. So far there was one load that worked and
  // one that failed.
  await page.waitForTimeout(700);
  expect(await page.evaluate(() => lists.loads)).toBe(2);
  await expect(entries).toHaveCount(15);
  // One pixel is enough to count as scrolling and to start the third load.
  await list.evaluate((element) => element.scrollBy(0, -1));
  await expect(entries).toHaveCount(30);
  await toEnd();
  await expect(entries).toHaveCount(45);
  await toEnd();
  await page.waitForTimeout(200);
  // The last scroll to the end started no load: three loads brought 15 entries each and one
  // failed, which makes four.
  expect(await page.evaluate(() => lists.loads)).toBe(4);
});

test('a covered list loads no more entries until it is visible again', async ({ page }) => {
  await page.setViewportSize({ width: 390, height: 3000 }); // room for all entries
  // Work is held from the very start, so that the first load is still pending when the other page
  // covers the list.
  await page.addInitScript(() => (globalThis.isWorkHeld = true));
  await open(page, 'lists');
  await expect.poll(() => page.evaluate(() => lists.loads)).toBe(1);
  await page.evaluate(() => {
    lists.loads = 10; // otherwise, the second load would fail
    return lists.nav.routeTo('amounts');
  });
  const count = () => page.evaluate(() => lists.entries.length);
  await holdWork(page, false);
  await expect.poll(count).toBe(15);
  await page.waitForTimeout(1000);
  // The pending load may finish, but no other may follow. The window has room for 45 entries, so
  // only the cover can be what stops the list.
  expect(await count()).toBe(15);
  await page.evaluate(() => lists.nav.back());
  await expect.poll(count).toBe(45);
});

test('a list fills the screen again when the window becomes taller, and after a refresh', async ({
  page,
}) => {
  await open(page, 'lists');
  await expect(page.getByRole('listitem')).toHaveCount(15);
  await page.evaluate(() => (lists.loads = 10)); // otherwise, the second load would fail
  await page.waitForTimeout(200); // the list has noticed that it has enough entries
  await page.setViewportSize({ width: 390, height: 1500 });
  await expect(page.getByRole('listitem')).toHaveCount(30);

  await pullDown(page);
  // The number after the point tells a refreshed list from the first one, which shows "Transfer
  // 0.0".
  await expect(page.getByText('Transfer 0.1')).toBeVisible();
  await expect(page.getByRole('listitem')).toHaveCount(30);
});

test('pulling the list down refreshes it', async ({ page }) => {
  await open(page, 'lists');
  await expect(page.getByText('Transfer 0.0')).toBeVisible();
  const touch = await page.context().newCDPSession(page);
  // The protocol wants an empty list of points when the finger is lifted.
  const finger = (type: 'touchStart' | 'touchMove' | 'touchEnd', y?: number) =>
    touch.send('Input.dispatchTouchEvent', { type, touchPoints: y === undefined ? [] : [{ x: 200, y }] });
  const spinner = page.locator('vo-pull-to-refresh-spinner');
  const height = () => spinner.evaluate((element: HTMLElement) => element.offsetHeight);

  await finger('touchStart', 200);
  // A pull of 40 pixels shows the spinner but is too short to refresh: the spinner closes again
  // and the entries stay. The pull of 100 pixels further down is long enough.
  await finger('touchMove', 240);
  await expect.poll(height).toBeGreaterThan(20);
  await finger('touchEnd');
  await expect.poll(height).toBe(0);
  await expect(page.getByText('Transfer 0.0')).toBeVisible();

  await holdWork(page, true);
  await finger('touchStart', 200);
  for (const y of [240, 270, 300]) await finger('touchMove', y);
  await finger('touchEnd');
  await expect(spinner).toHaveClass(/loading/);
  await holdWork(page, false);
  await expect(page.getByText('Transfer 0.1')).toBeVisible();
  await expect.poll(height).toBe(0);
});

test('a poster becomes a picture whose QR code can be read', async ({ page }) => {
  await open(page, 'poster');
  await page.getByRole('button', { name: 'Make a picture' }).click();
  await expect(page.getByRole('status').last()).toContainText(
    /^\{"protocal":"address".*"Ravelin"\} \(\d points, 0 bytes left\)$/,
  );
  const { width, height } = (await page.getByTestId('poster').boundingBox())!;
  const picture = await page.getByAltText('The poster as a picture').evaluate((image: HTMLImageElement) => {
    const canvas = new OffscreenCanvas(image.naturalWidth, image.naturalHeight).getContext('2d')!;
    canvas.drawImage(image, 0, 0);
    // Reads one pixel at a height of 30, which lies in the header. If it has the header's color
    // near both edges, the picture is neither shifted nor cut off at the sides.
    const colorAt = (x: number) => [...canvas.getImageData(x, 30, 1, 1).data];
    return {
      size: [image.naturalWidth, image.naturalHeight],
      edges: [colorAt(1), colorAt(image.naturalWidth - 2)],
    };
  });
  const header = [34, 34, 34, 255];
  expect(picture).toEqual({ size: [Math.round(width), Math.round(height)], edges: [header, header] });
});

test('a button shows that it is busy, for as long as its task runs', async ({ page }) => {
  await open(page, 'components');
  // Unlike expectations, all() does not wait for elements, so it relies on open having waited for
  // the heading.
  const [first] = await page.getByRole('button', { name: 'Pay' }).all();
  await holdWork(page, true);
  await first!.click();
  await expect(first!.getByRole('status')).toBeVisible();
  await holdWork(page, false);
  await expect(first!.getByRole('status')).toBeHidden();
  await expect(first!).toHaveText('Pay');
});

declare const motion: { names: string[]; sheet: CssStyleSheet; rule: CssRuleHolder };

test('items slide out of their places in a list, and new ones slide in', async ({ page }) => {
  await page.emulateMedia({ reducedMotion: 'no-preference' });
  await page.addInitScript(() => {
    // Animations of list items start paused, so leaving items stay in the list until finish is
    // called, however slow the machine is.
    const { animate } = Element.prototype;
    Element.prototype.animate = function (...args) {
      const animation = animate.apply(this, args);
      if (this.matches('sample-motion li')) animation.pause();
      return animation;
    };
  });
  await open(page, 'motion');
  const items = page.locator('sample-motion li');
  await expect(items).toHaveCount(4);
  const finish = () =>
    page.evaluate(() => document.getAnimations().forEach((animation) => animation.finish()));
  await finish();
  await page.evaluate(() => (motion.names = ['Ann', 'Dee', 'Eve']));
  // Ben and Cem are no longer in the data but keep their places between the others while they
  // leave.
  await expect(items).toHaveText(['Ann', 'Ben', 'Cem', 'Dee', 'Eve']);
  const goals = await items.evaluateAll((elements: HTMLElement[]) =>
    elements.map((element) => {
      const [effect] = element.getAnimations().map((animation) => animation.effect as KeyframeEffect);
      return [element.inert, effect?.getKeyframes().at(-1)!['opacity'], effect?.getTiming().delay];
    }),
  );
  const stays = [false, undefined, undefined];
  // Each entry holds inert, the final opacity and the delay. Ben and Cem fade to 0, the second one
  // 54 milliseconds after the first, and cannot be used meanwhile. Eve fades to 1, and items that
  // stay have no animation.
  expect(goals).toEqual([stays, [true, '0', 0], [true, '0', 54], stays, [false, '1', 0]]);
  await finish();
  await expect(items).toHaveText(['Ann', 'Dee', 'Eve']);
});

test('a page styles itself with its own style sheet, until it removes the sheet', async ({ page }) => {
  await open(page, 'motion');
  const item = page.locator('sample-motion li').first();
  const setStyle = (text: string) =>
    page.evaluate(
      (text) => [
        motion.rule.setStyleText(text) === motion.rule.setStyleText(text),
        motion.sheet.cssRules.length,
      ],
      text,
    );
  expect(await setStyle('color: rgb(1, 2, 3)')).toEqual([true, 1]);
  await expect(item).toHaveCSS('color', 'rgb(1, 2, 3)');
  expect(await setStyle('color: rgb(4, 5, 6)')).toEqual([true, 1]);
  await expect(item).toHaveCSS('color', 'rgb(4, 5, 6)');
  await page.evaluate(() => motion.sheet.destroy());
  await expect(item).not.toHaveCSS('color', 'rgb(4, 5, 6)');
});
