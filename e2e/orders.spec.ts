import { expect, test, type Page } from '@playwright/test';
import { createWallet } from './support/new-wallet';
import { assetChoice, balance, detail, order, orders, pick, tab, walletChoice } from './support/order-form';
import { pullUntil } from './support/touch';

const mint = (page: Page) => page.locator('ky-mint-page');
const redemption = (page: Page) => page.locator('ky-redemption-page');

async function openMintTab(page: Page): Promise<void> {
  await createWallet(page);
  await tab(page, 'Mint').click();
  await page.getByRole('dialog').getByRole('button').click();
}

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
    await pick(page, walletChoice(form, 0), payer);
    if (payer !== 'Tron') await pick(page, assetChoice(form, 0), token);
    await pick(page, walletChoice(form, 1), receiver);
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
  await pick(page, walletChoice(redeeming, 0), 'Ravelin');
  await expect(balance(redeeming)).toHaveText('1,100 ZUSK');
  await order(page, redeeming, '50');
  await expect(detail(page)).toContainText('1 ZUSK = 0.98 USDT');
  await page.goBack();
  await page.getByRole('button', { name: 'History' }).click();
  await pullUntil(page, (limit) => expect(orders(page)).toContainText('Posted', limit));
  await expect(orders(page)).toContainText('48 USDT (Tron)');
});
