import { expect, test } from '@playwright/test';
import { createWallet } from './support/new-wallet';
import { actAsPhone } from './support/phone-bridge';

test('starts on a phone, ends the splash screen, and finds its wallet again', async ({ page }) => {
  const faults: string[] = [];
  page.on('pageerror', (error) => faults.push(error.message));
  page.on('console', (message) => {
    // A release that is tried out here does not reach its servers.
    const isOffline = message.text().startsWith('Failed to load resource: net::');
    if (message.type() === 'error' && !isOffline) faults.push(message.text());
  });
  const calls = await actAsPhone(page);

  await page.goto('/');
  await expect(page.locator('w-mnemonic-page')).toBeVisible();
  await expect.poll(() => calls).toContain('SplashScreen.hide');
  await createWallet(page);

  calls.length = 0;
  await page.goto('/');
  await expect(page.locator('w-home-page')).toBeVisible();
  await expect.poll(() => calls).toContain('SplashScreen.hide');
  expect(faults).toEqual([]);
});
