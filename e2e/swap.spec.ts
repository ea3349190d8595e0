/*
 * Drives the swap pages in a browser, from the form to the order's detail and the history. Each
 * test creates its own wallet through `openSwapTab`, and then uses `setTroubles` to move the
 * operator's clock or to alter single fields of its answers. What a trouble affects depends on
 * when it is set: before a form opens, it shapes what the form loads; afterwards, it makes the
 * loaded data outdated.
 */
import { expect, test, type Page } from '@playwright/test';
import { signIn } from './support/locked-wallet';
import { createWallet, PASSWORD, setTroubles } from './support/new-wallet';
import {
  amount,
  balance,
  confirm,
  detail,
  order,
  orders,
  pick,
  sheet,
  submit,
  tab,
  toast,
  walletChoice,
} from './support/order-form';
import { pullUntil } from './support/touch';

/**
 * A locator looks for its element anew at each use, so one kept in a constant still works after
 * the page was left and opened again. The element's name keeps buttons with the same text on other
 * pages out.
 */
const market = (page: Page) => page.locator('ky-swap-page');
const limited = (page: Page) => page.locator('ky-initiate-swap-page');
const internal = (page: Page) => page.locator('ky-internal-swap-page');

/** A time of today for the operator's clock. A stage opens at 13:00 UTC, and closes at 17:00. */
const today = (time: string) => `${new Date().toISOString().slice(0, 10)}T${time}Z`;

async function openSwapTab(page: Page): Promise<void> {
  await createWallet(page);
  await tab(page, 'Swap').click();
}

test('a stage opens while the user looks at its form; BNB buys RVLN, and the history has the order', async ({
  page,
}) => {
  await openSwapTab(page);
  // Eight seconds before the opening, so the countdown has a single digit of seconds, whichever of
  // them the check happens to meet.
  await setTroubles(page, { time: today('12:59:52') });
  await market(page).getByRole('button', { name: 'Swap RVLN' }).click();
  await page.getByRole('dialog').getByRole('button').click();
  await amount(limited(page)).fill('1');
  await expect(submit(limited(page))).toHaveText(/^ ?Upcoming\(Next Starts in 00:00:0\d\)/);
  // The form stays open and is not reloaded: it has to notice the opening by itself.
  await setTroubles(page, { time: today('13:00:05') });
  await expect(submit(limited(page))).toHaveText(/Swap/);

  // The arrow key moves the choice within the radio group, which checks that the speeds can be
  // chosen by keyboard.
  await limited(page)
    .getByRole('radio', { name: /^Standard/ })
    .press('ArrowDown');
  await expect(limited(page).getByRole('radio', { name: /^Slowest/ })).toBeChecked();
  await submit(limited(page)).click();
  await sheet(page).getByRole('button', { name: 'Next' }).click();
  await sheet(page).getByRole('textbox').fill(PASSWORD);
  await sheet(page).getByRole('button', { name: 'Confirm' }).click();
  const captcha = page.frameLocator('w-captcha iframe');
  // Closing the captcha must not end the order. The password is not typed again before the second
  // "Confirm", so the sheet has to have kept it.
  await captcha.getByRole('button', { name: 'Close' }).click();
  await sheet(page).getByRole('button', { name: 'Confirm' }).click();
  await captcha.getByRole('checkbox').click();
  await expect(detail(page)).toContainText('Swap Detail');
  await expect(detail(page)).toContainText('RVLN(Ravelin)');
  await page.goBack();

  await limited(page).getByRole('button', { name: 'History' }).click();
  await expect(orders(page)).toContainText('1 BNB (Binance)');
  // The order is listed before it is posted, so the list is pulled until the state changes.
  // Passing `limit` on keeps a single try short; otherwise one check could use up the time for
  // further pulls.
  await pullUntil(page, (limit) => expect(orders(page)).toContainText('Posted', limit));
  await expect(orders(page)).toContainText('RVLN (Ravelin)');
});

test('an unreadable pool only hides its price, and breaks no tab', async ({ page }) => {
  await page.goto('/');
  // The key is a path into the answer: the field `anchorCoinsAmount` of the first pool. It is set
  // before the wallet is created, so the tab meets the unreadable pool when it first opens.
  await setTroubles(page, { paths: '/vorelswap/liquidity/pool/list', result: { '0.anchorCoinsAmount': '' } });
  await openSwapTab(page);
  // The market cap needs the pool's price and turns into dashes, while the supply beside it must
  // still be a number.
  await expect(market(page)).toContainText(/Market Cap------.*Circulating Supply\d/);
  await expect(market(page)).toContainText('7D');
  await tab(page, 'Me').click();
  await expect(page.getByRole('button', { name: 'Address Book' })).toBeVisible();
});

test('swaps RVLN for ZUSK and back', async ({ page }) => {
  await openSwapTab(page);
  await market(page).getByRole('button', { name: 'Internal Swap' }).click();
  const form = internal(page);
  // The app has no icon for ZUSK on Dunmore, so it draws a logo.
  await pick(page, walletChoice(form, 1), 'Dunmore');
  await expect(form.locator('img[src^="data:image"]')).toBeVisible();
  await pick(page, walletChoice(form, 0), 'Ravelin');
  await pick(page, walletChoice(form, 1), 'Ravelin');
  await expect(balance(form)).toHaveText('1,000 RVLN');
  // The first swap changes the price, so the second is offered at a new one.
  for (const typed of ['100', '50']) {
    // `order` carries the swap through to its detail page, and going back returns to the same form
    // for the next amount.
    await order(page, form, typed);
    await expect(detail(page)).toContainText('ZUSK(Ravelin)');
    await page.goBack();
  }
  await form.getByRole('button', { name: 'Switch pay and receive' }).click();
  // What the two swaps brought depends on their prices, so only the first digits are compared.
  await expect(balance(form)).toContainText(/1,00.* ZUSK/);
  await order(page, form, '1.5');
  await expect(detail(page)).toContainText('RVLN(Ravelin)');
  await page.goBack();
  await form.getByRole('button', { name: 'History' }).click();
  // Two orders from the loop and the one in the other direction.
  await expect(orders(page)).toHaveCount(3);
  await pullUntil(page, async (limit) => {
    for (const entry of [0, 1, 2]) await expect(orders(page).nth(entry)).toContainText('Posted', limit);
  });
  // The two kinds of swap have separate lists: the three orders must not appear here, and must
  // still be there on return.
  await page.getByRole('tab', { name: 'LimitedTime' }).click();
  await expect(page.locator('w-order-history')).toContainText('No orders yet');
  await page.locator('ky-swap-history-page').getByRole('button', { name: 'Internal Swap' }).click();
  await expect(orders(page)).toHaveCount(3);
});

test('explains a closed stage, a used-up quota, a fallen price and a pool without the asset, and pays nothing', async ({
  page,
  context,
}) => {
  await openSwapTab(page);
  await setTroubles(page, { paths: '/payment/swap/limitedAssetTypeList', result: { swapSupport: {} } });
  await market(page).getByRole('button', { name: 'Swap RVLN' }).click();
  await expect(limited(page)).toContainText('This is not available at the moment.');
  await expect(page.getByRole('dialog')).toHaveCount(0); // the rules are shown only if a swap is offered
  await page.goBack();
  // Half past one is within the stage. The later troubles of the limited swap spread this object,
  // so that they are tested with an open stage.
  const open = { time: today('13:30:00') };
  await setTroubles(page, open);
  await market(page).getByRole('button', { name: 'Swap RVLN' }).click();
  await page.getByRole('dialog').getByRole('button').click();
  const form = limited(page);
  await amount(form).fill('0.5');
  await expect(submit(form)).toBeEnabled();
  // The form was loaded while the stage was open, and its button is still enabled. Only submitting
  // reveals that the stage has closed, after which the button counts down to the next one.
  await setTroubles(page, { time: today('17:30:00') });
  await submit(form).click();
  await expect(toast(page)).toHaveText('Data has been updated, please resubmit');
  await expect(submit(form)).toContainText('Upcoming(Next Starts in');
  await expect(submit(form)).toBeDisabled();
  await page.goBack();

  await setTroubles(page, { ...open, paths: '/payment/swap/market', result: { swapStatus: 3 } });
  await market(page).getByRole('button', { name: 'Swap RVLN' }).click();
  await expect(submit(form)).toHaveText(/Snapped up/);
  await page.goBack();
  // With nothing left for today, even 0.5 is too much, and the message belongs to the field of the
  // amount.
  await setTroubles(page, { ...open, paths: '/payment/swap/range', result: { todayRemainingSwap: '0' } });
  await market(page).getByRole('button', { name: 'Swap RVLN' }).click();
  await amount(form).fill('0.5');
  await expect(form.locator('w-form-field').getByRole('alert')).toHaveText("Today's limit is used up");
  await page.goBack();

  await setTroubles(page, {});
  await market(page).getByRole('button', { name: 'Internal Swap' }).click();
  const swap = internal(page);
  await pick(page, walletChoice(swap, 0), 'Ravelin');
  await pick(page, walletChoice(swap, 1), 'Ravelin');
  await amount(swap).fill('10');
  // A price of 9/10, set after the form has loaded another one. Submitting must find the
  // difference and stop before it asks for the password.
  const fallen = { 'price.ZUSK': { numerator: '9', denominator: '10' } };
  await setTroubles(page, { paths: '/payment/swap/normalSwapPrice', result: fallen });
  await submit(swap).click();
  await expect(toast(page)).toHaveText('Data has been updated, please resubmit');
  await expect(sheet(page)).toHaveCount(0);

  // Another window is told a lower price while this one asks for the password. The operator uses the price that it told
  // last.
  await submit(swap).click();
  await expect(sheet(page)).toBeVisible();
  // 8/10 is below the 0.9 that the user has just accepted, and arrives while the sheet is already
  // open.
  const lower = { 'price.ZUSK': { numerator: '8', denominator: '10' } };
  await setTroubles(page, { paths: '/payment/swap/normalSwapPrice', result: lower });
  const other = await context.newPage();
  await other.goto('/');
  // A page of the same context shares the stored wallet, so it signs in instead of creating one.
  await signIn(other);
  await tab(other, 'Swap').click();
  await market(other).getByRole('button', { name: 'Internal Swap' }).click();
  // Waiting for a balance gives the other form time to load before its window is closed.
  await expect(balance(internal(other))).toContainText(/\d/);
  await other.close();
  await confirm(page);
  await expect(toast(page)).toHaveText('Data has been updated, please resubmit');
  await expect(sheet(page)).toHaveCount(0); // going back would only close it
  await page.goBack();

  // RVLN cannot be swapped for itself either, although the operator does not say so.
  const missing = { 'swapSupport.RAVELIN.ZUSK.enable': false, 'swapSupport.RAVELIN.RVLN.unableToAsset': [] };
  await setTroubles(page, { paths: '/payment/swap/normalAssetTypeList', result: missing });
  await market(page).getByRole('button', { name: 'Internal Swap' }).click();
  await pick(page, walletChoice(swap, 0), 'Ravelin');
  await pick(page, walletChoice(swap, 1), 'Ravelin');
  await expect(swap.getByRole('alert').last()).toHaveText('No asset on Ravelin can be bought with RVLN.');
  // The full balance proves that none of the refused swaps of this test has paid anything.
  await expect(balance(swap)).toHaveText('1,000 RVLN');
});
