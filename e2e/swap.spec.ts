import { expect, test, type Page } from '@playwright/test';
import { createWallet, PASSWORD, setTroubles } from './support/new-wallet';
import {
  amount,
  balance,
  detail,
  order,
  orders,
  pick,
  sheet,
  submit,
  tab,
  walletChoice,
} from './support/order-form';
import { pullUntil } from './support/touch';

const market = (page: Page) => page.locator('ky-swap-page');
const limited = (page: Page) => page.locator('ky-initiate-swap-page');
const internal = (page: Page) => page.locator('ky-internal-swap-page');

async function openSwapTab(page: Page): Promise<void> {
  await createWallet(page);
  await tab(page, 'Swap').click();
}

test('a stage opens while its form is watched; BNB buys RVLN, and the history has the order', async ({
  page,
}) => {
  await openSwapTab(page);
  await setTroubles(page, { time: '2027-01-01T12:59:52Z' });
  await market(page).getByRole('button', { name: 'Swap RVLN' }).click();
  await page.getByRole('dialog').getByRole('button').click();
  await amount(limited(page)).fill('1');
  await expect(submit(limited(page))).toHaveText(/^ ?Upcoming\(Next Starts in 00:00:0\d\)/);
  await setTroubles(page, { time: '2027-01-01T13:00:05Z' });
  await expect(submit(limited(page))).toHaveText(/Swap/);

  await submit(limited(page)).click();
  await sheet(page).getByRole('button', { name: 'Next' }).click();
  await sheet(page).getByRole('textbox').fill(PASSWORD);
  await sheet(page).getByRole('button', { name: 'Confirm' }).click();
  const captcha = page.frameLocator('w-captcha iframe');
  await captcha.getByRole('button', { name: 'Close' }).click();
  await sheet(page).getByRole('button', { name: 'Confirm' }).click();
  await captcha.getByRole('checkbox').click();
  await expect(detail(page)).toContainText('Swap Detail');
  await expect(detail(page)).toContainText('RVLN(Ravelin)');
  await page.goBack();

  await limited(page).getByRole('button', { name: 'History' }).click();
  await expect(orders(page)).toContainText('1 BNB (Binance)');
  await pullUntil(page, (limit) => expect(orders(page)).toContainText('Posted', limit));
  await expect(orders(page)).toContainText('RVLN (Ravelin)');
});

test('swaps RVLN for ZUSK and back', async ({ page }) => {
  await openSwapTab(page);
  await market(page).getByRole('button', { name: 'Internal Swap' }).click();
  const form = internal(page);
  await pick(page, walletChoice(form, 0), 'Ravelin');
  await pick(page, walletChoice(form, 1), 'Ravelin');
  await expect(balance(form)).toHaveText('1,000 RVLN');
  await order(page, form, '100');
  await expect(detail(page)).toContainText('ZUSK(Ravelin)');
  await page.goBack();
  await form.getByRole('button', { name: 'Exchange the two sides' }).click();
  await expect(balance(form)).toHaveText('1,000 ZUSK');
  await order(page, form, '1.5');
  await expect(detail(page)).toContainText('RVLN(Ravelin)');
  await page.goBack();
  await form.getByRole('button', { name: 'History' }).click();
  await expect(orders(page)).toHaveCount(2);
  await pullUntil(page, async (limit) => {
    for (const entry of [0, 1]) await expect(orders(page).nth(entry)).toContainText('Posted', limit);
  });
});
