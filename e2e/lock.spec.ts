/*
 * Checks that the lock covers the app after an absence of more than a minute until the password is
 * entered, and that wallets which cannot be opened can be restored or given up. The lock tests
 * move the clock, let work start or finish behind the sign-in page, and look for its effect after
 * the unlocking. The others spoil, delete or refuse the stored data and then start the app again,
 * because it has to meet the changed data at its start.
 */
import { expect, test, type Page } from '@playwright/test';
import { addressOf, createKeypair } from '#chain-core/model/accounts/account-keys';
import { findFaults } from './support/accessibility';
import { readWallet } from './support/all-pages';
import { enterPassword, leaveFor, signIn } from './support/locked-wallet';
import {
  chooseChain,
  createWallet,
  enterPhrase,
  pauseHashing,
  PASSWORD,
  switchWallet,
} from './support/new-wallet';
import { inDatabase } from './support/stored-values';

test('a locked wallet stays locked after a long absence, whatever is pressed', async ({ page }) => {
  // In this test the name stands for the page and hides the imported helper, which later tests
  // call.
  const signIn = page.locator('w-wallet-sign-in-page');
  await createWallet(page);
  await page.getByRole('tab', { name: 'Me' }).click();
  await page.getByText('Application lock').click();
  await expect(page.locator('w-application-lock')).toBeVisible();

  await leaveFor(page, -5_000); // the device corrects its clock
  await leaveFor(page, 59_000); // test builds lock after a minute
  // A count of zero passes at once, so the pause gives a wrong lock time to appear.
  await page.waitForTimeout(500);
  await expect(signIn).toHaveCount(0);

  await leaveFor(page, 61_000);
  await expect(signIn).toBeVisible();
  expect(await findFaults(page)).toEqual([]);
  // Being away again while locked must not put a second sign-in page on top; the count of 1 below
  // would fail.
  await leaveFor(page, 61_000);
  await page.goBack();
  await page.goBack();
  await page.keyboard.press('Escape');
  await enterPassword(page, 'wrong-password');
  await page.waitForTimeout(500);
  await expect(signIn).toHaveCount(1);
  await expect(page.locator('w-application-lock')).toBeHidden();

  await enterPassword(page, PASSWORD);
  await expect(page.locator('w-application-lock')).toBeVisible();
  await expect(signIn).toHaveCount(0);

  // The last argument names the page's header button. The lock must still be there half a second
  // later, so a navigation beneath it cannot take it away. After the password the tabs are
  // visible, not the lock settings.
  await leaveFor(page, 61_000, 'w-application-lock header button');
  await expect(signIn).toBeVisible();
  await page.waitForTimeout(500);
  await expect(signIn).toBeVisible();
  await enterPassword(page, PASSWORD);
  await expect(page.getByRole('tab', { name: 'Me' })).toBeVisible();
  await expect(signIn).toHaveCount(0);

  // A laptop sleeps with the app in front: the browser reports no absence, but the time has passed.
  await page.evaluate(() => {
    // Keeps the original function, because the replacement would otherwise call itself. Time runs
    // on, 61 seconds ahead, and no event tells the app, so the lock has to notice by reading the
    // clock.
    const { now } = Date;
    Date.now = () => now() + 61_000;
  });
  await expect(signIn).toBeVisible();
});

test('a page that finishes its work while the app is locked navigates only after the unlocking', async ({
  page,
}) => {
  await createWallet(page);
  await page.getByRole('tab', { name: 'Me' }).click();
  await page.getByText('Manage Wallets').click();
  await page.getByRole('button', { name: 'Add Wallet' }).click();
  await chooseChain(page, 'Pellor');
  await page.getByRole('button', { name: /^Mnemonic/ }).click();
  await page.locator('textarea').fill('a free secret');
  for (const index of [1, 2]) {
    await page.locator('w-wallet-form input:not([type=checkbox])').nth(index).fill(PASSWORD);
  }
  const submit = page.getByRole('button', { name: 'Import', exact: true });
  await expect(submit).toBeEnabled();
  // The hashing must be held before the import is submitted, or the import could finish ahead of
  // the lock. Resumed behind the sign-in page, it ends while the app is locked.
  const resume = await pauseHashing(page);
  await submit.click();
  await leaveFor(page, 61_000);
  await expect(page.locator('w-wallet-sign-in-page')).toBeVisible();
  await resume();
  await page.waitForTimeout(1000);
  await expect(page.locator('w-wallet-sign-in-page')).toBeVisible();

  await enterPassword(page, PASSWORD);
  await expect(page.locator('w-home-manage-wallets-page')).toContainText('PWZ-1');
});

test('a page asks its question only after the app is unlocked', async ({ page }) => {
  await createWallet(page);
  await page.getByRole('button', { name: 'Transfer' }).click();
  const transfer = page.locator('w-home-transfer-page');
  const fields = transfer.locator('w-form-field').getByRole('textbox');
  await fields.nth(0).fill(addressOf(createKeypair('a friend').publicKey, 'c'));
  await fields.nth(1).fill('1');
  const requests = '**/operator/wallet/**';
  const asked = page.waitForRequest(requests);
  // A handler that does nothing leaves the request open, so the answer cannot come before the lock
  // is in place.
  await page.route(requests, () => {});
  await transfer.locator('footer button').click();
  await asked;
  await leaveFor(page, 61_000);
  await expect(page.locator('w-wallet-sign-in-page')).toBeVisible();
  await page.unroute(requests); // the answers come
  await page.waitForTimeout(1000);
  await expect(page.getByRole('dialog')).toHaveCount(0);

  // The lock's own page may open dialogs.
  await page.getByRole('button', { name: 'Forgot your password?' }).click();
  await page.getByRole('dialog').getByRole('button', { name: 'Cancel' }).click();
  await enterPassword(page, PASSWORD);
  await expect(page.getByRole('dialog')).toContainText('Payment Details');
});

/** Deletes databases while the app is closed. */
async function deleteDatabases(page: Page, ...names: string[]): Promise<void> {
  // An open connection blocks the deletion of a database, so the app has to be gone first. The
  // databases belong to the origin, which a blank page lacks, hence the second address.
  await page.goto('about:blank');
  await page.goto('/assets/images/logo.svg'); // the app's origin without the app
  await page.evaluate(async (names) => {
    for (const name of names) {
      await new Promise((resolve, reject) => {
        const request = indexedDB.deleteDatabase(name);
        request.onsuccess = resolve;
        request.onerror = reject;
      });
    }
  }, names);
  await page.goto('/');
}

/** Changes the phrase in all records of these stores, as a failing disk could. */
async function damagePhrase(page: Page, ...stores: string[]): Promise<void> {
  await inDatabase(
    page,
    'wallet-idb',
    async (database, stores) => {
      const change = database.transaction(stores, 'readwrite');
      for (const store of stores) {
        for await (const cursor of change.objectStore(store)) {
          // Flips the lowest bit of the first byte, for example 7 to 6; a second flip of the same
          // byte would undo it. The cursor hands out the same object until it moves on, so update
          // stores the change made in place.
          cursor.value.mnemonic.data[0] ^= 1;
          await cursor.update(cursor.value);
        }
      }
      // Leaving the page before the commit could lose the change.
      await change.done;
    },
    stores,
  );
  await page.goto('/');
}

test('an unreadable wallet can be deleted only with its phrase, unless its data key is lost', async ({
  page,
}) => {
  await createWallet(page);
  const restore = page.getByRole('button', { name: 'Restore from the mnemonic' });
  await page.addInitScript(() => {
    // The flag lives in sessionStorage, which outlasts a reload, so the refusal can be switched on
    // and off between starts. The wrapper is a plain function because open needs the factory as
    // its this.
    const { open } = IDBFactory.prototype;
    IDBFactory.prototype.open = function (name, ...version) {
      if (name === 'secure-keys' && sessionStorage.getItem('refuses')) throw new Error('Not now');
      return open.call(this, name, ...version);
    };
  });
  await page.evaluate(() => sessionStorage.setItem('refuses', 'true'));
  await page.goto('/');
  // The start itself was the first failure, so the loop presses for failures 1 and 2, and the way
  // to restore is taken after the third.
  for (let failures = 1; failures < 3; failures++) {
    await page.getByRole('button', { name: 'Try again' }).click();
  }
  await restore.click();
  const dialog = page.getByRole('dialog');
  await dialog.getByRole('textbox').fill(`${'abandon '.repeat(11)}about`);
  await expect(dialog).toContainText('Mnemonic input error');
  // Eleven words are unfinished input, so the error must wait until the button is pressed. The
  // forced click skips the wait for an enabled button.
  await dialog.getByRole('textbox').fill('abandon '.repeat(11));
  await expect(dialog).not.toContainText('Mnemonic input error');
  await dialog.getByRole('button', { name: 'Confirm' }).click({ force: true });
  await expect(dialog).toContainText('Mnemonic input error');
  await page.evaluate(() => sessionStorage.clear());
  await page.goto('/');
  await signIn(page);
  await expect(page.getByTestId('wallet')).toBeVisible();

  // With this store alone damaged the wallet still opens, because the phrase is also kept in
  // chainAddress. Once both are damaged the password no longer helps, and the way out asks for the
  // phrase.
  await damagePhrase(page, 'walleter');
  await signIn(page);
  await expect(page.getByTestId('wallet')).toBeVisible();
  await damagePhrase(page, 'walleter', 'chainAddress');
  await enterPassword(page, PASSWORD);
  await expect(page.getByText('Its data is damaged')).toBeVisible();
  await restore.click();
  await expect(page.getByRole('dialog')).toContainText('Enter the mnemonic of your identity wallet');

  await deleteDatabases(page, 'secure-keys');
  await expect(page.getByText('The wallets on this device can no longer be read')).toBeVisible();
  expect(await findFaults(page)).toEqual([]);
  await page.getByRole('button', { name: 'Try again' }).click();
  await restore.click();
  // Cancelling must change nothing: the same choice is there after the reload. This time no phrase
  // is asked for, because without the data key there is nothing to compare it with.
  await page.getByRole('button', { name: 'Cancel', exact: true }).click();
  await page.reload();
  await restore.click();
  await page.getByRole('button', { name: 'Confirm', exact: true }).click();

  const phrase =
    'abandon abandon abandon abandon abandon abandon abandon abandon abandon abandon abandon about';
  await enterPhrase(page, phrase);

  // Even with all three databases gone, the app must tell this from a first start.
  await deleteDatabases(page, 'secure-keys', 'wallet-idb', 'kyvo-idb');
  await expect(page.getByText('data is gone from this device')).toBeVisible();
  await page.getByRole('button', { name: 'go to restore' }).click();
  await enterPhrase(page, phrase);
});

test('after forgetting the password, users with the phrase can start again; nobody else can delete the wallet', async ({
  page,
}) => {
  // Keyboards write the accent as part of the letter, the word list as a separate character.
  const phrase = `${'ábaco '.repeat(11)}abierto`;
  await page.goto('/');
  await page.locator('w-mnemonic-page footer button').last().click();
  await enterPhrase(page, phrase.normalize('NFC'));
  const identity = await readWallet(page, 'Ravelin');
  const add = async (way: RegExp) => {
    await page.getByRole('button', { name: 'Add wallet' }).click();
    await chooseChain(page, 'Ethereum');
    await page.getByRole('button', { name: way }).click();
  };
  const importKey = async () => {
    await add(/^Private Key/);
    await page.locator('textarea').fill('4c0883a69102937d6231471b5dbb6204fe5129617082792ae468d01a3f362318');
    for (const index of [1, 2]) {
      await page.locator('w-wallet-form input:not([type=checkbox])').nth(index).fill(PASSWORD);
    }
    await page.getByRole('button', { name: 'Import', exact: true }).click();
  };
  // This wallet becomes ETH-1 and the imported one ETH-2. The warning must set them apart: nobody
  // has written down the secret of the first, whereas the second can be imported again with its
  // key.
  await add(/^Create in one step/);
  await page.getByRole('button', { name: 'Enter my new wallet' }).click();
  await importKey();
  await expect(page.getByTestId('assets')).toBeVisible();
  await page.goto('/');

  const dialog = page.getByRole('dialog').last();
  const press = (name: string) => dialog.getByRole('button', { name }).click();
  const forget = () => page.getByRole('button', { name: 'Forgot your password?' }).click();
  await forget();
  await dialog.getByRole('textbox').fill(`${'zoo '.repeat(11)}wrong`);
  await expect(dialog).toContainText('Mnemonic input error');
  await expect(dialog.getByRole('button', { name: 'Confirm' })).toBeDisabled();
  // Replaces the first match only: the second word gets a line break before it and a capital
  // letter. The phrase must be accepted all the same.
  await dialog.getByRole('textbox').fill(phrase.replace(' á', '\nÁ'));
  await press('Confirm');
  await expect(dialog).toContainText('you will lose them for good: ETH-1');
  await expect(dialog).toContainText('their own mnemonic or private key: ETH-2');
  await press('Cancel');
  // Simulate an update that removes some chains. New ones get their wallets only once the owner has signed in.
  await inDatabase(page, 'wallet-idb', async (database) => {
    const { store, done } = database.transaction('chainWallet', 'readwrite');
    // Both bounds are exclusive, so the keys from Ethereum up to and including Ethereum-0 stay. A
    // key that begins with Ravelin sorts after them and goes.
    await store.delete(IDBKeyRange.upperBound('Ethereum', true));
    await store.delete(IDBKeyRange.lowerBound('Ethereum-0', true));
    await done;
  });
  await page.reload();
  await forget();
  await dialog.getByRole('textbox').fill(phrase);
  await press('Confirm');
  await press('Confirm');
  await expect(page.locator('w-mnemonic-recover-wallet-page textarea')).toHaveValue(phrase.normalize('NFKD'));
  await enterPhrase(page, phrase);
  expect(await readWallet(page, 'Ravelin')).toEqual(identity);
  await importKey();
  await switchWallet(page, 'ETH-1');
  // The imported key was ETH-2 before and is ETH-1 now, so the earlier Ethereum wallets are gone
  // and the numbers start again.
  await expect(page.getByTestId('wallet')).toContainText('0x2c7536E3');
});
