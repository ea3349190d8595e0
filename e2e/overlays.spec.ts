/*
 * Tests dialogs, sheets and the version check on a page of samples, without the rest of the
 * wallet. A button opens an overlay, the test answers or dismisses it, and the returned value
 * appears as the page's answer. Since that answer stays until the next one, consecutive cases use
 * different values or wait until the earlier overlay is gone. Gestures, the keyboard, old browsers
 * and the phone are simulated, and what replaces a browser feature must be in place before the
 * page loads.
 */
import { createHash } from 'node:crypto';
import { expect, type Page, test } from '@playwright/test';
import { testVersionKey } from '#shell/services/testing/version-key';
import { signVersion } from '#shell/services/version-signature';
import { SAMPLES_PORT } from '../playwright.config';
import { heardTexts } from './support/accessibility';
import { actAsPhone } from './support/phone-bridge';
import type { SampleNav } from './support/sample-nav';

// The samples are served on a port of their own, so relative addresses must not lead to the
// wallet.
test.use({ baseURL: `http://localhost:${SAMPLES_PORT}` });

/**
 * Exists only in the page. It may be used inside functions that the browser evaluates, as a direct
 * use in the test would throw.
 */
declare const nav: SampleNav;

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });
const answer = (page: Page) => page.getByTestId('answer');
const overlay = (page: Page) => page.getByRole('dialog');

test.beforeEach(({ page }) => page.goto('/?sample=overlays'));

async function open(page: Page, name: string): Promise<void> {
  // An overlay that is still closing would otherwise pass for the new one, and its backdrop could
  // catch the click.
  await expect(overlay(page)).toHaveCount(0);
  await button(page, name).click();
  await expect(overlay(page)).toBeVisible();
}

/** Taps beside the dialog or sheet. */
const tapBeside = (page: Page) =>
  page
    .locator('.cdk-overlay-backdrop')
    .last()
    .click({ position: { x: 195, y: 20 } });

// The order in the lists matters: names are tip, confirm and prompt, and buttons are ok, no and
// yes.
for (const { locale, names, buttons, placeholder } of [
  {
    locale: 'en-US',
    names: ['Tip', 'Confirm', 'Name'],
    buttons: ['Ok', 'Cancel', 'Confirm'],
    placeholder: 'Please enter here',
  },
  {
    locale: 'zh-CN',
    names: ['提示', '确认', '名称'],
    buttons: ['知道了', '取消', '确定'],
    placeholder: '请输入',
  },
  {
    locale: 'zh-TW',
    names: ['提示', '确认', '名称'],
    buttons: ['知道了', '取消', '確定'],
    placeholder: '請輸入',
  },
]) {
  test.describe(locale, () => {
    test.use({ locale });

    test('tip, confirm and prompt return an answer, also when they are dismissed', async ({ page }) => {
      const [tip, confirm, prompt] = names as [string, string, string];
      const [ok, no, yes] = buttons as [string, string, string];
      // Searches in the overlay only, because the page behind has a "Confirm" button of the same
      // name.
      const inFront = (name: string) => overlay(page).getByRole('button', { name, exact: true });

      await open(page, tip);
      await inFront(ok).click();
      await expect(answer(page)).toHaveText('ended');

      // Functions, not clicks, so that each one runs only after its dialog has opened. Every way
      // out except the confirming button must count as a no.
      for (const [act, expected] of [
        [() => inFront(yes).click(), 'true'],
        [() => inFront(no).click(), 'false'],
        [() => tapBeside(page), 'false'],
        [() => page.keyboard.press('Escape'), 'false'],
      ] as const) {
        await open(page, confirm);
        await act();
        await expect(answer(page)).toHaveText(expected);
      }

      await open(page, prompt);
      await expect(overlay(page)).toHaveAccessibleName(/./); // screen readers read the question
      const field = overlay(page).getByRole('textbox');
      await expect(field).toBeFocused();
      await expect(field).toHaveAttribute('placeholder', placeholder);
      await field.fill('Ada');
      await inFront(yes).click();
      await expect(answer(page)).toHaveText('Ada');
      await open(page, prompt);
      await inFront(no).click();
      // The answer was "Ada" before, so the empty text shows that canceling returned something new
      // and did not leave the old value.
      await expect(answer(page)).toHaveText('');
    });
  });
}

test('the password of the wallet is asked for, hidden, and compared', async ({ page }) => {
  await open(page, 'Password');
  // A password input has no textbox role, so it is found by its element. This also keeps working
  // when the type changes to text, and after the dialog opens again.
  const field = overlay(page).locator('input');
  await expect(field).toHaveAttribute('type', 'password');
  await field.fill('correct hearse');
  await button(page, 'Show the text').click();
  await expect(field).toHaveAttribute('type', 'text');
  await field.press('Enter');
  await expect(page.getByText('password input error')).toBeVisible();
  await expect(answer(page)).toHaveText('false');

  await open(page, 'Password');
  await field.fill('correct horse');
  await field.press('Enter');
  await expect(answer(page)).toHaveText('Ada');
});

test('a page in a sheet returns its value after a dialog above it was confirmed', async ({ page }) => {
  const barColor = () => page.locator('meta[name=theme-color]').getAttribute('content');
  await open(page, 'Fee sheet');
  await expect.poll(barColor).toBe('#222222');
  await page.getByText('Fast').click();
  // Canceling comes first and must leave the sheet open with its choice; confirming then closes
  // both. Hence one overlay remains in the first round and none in the second.
  for (const reply of ['Cancel', 'Confirm']) {
    await button(page, 'Use this fee').click();
    await expect(overlay(page)).toHaveCount(2);
    // Screen readers must not reach the sheet behind the question.
    await expect.poll(() => heardTexts(page)).not.toContain('Fast');
    await overlay(page).last().getByRole('button', { name: reply, exact: true }).click();
    await expect(overlay(page)).toHaveCount(reply === 'Cancel' ? 1 : 0);
    if (reply === 'Cancel') expect(await heardTexts(page)).toContain('Fast');
  }
  await expect(answer(page)).toHaveText('Fast');
  // The sheet darkened the browser's bar, and closing must restore its color.
  expect(await barColor()).toBe('#ffffff');
});

test('a sheet can be closed with its close button and with its grip', async ({ page }) => {
  await open(page, 'Fee sheet');
  await button(page, 'Close').click();
  await expect(overlay(page)).toHaveCount(0);

  await open(page, 'Fee sheet');
  // The position read next is the start of both pulls and the place to which the sheet must
  // return, so it may not be measured during the opening.
  await page.waitForTimeout(600); // it has come to rest
  const { y } = (await overlay(page).boundingBox())!;
  // Grips the sheet 10 pixels below its upper edge and rests before letting go, so that the
  // distance decides and not the speed.
  const pull = async (distance: number) => {
    await page.mouse.move(195, y + 10);
    await page.mouse.down();
    await page.mouse.move(195, y + 10 + distance, { steps: 10 });
    await page.waitForTimeout(400); // a throw would need less
    await page.mouse.up();
  };
  // 60 pixels are too few to close the sheet, which slides back to where it was; 300 are enough.
  await pull(60);
  await expect.poll(async () => (await overlay(page).boundingBox())!.y).toBe(y);
  await pull(300);
  await expect(overlay(page)).toHaveCount(0);
  await expect(button(page, 'Fee sheet')).toBeEnabled();
});

for (const isOld of [false, true])
  test(`a double tap opens a dialog, and neither closes nor answers it${isOld ? ', in browsers without popovers' : ''}`, async ({
    page,
  }) => {
    if (isOld) {
      // Removes the method before the app's scripts can look for it. The page was already loaded
      // by the common setup, so it has to load again.
      await page.addInitScript(() => Reflect.deleteProperty(HTMLElement.prototype, 'showPopover'));
      await page.reload();
    }
    await open(page, 'Tip');
    await button(page, 'Ok').click();
    await expect(overlay(page)).toHaveCount(0);
    const { x, y } = (await button(page, 'Tip').boundingBox())!;
    // Slow down all animations: one of them catches the second tap, which may come late on a busy machine.
    const devTools = await page.context().newCDPSession(page);
    await devTools.send('Animation.enable');
    // At this rate, an animation takes 50 times as long: 200 milliseconds become 10 seconds,
    // enough for the second tap to fall into it.
    await devTools.send('Animation.setPlaybackRate', { playbackRate: 0.02 });
    // Taps at bare coordinates, since a click on the button would wait for the dialog above it to
    // go away. The second tap thus lands on whatever lies there now.
    await page.touchscreen.tap(x + 150, y + 10);
    await expect(overlay(page)).toBeVisible();
    await page.touchscreen.tap(x + 150, y + 10);
    await page.waitForTimeout(500);
    await expect(overlay(page)).toBeVisible();
  });

test('a sheet can open in the same task in which another sheet closes', async ({ page }) => {
  await open(page, 'Actions');
  await button(page, 'Change the fee').click();
  await expect(page.getByRole('heading', { name: 'Network fee' })).toBeVisible();
  // The old sheet must be gone, and its closing must not have taken the new one with it.
  await expect(overlay(page)).toHaveCount(1);
});

test('the keyboard raises a sheet by its own height, and lowers it again', async ({ page }) => {
  const leave = (height: number) =>
    page.evaluate((left) => {
      // Works only with the replacement below: the height of a real visual viewport cannot be set.
      // The event is sent by hand, as a change of a plain property tells nobody.
      Object.assign(visualViewport!, { height: left });
      visualViewport!.dispatchEvent(new Event('resize'));
    }, height);
  // Installed before the app's scripts run, so that they listen to this object from the start. It
  // needs a reload, because the common setup has already opened the page.
  await page.addInitScript(() => {
    const viewport = Object.assign(new EventTarget(), { height: 844, scale: 1 });
    Object.defineProperty(window, 'visualViewport', { value: viewport });
  });
  await page.reload();
  await open(page, 'Fee sheet');
  const height = () => overlay(page).evaluate((sheet: HTMLElement) => sheet.offsetHeight);
  const natural = await height();
  const field = page.getByLabel('Gas limit');
  await field.focus();
  await leave(644);
  // The keyboard takes 844 − 644 = 200 pixels, and the sheet must grow by the same amount to lift
  // its content above it.
  await expect.poll(height).toBe(natural + 200);
  const { y, height: fieldHeight } = (await field.boundingBox())!;
  // The lower edge of the field must lie above the keyboard, or the user would type without seeing
  // the text.
  expect(y + fieldHeight).toBeLessThan(644);
  await expect(button(page, 'Use this fee')).toBeInViewport();
  await leave(844);
  await expect.poll(height).toBe(natural);
});

test('a field shows the message for its first error, once the user has been there', async ({ page }) => {
  await open(page, 'Fee sheet');
  const field = page.getByLabel('Gas limit');
  const message = overlay(page).locator('label p');
  // One below the minimum. The next value is high enough but not whole, the third is empty, and
  // 21000 itself is valid. A list with one text also makes sure that a single message is shown.
  await field.fill('20999');
  await expect(message).toHaveText(['≥ 21000']);
  await field.fill('21000.5');
  await expect(message).toHaveText(['Digits only']);
  await field.fill('');
  await expect(message).toHaveText(['Please enter a limit']);
  await field.fill('21000');
  await expect(message).toHaveCount(0);
});

test('an address is copied, and the user told so', async ({ page, context }) => {
  // Must come before the copying, and the reading is needed to compare what arrived.
  await context.grantPermissions(['clipboard-read', 'clipboard-write']);
  await button(page, 'Copy the address').click();
  await expect(page.getByText('Copy success')).toBeVisible();
  expect(await page.evaluate(() => navigator.clipboard.readText())).toMatch(/^b7Qe9Xf/);
});

test.describe('the version check', () => {
  // May be called again in the same test: the route added last answers first, so a new version
  // replaces the earlier one.
  const publish = (page: Page, info: object) =>
    page.route('**/version/en-US.json?*', (route) => route.fulfill({ json: info }));

  test('offers a newer version, and lets the user decline', async ({ page }) => {
    await publish(page, { version: 'v0.0.1' });
    // Clicked directly, because the helper would wait for a dialog, and an older version must not
    // open one.
    await button(page, 'Version').click();
    await expect(answer(page)).toHaveText('false');
    await publish(page, { version: '0.10.0', description: 'Faster, safer.' });
    await open(page, 'Version');
    await expect(overlay(page)).toContainText('UpdateFaster, safer.');
    await button(page, 'Later').click();
    await expect(overlay(page)).toHaveCount(0);
  });

  test('installs nothing but the signed package, and keeps a forced update open', async ({ page }) => {
    const body = Buffer.alloc(2_500_000, 7);
    // The digest of the package that the route really serves, so a wrong one has to be put in on
    // purpose.
    const sha256 = createHash('sha256').update(body).digest('hex');
    const fileUrl = `${new URL(page.url()).origin}/ravelin-2.apk`;
    await page.route('**/ravelin-2.apk', (route) => route.fulfill({ body }));
    const info = { version: '2', force: true, fileUrl, sha256 };

    // The button leads to the app's own site, although the version file names another one: that file is not signed.
    const site = page.context().waitForEvent('page');
    // The wait for the new page was begun before the tap that opens it. This version file has no
    // signature, so its address must be ignored.
    await publish(page, { ...info, officialUrl: 'https://elsewhere.example' });
    await open(page, 'Version');
    // Neither a tap beside the dialog nor Escape may close a forced update, and it must even
    // survive the change of page below.
    await tapBeside(page);
    await page.keyboard.press('Escape');
    await expect(button(page, 'Later')).toHaveCount(0);
    await button(page, 'Update now').click();
    expect((await site).url()).toBe(`${new URL(page.url()).origin}/`);
    await page.evaluate(() => nav.routeTo('elsewhere'));
    await expect(page.locator('sample-fee')).toBeVisible();
    await expect(page.locator('sample-home')).toHaveCount(0);
    await expect(button(page, 'Update now')).toBeEnabled();

    // Only Android installs packages.
    const calls = await actAsPhone(page);
    await page.reload();
    // The signature is right, but the digest of 64 digits does not fit the package, so the update
    // must fail after the download.
    await publish(page, signVersion({ ...info, sha256: 'ab'.repeat(32) }, testVersionKey));
    await open(page, 'Version');
    await button(page, 'Update now').click();
    await expect(page.getByText('The update failed')).toBeVisible();

    await page.reload();
    // Signed again, as the signature has to match the changed content. The reload before it got
    // rid of the forced dialog.
    await publish(page, signVersion({ ...info, force: false }, testVersionKey));
    await open(page, 'Version');
    // Looks back at the failed attempt: the package with the wrong digest must not have reached
    // the installer. The same call is expected after the good one.
    expect(calls).not.toContain('FileViewer.openDocumentFromLocalPath');
    await button(page, 'Update now').click();
    await expect(overlay(page)).toHaveCount(0);
    expect(calls).toContain('FileViewer.openDocumentFromLocalPath');
  });
});
