import { expect, type Locator, type Page } from '@playwright/test';
import { PASSWORD } from './new-wallet';

/** A tab of the app's own bar, below the page. */
export const tab = (page: Page, name: string) => page.locator('w-tabs > nav').getByRole('tab', { name });
/**
 * Opens the Mint tab for a new user, and closes the two dialogs that appear at the first visit: the explanation of
 * minting, and the promotion.
 */
export async function openMintTab(page: Page): Promise<void> {
  await tab(page, 'Mint').click();
  await page.getByRole('dialog').getByRole('button').click();
  const promotion = page.locator('ky-recharge-dialog');
  await expect(promotion).toBeVisible();
  await page.keyboard.press('Escape');
  await expect(promotion).toHaveCount(0);
}
export const amount = (form: Locator) => form.getByRole('textbox').first();
export const submit = (form: Locator) => form.locator('form > button').last();
/** The balance of the paying wallet, as the form shows it. */
export const balance = (form: Locator) => form.locator('dd').first();
export const sheet = (page: Page) => page.locator('w-payment-steps');
export const toast = (page: Page) => page.locator('output.toast');
export const detail = (page: Page) => page.locator('ky-transaction-detail-page');
/** The orders of the history that is shown. */
export const orders = (page: Page) =>
  page.locator('w-order-history').filter({ visible: true }).getByRole('listitem');

/** Picks an entry of one of the form's choices. */
export async function pick(page: Page, choice: Locator, entry: string): Promise<void> {
  await choice.click();
  const sheet = page.locator('vo-overlay');
  await sheet.getByRole('listitem').filter({ hasText: entry }).first().getByRole('button').click();
  await expect(sheet).toHaveCount(0);
}
// The form's choices: side 0 pays, side 1 receives.
export const walletChoice = (form: Locator, side: 0 | 1) =>
  form.locator('common-select-wallet-component').nth(side);
export const assetChoice = (form: Locator, side: 0 | 1) =>
  form.locator('common-select-asset-component').nth(side);

export async function confirm(page: Page, password = PASSWORD): Promise<void> {
  await sheet(page).getByRole('button', { name: 'Next' }).click();
  await sheet(page).getByRole('textbox').fill(password);
  await sheet(page).getByRole('button', { name: 'Confirm' }).click();
}

export async function order(page: Page, form: Locator, typed: string): Promise<void> {
  await amount(form).fill(typed);
  await submit(form).click();
  await confirm(page);
}
