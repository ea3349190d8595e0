/*
 * Follows one payment between two wallets through the whole app. Anna creates and backs up a
 * wallet and reads her address; Ben, whose page has a browser context and so storage of its own,
 * sends to that address; then Anna looks for the payment. The steps depend on each other, so their
 * order is fixed.
 */
import { expect, test, type Page } from '@playwright/test';
import { createWallet, fillWalletForm, PASSWORD, switchWallet } from './support/new-wallet';
import { pullUntil } from './support/touch';

const home = (page: Page) => page.getByTestId('wallet');

/** Writes the phrase down, and puts its words in order. */
async function backUpPhrase(page: Page): Promise<void> {
  await page.getByRole('button', { name: 'Backup Your Mnemonic Now' }).click();
  const words = page.locator('w-mnemonics-backup-page w-mnemonic-words > *');
  // Waits for all the words, because `evaluateAll` takes what is there at once and would accept an
  // empty list.
  await expect(words).toHaveCount(12);
  // Takes only the last node of each box, so that anything before the word is left out.
  const phrase = await words.evaluateAll((boxes) => boxes.map((box) => box.lastChild!.textContent!.trim()));
  await page.getByRole('button', { name: 'Confirm Backed Up' }).click();
  // Test builds offer to fill in the words, one of which may be "cancel".
  await page.getByRole('dialog').getByRole('button', { name: 'Cancel' }).click();
  const pool = page.locator('w-mnemonic-words').last();
  for (const name of phrase) {
    // The exact name keeps "act" from matching "actor". A phrase may repeat a word, so disabled
    // buttons are passed over and the first of the rest is clicked.
    await pool.getByRole('button', { name, exact: true, disabled: false }).first().click();
  }
  await page.getByRole('button', { name: 'Confirm', exact: true }).click();
}

test('from the first start to a received payment', async ({ browser, page: anna }) => {
  // Anna opens the app for the first time, and writes her phrase down.
  await anna.goto('/');
  await anna.getByRole('button', { name: 'Create Wallet' }).click();
  await fillWalletForm(anna);
  await anna.getByRole('button', { name: 'Next' }).click();
  await backUpPhrase(anna);
  await switchWallet(anna, 'RVLN');
  await expect(home(anna)).not.toContainText('not backed up');
  await home(anna).getByRole('button', { name: 'Receive' }).click();
  const receive = anna.locator('w-home-receive-page');
  // Matches a whole text of at least 31 characters that starts with "c".
  const address = await receive.getByText(/^c\w{30,}$/).innerText();
  await receive.locator('header button').first().click();

  // Ben has another phone, and pays her.
  const ben = await browser.newPage();
  await createWallet(ben);
  await switchWallet(ben, 'RVLN');
  await home(ben).getByRole('button', { name: 'Transfer' }).click();
  const form = ben.locator('w-home-transfer-page');
  await form.getByRole('textbox').nth(0).fill(address);
  await form.getByRole('textbox').nth(1).fill('12.5');
  await form.locator('footer button').click();
  const sheet = ben.locator('w-payment-steps');
  await expect(sheet).toContainText(address);
  // The footer button is used twice: here to get to the password, and below to send.
  await sheet.locator('footer button').click();
  await sheet.getByRole('textbox').fill(PASSWORD);
  await sheet.locator('footer button').click();
  // Waiting for the toast keeps the page open until the transfer has been sent.
  await expect(ben.locator('output.toast')).toHaveText('Transaction sent successfully');
  await ben.close();

  // The payment arrives with the next block: in Anna's history, and in her balance.
  const assets = anna.getByTestId('assets');
  await assets.getByRole('button', { name: 'RVLN' }).click();
  const details = anna.locator('w-home-token-details-page');
  await details.getByRole('tab', { name: 'Received' }).click();
  const payment = details.getByRole('listitem').filter({ hasText: '+ 12.5 RVLN' });
  // A count of exactly one also fails if the payment is listed twice.
  await pullUntil(anna, (limit) => expect(payment).toHaveCount(1, limit));
  await details.locator('header button').first().click();
  // 1,000 from before, plus the 12.5 received.
  await expect(assets).toContainText('1,012.5');
});
