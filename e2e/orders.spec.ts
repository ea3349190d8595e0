import { expect, test, type Locator, type Page } from '@playwright/test';
import { createWallet, PASSWORD } from './support/new-wallet';
import { pullUntil } from './support/touch';

const mint = (page: Page) => page.locator('ky-mint-page');
const redemption = (page: Page) => page.locator('ky-redemption-page');
const submit = (form: Locator) => form.locator('form > button').last();
const amount = (form: Locator) => form.getByRole('textbox');
const sheet = (page: Page) => page.locator('w-payment-steps');
const orders = (page: Page) =>
  page.locator('w-order-history').filter({ visible: true }).getByRole('listitem');
const detail = (page: Page) => page.locator('ky-transaction-detail-page');

/** The app's own tabs, below the page. */
const tab = (page: Page, name: string) => page.locator('w-tabs > nav').getByRole('tab', { name });

async function openMintTab(page: Page): Promise<void> {
  await createWallet(page);
  await tab(page, 'Mint').click();
  await page.getByRole('dialog').getByRole('button').click();
}

/** Picks an entry of the form's nth choice: the paying wallet, what it pays, the receiving wallet, what it gets. */
async function pick(page: Page, form: Locator, choice: RegExp, index: number, entry: string): Promise<void> {
  await form.getByRole('button', { name: choice }).nth(index).click();
  await page
    .locator('vo-overlay')
    .getByRole('listitem')
    .filter({ hasText: entry })
    .getByRole('button')
    .click();
  await expect(page.locator('vo-overlay')).toHaveCount(0);
}

async function confirm(page: Page, password = PASSWORD): Promise<void> {
  await sheet(page).getByRole('button', { name: 'Next' }).click();
  await sheet(page).getByRole('textbox').fill(password);
  await sheet(page).getByRole('button', { name: 'Confirm' }).click();
}

async function order(page: Page, form: Locator, typed: string): Promise<void> {
  await amount(form).fill(typed);
  await submit(form).click();
  await confirm(page);
}

/** What a wallet has, as its form shows it. */
const balance = (form: Locator) => form.locator('dd').first();

test('mints from three chains into three others, and redeems; each order comes to its end once', async ({
  page,
}) => {
  await openMintTab(page);
  const form = mint(page);
  for (const { payer, token, receiver, typed, left } of [
    { payer: 'Tron', token: 'USDT', receiver: 'Ravelin', typed: '100', left: '9,900 USDT' },
    { payer: 'Ethereum', token: 'USDC', receiver: 'Virelle', typed: '20.5', left: '9,979.5 USDC' },
    { payer: 'Binance', token: 'USDT', receiver: 'Pellor Chain', typed: '30', left: '9,970 USDT' },
  ]) {
    await pick(page, form, /Select a wallet/, 0, payer);
    if (payer !== 'Tron') await pick(page, form, /Select a token/, 0, token);
    await pick(page, form, /Select a wallet/, 1, receiver);
    await expect(balance(form)).toHaveText(`10,000 ${token}`);
    await order(page, form, typed);
    await expect(detail(page)).toContainText('Submitted, waiting for confirmation on the chain.');
    await expect(detail(page)).toContainText(`${typed}`);
    await page.goBack();

    await page.getByRole('button', { name: 'History' }).click();
    await expect(orders(page)).toHaveCount(1);
    await expect(orders(page)).toContainText(`${typed} ZUSK (${receiver})`);
    await pullUntil(page, (limit) => expect(orders(page)).toContainText('Posted', limit));
    await page.goBack();
    await tab(page, 'Me').click();
    await tab(page, 'Mint').click();
    await expect(balance(form)).toHaveText(left);
  }

  await page.getByRole('tab', { name: 'Redemption' }).click();
  const redeeming = redemption(page);
  await pick(page, redeeming, /Select a wallet/, 0, 'Ravelin');
  await expect(balance(redeeming)).toHaveText('1,100 ZUSK');
  await order(page, redeeming, '50');
  await expect(detail(page)).toContainText('1 ZUSK = 0.98 USDT');
  await page.goBack();
  await page.getByRole('button', { name: 'History' }).click();
  await pullUntil(page, (limit) => expect(orders(page)).toContainText('Posted', limit));
  await expect(orders(page)).toContainText('48 USDT (Tron)');
});
