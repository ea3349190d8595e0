/*
 * Tests how the app starts: in which language, after which failures and with how many bytes. The
 * language comes from the browser until the user chooses one, which the tests do by a request to
 * the service worker through the page's global swc. Failures are made by routes of the browser
 * context, which a test removes again before it expects the app to recover. For the size, the
 * files that a start has loaded are requested once more, directly from the server.
 */
import { chromium, expect, test, type Page } from '@playwright/test';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { ServiceWorkerChannel } from '#shell/request-router/service-worker-channel';

declare const swc: ServiceWorkerChannel;

/** Expects the first page in this language, by the document's language and one of its texts. */
async function expectLocale(page: Page, locale: string): Promise<void> {
  await expect(page.locator('ravelin-app')).toBeVisible();
  await expect(page.locator('html')).toHaveAttribute('lang', locale);
  // Looks at a text as well, since the lang attribute alone does not prove that the page was
  // translated.
  await expect(page.locator('ravelin-app')).toContainText(
    { 'en-US': 'Create Wallet', 'zh-Hant': '創建錢包', 'zh-Hans': '创建钱包' }[locale] ?? '?',
  );
}

for (const [tag, locale] of [
  ['en-US', 'en-US'],
  ['zh-TW', 'zh-Hant'],
  ['zh-CN', 'zh-Hans'],
] as const) {
  // Options such as the locale hold for a whole group, so each language needs a group of its own.
  test.describe(tag, () => {
    test.use({ locale: tag });

    test(`starts in ${locale}, also when an inner page is reloaded`, async ({ page }) => {
      await page.goto('/');
      await expectLocale(page, locale);
      await page.goto('/wallet/tabs');
      await expectLocale(page, locale);
    });
  });
}

test('a chosen language stays, also after a restart of the browser', async ({ baseURL, launchOptions }) => {
  // Normal test contexts start empty and leave nothing behind. A profile in a folder outlives the
  // browser, so the second start can find the choice of the first.
  const profile = await mkdtemp(join(tmpdir(), 'ravelin-'));
  const open = async () => {
    const browser = await chromium.launchPersistentContext(profile, {
      ...launchOptions,
      baseURL,
      locale: 'en-US',
    });
    const page = await browser.newPage();
    await page.goto('/');
    return { browser, page };
  };
  try {
    const first = await open();
    await expectLocale(first.page, 'en-US');
    // The answer is the language that is really used: zh-Hant-HK becomes zh-Hant.
    expect(await first.page.evaluate(() => swc.request('set-lang', 'zh-Hant-HK'))).toBe('zh-Hant');
    expect(await first.page.evaluate(() => swc.request('get-version'))).toMatch(/^\d+\.\d+\.\d+$/);
    // JavaScript objects inherit a property of this name, so a careless lookup in a table of
    // commands would find something. The reason is caught inside the page, so that it arrives here
    // as the plain string.
    const refused = first.page.evaluate(() => swc.request('constructor').catch((reason: unknown) => reason));
    expect(await refused).toBe('unknown cmd: constructor');
    await first.page.reload();
    await expectLocale(first.page, 'zh-Hant');
    const file = await first.page.evaluate(async () => (await fetch('/index.html')).text());
    expect(file).toContain('lang="zh-Hant"'); // the path means the file of the chosen language
    // Two browsers cannot use one profile at the same time. Both start with en-US, so Chinese in
    // the second can only come from the stored choice.
    await first.browser.close();

    const second = await open();
    await expectLocale(second.page, 'zh-Hant');
    await second.browser.close();
  } finally {
    await rm(profile, { recursive: true, force: true });
  }
});

test('recovers from files that are missing for a moment, or were replaced by a new release', async ({
  page,
  context,
}) => {
  const missing = async (files: string) => {
    await context.route(files, (route) => route.fulfill({ status: 404 }));
    return () => context.unroute(files);
  };
  // Pretend that the page is of another version than the site.
  await page.addInitScript(() => Object.defineProperty(globalThis, 'APP_VERSION', { value: '9.0.0' }));
  // Only the first request for each of these files fails; the next one gets through.
  for (const file of ['**/loader.js', '**/service-worker.js']) {
    await context.route(file, (route) => route.fulfill({ status: 404 }), { times: 1 });
  }
  const restoreMain = await missing('**/main-*.js');
  await page.goto('/');
  await expect(page.getByText('Trying again')).toBeVisible();
  await restoreMain();
  await expectLocale(page, 'en-US');

  const restore = await missing('**/*.js');
  const create = page.locator('w-mnemonic-page footer button').first();
  await create.click();
  await expect(page.getByRole('dialog')).toContainText('can only be opened after a restart');
  // The files have to be back before the restart, which loads the app anew.
  await restore();
  await page.getByRole('dialog').getByRole('button', { name: 'Restart' }).click();
  await expect(page.getByRole('dialog')).toHaveCount(0);
  await create.click();
  await expect(page.locator('w-mnemonic-create-wallet-page')).toBeVisible();
});

test('offers a restart if a page cannot be loaded again: some browsers never request a lost file again', async ({
  page,
  context,
}) => {
  await page.goto('/');
  await expectLocale(page, 'en-US');
  // Lets the files that the start loads by itself arrive, before further scripts are cut off.
  await page.waitForLoadState('networkidle');
  await context.route('**/*.js', (route) => route.abort());
  const create = page.locator('w-mnemonic-page footer button').first();
  const dialog = page.getByRole('dialog');
  // While this file cannot be reached either, the app blames the connection and offers no restart.
  // Once it can be reached and scripts still fail, the dialog appears.
  await context.route('**/metadata.json', (route) => route.abort());
  for (let time = 0; time < 2; time++) {
    await create.click();
    await expect(page.getByText('Please check your connection')).toBeVisible();
    // Waits until the message is gone, so that the second round cannot mistake the old one for its
    // own.
    await expect(page.getByText('Please check your connection')).toBeHidden();
  }
  await expect(dialog).toHaveCount(0);

  await context.unroute('**/metadata.json');
  await create.click();
  await expect(dialog).toContainText('can only be opened after a restart');
  await context.unroute('**/*.js');
  await dialog.getByRole('button', { name: 'Restart' }).click();
  await expect(dialog).toHaveCount(0);
  await create.click();
  await expect(page.locator('w-mnemonic-create-wallet-page')).toBeVisible();
});

test('the first page and all its files have at most 250 kB over the wire', async ({ page, request }) => {
  await page.goto('/');
  await expectLocale(page, 'en-US');
  await page.waitForLoadState('networkidle');
  // The document itself is not among the resource entries, which is why /index.html is added
  // below. Requests to the operator are left out, as they are data and not files of the app.
  const paths = await page.evaluate(() =>
    performance
      .getEntriesByType('resource')
      .map(({ name }) => new URL(name))
      .filter(({ origin }) => origin === location.origin)
      .map(({ pathname }) => pathname)
      .filter((path) => !path.startsWith('/operator/')),
  );
  expect(paths.length).toBeGreaterThan(2);
  // The request router decompresses files, so ask the server directly for the size that it sent.
  const sizes = ['/index.html', ...paths].map(async (path) => {
    // Paths outside the two shared folders are files of a language: /main.js is requested as
    // /locales/en-US/main.js.
    const reply = await request.get(/^\/(assets|locales)\//.test(path) ? path : `/locales/en-US${path}`, {
      headers: { 'accept-encoding': 'br' },
    });
    expect(reply.ok(), path).toBe(true);
    // Without a content-length, the decompressed body is measured, which is usually larger than
    // what was sent.
    return Number(reply.headers()['content-length'] ?? (await reply.body()).length);
  });
  const bytes = (await Promise.all(sizes)).reduce((sum, size) => sum + size);
  expect(bytes).toBeLessThan(250_000);
});
