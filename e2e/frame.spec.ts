/*
 * Checks how pages slide over each other, react to fingers and leave room for the phone's bars and
 * keyboard. The tests begin with open, which prepares the browser, loads the sample and waits for
 * its opening animation. To look at the middle of a movement, they slow it down 50 times with the
 * function that open returns. Two common-page elements mean that a slide is under way; settled
 * waits until only the named page is left, so that the next step does not meet a moving page.
 */
import { expect, test, type Page } from '@playwright/test';
import { SAMPLES_PORT } from '../playwright.config';

test.use({ baseURL: `http://localhost:${SAMPLES_PORT}`, contextOptions: { reducedMotion: 'no-preference' } });

const button = (page: Page, name: string | RegExp) => page.getByRole('button', { name });
const title = (page: Page, name: string) => page.getByRole('heading', { name, exact: true });
/** Waits until the page has stopped sliding in. It has the focus earlier, while the page before it is still visible. */
async function settled(page: Page, name: string): Promise<void> {
  // The check of the focus has to come first: right after a click, the old page is still the only
  // one, so a count of one could pass before the slide has begun.
  await expect(page.locator(`sample-${name}:focus-within`)).toBeVisible();
  await expect(page.locator('common-page')).toHaveCount(1);
}

/**
 * Opens the sample. Returns a function that sets the speed of animations: a busy machine would only see the end of a
 * quick one.
 */
async function open(page: Page): Promise<(speed: number) => Promise<unknown>> {
  const devTools = await page.context().newCDPSession(page);
  // Set before the page loads, so that its first layout already has the insets.
  await devTools.send('Emulation.setSafeAreaInsetsOverride', { insets: { top: 47, bottom: 34 } });
  await devTools.send('Animation.enable');
  await page.goto('/?sample=frame');
  const home = page.locator('sample-home');
  await home.evaluate((element) => Promise.all(element.getAnimations().map(({ finished }) => finished)));
  return (playbackRate) => devTools.send('Animation.setPlaybackRate', { playbackRate });
}

test('a page stays visible while the next one slides over it, and is unchanged when the user returns', async ({
  page,
}) => {
  const setSpeed = await open(page);
  const content = page.locator('sample-home .page-content');
  const scrolled = () => content.evaluate((element) => element.scrollTop);
  await content.evaluate(async (element) => {
    element.scrollTop = 120;
    await new Promise((resolve) => (element.onscroll = resolve));
  });
  await setSpeed(0.02);
  await button(page, 'BNB').click();
  // Two pages at once prove that the slide is still running, so the position is read while the
  // first page is being covered.
  await expect(page.locator('common-page')).toHaveCount(2);
  expect(await scrolled()).toBe(120);
  await setSpeed(1);
  await settled(page, 'transfer');

  await button(page, 'Back').click();
  await expect(title(page, 'Ravelin')).toBeVisible();
  expect(await scrolled()).toBe(120);
  await settled(page, 'home');

  await button(page, 'Settings').click();
  await settled(page, 'settings');
  await expect(page).toHaveTitle('Settings');
  await setSpeed(0.02);
  await button(page, 'Close').click();
  await expect(page.locator('common-page')).toHaveCount(2);
  await expect(page.locator('sample-settings p')).toHaveCSS('letter-spacing', '1px');
});

test('a double tap on the back button goes back only one page', async ({ page }) => {
  const setSpeed = await open(page);
  await button(page, 'ETH').click();
  await settled(page, 'transfer');
  await button(page, 'History').click();
  await settled(page, 'history');
  // Measured once, because a second lookup of the button could find the one on the page below.
  const { x, y } = (await button(page, 'Back').boundingBox())!;
  await setSpeed(0.02); // otherwise, the second tap may come too late on a busy machine
  await page.touchscreen.tap(x + 20, y + 20);
  await page.touchscreen.tap(x + 20, y + 20);
  await expect(title(page, 'Send ETH')).toBeVisible();
  await expect(page.locator('common-page')).toHaveCount(2);
  await setSpeed(1);
  // If the second tap had counted too, the page that remains would be the home page and not "Send
  // ETH".
  await expect(page.locator('common-page')).toHaveCount(1);
  await expect(title(page, 'Send ETH')).toBeVisible();
});

test('pages leave room for the phone’s bars, at later visits already in the first frame', async ({
  page,
}) => {
  const barColor = () => page.locator('meta[name=theme-color]').getAttribute('content');
  await open(page);
  expect(await barColor()).toBe('#222222');
  await button(page, 'ETH').click();
  await settled(page, 'transfer');
  expect(await barColor()).toBe('#ffffff');
  const box = async (selector: string) => (await page.locator(selector).boundingBox())!;
  expect((await box('h1')).y).toBeGreaterThan(47);
  // The inset at the top takes 47 pixels and the header 48 more, so the first label starts at 95
  // or below. The last item has to end at 844 - 34 = 810 or above.
  expect((await box('label >> nth=0')).y).toBeGreaterThanOrEqual(47 + 48);
  const lowest = await box('.items > :last-child');
  expect(lowest.y + lowest.height).toBeLessThanOrEqual(844 - 34);

  await button(page, 'Back').click();
  await settled(page, 'home');
  expect(await barColor()).toBe('#222222');
  await page.reload();
  await settled(page, 'home');
  // Not awaited yet, since it settles only after the click below. A promise keeps its first
  // result, so a wrong height that is corrected a moment later still fails the test.
  const firstHeight = page.evaluate(
    () =>
      new Promise((resolve) => {
        const observer = new MutationObserver(() => {
          const content = document.querySelector<HTMLElement>('sample-transfer .page-content');
          const height = content?.style.getPropertyValue('--header-height');
          if (height) resolve(height);
        });
        observer.observe(document.body, { childList: true, subtree: true, attributes: true });
      }),
  );
  await button(page, 'ETH').click();
  expect(await firstHeight).toBe(`${47 + 48}px`);
});

test('buttons show a ripple under the finger; disabled ones shake at most once a second', async ({
  page,
}) => {
  const setSpeed = await open(page);
  await button(page, 'Settings').click();
  await settled(page, 'settings');
  const scan = button(page, 'Scan');
  const { x, y } = (await scan.boundingBox())!;
  await page.mouse.move(x + 10, y + 10);
  await page.mouse.down();
  const ripple = scan.locator('.ripple-element');
  const reach = () => ripple.evaluate((element) => element.getBoundingClientRect().right);
  await expect.poll(reach).toBeGreaterThanOrEqual(x + 200); // the far corner
  // The mouse is released away from the button, so that no click opens the scanner.
  await page.mouse.move(0, 0);
  await page.mouse.up();
  await expect(ripple).toHaveCSS('opacity', '0');

  await button(page, 'Close').click();
  await button(page, 'ETH').click();
  await settled(page, 'transfer');
  const later = (await button(page, 'Save for later').boundingBox())!;
  await setSpeed(0.02);
  // Clicks at a position also reach a disabled button, whereas a locator would wait until it is
  // enabled. At this speed, the first shake is still running at the last click, so a second one
  // would be counted.
  for (let time = 0; time < 3; time++) await page.mouse.click(later.x + 50, later.y + 20);
  expect(await button(page, 'Save for later').evaluate((element) => element.getAnimations().length)).toBe(1);
});

for (const native of [true, false]) {
  test(`panes snap into place and mark their button, ${native ? 'with' : 'without'} native scrollend events`, async ({
    page,
  }) => {
    if (!native) {
      await page.addInitScript(() => {
        delete (Document.prototype as Partial<Document>).onscrollend;
        // The browser still sends its own events, so this listener stops them at the window,
        // before they get to other targets. Events dispatched by a script are not trusted and
        // pass.
        addEventListener('scrollend', (event) => event.isTrusted && event.stopImmediatePropagation(), true);
      });
    }
    await open(page);
    await button(page, 'Settings').click();
    await page.getByRole('link', { name: 'History' }).click();
    await settled(page, 'history');
    const pane = (name: string) => page.getByRole('list', { name });
    const chosen = (name: string) => expect(button(page, name)).toHaveClass(/bg-title/);
    await expect(pane('Received')).toBeInViewport({ ratio: 1 });

    await page.locator('[wTabGroup]').evaluate((group) => group.scrollTo({ left: 700 }));
    await chosen('Sent');
    await button(page, 'All').click();
    await expect(pane('All')).toBeInViewport({ ratio: 1 });
    await chosen('All');
  });
}

test('a page makes room for the keyboard, and the field in use stays above it', async ({ page }) => {
  await page.addInitScript(() => {
    // A plain event target replaces the real viewport, so that the test can change the height as a
    // keyboard would.
    const viewport = Object.assign(new EventTarget(), { height: 844, scale: 1 });
    Object.defineProperty(window, 'visualViewport', { value: viewport });
  });
  const leave = (height: number) =>
    page.evaluate((left) => {
      Object.assign(visualViewport!, { height: left });
      visualViewport!.dispatchEvent(new Event('resize'));
    }, height);
  await open(page);
  await button(page, 'ETH').click();
  await settled(page, 'transfer');
  const content = page.locator('.page-content');
  await leave(500); // no field of the app is in use
  await expect(content).not.toHaveCSS('padding-bottom', '344px');
  await leave(844);

  await page.getByLabel('Amount').focus();
  await leave(500);
  // The keyboard takes 844 - 500 = 344 pixels.
  await expect(content).toHaveCSS('padding-bottom', '344px');
  const { y, height } = (await page.getByLabel('Amount').boundingBox())!;
  expect(y + height).toBeLessThan(500);
  await leave(844);
  await expect(content).not.toHaveCSS('padding-bottom', '344px');
});
