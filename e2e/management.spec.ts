/*
 * Drives the wallet app through its own pages and checks the management of wallets: names,
 * passwords, backups, exported secrets, deletion and import. Each test starts with createWallet,
 * which gives it an identity protected by PASSWORD, and then moves on by button names. Secrets are
 * reached through a password dialog, so a test finds out which password is valid by seeing whether
 * answer leads to the next page or to an error. Where the screen cannot prove enough, stored reads
 * the IndexedDB records as JSON text, which is then compared before and after a step.
 */
import { expect, test, type Page } from '@playwright/test';
import { HDNodeWallet, Wallet } from 'ethers';
import { signIn } from './support/locked-wallet';
import { chooseChain, createWallet, fillWalletForm, PASSWORD, switchWallet } from './support/new-wallet';
import { inDatabase } from './support/stored-values';

/**
 * Must differ from PASSWORD, since the tests tell by it whether a change took effect. importWallet
 * also uses it, so that an imported wallet does not share the identity's password.
 */
const NEW_PASSWORD = 'staple-battery-horse';

/**
 * A string must match the whole name, so 'Confirm' does not find "Confirm Backed Up". A pattern
 * serves for buttons whose name also contains changing text, such as the name of the identity.
 */
const button = (page: Page, name: string | RegExp) =>
  page.getByRole('button', { name, exact: typeof name === 'string' });
/**
 * One dialog can lie over another, and the last in the document is taken as the upper one. The
 * locator is evaluated again at each use, so it also finds a dialog that opens later.
 */
const dialog = (page: Page) => page.getByRole('dialog').last();

/** Fills in the dialog that asks for a name or a password. */
async function answer(page: Page, text: string): Promise<void> {
  await dialog(page).getByRole('textbox').fill(text);
  await dialog(page).getByRole('button', { name: 'Confirm' }).click();
}

/**
 * Needs the home page with the active wallet on the screen, and ends on the page of the identity.
 */
async function manageIdentity(page: Page): Promise<void> {
  await button(page, 'Manage').click();
  await button(page, /Identity Wallet/).click();
}

/**
 * Needs a page with the export button, and ends on the page that shows the words, so callers that
 * go on must first go back. A wrong password makes it fail at the backup button, which then does
 * not appear.
 */
async function exportMnemonic(page: Page, password = PASSWORD): Promise<string> {
  await button(page, /Export Mnemonic/).click();
  await answer(page, password);
  await button(page, 'Backup Your Mnemonic Now').click();
  return shownPhrase(page);
}

async function shownPhrase(page: Page): Promise<string> {
  // The selector takes the direct children of the word list, one box for each word.
  const words = page.locator('w-mnemonics-backup-page w-mnemonic-words > *');
  // evaluateAll does not wait for elements, so without this check the phrase could be read while
  // the list is empty or incomplete.
  await expect(words).toHaveCount(12);
  // Only the last node of a box counts as the word; whatever stands before it in the box is left
  // out. The result is one line with single spaces, which can be typed into a phrase field as it
  // is.
  return (await words.evaluateAll((boxes) => boxes.map((box) => box.lastChild!.textContent!.trim()))).join(
    ' ',
  );
}

test('renames the active wallet and the identity', async ({ page }) => {
  await createWallet(page);
  await switchWallet(page, 'ETH');
  await button(page, 'Manage').click();
  await button(page, /Wallet Name/).click();
  // With the space these are 13 characters, one more than the limit of 12.
  await answer(page, 'thirteen sign');
  await expect(page.getByText('must be 1~12 characters')).toBeVisible();
  // A refused name also ends the dialog, so it has to be opened again for the second attempt.
  await button(page, /Wallet Name/).click();
  await answer(page, ' Savings ');
  await expect(button(page, 'Wallet Name Savings')).toBeVisible();

  await button(page, /Identity Wallet/).click();
  await button(page, /Modify Identity Name/).click();
  await answer(page, 'Berta');
  await expect(button(page, /Berta/)).toBeVisible();
  await page.goBack();
  // One step back, the button that leads to the identity must show the new name too, without a
  // reload.
  await expect(button(page, /Berta/)).toBeVisible();
  await page.goBack();
  await expect(page.getByTestId('wallet').getByRole('heading', { name: 'Savings' })).toBeVisible();
});

test('a changed password replaces the old one; with the phrase, users can reset a forgotten password', async ({
  page,
}) => {
  await createWallet(page);
  await manageIdentity(page);
  await button(page, 'Change Password').click();
  // The fields are addressed by position: current password, new password, its repetition, hint.
  // Checkboxes are inputs as well and would shift these positions.
  const fields = page.locator('w-change-password-page input:not([type=checkbox])');
  const fill = async (...values: string[]) => {
    for (const [index, value] of values.entries()) await fields.nth(index).fill(value);
  };
  const submit = page.locator('w-change-password-page footer button');
  // Both messages must appear together. The new password equals the real current one but not the
  // text typed above it, so the comparison cannot be with that text: 'wrong-horse' and PASSWORD
  // differ.
  await fill('wrong-horse', PASSWORD, PASSWORD, '');
  await expect(page.getByText('password input error')).toBeVisible();
  await expect(page.getByText('password cannot be the same')).toBeVisible();
  await expect(submit).toBeDisabled();
  await fill(PASSWORD, NEW_PASSWORD, NEW_PASSWORD, '');
  await submit.click();
  await expect(page.getByText('change password success')).toBeVisible();
  // The hint was left empty, so there must be no button for it. It appears further down, once the
  // reset has saved 'a comic'.
  await expect(button(page, 'Password Hint')).toHaveCount(0);

  // The old password must fail before the new one is tried, or a wallet that accepts both would
  // pass.
  await button(page, /Export Mnemonic/).click();
  await answer(page, PASSWORD);
  await expect(page.getByText('password input error')).toBeVisible();
  const phrase = await exportMnemonic(page, NEW_PASSWORD);
  await page.goBack();

  await button(page, 'Reset Password').click();
  const reset = page.locator('w-reset-password-page');
  // Only the wallet's own, complete phrase allows a reset.
  for (const text of [`${'abandon '.repeat(11)}about`, phrase.slice(0, -1)]) {
    // The first round types twelve valid words, "abandon" eleven times and "about", which belong
    // to another wallet. The second types this wallet's phrase without its last letter.
    await reset.locator('textarea').fill(text);
    await expect(page.getByText('Mnemonic input error')).toBeVisible();
    // Emptying the field removes the message. Otherwise the second round could pass on the message
    // of the first.
    await reset.locator('textarea').fill('');
    await expect(page.getByText('Mnemonic input error')).toBeHidden();
  }
  // Capital letters must not matter: the reset has to accept the phrase in this form too.
  await reset.locator('textarea').fill(phrase.toUpperCase());
  // This form does not ask for the old password, so the positions differ from the form above: 0
  // and 1 are the new password, 2 is the hint.
  for (const index of [0, 1]) await reset.locator('input:not([type=checkbox])').nth(index).fill(PASSWORD);
  await reset.locator('input:not([type=checkbox])').nth(2).fill('a comic');
  await reset.locator('footer button').click();
  await expect(page.getByText('reset password success')).toBeVisible();
  await button(page, 'Password Hint').click();
  await expect(dialog(page)).toContainText('a comic');
  await dialog(page).getByRole('button').click();
  // Uses the default PASSWORD, so it succeeds only if the reset replaced NEW_PASSWORD. The equal
  // phrase shows that the secret itself survived both changes.
  expect(await exportMnemonic(page)).toBe(phrase);
});

// Creation in one step asks for no password, so the test learns which one the wallet got by
// exporting its key. The password of the identity is changed first, because with PASSWORD still
// valid a wallet that got an outdated password would go unnoticed.
test('a wallet created in one step gets the current password of the identity', async ({ page }) => {
  await createWallet(page);
  await page.getByRole('tab', { name: 'Me' }).click();
  await button(page, 'Manage Wallets').click();
  await button(page, /^ETH/).click();
  await button(page, /Identity Wallet/).click();
  await button(page, 'Change Password').click();
  const change = page.locator('w-change-password-page');
  for (const [index, password] of [PASSWORD, NEW_PASSWORD, NEW_PASSWORD].entries()) {
    await change.locator('input:not([type=checkbox])').nth(index).fill(password);
  }
  await change.locator('footer button').click();
  // The app returns here by itself after the change. Going back before that would leave the form
  // while it is still at work.
  await expect(page.locator('w-manage-identity-wallet-page')).toBeVisible();
  await page.goBack();
  await page.goBack();

  await button(page, 'Add Wallet').click();
  await chooseChain(page, 'Ethereum');
  await button(page, /^Create in one step/).click();
  await button(page, 'Enter my new wallet').click();
  await button(page, 'Manage').click();
  await button(page, 'Export Private Key').click();
  await answer(page, NEW_PASSWORD);
  // This page follows only after an accepted password, so it proves that NEW_PASSWORD opens the
  // new wallet.
  await expect(page.locator('w-export-private-key-tips-page')).toBeVisible();
});

test('a wallet must be backed up before it can be deleted', async ({ page }) => {
  // Starts at a dialog that offers the backup and goes through to its last confirmation. It serves
  // both for the identity and for the added wallet, whichever the dialog has just named.
  const backUp = async () => {
    await button(page, 'Backup Now').click();
    await answer(page, PASSWORD);
    await button(page, 'Backup Your Mnemonic Now').click();
    await button(page, 'Confirm Backed Up').click();
    await dialog(page).getByRole('button', { name: 'Confirm' }).click(); // test builds fill in the words
    await button(page, 'Confirm').click();
  };
  await createWallet(page);
  await button(page, 'Add wallet').click();
  await chooseChain(page, 'Ethereum');
  await button(page, /^Create in one step/).click();
  await button(page, 'Enter my new wallet').click();
  // The app chose this name, so it has to be read here for the later checks of the dialogs.
  const name = await page.getByTestId('wallet').getByRole('heading').innerText();
  await button(page, 'Manage').click();
  await button(page, 'Delete Wallet').click();
  await expect(dialog(page)).toContainText(`${name} has never been backed up`);
  await button(page, 'Cancel').click();
  await page.goBack();

  await switchWallet(page, 'BSC');
  await manageIdentity(page);
  // One locator serves for all three attempts, as it looks up the button anew at each click.
  const deleteIdentity = button(page, 'Delete Identity Wallet');
  await deleteIdentity.click();
  // The attempts meet the obstacles in a fixed order: first the identity without a backup, then
  // the added wallet without one, and only then the warning about the loss of all data. That last
  // dialog is not confirmed, so nothing is deleted here.
  await expect(dialog(page)).toContainText('The identity is not backed up');
  await backUp();
  await deleteIdentity.click();
  await expect(dialog(page)).toContainText(`${name} has never been backed up`);
  await backUp();
  await deleteIdentity.click();
  await expect(dialog(page)).toContainText('All wallet data will be dele');
});

test('exports the private key of the address that it shows', async ({ page }) => {
  await createWallet(page);
  await switchWallet(page, 'ETH');
  await button(page, 'Manage').click();
  const address = await page.locator('w-manage-page').getByText(/^0x/).textContent();
  await button(page, 'Export Private Key').click();
  await answer(page, 'wrong-horse');
  await expect(page.getByText('password input error')).toBeVisible();
  await button(page, 'Export Private Key').click();
  await answer(page, PASSWORD);
  await button(page, 'Next').click();
  // Exactly 64 hexadecimal digits are 32 bytes, the length of a private key. An address has 40
  // digits and cannot match.
  const key = await page.getByText(/^0x[\da-f]{64}$/).textContent();
  // ethers derives the address from the key alone and writes it with the capital letters of its
  // checksum. The comparison is exact, so the page must show that same form.
  expect(new Wallet(key!).address).toBe(address);

  await button(page, /show the QR code/).click();
  await expect(page.getByText('show the QR code')).toHaveCount(0);
  // A single step back must already lead to the button that asks for the password.
  await page.goBack();
  await expect(button(page, 'Export Private Key')).toBeVisible();
  await page.goForward(); // must not show the key again without the password
  // The check for absence passes at once, so without this pause a key that appears a moment later
  // would be missed.
  await page.waitForTimeout(300);
  await expect(page.getByText(key!)).toHaveCount(0);
  await expect(button(page, 'Export Private Key')).toBeVisible();
});

test('signs out once the phrase is backed up; nothing secret stays, and the phrase brings all addresses back', async ({
  page,
}) => {
  await createWallet(page);
  await manageIdentity(page);
  await button(page, 'Delete Identity Wallet').click();
  await button(page, 'Backup Now').click();
  await answer(page, PASSWORD);
  await button(page, 'Backup Your Mnemonic Now').click();
  // Has to be read now, as the next click leaves the page with the words.
  const phrase = await shownPhrase(page);
  await button(page, 'Confirm Backed Up').click();
  await dialog(page).getByRole('button', { name: 'Confirm' }).click(); // test builds fill in the words
  await button(page, 'Confirm').click();
  await expect(button(page, 'Export Mnemonic')).toBeVisible();
  // Kept as one JSON text, so that later comparisons cover every field and the order of the
  // records.
  const addresses = await stored(page, 'chainWallet');
  // Derives the first Ethereum address from the phrase without the app's help, which shows that
  // the phrase on the screen really belongs to the stored wallets.
  expect(addresses).toContain(HDNodeWallet.fromPhrase(phrase).address);

  // Pages of one browser context share their storage, so this is a second window of the same
  // wallet. It has to notice the sign-out without any action of its own.
  const otherWindow = await page.context().newPage();
  await otherWindow.goto('/');
  await signIn(otherWindow);
  await expect(otherWindow.getByRole('button', { name: 'Receive' })).toBeVisible();
  await page.bringToFront();
  await button(page, 'Delete Identity Wallet').click();
  await expect(dialog(page)).toContainText('All wallet data will be dele');
  // Cancelling at the last question must leave all records as they were.
  await button(page, 'Cancel').click();
  expect(await stored(page, 'chainWallet')).toBe(addresses);
  await button(page, 'Delete Identity Wallet').click();
  await dialog(page).getByRole('button', { name: 'Confirm' }).click();
  await answer(page, PASSWORD);
  // The stores are read only after the app has arrived here; an earlier look could find records
  // that are still being deleted.
  await expect(page).toHaveURL(/\/wallet\/mnemonic\?/);
  for (const store of ['walleter', 'chainWallet', 'notMainWallet', 'chainAddress']) {
    expect(await stored(page, store)).toBe('[]');
  }
  await expect(otherWindow.locator('w-mnemonic-page')).toBeVisible();
  await otherWindow.close();
  // The history must not lead back into the pages of the deleted identity.
  await page.goBack();
  await expect(page.locator('w-manage-identity-wallet-page')).toHaveCount(0);

  await page.goto('/');
  await page.locator('w-mnemonic-page footer button').last().click();
  await page.locator('textarea').fill(phrase);
  await fillWalletForm(page);
  await button(page, 'Restore wallet').click();
  await page.waitForURL(/\/wallet\/tabs/);
  // Restoring from the phrase alone must give the same text as before, and so the same records in
  // the same order.
  expect(await stored(page, 'chainWallet')).toBe(addresses);
});

/** Adds a wallet with a password of its own to an internal chain, and makes it the active one. */
async function importWallet(page: Page, chain: string, secret: string): Promise<void> {
  await button(page, 'Add wallet').click();
  await chooseChain(page, chain);
  await button(page, /^Mnemonic/).click();
  const fields = page.locator('w-wallet-form input:not([type=checkbox])');
  // Waiting for all four fields keeps nth from picking one in a form that is still being built.
  // Three are filled below: the name, the password and its repetition. The fourth stays empty.
  await expect(fields).toHaveCount(4);
  for (const [index, value] of [`On ${chain}`, NEW_PASSWORD, NEW_PASSWORD].entries()) {
    await fields.nth(index).fill(value);
  }
  await page.locator('textarea').fill(secret);
  await button(page, 'Import').click();
  // Also proves that the import worked, since a missing wallet could not be chosen.
  await switchWallet(page, `On ${chain}`);
}

/**
 * Needs the management page of a wallet made by importWallet, because the expected text contains
 * its name, such as "On Pellor". The password is the one of that wallet. The wait for the home
 * page lets callers look at the storage afterwards.
 */
async function deleteWallet(page: Page, password: string): Promise<void> {
  await button(page, 'Delete Wallet').click();
  await expect(dialog(page)).toContainText(/You can restore On \w+ only with its own mnemonic/);
  await dialog(page).getByRole('button', { name: 'Confirm' }).click();
  await answer(page, password);
  await expect(page.locator('w-home-page')).toBeVisible();
}

test('imported wallets have their own passwords; deleting a wallet keeps only data that other wallets need', async ({
  page,
}) => {
  // Used for both chains, so that the two wallets share an address, on which the checks after each
  // deletion depend.
  const secret = 'a free secret';
  await createWallet(page);
  await importWallet(page, 'Virelle', secret);
  await importWallet(page, 'Pellor', secret);
  await button(page, 'Manage').click();
  const address = (await page.locator('w-manage-page').getByText(/^c/).textContent())!;
  // The identity's password must not open an imported wallet.
  await button(page, 'Export Mnemonic / Address Password').click();
  await answer(page, PASSWORD);
  await expect(page.getByText('password input error')).toBeVisible();
  await button(page, 'Export Mnemonic / Address Password').click();
  await answer(page, NEW_PASSWORD);
  await button(page, 'Next').click();
  await expect(page.getByText(secret)).toBeVisible();
  await page.goBack();

  await button(page, 'Reset Password').click();
  const reset = page.locator('w-reset-password-page');
  await reset.locator('textarea').fill(secret);
  // From here on "On Pellor" has PASSWORD, while "On Virelle" keeps NEW_PASSWORD. The two
  // deletions below rely on this difference.
  for (const index of [0, 1]) await reset.locator('input:not([type=checkbox])').nth(index).fill(PASSWORD);
  await reset.locator('footer button').click();
  await expect(page.getByText('reset password success')).toBeVisible();

  const otherWindow = await page.context().newPage();
  await otherWindow.goto('/');
  await signIn(otherWindow);
  // This window shows a wallet that stays, so the first deletion does not concern it. Before the
  // second one, both windows switch to the wallet that goes.
  await switchWallet(otherWindow, 'RVLN');
  await page.bringToFront();
  await deleteWallet(page, PASSWORD);
  await expect(page.getByTestId('wallet').getByRole('heading', { name: 'PWZ' })).toBeVisible();
  // The address record is kept for each chain, so the one for Pellor must go although the same
  // address is still in use on Virelle.
  expect(await stored(page, 'chainAddress')).not.toContain(`Pellor Chain-${address}`);
  // Both wallets have one address, and one authorisation with the operator.
  expect(await stored(page, 'authorized', 'kyvo-idb')).toContain(address);
  for (const window of [otherWindow, page]) {
    await window.bringToFront(); // the browser slows down the others
    await switchWallet(window, 'On Virelle');
  }
  await button(page, 'Manage').click();
  await deleteWallet(page, NEW_PASSWORD);
  await otherWindow.bringToFront();
  await signIn(otherWindow); // it has started again, because it showed the deleted wallet
  await expect(otherWindow.getByTestId('wallet').getByRole('heading')).toHaveText('VRLX');
  // With the second wallet gone, nobody needs the authorisation any more.
  expect(await stored(page, 'authorized', 'kyvo-idb')).not.toContain(address);
  // Both records remain, each as an empty list, unlike after a sign-out, where the store itself is
  // empty.
  expect(await stored(page, 'notMainWallet')).toBe('[[],[]]');
});

/** All records of one store. */
const stored = (page: Page, store: string, name = 'wallet-idb'): Promise<string> =>
  inDatabase(page, name, async (database, store) => JSON.stringify(await database.getAll(store)), store);
