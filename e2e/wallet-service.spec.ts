/*
 * Drives the app's wallet services through `window.app` in a browser page and compares what they
 * return with what they keep in storage. The test creates a wallet, loads the page again, imports
 * a second wallet, signs out and loads once more. Each load drops the page's memory but keeps the
 * databases of the browser context, so each stage depends on what the one before it stored.
 */
import { expect, test, type Page } from '@playwright/test';
import { chainTable } from '#chains/vocabulary/chain-table';
import { SITE_PORT } from '../playwright.config';
import { servePage } from './support/page-bundle';
import { readRaw } from './support/stored-values';
import type {} from './support/wallet-service-page';

let site: Awaited<ReturnType<typeof servePage>>;
test.beforeAll(async () => void (site = await servePage('e2e/support/wallet-service-page.ts')));
test.afterAll(() => site.close());

/** The chains on which a new identity wallet gets an address. */
const served = Object.values(chainTable).filter(({ registry }) => registry === 'both');

const mnemonic = 'legal winner thank year wave sausage worth useful legal winner thank yellow';
const importedKey = '4c0883a69102937d6231471b5dbb6204fe5129617082792ae468d01a3f362318';
const identity = { name: 'Me', mnemonic, password: 'my password', passwordTips: '' };

/** Starts the app's services. The local operator answers on the page's own origin. */
async function start(page: Page): Promise<void> {
  // Register this before `goto`, or requests made while the page loads would miss it. Only the
  // port changes; path and query stay.
  await page.route('**/operator/**', (route) => {
    const url = new URL(route.request().url());
    url.port = String(SITE_PORT);
    return route.continue({ url: url.href });
  });
  await page.goto(site.url);
  await page.waitForFunction(() => 'app' in window);
}

test('a wallet is still there after a restart, and a sign-out leaves nothing of it', async ({ page }) => {
  await page.clock.install();
  await start(page);
  await page.evaluate((identity) => window.app.wallet.createMainWallet(identity), identity);

  await start(page);
  const found = await page.evaluate(async (importPhrase) => {
    const { wallet, chains, wallets } = window.app;
    const { name, chainList, lastWalletActivate } = await wallet.getMainWalletInfo();
    const { chain, address, addressKey, symbol } = lastWalletActivate;
    await wallet.getActivateWalletAssets();
    const ethereum = chains.getChainInfo('Ethereum');
    const imported = await wallet.createNotMainWallet('Ethereum-ETH', {
      name: 'Second',
      chain: ethereum.chain,
      symbol: ethereum.symbol,
      coinId: ethereum.coinId,
      notMainWalletKey: 'Ethereum-ETH',
      importPhrase,
      importType: 'privateKey',
      password: 'another',
    });
    return {
      name,
      imported,
      chains: chainList.length,
      shown: chains.getChainBalanceSubject(chain).value[address][symbol],
      stored: (await wallets.getChainAddressInfo(addressKey)).assets[0].amount,
    };
  }, importedKey);
  expect(found).toMatchObject({ name: 'Me', chains: served.length, shown: found.stored });
  // Two equal zeros would pass the comparison above, so this makes sure that a balance has
  // arrived.
  expect(Number(found.stored)).toBeGreaterThan(0);
  expect(found.imported).toBe('0x2c7536E3605D9C16a7a3D7b1898e529396a65c23');
  const raw = await readRaw(page);
  // Comparing the filtered list, not a boolean, makes a failure name the secrets that were found.
  expect([mnemonic, importedKey, 'my password', 'another'].filter((secret) => raw.includes(secret))).toEqual(
    [],
  );

  // The refresh is not awaited, so the sign-out overlaps with it. A late result could otherwise
  // write wallet data back after the databases were cleared.
  await page.evaluate(async () => {
    const { wallet } = window.app;
    void wallet.getActivateWalletAssets();
    await wallet.mainWalletSignOut();
  });
  expect(await readRaw(page, 'wallet-idb', 'kyvo-idb')).toBe('');
  // The clock installed at the start fires the timers of the next minute without a real wait. The
  // second read must match the first.
  await page.clock.runFor(60_000);
  expect(await readRaw(page, 'wallet-idb', 'kyvo-idb')).toBe('');

  await start(page);
  expect(await page.evaluate(() => window.app.wallet.initMainWallet())).toBe(false);
});
