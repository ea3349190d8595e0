/*
 * Walks a phone-sized browser through the app and checks what people who use a screen reader or a
 * keyboard would meet. The first test visits the page addresses that need no parameter, the others
 * look at the texts that are read out and at where the focus goes. Where a notebook is used,
 * `note` is called whenever a page or overlay has reached the state to be examined, and the
 * collected record is compared with an empty object at the end. A fault therefore doesn't stop the
 * walk, and one run reports the faults of many pages.
 */
import { expect, test, type Page } from '@playwright/test';
import { findChromium } from '../tools/chromium';
import { findFaults, heardTexts } from './support/accessibility';
import { allowSteering, openPage, pageAddresses, readWallet } from './support/all-pages';
import { switchLock } from './support/locked-wallet';
import { createWallet, PASSWORD } from './support/new-wallet';

// The two flags let Chromium grant the camera without a prompt and supply a synthetic picture, so
// pages with a scanner also open on a machine without a camera.
test.use({
  viewport: { width: 320, height: 568 },
  permissions: ['camera'],
  launchOptions: {
    executablePath: findChromium(),
    args: ['--use-fake-ui-for-media-stream', '--use-fake-device-for-media-stream'],
  },
});

/** Collects accessibility faults: each call of `note` adds those of the page that is shown. */
function notebook(page: Page) {
  // Only pages with faults get a key, which is why the tests can compare with {}. A second faulty
  // note under the same name would replace the first, so names have to differ.
  const faults: Record<string, string[]> = {};
  const note = async (name: string) => {
    const found = await findFaults(page);
    if (!(await page.title())) found.push('no title');
    // No page may be wider than the phone.
    const width = await page.evaluate(() => document.documentElement.scrollWidth);
    // The limit equals the viewport width set above, and both have to change together. A page that
    // needs 340 pixels is recorded as "340 px wide".
    if (width > 320) found.push(`${width} px wide`);
    if (found.length > 0) faults[name] = found;
  };
  return { faults, note };
}

/** The selector of a button that opens a sheet or a dialog, for some pages. */
const OPENERS: Record<string, string> = {
  'wallet/tabs': 'w-home-page header button >> nth=0',
  'wallet/home-create-wallet': 'w-mnemonic-choice button >> nth=1',
  'wallet/mnemonic/manage-identity-wallet': 'w-management-rows button >> nth=0',
  'wallet/mnemonic/home-transfer': 'w-fee-chooser button',
  mint: 'common-select-wallet-component button >> nth=0',
  invite: 'common-page footer button >> nth=0',
};

test('every page is accessible on a small phone, and has a title', async ({ page }) => {
  await allowSteering(page);
  await createWallet(page);
  const wallet = await readWallet(page, 'Ravelin');
  const { faults, note } = notebook(page);
  await note('the tabs');
  await switchLock(page, false); // otherwise, some pages would lead to the lock
  // Pages with a parameter in their address are opened by other apps, and tested with those requests.
  const addresses = (await pageAddresses()).filter((address) => !address.includes(':'));
  // With an empty or badly shortened list the loop would check little or nothing and still pass.
  expect(addresses.length).toBeGreaterThan(50);
  for (const address of addresses) {
    await test.step(address, async () => {
      await openPage(page, address, wallet);
      await note(address);
      const opener = OPENERS[address];
      // This leaves only the step of this address; the loop goes on with the next one.
      if (!opener) return;
      const overlay = page.getByRole('dialog');
      await page.locator(opener).click();
      await expect(overlay).toBeVisible();
      // The label makes a key of its own, so faults of the overlay don't overwrite those of the
      // page beneath it.
      await note(`${address}, ${await overlay.getAttribute('aria-label')}`);
      await page.keyboard.press('Escape');
      // This also proves that Escape closes the overlay, before the next address is opened.
      await expect(overlay).toHaveCount(0);
    });
  }
  expect(faults).toEqual({});
});

test('a long balance and an address are each read out and copied as one text', async ({ page }) => {
  await allowSteering(page);
  await page.route('**/address/asset', async (route) => {
    const reply = await route.fetch();
    // With eight decimals, 123456712345678 is shown as 1,234,567.12345678. The route is set up
    // before the wallet exists, so the first balance that arrives is already the long one.
    await route.fulfill({ body: (await reply.text()).replaceAll('100000000000', '123456712345678') });
  });
  await createWallet(page);
  const amount = '1,234,567.12345678';
  await expect(page.getByTestId('assets')).toContainText(amount);
  expect(await heardTexts(page)).toContain(amount);

  const wallet = await readWallet(page, 'Ravelin');
  await openPage(page, 'wallet/mnemonic/manage', wallet);
  const address = page.locator('w-manage-page').getByText(wallet.address);
  // The address is expected with a space between its characters, so that "c4o3" is spelled out as
  // "c 4 o 3" and not read as a word.
  expect(await heardTexts(page)).toContain([...wallet.address].join(' '));
  await address.selectText();
  // The spaces are only for listening: what a user selects and copies must be the plain address.
  expect(await page.evaluate(() => String(getSelection()))).toBe(wallet.address);
});

test('screen readers read out errors and the steps of a payment, and a busy button keeps the focus', async ({
  page,
}) => {
  const { faults, note } = notebook(page);
  await page.goto('/');
  await page.getByRole('button', { name: 'Create Wallet' }).click();
  await expect(page.getByRole('heading', { name: 'Create your wallet' })).toBeFocused();
  await page.getByRole('button', { name: 'Next' }).press('Enter');
  await expect(page.getByRole('textbox', { name: 'Wallet name' })).toBeFocused();
  await note('a form with nothing in it');

  await createWallet(page);
  await page.getByTestId('wallet').getByRole('button', { name: 'Transfer' }).click();
  await page.getByRole('textbox', { name: 'Receiving address' }).fill('c4o3iQ9zQcu1HVXZiJf8s9BQSQ3sdM8Jbq');
  await page.getByRole('textbox', { name: 'Amount' }).fill('1');
  // Kept in a constant because the focus has to return to this button when the sheet closes.
  const next = page.locator('w-home-transfer-page footer button');
  await next.click();
  const sheet = page.getByRole('dialog', { name: 'Payment Details' });
  await note('a payment');
  await sheet.getByRole('button', { name: 'Next' }).click();
  const password = sheet.getByRole('textbox', { name: 'Wallet password' });
  await expect(password).toBeFocused();
  // The prefix makes the password wrong whatever the constant holds.
  await password.fill(`not ${PASSWORD}`);
  await sheet.getByRole('button', { name: 'Confirm' }).click();
  await expect(sheet.getByRole('alert')).toHaveText('password input error');
  // If the button lost the focus while the password was being checked, a keyboard user would have
  // to find the way back into the sheet.
  await expect(sheet.getByRole('button', { name: 'Confirm' })).toBeFocused();
  await note('a wrong password');
  await page.keyboard.press('Escape');
  await expect(next).toBeFocused();
  expect(faults).toEqual({});
});
