import { expect, type Page } from '@playwright/test';
import { PASSWORD } from './new-wallet';

/**
 * Makes the app in a browser believe that it was in the background for `absence` milliseconds. Then taps the button at
 * once, if its selector is given.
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

/** Signs in after a start of the app, in any language. */
export async function signIn(page: Page): Promise<void> {
  await enterPassword(page, PASSWORD);
  await page.waitForURL(/\/wallet\/tabs/);
}

/** Switches the lock on or off, from the tabs. Stays on the page "Application lock". */
export async function switchLock(page: Page, isOn: boolean): Promise<void> {
  await page.getByRole('tab', { name: 'Me' }).click();
  await page.getByText('Application lock').click();
  const lock = page.getByRole('switch', { name: 'Wallet password' });
  await expect(lock).toBeChecked({ checked: !isOn });
  await lock.click();
  await enterPassword(page, PASSWORD);
  // The setting is stored before the switch shows it.
  await expect(lock).toBeChecked({ checked: isOn });
  await expect(page.locator('w-wallet-sign-in-page')).toHaveCount(0);
}
