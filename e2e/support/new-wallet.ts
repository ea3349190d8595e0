import { expect, type Page } from '@playwright/test';
import type { Switches } from '#operator/switches';
import { inDatabase } from './stored-values';

export const PASSWORD = 'correct-horse-battery';

/** Fills in the form that creates or restores the identity wallet. */
export async function fillWalletForm(page: Page): Promise<void> {
  const fields = page.locator('w-wallet-form input:not([type=checkbox])');
  await expect(fields).toHaveCount(4); // the first field appears last
  for (const [index, value] of ['Anna', PASSWORD, PASSWORD, 'from a comic'].entries()) {
    await fields.nth(index).fill(value);
  }
  await page.locator('w-agreement-box').getByRole('checkbox').check();
}

/** Restores the identity wallet, from the page that asks for its phrase to the tabs. */
export async function enterPhrase(page: Page, phrase: string): Promise<void> {
  await page.locator('w-mnemonic-recover-wallet-page textarea').fill(phrase);
  await fillWalletForm(page);
  await page.locator('w-mnemonic-recover-wallet-page footer button').click();
  await page.waitForURL(/\/wallet\/tabs/);
}

/** Creates a wallet, from the first page to the tabs, in any language. The phrase is not backed up. */
export async function createWallet(page: Page, address = '/'): Promise<void> {
  await page.goto(address);
  await page.locator('w-mnemonic-page footer button').first().click();
  await fillWalletForm(page);
  await page.locator('w-mnemonic-create-wallet-page footer button').click();
  await page.locator('w-mnemonic-backup-tips-page footer button').nth(1).click();
  await page.locator('common-confirm-footer button').nth(1).click();
  await page.waitForURL(/\/wallet\/tabs/);
}

/** Chooses a chain on the page that adds a wallet. The page before may also have buttons with the chain's name. */
export async function chooseChain(page: Page, chain: string): Promise<void> {
  const chains = page.locator('w-home-add-wallets-page');
  await chains.getByRole('button', { name: new RegExp(chain) }).click();
}

/**
 * Switches to another wallet in the Wallet tab. Looks for the name only at the beginning of an entry: an address may
 * contain the same letters.
 */
export async function switchWallet(page: Page, wallet: string): Promise<void> {
  await page.locator('w-home-page header button').first().click();
  const list = page.locator('w-home-wallet-list');
  await list.getByRole('button', { name: new RegExp(`^${wallet}`) }).click();
  await expect(page.getByTestId('wallet').getByRole('heading')).toHaveText(wallet);
}

/**
 * Replaces an address in the wallet's records, as a thief who can write to the browser's storage could.
 * @param path leads from the stored record to the one with the address
 */
export async function replaceAddress(
  page: Page,
  table: string,
  key: string,
  path: readonly string[],
  address: string,
): Promise<void> {
  await inDatabase(
    page,
    'wallet-idb',
    async (database, [table, key, path, address]) => {
      const { store, done } = database.transaction(table, 'readwrite');
      const stored = await store.get(key);
      path.reduce((record, name) => record[name], stored).address = address;
      await store.put(stored, key);
      await done;
    },
    [table, key, path, address] as const,
  );
}

/** Makes the operator simulate these faults for all pages of this browser context, until the next call. */
export async function setTroubles(page: Page, switches: Switches): Promise<void> {
  const value = encodeURIComponent(JSON.stringify(switches));
  await page.context().addCookies([{ name: 'operator-switches', value, url: new URL(page.url()).origin }]);
}

/**
 * Holds back the hashing of passwords and phrases until the returned function is called. An attribute of the page's
 * root shows that it waits.
 */
export async function pauseHashing(page: Page): Promise<() => Promise<void>> {
  await page.evaluate(() => {
    const { deriveBits } = SubtleCrypto.prototype;
    const resumed = new Promise<void>((resumeHashing) => Object.assign(globalThis, { resumeHashing }));
    SubtleCrypto.prototype.deriveBits = async function (...key) {
      document.documentElement.dataset['hashing'] = 'paused';
      await resumed;
      return deriveBits.apply(this, key);
    };
  });
  return () => page.evaluate(() => (globalThis as unknown as { resumeHashing(): void }).resumeHashing());
}
