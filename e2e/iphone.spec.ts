import { expect, test } from '@playwright/test';
import { signIn } from './support/locked-wallet';
import { createWallet, switchWallet } from './support/new-wallet';

/** Packaged apps on an iPhone have no service workers, so the loader starts the locale's build directly. */
test.beforeEach(async ({ page }) => {
  await page.addInitScript(() => Reflect.deleteProperty(Navigator.prototype, 'serviceWorker'));
  await page.route('**/loader.js', async (route) => {
    const reply = await route.fetch();
    await route.fulfill({ body: (await reply.text()).replace('capacitor:', 'http:'), response: reply });
  });
});

test('starts without a request router, finds all its files, and changes its language', async ({ page }) => {
  const missing: string[] = [];
  page.on('response', (reply) => {
    if (reply.status() === 404) missing.push(reply.url());
  });
  await createWallet(page);
  await switchWallet(page, 'RVLN');
  await page.getByTestId('wallet').getByRole('button', { name: 'Receive' }).click();
  const download = page.waitForEvent('download');
  await page.locator('w-home-receive-page').getByRole('button', { name: 'Save picture' }).click();
  await download;
  await page.locator('w-home-receive-page header button').first().click();

  await page.getByRole('tab', { name: 'Me' }).click();
  await page.getByText('Language').click();
  await page.getByRole('radio', { name: '简体中文' }).click();
  await page.getByRole('button', { name: 'Save' }).click();
  await expect(page.getByRole('tab', { name: '我的' })).toBeVisible();
  await page.goto('/');
  await signIn(page);
  await expect(page.getByRole('tab', { name: '我的' })).toBeVisible();
  expect(missing).toEqual([]);
});

test('the app starts again when the phone reloads it at the address of an inner page', async ({ page }) => {
  await createWallet(page);
  // The server inside the app answers with the root page if an address does not name a file.
  await page.route(/\/wallet\/tabs/, async (route) =>
    route.fulfill({ response: await route.fetch({ url: '/' }) }),
  );
  await page.reload();
  await signIn(page);
  await expect(page.locator('w-home-page')).toBeVisible();
});

test("follows the phone's own size of text", async ({ page }) => {
  // The test's browser has neither the property that identifies iPhones nor the font that reveals the text size.
  await page.addInitScript(() => {
    const { supports } = CSS;
    CSS.supports = (...rule: [string, string?]) =>
      rule[0] === '-webkit-touch-callout' || supports(...(rule as [string]));
  });
  await page.goto('/');
  const button = page.locator('w-mnemonic-page footer button').last();
  const { height } = (await button.boundingBox())!;
  await page.addStyleTag({ content: 'body > i { font-size: 26px }' });
  await expect.poll(async () => (await button.boundingBox())!.height).toBeGreaterThan(height);
});
