/*
 * Plays a user who mints and redeems through the order forms, from picking wallets to the order's
 * entry in the history. Balances and the number of entries serve as the proof that an order was
 * paid once, so the sums depend on the orders placed earlier in the same test. Failures are staged
 * between two taps: some by replacing or holding back network requests, others by telling the
 * simulated operator what to refuse, change or leave unanswered. Such a setting stays until the
 * next one replaces it, so its place among the steps matters.
 */
import { expect, test, type Page } from '@playwright/test';
import { PromiseOut } from '#toolkit/deferred';
import { createWallet, PASSWORD, setTroubles, switchWallet } from './support/new-wallet';
import {
  amount,
  assetChoice,
  balance,
  confirm,
  detail,
  openMintTab,
  order,
  orders,
  pick,
  sheet,
  submit,
  tab,
  toast,
  walletChoice,
} from './support/order-form';
import { pullUntil, swipeLeft } from './support/touch';

// The clipboard is read back in the test of the long history, which the browser allows only with
// this permission.
test.use({ permissions: ['clipboard-read', 'clipboard-write'] });

const mint = (page: Page) => page.locator('ky-mint-page');
const redemption = (page: Page) => page.locator('ky-redemption-page');

test('mints from three chains into three others, and redeems; each order is carried out once', async ({
  page,
}) => {
  await createWallet(page);
  await openMintTab(page);
  const form = mint(page);
  // Each payer starts with 10,000, and the last column is what remains: 10,000 − 20.5 = 9,979.5.
  // Using another payer in each round keeps these sums independent.
  for (const { payer, token, receiver, typed, left } of [
    { payer: 'Tron', token: 'USDT', receiver: 'Ravelin', typed: '100', left: '9,900 USDT' },
    { payer: 'Ethereum', token: 'USDC', receiver: 'Virelle', typed: '20.5', left: '9,979.5 USDC' },
    { payer: 'Binance', token: 'USDT', receiver: 'Pellor Chain', typed: '30', left: '9,970 USDT' },
  ]) {
    await pick(page, walletChoice(form, 0), payer);
    // For Tron, the form must offer USDT by itself, which the balance below confirms.
    if (payer !== 'Tron') await pick(page, assetChoice(form, 0), token);
    await pick(page, walletChoice(form, 1), receiver);
    // Waits until the balance of the newly picked wallet is there, so that the order does not
    // start with the data of the previous round.
    await expect(balance(form)).toHaveText(`10,000 ${token}`);
    await order(page, form, typed);
    await expect(detail(page)).toContainText('Submitted, waiting for confirmation on the chain.');
    await expect(detail(page)).toContainText(`${typed}`);
    await page.goBack();

    await page.getByRole('button', { name: 'History' }).click();
    // The history shows the orders of the paying wallet, and each round pays from a new one. A
    // second entry would mean that the order was made twice.
    await expect(orders(page)).toHaveCount(1);
    await expect(orders(page)).toContainText(`${typed} ZUSK (${receiver})`);
    await expect(orders(page).getByRole('time')).toHaveText(/^\d{4}-\d\d-\d\d \d\d:\d\d:\d\d$/);
    // The limit is handed to the expectation so that one attempt ends soon enough for another pull
    // to follow.
    await pullUntil(page, (limit) => expect(orders(page)).toContainText('Posted', limit));
    await page.goBack();
    // Leaving the tab and coming back must refresh the balance without a reload of the page.
    await tab(page, 'Me').click();
    await tab(page, 'Mint').click();
    await expect(balance(form)).toHaveText(left);
  }

  // A typed code must be saved with the order, even without a tap on its button: otherwise, the inviter would get
  // nothing.
  const inviter = form.locator('w-inviter-field');
  await inviter.getByRole('textbox').fill('NOBODY');
  await amount(form).fill('100');
  await submit(form).click();
  await expect(inviter.getByRole('alert')).toHaveText('There is no such invite code. Please check it.');
  // The unknown code must stop the order before the sheet opens, so there is nothing to confirm or
  // pay.
  await expect(sheet(page)).toHaveCount(0);

  await page.getByRole('tab', { name: 'Redemption' }).click();
  const redeeming = redemption(page);
  await pick(page, walletChoice(redeeming, 0), 'Ravelin');
  // Includes the 100 ZUSK from the first round, which is why that order had to be posted before.
  await expect(balance(redeeming)).toHaveText('1,100 ZUSK');
  await amount(redeeming).fill('50');
  await submit(redeeming).click();
  await sheet(page).getByRole('button', { name: 'What is this fee?' }).click();
  const explanation = page.getByRole('dialog', { name: 'Redemption TX Fee' });
  await expect(explanation.getByRole('paragraph')).toHaveCount(3);
  await explanation.getByRole('button').click();
  await confirm(page);
  await expect(detail(page)).toContainText('1 ZUSK = 0.98 USDT');
  // 50 ZUSK at 0.98 make 49 USDT, and 48 arrive after the fee of 1. The non-digits behind the
  // numbers rule out longer ones such as 480.
  await expect(detail(page)).toContainText(/Get\s*49\D+Arrives\s*48\D/);
  await page.goBack();
  await page.getByRole('button', { name: 'History' }).click();
  // An open history updates itself.
  await expect(orders(page)).toContainText('Posted', { timeout: 60_000 });
  await expect(orders(page)).toContainText('48 USDT (Tron)');
  await page.goBack();

  // The receiving wallet lists the token that it got.
  await page.locator('w-tabs > nav').getByRole('tab').first().click();
  // Ravelin's 48 USDT were paid out on Tron, so the list of that wallet must have gained the token
  // without being told by the user.
  await switchWallet(page, 'TRX');
  await expect(page.getByTestId('assets')).toContainText('USDT');
  await switchWallet(page, 'PWZ');

  // The wallet's "Mint" button opens the mint form, with the latest terms, even if the redemption was open last.
  const refresh = page.waitForRequest(/recharge\/currentrule/);
  // The wait for the request was begun before this tap, since a quick request would otherwise be
  // over before anyone listened.
  await page.locator('w-home-page').getByRole('button', { name: 'Mint' }).click();
  await refresh;
  await expect(page.getByRole('tab', { name: 'Mint' }).first()).toHaveAttribute('aria-selected', 'true');

  // The promotion leads to the history of mints, although the active wallet is on another chain.
  await tab(page, 'Me').click();
  await page.getByRole('button', { name: 'Minting ZUSK' }).click();
  await page.getByRole('button', { name: 'Mint History' }).click();
  await expect(orders(page)).toContainText('100 USDT (Tron)');
});

test('explains each failure clearly, and nothing is lost or paid twice', async ({ page, context }) => {
  await createWallet(page);
  // The operator gives another token nearly the name of a known one. It is not offered.
  const contract = '0x2260FAC5E5542a773Aa44fBCfeDf7C193bc2C599';
  // The name differs from the known token only by its final dot, and the contract is another one.
  // It is put into the operator's answer next to the real tokens.
  const lie = { assetType: 'USDT.', contract, depositAddress: [contract], icon: '' };
  const result = { 'depositSupport.ETH.depositInfo.WBTC': lie };
  await setTroubles(page, { paths: '/payment/recharge/support', result });
  await openMintTab(page);
  const form = mint(page);
  const entries = page.locator('vo-overlay').getByRole('listitem');

  // Wallets with an unknown balance cannot pay, but can be chosen to receive.
  await page.route('**/multiGetAssetInfo', (route) => route.abort());
  // The picker still opens without balances: it reports the problem and disables the wallet as a
  // payer. The same picker for the receiver needs no balance.
  await walletChoice(form, 0).click();
  await expect(toast(page)).toBeVisible();
  await expect(entries.filter({ hasText: 'Ethereum' }).getByRole('button')).toBeDisabled();
  await page.goBack();
  await pick(page, walletChoice(form, 1), 'Virelle');
  await page.unroute('**/multiGetAssetInfo');

  // The answer about Ethereum's balances comes late, when those of another wallet are shown.
  await pick(page, walletChoice(form, 0), 'Ethereum');
  await expect(balance(form)).toContainText('10,000');
  const isAnswered = new PromiseOut<void>();
  // Holds each matching request until the promise resolves, then lets it through unchanged. The
  // test thereby chooses the moment at which the old answer arrives.
  await page.route(/\/wallet\/eth\//, (route) => isAnswered.promise.then(() => route.continue()));
  await assetChoice(form, 0).click();
  // A list of texts also fixes the number of entries. Two must appear although the balances are
  // still held back.
  await expect(entries).toContainText(['Ethereum', 'Ethereum']);
  await expect(entries.filter({ hasText: 'USDT.' })).toHaveCount(0);
  await page.goBack();
  await pick(page, walletChoice(form, 0), 'Binance');
  await assetChoice(form, 0).click();
  // Released only now that the list of Binance is open. The pause gives the late answer time to
  // overwrite it, which must not happen.
  isAnswered.resolve();
  await page.waitForTimeout(1_000);
  await expect(entries).toContainText(['Binance', 'Binance']);
  await page.goBack();

  await pick(page, walletChoice(form, 0), 'Tron');
  await pick(page, walletChoice(form, 1), 'Ravelin');
  await expect(balance(form)).toHaveText('10,000 USDT');

  // The limits themselves are allowed, so the values lie just outside: 9 is below 10, and 10000.5
  // is above 10,000. Zero gets a message of its own.
  for (const [typed, problem] of [
    ['9', 'From 10 to 10,000 USDT'],
    ['10000.5', 'From 10 to 10,000 USDT'],
    ['0', 'Enter a valid number'],
  ] as const) {
    await amount(form).fill(typed);
    await expect(form.locator('w-form-field').getByRole('alert').first()).toHaveText(problem);
    await expect(submit(form)).toBeDisabled();
  }
  // Clearing must return the focus to the field, because the keys that follow are sent to the page
  // and not to a certain element.
  await amount(form).fill('5');
  await form.getByRole('button', { name: 'Clear' }).click();
  await expect(amount(form)).toBeFocused();
  await page.keyboard.type('100');

  await context.setOffline(true);
  await submit(form).click();
  await expect(toast(page)).toHaveText('Network not connected');
  await context.setOffline(false);

  // An address that changes during an order must not be paid. If the wrong address was there from the start, the
  // operator refuses the order before anything is paid.
  const depositAddress = ['41' + '7e'.repeat(20)];
  // The key leads to a place deep in the answer, so that only this address changes and the other
  // terms stay as they are.
  const changed = { 'depositSupport.TRON.depositInfo.USDT.depositAddress': depositAddress };
  await setTroubles(page, { paths: '/payment/recharge/support', result: changed });
  await submit(form).click();
  await expect(toast(page)).toHaveText('Data has been updated, please resubmit');
  // The first tap only took over the new terms. This one goes on with the changed address, and the
  // operator's refusal ends it before a payment.
  await submit(form).click();
  await confirm(page);
  await expect(toast(page)).toContainText('does not belong to the operator');

  // The change back to the right address counts as a change, too. This time, it comes while the user looks at the
  // order.
  await submit(form).click();
  await expect(sheet(page)).toBeVisible();
  // Replaces the earlier setting, which brings back the right address while the sheet is open. The
  // dollar sign limits the refusal to the order itself; the terms under
  // "/payment/recharge/support" still load.
  await setTroubles(page, { paths: '/payment/recharge$', refuse: { message: 'Closed for today' } });
  await confirm(page);
  await expect(toast(page)).toHaveText('Data has been updated, please resubmit');
  await submit(form).click();
  await confirm(page);
  await expect(toast(page)).toHaveText('Closed for today');

  // The operator accepts the order, but its answer is lost. A second tap must not make a second order.
  await setTroubles(page, {});
  // Two quick taps must open one sheet; a second one would stay behind or get in the way of the
  // confirmation.
  await submit(form).dblclick();
  await confirm(page);
  await expect(page.getByRole('dialog', { name: 'Check your order history' })).toBeVisible();
  // Set before "Pay anyway", which sends the order. The questions about the transaction stay
  // unanswered as well, so the app cannot learn in another way whether it was paid.
  await setTroubles(page, { paths: '/payment/recharge$|/wallet/tron/trans/(receipt|pending)', silent: true });
  await page.getByRole('button', { name: 'Pay anyway' }).click();
  await expect(page.getByRole('dialog', { name: 'Not confirmed yet' })).toBeVisible({ timeout: 60_000 });
  await setTroubles(page, {});
  // Repeats the same order instead of making a new one. The two entries and the balance at the end
  // of this part depend on that.
  await page.getByRole('button', { name: 'Send again' }).click();
  await expect(detail(page)).toContainText('100');
  await page.goBack();

  await setTroubles(page, { order: 'payoutFails' });
  await order(page, form, '50');
  await detail(page).getByRole('button', { name: 'History' }).click();
  // The newest order comes first, and the locator is evaluated at each use. It stays on the same
  // entry as long as no further order is made.
  const failed = orders(page).first();
  await pullUntil(page, (limit) => expect(failed).toContainText('Failed', limit));
  await expect(failed).toContainText('We have your payment, but could not send your tokens.');
  // A refused second attempt must leave the order as failed, so that the user can still try again.
  await setTroubles(page, { refuse: { message: 'Not now' } });
  await failed.getByRole('button', { name: 'Resubmit', exact: true }).click();
  await expect(toast(page)).toHaveText('Not now');
  await expect(failed).toContainText('Failed');
  await setTroubles(page, {});
  // The first button of an entry opens the order's details, where the second way to resubmit is
  // tried.
  await failed.getByRole('button').first().click();
  await detail(page).getByRole('button', { name: 'Resubmit' }).click();
  await expect(toast(page)).toHaveText('Resubmit successfully');
  await pullUntil(page, (limit) => expect(failed).toContainText('Posted', limit));
  // One entry for 100 and one for 50. None of the refused or repeated attempts may have left
  // another.
  await expect(orders(page)).toHaveCount(2);
  await page.goBack();
  await tab(page, 'Me').click();
  await tab(page, 'Mint').click();
  // 10,000 − 100 − 50: each of the two orders was paid once, and the attempts that failed cost
  // nothing.
  await expect(balance(form)).toHaveText('9,850 USDT');

  // The ratio has fallen since the form was opened.
  await page.getByRole('tab', { name: 'Redemption' }).click();
  await amount(redemption(page)).fill('20');
  // Comes after the form has loaded its terms, so the form still shows the old ratio when the user
  // submits. The order must stop there and show the new one.
  await setTroubles(page, { paths: '/payment/redemption/config', result: { redemptionRatio: '0.9' } });
  await submit(redemption(page)).click();
  await expect(toast(page)).toHaveText('Data has been updated, please resubmit');
  await expect(redemption(page)).toContainText('1 ZUSK = 0.9 USDT');
});

test('an accepted order does not look like a failed one if its details cannot be loaded', async ({
  page,
  context,
}) => {
  await createWallet(page);
  await openMintTab(page);
  await amount(mint(page)).fill('20');
  await submit(mint(page)).click();
  // The steps of the sheet are done one by one here, because the network must change between the
  // password and the last tap.
  await sheet(page).getByRole('button', { name: 'Next' }).click();
  await sheet(page).getByRole('textbox').fill(PASSWORD);
  // Makes loading of further code fail from now on. Earlier, it could also have stopped the form
  // or the sheet from opening.
  await context.route('**/chunk-*.js', (route) => route.abort());
  await sheet(page).getByRole('button', { name: 'Confirm' }).click();
  // The order went through before its page failed to load. An error here could lead the user to
  // pay again.
  await expect(page.getByRole('dialog', { name: 'Transaction sent successfully' })).toBeVisible();
  await expect(sheet(page)).toHaveCount(0);
});

test('a swipe leads from minting to redemption, and from one history to the other', async ({ page }) => {
  await createWallet(page);
  await openMintTab(page);
  // A swipe may get lost while the page is still moving, so the gesture and its check are repeated
  // together. The short limit leaves time for another try.
  const swipe = () =>
    expect(async () => {
      await swipeLeft(page);
      // Both the form and the history have such tabs, and the covered page may remain in the
      // document. Only the visible pair counts.
      const other = page.locator('w-tab-host').filter({ visible: true }).getByRole('tab').last();
      await expect(other).toHaveAttribute('aria-selected', 'true', { timeout: 2000 });
    }).toPass();
  await page.getByRole('button', { name: 'History' }).click();
  await expect(page.getByText('No orders yet').first()).toBeInViewport();
  await swipe();
  await page.goBack();
  await expect(mint(page)).toBeInViewport();
  await swipe();
});

test('loads a long history page by page, and keeps its position while the user looks at an order', async ({
  page,
}) => {
  await createWallet(page);
  await openMintTab(page);
  const form = mint(page);
  await pick(page, walletChoice(form, 0), 'Binance');
  // Seven orders are more than the five that the history loads at first, so scrolling must fetch
  // two more. The amounts from 11 to 17 tell them apart.
  for (let typed = 11; typed <= 17; typed++) {
    await order(page, form, String(typed));
    await expect(detail(page)).toBeVisible();
    await page.goBack();
  }
  await page.getByRole('button', { name: 'History' }).click();
  await expect(orders(page)).toHaveCount(5);
  await orders(page).last().scrollIntoViewIfNeeded();
  await expect(orders(page)).toHaveCount(7);
  // Newest orders come first, so the last entry is the one for 11 once all seven are loaded.
  const oldest = orders(page).last();
  await oldest.scrollIntoViewIfNeeded();
  await expect(oldest).toContainText('11 USDT');
  // A double tap must open the details once. Otherwise, the single step back below would not
  // return to the history.
  await oldest.getByRole('button').first().dblclick();
  const hash = detail(page).locator('ky-list-item').filter({ hasText: 'Transaction Hash(Binance-USDT)' });
  await hash.getByRole('button', { name: 'Copy' }).click();
  const copied = await page.evaluate(() => navigator.clipboard.readText());
  // A full transaction hash has 32 bytes, thus 64 hexadecimal digits. A shortened one from the
  // display would fail.
  expect(copied).toMatch(/^0x[\da-f]{64}$/);
  await expect(hash).toContainText(copied);
  await page.goBack();
  await expect(oldest).toBeInViewport();

  // Each wallet has its own orders, and the form that opened the history now pays from the picked one.
  await page.getByRole('button', { name: 'Select a wallet' }).filter({ visible: true }).click();
  const wallets = page.locator('w-home-wallet-list');
  await wallets.getByRole('button', { name: /^RVLN/ }).click();
  await expect(page.locator('w-order-history').first()).toContainText(
    'Wallets on Ravelin have no such orders',
  );
  await page.getByRole('button', { name: 'Select a wallet' }).filter({ visible: true }).click();
  await wallets.getByRole('button', { name: /^ETH/ }).click();
  await expect(page.locator('w-order-history').first()).toContainText('No orders yet');
  await page.goBack();
  // The wallet was switched in the history from Binance to Ethereum, and the form below must have
  // followed.
  await expect(walletChoice(form, 0)).toContainText('Ethereum');
});
