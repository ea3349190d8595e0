/*
 * Runs the wallet in a browser page that plays a phone. A test makes a phone object, hands it to
 * actAsPhone before the app is opened, and then steers the app by changing that object between
 * page loads. The calls array that actAsPhone returns keeps filling while the app runs, so tests
 * poll it and empty it before a step whose calls they want to tell apart. Loading the page again
 * stands for starting the app again with the wallet already created.
 */
import { expect, test } from '@playwright/test';
import { phone } from '#wallet/testing/phone';
import { enterPassword, switchLock } from './support/locked-wallet';
import { createWallet, PASSWORD } from './support/new-wallet';
import { actAsPhone, sendEvent } from './support/phone-bridge';

test('starts on a phone, hides the splash screen, shares a poster, and finds its wallet again', async ({
  page,
}) => {
  // Filled by the two listeners below and compared once, after the second start. Errors during the
  // locked starts that follow do not count.
  const faults: string[] = [];
  page.on('pageerror', (error) => faults.push(error.message));
  page.on('console', (message) => {
    // If somebody tests a release build, its servers cannot be reached from here.
    const isOffline = message.text().startsWith('Failed to load resource: net::');
    if (message.type() === 'error' && !isOffline) faults.push(message.text());
  });
  const own = phone();
  const calls = await actAsPhone(page, own);
  // The phone's web view is old, and lacks these functions.
  await page.addInitScript(() => {
    // Init scripts run before the page's own scripts on every load, so the functions are also
    // missing after the later page.goto calls. A row holds the owner first, then the names to
    // delete from it.
    for (const [owner, ...names] of [
      [HTMLElement.prototype, 'popover', 'showPopover'],
      [Element.prototype, 'checkVisibility'],
      [URL, 'canParse'],
      [AbortSignal, 'timeout'],
      [Array.prototype, 'toReversed', 'toSorted', 'toSpliced', 'with'],
    ] as const)
      for (const name of names) Reflect.deleteProperty(owner, name);
  });

  await page.goto('/');
  await expect(page.locator('w-mnemonic-page')).toBeVisible();
  await expect.poll(() => calls).toContain('SplashScreen.hide');
  await createWallet(page);
  await page.getByTestId('wallet').getByRole('button', { name: 'Receive' }).click();
  const receive = page.locator('w-home-receive-page');
  await receive.getByRole('button', { name: 'Copy' }).click();
  await expect(page.locator('output.toast')).toHaveText('Copy success');
  for (const [button, message] of [
    ['Share', 'Shared Successfully'],
    ['Save picture', 'Saved Successfully'],
  ] as const) {
    await receive.getByRole('button', { name: button }).click();
    await expect.poll(() => calls).toContain(message);
  }

  // Emptied in place, because the phone bridge fills this same array. Without this, the
  // SplashScreen.hide of the first start would satisfy the check below.
  calls.length = 0;
  await page.goto('/');
  await expect(page.locator('w-home-page')).toBeVisible();
  await expect.poll(() => calls).toContain('SplashScreen.hide');
  expect(faults).toEqual([]);

  // The phone does not return the key. After three failures, the app offers to restore the wallet.
  own.isLocked = true;
  await page.goto('/');
  // The start itself is the first failure, and the two clicks make it three.
  await page.getByRole('button', { name: 'Try again' }).click();
  await page.getByRole('button', { name: 'Try again' }).click();
  await expect(page.getByRole('button', { name: 'Restore from the mnemonic' })).toBeVisible();
});

test('users can try again after a badly read fingerprint; fingerprints added later do not open the wallet', async ({
  page,
}) => {
  const own = phone();
  await actAsPhone(page, own);
  await createWallet(page);
  await switchLock(page, true);
  const byFinger = page.getByRole('switch', { name: 'Fingerprint' });
  await byFinger.click();
  await expect(byFinger).toBeChecked();

  own.finger = 'wet';
  await page.goto('/');
  await expect(page.getByText('Fingerprint verification failed')).toBeVisible();
  own.finger = 'own';
  await page.getByRole('button', { name: 'Try again' }).click();
  await expect(page.getByTestId('assets')).toBeVisible();

  // The new finger is added to those the phone knows before it is used, so this is not a failed
  // reading like the wet finger above.
  own.fingers.push('of a thief');
  own.finger = 'of a thief';
  await page.goto('/');
  await expect(page.getByText('The fingerprints on this phone have changed')).toBeVisible();
  await page.getByRole('dialog').getByRole('button').click();
  await enterPassword(page, PASSWORD);
  await page.getByRole('tab', { name: 'Me' }).click();
  await page.getByText('Application lock').click();
  await expect(page.getByRole('switch', { name: 'Wallet password' })).toBeChecked();
  // Only the fingerprint is switched off; the password lock stays on.
  await expect(byFinger).not.toBeChecked();
});

test('a returning app scans the face only once it is active: iPhones refuse that earlier', async ({
  page,
}) => {
  const own = phone();
  const calls = await actAsPhone(page, own);
  await createWallet(page);
  await switchLock(page, true);
  const byFinger = page.getByRole('switch', { name: 'Fingerprint' });
  await byFinger.click();
  await expect(byFinger).toBeChecked();

  calls.length = 0;
  own.isActive = false;
  await sendEvent(page, 'App.pause');
  // Puts the page's clock one hour ahead (3,600,000 ms) between pause and resume. The old function
  // is taken out first, or the new one would call itself without end.
  await page.evaluate(() => {
    const { now } = Date;
    Date.now = () => now() + 3_600_000;
  });
  await sendEvent(page, 'App.resume');
  await expect(page.locator('w-wallet-sign-in-page')).toBeVisible();
  await expect.poll(() => calls).toContain('App.getState');
  // Set before the event, so that an app that asks for its state again gets an answer that agrees
  // with the event.
  own.isActive = true;
  await sendEvent(page, 'App.appStateChange', { isActive: true });
  await expect(byFinger).toBeVisible();
});
