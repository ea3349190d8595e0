import { expect, type Page } from '@playwright/test';
import { createWallet, PASSWORD } from './new-wallet';

/**
 * Makes the app believe that it was in the background for `absence` milliseconds. Then taps the button at once, if its
 * selector is given.
 */
export async function leaveFor(page: Page, absence: number, button = ''): Promise<void> {
  await page.evaluate(
    ([absence, button]) => {
      const show = (isHidden: boolean) => {
        Object.defineProperty(document, 'hidden', { value: isHidden, configurable: true });
        document.dispatchEvent(new Event('visibilitychange'));
      };
      show(true);
      const { now } = Date;
      Date.now = () => now() + absence;
      show(false);
      document.querySelector<HTMLElement>(button || 'none')?.click();
    },
    [absence, button] as const,
  );
}

/** Enters the password on the sign-in page. */
export async function enterPassword(page: Page, password: string): Promise<void> {
  const signIn = page.locator('w-wallet-sign-in-page');
  await signIn.locator('input:not([type=checkbox])').fill(password);
  await signIn.locator('footer button').click();
}

/** Makes a wallet and switches its lock on. */
export async function createLockedWallet(page: Page, address?: string): Promise<void> {
  await createWallet(page, address);
  await page.getByRole('tab', { name: 'Me' }).click();
  await page.getByText('Application lock').click();
  await page.getByText('Wallet password').click();
  await enterPassword(page, PASSWORD);
  // The setting is stored before the switch shows it.
  await expect(page.getByRole('switch', { name: 'Wallet password' })).toBeChecked();
  await expect(page.locator('w-wallet-sign-in-page')).toHaveCount(0);
}
