/*
 * Plays a user's whole visit in WebKit: create a wallet, send a payment, change the language,
 * reload and sign in again. The same steps run against two sites, and each test opens its own page
 * and closes it at the end. All tests are skipped where WebKit is not installed.
 */
import { test } from '@playwright/test';
import { SITE_PORT } from '../playwright.config';
import { hasWebKit } from '../tools/webkit';
import { PASSWORD } from './support/new-wallet';
import { startPackedSite } from './support/packed-site';
import { WebKitPage } from './support/webkit';

test.skip(!hasWebKit(), 'WebKit is not installed');

/** Tests what engines do differently: keys, databases, sheets, sliding pages, and files that differ by language. */
async function useWallet(page: WebKitPage, url: string): Promise<void> {
  await page.goTo(url);
  await page.click('w-mnemonic-page footer button');
  // The first field appears last, so fill it in last.
  const fields = ['Anna', PASSWORD, PASSWORD, 'from a comic'].entries();
  // `entries()` pairs each value with its place before the order is reversed, so the places run 3,
  // 2, 1, 0 and each value still reaches its own field.
  for (const [place, value] of [...fields].reverse())
    await page.type('w-wallet-form input:not([type=checkbox])', value, place);
  await page.click('w-agreement-box input');
  await page.click('w-mnemonic-create-wallet-page footer button');
  await page.click('w-mnemonic-backup-tips-page footer button', '', 1);
  await page.click('common-confirm-footer button', '', 1);

  await page.click('[data-testid=wallet] button', 'Transfer');
  await page.type('w-home-transfer-page textarea', 'c9Xt2E1sGkFxxmWuTW68B5C5HiJn14FPAt');
  await page.type('w-home-transfer-page w-form-field input', '1');
  await page.click('w-home-transfer-page footer button');
  await page.click('w-payment-steps footer button');
  await page.type('w-payment-steps input', PASSWORD);
  await page.click('w-payment-steps footer button');
  await page.see('output.toast', 'Transaction sent successfully');
  await page.click('w-home-token-details-page header button');

  await page.click('[role=tab][aria-label=Me]');
  await page.click('w-mime-page button', 'Language');
  await page.click('w-mime-language [role=radio]', '简体中文');
  await page.click('w-mime-language button', 'Save');
  await page.see('[role=tab][aria-label=我的]');
  // The reload discards the page's memory, so the password is needed again. The Chinese label
  // afterwards shows that the language was stored.
  await page.reload();
  await page.type('w-wallet-sign-in-page input:not([type=checkbox])', PASSWORD);
  await page.click('w-wallet-sign-in-page footer button');
  await page.see('[role=tab][aria-label=我的]');
}

// The first site is already being served, so its `stop` does nothing; the second is started inside
// the test and has to be stopped there.
for (const [where, start] of [
  ['Safari', async () => ({ url: `http://localhost:${SITE_PORT}`, stop: () => undefined })],
  ["an iPhone's app", () => startPackedSite(SITE_PORT)],
] as const) {
  test(`a wallet works in ${where}`, async () => {
    const site = await start();
    const page = await WebKitPage.open();
    // A failed step must still release the browser page and the port, which the next test may
    // need.
    try {
      await useWallet(page, site.url);
    } finally {
      await page.close();
      site.stop();
    }
  });
}
