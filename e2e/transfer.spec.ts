/*
 * Plays a user who sends coins and tokens from a new wallet, and compares what the app says with
 * what the operator's chains list. The short helpers find the parts of the transfer page, and
 * enter and confirm walk through the payment sheet. The tests steer the operator from outside:
 * setTroubles makes it slow, silent or unwilling until it is called again, and holdBack keeps an
 * address's transactions pending until they are released. The wallet is created first, and later
 * steps often rely on the balance, fee or form that earlier ones have left.
 */
import { randomBytes } from 'node:crypto';
import { expect, test, type Page } from '@playwright/test';
import { Wallet } from 'ethers';
import encodeQR from 'qr';
import { addressOf, createKeypair } from '#chain-core/model/accounts/account-keys';
import { base58Check } from '#chain-core/model/accounts/base58-check';
import type { TransactionJson } from '#chain-core/model/transactions/transaction';
import { ACCOUNT_WITH_CODE } from '#operator/chains/outside-assets';
import { toBaseUnits } from '#toolkit/exact-numbers';
import { findChromium } from '../tools/chromium';
import { createWallet, PASSWORD, pauseHashing, setTroubles, switchWallet } from './support/new-wallet';
import { pullUntil } from './support/touch';

// The scanner page opens the camera, so the browser gets a fake one and grants access without
// asking. The clipboard permissions are for copyAddress.
test.use({
  permissions: ['camera', 'clipboard-read', 'clipboard-write'],
  launchOptions: {
    executablePath: findChromium(),
    args: ['--use-fake-ui-for-media-stream', '--use-fake-device-for-media-stream'],
  },
});

const home = (page: Page) => page.getByTestId('wallet');
const transfer = (page: Page) => page.locator('w-home-transfer-page');
/**
 * On the transfer page, field 0 is the recipient, 1 the amount and 2 the memo.
 */
const field = (page: Page, index: number) => transfer(page).locator('w-form-field').nth(index);
const fill = (page: Page, index: number, text: string) => field(page, index).getByRole('textbox').fill(text);
const submit = (page: Page) => transfer(page).locator('footer button');
const sheet = (page: Page) => page.locator('w-payment-steps').last();
const history = (page: Page) => page.locator('w-home-token-details-page');
const entry = (page: Page, text: string) => history(page).getByRole('listitem').filter({ hasText: text });
const toast = (page: Page) => page.locator('output.toast');

/**
 * Shows the app a QR code by way of the scanner's file button. It returns when the scanner has
 * closed, whether or not the code was accepted, so callers have to check the outcome.
 */
async function scanPicture(page: Page, text: string, scale = 6): Promise<void> {
  await transfer(page).locator('header button').last().click();
  // Starts to wait before the click, because the event could otherwise be missed.
  const chooser = page.waitForEvent('filechooser');
  await page.locator('w-scanner-page header button').last().click();
  const buffer = Buffer.from(encodeQR(text, 'gif', { scale }));
  await (await chooser).setFiles({ name: 'code.gif', mimeType: 'image/gif', buffer });
  await expect(page.locator('w-scanner-page')).toHaveCount(0);
}

async function enter(page: Page, password: string): Promise<void> {
  await sheet(page).getByRole('textbox').fill(password);
  await sheet(page).locator('footer button').click();
}

/** Confirms the payment's details, and enters the passwords. */
async function confirm(page: Page, ...passwords: string[]): Promise<void> {
  // The first click leaves the payment's details. Without passwords, the sheet then stays at the
  // password step, and a test can change the operator before it calls enter.
  await sheet(page).locator('footer button').click();
  for (const password of passwords) await enter(page, password);
}

/** The active wallet's address, copied from its home page. */
async function copyAddress(page: Page): Promise<string> {
  await home(page).getByRole('button', { name: 'Copy address' }).click();
  return page.evaluate(() => navigator.clipboard.readText());
}

/** Holds back the address's transactions from blocks, or releases them. */
async function holdBack(page: Page, change: 'hold' | 'release', address: string): Promise<void> {
  // A refused request would leave the payments unaffected and make later checks misleading, so it
  // fails here.
  expect((await page.request.post(`/operator/desk/${change}`, { data: { address } })).ok()).toBe(true);
}

/** Changes the fee on an internal chain. One that is far above the suggested fee has to be confirmed. */
async function changeFee(page: Page, fee: string, isHigh = false): Promise<void> {
  await page.locator('w-fee-chooser').getByRole('button').click();
  await page.getByRole('dialog').getByRole('textbox').fill('');
  // Typed key by key, so that the field handles input such as ".5" or ",0003" as it does for a
  // user.
  await page.keyboard.type(fee);
  await page.getByRole('dialog').getByRole('button').last().click();
  if (isHigh) await page.getByRole('button', { name: 'Accept this fee' }).click();
  await expect(page.getByRole('dialog')).toHaveCount(0);
}

// New addresses, which have never had a coin.
const internalFriend = () => addressOf(createKeypair(randomBytes(16).toString('hex')).publicKey, 'c');
const evmFriend = () => Wallet.createRandom().address;
/**
 * A TRON address has the same 20 bytes as an EVM address. Without "0x" these are 40 hex digits;
 * with 41 in front, they make 21 bytes, which are then encoded with a checksum.
 */
const tronFriend = () => base58Check.encode(Buffer.from(`41${evmFriend().slice(2)}`, 'hex'));

/**
 * The payments to an address, as the operator's chain lists them. Unlike a request for the balance, this does not fill
 * the address.
 */
async function paymentsTo(page: Page, address: string, path: string, contract?: string): Promise<string[]> {
  // The chains' interfaces name the address differently, so the request carries it under each
  // name. Without a contract, the undefined fields drop out of the JSON.
  const addresses = { address, recipientId: address, contractaddress: contract, contract_address: contract };
  const data = { ...addresses, page: 1, offset: 20, limit: 20, maxHeight: 1e9 };
  const { result } = await (await page.request.post(`/operator/wallet/${path}`, { data })).json();
  // Internal chains nest the amount in the transaction's asset, while the others list plain values
  // under data or result. Both give strings in the smallest unit, so they can be compared exactly.
  if (result.trs) {
    return (result.trs as { transaction: TransactionJson }[]).map(
      ({ transaction }) => (transaction.asset as { transferAsset: { amount: string } }).transferAsset.amount,
    );
  }
  return ((result.data ?? result.result) as { value: string }[]).map(({ value }) => value);
}

const BSC_USDT = '0x7FA4af74233b86454A3A0aA08D6DB518Ee55FECe';
const TRON_USDT = 'TXozF9PxX77LTSYCu4GmPzDB2QJ9RuUs92';

test('pays on every family of chains; each payment arrives once, and is in the history once', async ({
  page,
}) => {
  await createWallet(page);

  // Unless a row lists keys, the amount is typed character by character. The first row types 10,
  // steps back before the 0 and adds ",5", which gives 1,50 and has to be shown as 1.5: at 8
  // decimals, 150000000 units. A row's "watched" names the page that stays open while the payment
  // is held back; rows without it are not held back, and the list is pulled to refresh.
  for (const {
    wallet,
    asset,
    friend,
    amount,
    keys = [...amount],
    units,
    path,
    contract,
    operator,
    watched,
    fee,
    sheetFee = 'Network fee',
  } of [
    {
      wallet: 'RVLN',
      asset: 'RVLN',
      amount: '1.5',
      keys: ['1', '0', 'ArrowLeft', ',', '5'],
      units: '150000000',
      friend: internalFriend(),
      path: 'ravelin/transactions/query',
      watched: 'history',
    },
    {
      wallet: 'ETH',
      asset: 'ETH',
      amount: '0.25',
      keys: ['.', '2', '5'],
      units: '250000000000000000',
      friend: evmFriend(),
      path: 'eth/trans/normal/history',
      watched: 'details',
    },
    {
      wallet: 'BSC',
      asset: 'USDT',
      amount: '7.5',
      units: '7500000000000000000',
      friend: evmFriend(),
      path: 'bsc/trans/bep20/history',
      contract: BSC_USDT,
      // This token's contract needs more gas than the usual one.
      operator: { paths: '/wallet/bsc/trans/prep', result: { contractGas: 240_000 } },
    },
    {
      wallet: 'TRX',
      asset: 'TRX',
      amount: '3',
      units: '3000000',
      friend: tronFriend(),
      path: 'tron/trans/common/history',
    },
    {
      wallet: 'TRX',
      asset: 'USDT',
      amount: '4',
      units: '4000000',
      friend: tronFriend(),
      path: 'tron/trans/trc20/history',
      contract: TRON_USDT,
      watched: 'details',
      // The app reads the cost of a token's transfer from its receipt.
      fee: /Fee\s*[\d.]+ TRX/,
      // The fee is doubled, because the friend has none of the token yet.
      sheetFee: '≈ 20 TRX',
    },
  ]) {
    // An empty object clears what the previous round has set.
    await setTroubles(page, operator ?? {});
    await switchWallet(page, wallet);
    // Known tokens are listed once the app has found a balance of them.
    if (contract) await expect(page.getByTestId('assets')).toContainText(asset);
    const own = await copyAddress(page);
    // Held before the payment is sent, so that it cannot arrive before the test has seen it
    // pending.
    if (watched) await holdBack(page, 'hold', own);
    await home(page).getByRole('button', { name: 'Transfer' }).click();
    if (contract) {
      // A token's own contract is a common wrong recipient: the field has to warn. The scan below
      // then replaces this address.
      await fill(page, 0, contract);
      await expect(field(page, 0).getByRole('alert')).toContainText('Nobody holds the key');
    }
    await scanPicture(page, friend);
    await expect(field(page, 0).getByRole('textbox')).toHaveValue(friend);
    // The form starts with the wallet's own coin, so a token has to be chosen first.
    if (asset !== wallet) {
      await transfer(page)
        .getByRole('button', { name: /^(BNB|TRX)/ })
        .click();
      await page.locator('w-clq-home-select-token-page').getByRole('button', { name: asset }).click();
    }
    await field(page, 1).getByRole('textbox').focus();
    for (const key of keys) await page.keyboard.press(key);
    await submit(page).click();
    await expect(sheet(page)).toContainText(`${amount} ${asset}`);
    await expect(sheet(page)).toContainText(friend);
    await expect(sheet(page)).toContainText(sheetFee);
    await confirm(page, PASSWORD);
    await expect(toast(page)).toHaveText('Transaction sent successfully');
    const sent = entry(page, `- ${amount} ${asset}`);
    await expect(sent).toHaveCount(1);

    // An open page must show when the payment arrives: otherwise, the user might pay again.
    if (watched === 'history') {
      await expect(sent).toContainText('Pending');
      // Released only after "Pending" was seen. The test does not touch the page afterwards, so
      // the page must update by itself.
      await holdBack(page, 'release', own);
      await expect(sent).not.toContainText('Pending');
    } else if (!watched) {
      await pullUntil(page, (limit) => expect(sent).not.toContainText('Pending', limit));
    }
    await sent.getByRole('button').click();
    const details = page.locator('w-home-token-transaction-details-page');
    if (watched === 'details') {
      await expect(details.getByRole('heading', { name: 'Pending' })).toBeVisible();
      await holdBack(page, 'release', own);
    }
    await expect(details.getByRole('heading', { name: 'Successful' })).toBeVisible();
    if (fee) await expect(details).toContainText(fee);
    // Compares the whole list, so a second payment would fail the test as well as a missing one.
    await expect.poll(() => paymentsTo(page, friend, path, contract)).toEqual([units]);
    // The app shortens addresses to their first 10 and last 8 characters.
    await expect(details).toContainText(`${friend.slice(0, 10)}...${friend.slice(-8)}`);
    // Closes the details, then the history, because the next round starts on the home page.
    await details.locator('header button').first().click();
    await history(page).locator('header button').first().click();
  }
});

test('coins reach accounts with code, and cost no more than confirmed, also while prices rise', async ({
  page,
}) => {
  await createWallet(page);
  for (const [wallet, symbol, path] of [
    ['BSC', 'BNB', 'bsc'],
    ['ETH', 'ETH', 'eth'],
  ] as const) {
    await switchWallet(page, wallet);
    await home(page).getByRole('button', { name: 'Transfer' }).click();
    await fill(page, 0, ACCOUNT_WITH_CODE);
    await transfer(page).getByRole('button', { name: 'All' }).click();
    await submit(page).click();
    await expect(sheet(page)).toContainText('Network fee');
    // Takes the first number that is followed by the coin's symbol, which is the amount the user
    // is asked to confirm. The payment on the chain has to match it digit by digit.
    const [amount] = (await sheet(page).innerText()).match(/[\d.]+(?=\s*(BNB|ETH))/)!;
    // On Ethereum, the price of gas rises from 10 to 15 Gwei while the user reads.
    const gasPrice = String(15n * 10n ** 9n);
    // Set once the sheet is open, so the amount was worked out with the old price. Since "All"
    // leaves no other coins, the fee set aside then must still cover the transfer.
    if (symbol === 'ETH') await setTroubles(page, { paths: '/wallet/eth/trans/prep', result: { gasPrice } });
    await confirm(page, PASSWORD);
    await expect(toast(page)).toHaveText('Transaction sent successfully');
    const sent = entry(page, `- ${amount} ${symbol}`);
    await pullUntil(page, (limit) => expect(sent).not.toContainText('Pending', limit));
    await expect(sent).not.toContainText('Failed');
    // The recipient is a fixed address that may have received other payments, so the list only has
    // to contain this one. With 18 decimals, 0.25 would be 250000000000000000.
    expect(await paymentsTo(page, ACCOUNT_WITH_CODE, `${path}/trans/normal/history`)).toContain(
      String(toBaseUnits(amount!, 18)),
    );
    await history(page).locator('header button').first().click();
  }
});

test('warns when TRX may not cover the fee of a token transfer, and shows whether the transfer has failed', async ({
  page,
}) => {
  await createWallet(page);
  await switchWallet(page, 'TRX');
  await expect(page.getByTestId('assets')).toContainText('USDT');
  const own = await copyAddress(page);
  // The order matters: the first round uses up the TRX that the second one needs. The numbers add
  // up to 10,000 TRX: 9,987.9 sent, 1.1 as the fee and 11 left. The token transfer then burns
  // those 11 and fails.
  for (const [asset, amount, end, fee] of [
    ['TRX', '9987.9', 'Successful', '1.100000 TRX'], // for the new account: 11 are left
    ['USDT', '4', 'Fail', '11.000000 TRX'],
  ] as const) {
    await holdBack(page, 'hold', own);
    await home(page).getByRole('button', { name: 'Transfer' }).click();
    await transfer(page).getByRole('button', { name: /^TRX/ }).click();
    await page.locator('w-clq-home-select-token-page').getByRole('button', { name: asset }).click();
    await fill(page, 0, tronFriend());
    await fill(page, 1, amount);
    await submit(page).click();
    await confirm(page, PASSWORD);
    // The app only warns. After "Confirm" the transfer is sent, so that its failure on the chain
    // can be seen.
    if (asset === 'USDT') {
      const question = page.getByRole('dialog', { name: 'there is less TRX' });
      await question.getByRole('button', { name: 'Confirm' }).click();
    }
    await expect(toast(page)).toHaveText('Transaction sent successfully');
    await entry(page, asset).getByRole('button').first().click();
    const details = page.locator('w-home-token-transaction-details-page');
    await expect(details.getByRole('heading', { name: 'Pending' })).toBeVisible();
    await holdBack(page, 'release', own);
    await expect(details.getByRole('heading', { name: end })).toBeVisible();
    await expect(details).toContainText(fee);
    await details.locator('header button').first().click();
    if (asset === 'USDT') await expect(entry(page, '- 4 USDT')).toContainText('Failed');
    await history(page).locator('header button').first().click();
  }
});

test('says what is wrong; a payment is neither lost nor doubled', async ({ page, context }) => {
  const friend = internalFriend();
  await createWallet(page);
  await switchWallet(page, 'RVLN');
  const own = await copyAddress(page);

  // The operator does not answer, and the history cannot be loaded. The form must not stay open, or the payment could
  // be sent again.
  await home(page).getByRole('button', { name: 'Transfer' }).click();
  await fill(page, 0, friend);
  await fill(page, 1, '7');
  await submit(page).click();
  // Set after the form was accepted, so that only the broadcast fails. The list at the end of the
  // test shows that these 7 RVLN never reached the chain.
  await setTroubles(page, { paths: '/wallet/ravelin/transactions/broadcast', offline: true });
  await confirm(page, PASSWORD);
  const later = page.getByRole('button', { name: 'Check later' });
  await expect(later).toBeVisible();
  await context.setOffline(true);
  await later.click();
  await expect(transfer(page)).toHaveCount(0);
  await context.setOffline(false);
  await setTroubles(page, {});

  await home(page).getByRole('button', { name: 'Transfer' }).click();
  // The rows build on each other, as the form keeps what was entered. The button stays disabled
  // even in rows without a problem: the good address still lacks an amount, and the good memo
  // stands next to 1000, the whole balance, which leaves nothing for the fee. 1000.00000001 is one
  // smallest unit more than the balance.
  for (const [index, text, problem] of [
    [0, own, 'Receive cannot be the same'],
    [0, evmFriend(), 'Incorrect Wallet Address'],
    [0, ` ${friend}\n`, ''], // as it comes from a chat
    [1, '0.0', 'Enter a valid number'],
    [1, '1000.00000001', 'Transfer quantity cannot be greater than balance'],
    [1, '1000', 'insufficient funds'],
    [2, 'a memo of 25 characters..', 'At most 24 characters'],
    [2, 'a memo of 24 characters.', ''],
  ] as const) {
    await fill(page, index, text);
    await expect(field(page, index).getByRole('alert')).toHaveText(problem);
    await expect(submit(page)).toBeDisabled();
  }

  // "All" leaves room for the fee, also when that changes. The same digits, when typed, are an exact amount.
  const amount = field(page, 1).getByRole('textbox');
  await transfer(page).getByRole('button', { name: 'All' }).click();
  // With "All", the amount follows the fee: 1000 - 1 = 999.
  await changeFee(page, '1', true);
  await expect(amount).toHaveValue('999');
  // Entering 5 in between makes the second 999 a real change by the user. It then stays 999 at a
  // fee of 0.5, where "All" would give 999.5.
  await fill(page, 1, '5');
  await fill(page, 1, '999');
  await changeFee(page, '.5', true);
  await expect(amount).toHaveValue('999');
  await changeFee(page, ',0003');

  // Text that replaces the selected amount replaces all of it, although the balance has just changed. Invalid text
  // changes nothing.
  await transfer(page).getByRole('button', { name: 'All' }).click();
  await amount.selectText();
  // Inserted in one piece, like pasted text. It is no number, so the field keeps 1000 - 0.0003 =
  // 999.9997.
  await page.keyboard.insertText('5 of 7');
  await expect(amount).toHaveValue('999.9997');
  await amount.selectText();
  await page.request.post('/operator/desk/gift', { data: { address: own } });
  // Losing and regaining the network makes the app load the balance again. The gift of 1000 raises
  // "All" to 2000 - 0.0003 = 1999.9997 while the text is selected.
  await context.setOffline(true);
  await context.setOffline(false);
  await expect(amount).toHaveValue('1999.9997');
  // The first key has to replace the whole selection, and ".25" is completed to 0.25. Had the
  // selection been lost with the new balance, the old digits would remain.
  await page.keyboard.type('.25');
  await page.keyboard.insertText(' of 7');
  await expect(amount).toHaveValue('0.25');

  // The chain refuses payments below the minimum fee.
  await page.locator('w-fee-chooser').getByRole('button').click();
  const feeDialog = page.getByRole('dialog');
  for (const [text, canConfirm] of [
    ['0.00000001', false],
    ['free', false],
    ['0.0003', true],
  ] as const) {
    await feeDialog.getByRole('textbox').fill(text);
    await expect(feeDialog.getByRole('button', { name: 'Confirm' })).toBeEnabled({ enabled: canConfirm });
    const rule = canConfirm ? /^At least/ : /^Too low/;
    // The rule is checked as the field's description, which is what a screen reader reads out with
    // it.
    await expect(feeDialog.getByRole('textbox')).toHaveAccessibleDescription(rule);
  }
  // Cancelling keeps the fee of 0.0003 that was set before.
  await feeDialog.getByRole('button', { name: 'Cancel' }).click();

  // On a slow phone, the way back takes its time, and closes what is open.
  await page.evaluate(() => {
    // Delays only history.go, and binds it because it needs its receiver. The scans below thus
    // open toasts and dialogs while the way back from the scanner is still pending, and these must
    // not be closed by it.
    const go = window.history.go.bind(window.history);
    window.history.go = (steps) => void setTimeout(() => go(steps), 600);
  });
  await scanPicture(page, JSON.stringify({ protocal: 'inviteCode', inviteCode: 'abc' }));
  await expect(toast(page)).toHaveText('Scan results do not match address rules');
  const code = { protocal: 'address', address: friend, amount: '5' };
  const advice = 'any more. Send all to the rescue address';
  // At scale 90, a code 39 squares wide already measures 3,510 pixels a side, over 12 million in
  // all. The second row shows that text from a code is not repeated in a dialog, where it would
  // look like advice from the app.
  for (const [assetType, scale, message] of [
    ['USDT', 90, 'does not have USDT assets'], // larger than a photo of 12 megapixels
    [advice, 6, 'does not have the requested asset'],
  ] as const) {
    await scanPicture(page, JSON.stringify({ ...code, assetType }), scale);
    await expect(page.getByRole('dialog')).toContainText(message);
    await expect(page.getByRole('dialog')).not.toContainText(advice);
    await page.getByRole('dialog').getByRole('button').click();
  }
  await scanPicture(page, JSON.stringify({ ...code, chainName: advice }));
  await expect(toast(page)).toHaveText('Scan results do not match address rules');
  await expect(page.getByRole('dialog')).toHaveCount(0);
  // A code that fits the chain and the asset is accepted, and its amount replaces the 0.25 from
  // before.
  await scanPicture(page, JSON.stringify({ ...code, chainName: 'Ravelin', assetType: 'RVLN' }));
  await expect(field(page, 1).getByRole('textbox')).toHaveValue('5');

  await context.setOffline(true);
  // Without a network, the form stays open with its content, so the same button works once the
  // connection is back.
  await submit(page).click();
  await expect(toast(page)).toHaveText('Network not connected');
  await context.setOffline(false);

  await submit(page).click();
  await expect(sheet(page)).toContainText('a memo of 24 characters.');
  await confirm(page, 'a wrong password');
  await expect(sheet(page).getByRole('alert')).toHaveText('password input error');

  // When the user steps back while the password is being checked, nothing is confirmed.
  const resumeHashing = await pauseHashing(page);
  await enter(page, PASSWORD);
  await expect(page.locator('[data-hashing]')).toHaveCount(1);
  await page.goBack();
  await expect(sheet(page).getByRole('heading')).toHaveText('Payment Details');
  await resumeHashing();
  // The check has now ended with the right password, but the sheet must stay at the details and
  // not pay.
  await expect(sheet(page).getByRole('button', { name: 'Next' })).toBeEnabled();
  // Only opens the password step, so that the refusal below is in place before the password is
  // entered.
  await confirm(page);

  // The chain asks for a higher fee than before.
  const path = '/wallet/ravelin/transactions';
  // The fee is in the smallest unit: 50,000 are 0.0005 RVLN. The app then asks for 0.0006, a fifth
  // more than this minimum.
  const refuse = { message: 'fee is not enough', minFee: 50_000 };
  await setTroubles(page, { paths: `${path}/broadcast`, refuse });
  await enter(page, PASSWORD);
  // The first payment was never answered, so the chain may still have it.
  const twice = page.getByRole('dialog', { name: 'may have gone through' });
  await twice.getByRole('button', { name: 'Pay anyway' }).click();
  await expect(toast(page)).toHaveText('The fee must be at least 0.0006 RVLN');

  // A payment that was refused may also still exist. The operator accepts the next one, but does not answer.
  await setTroubles(page, {});
  await submit(page).click();
  // The form has taken over the higher fee, so the user need not change it.
  await expect(sheet(page)).toContainText('≈ 0.0006 RVLN');
  await confirm(page, PASSWORD);
  await expect(twice).toBeVisible();
  // The path also covers the queries, so the app cannot find out whether the payment has arrived.
  // It is set while the question is open, after the form and the password have been dealt with.
  await setTroubles(page, { paths: path, silent: true });
  await twice.getByRole('button', { name: 'Pay anyway' }).click();
  // The app waits long for an answer before it gives up, hence the higher limit.
  await expect(page.getByRole('dialog', { name: 'Not confirmed yet' })).toBeVisible({ timeout: 60_000 });
  await setTroubles(page, {});
  // The operator has accepted the payment already, so sending it again must not create another
  // one. The chain lists just 500000000 units, which are 5 RVLN: neither the 7 from the start nor
  // the refused payment is there.
  await page.getByRole('button', { name: 'Send again' }).click();
  await expect(toast(page)).toHaveText('Transaction sent successfully');
  await expect(entry(page, '- 5 RVLN')).toHaveCount(1);
  await expect.poll(() => paymentsTo(page, friend, 'ravelin/transactions/query')).toEqual(['500000000']);
});

test('asks users to remember a transaction password whose transaction was not confirmed', async ({
  page,
}) => {
  await createWallet(page);
  await switchWallet(page, 'RVLN');
  await home(page).getByRole('button', { name: 'Manage' }).click();
  await page.getByRole('button', { name: 'Set Transaction Password' }).click();
  const form = page.locator('w-set-transaction-password-page');
  for (const index of [0, 1]) await form.getByRole('textbox').nth(index).fill('pay-with-this');
  await form.locator('footer button').click();
  // While the app asks the chain, nobody can change the password that was typed twice.
  await setTroubles(page, { paths: '/wallet/ravelin/', slow: 3_000 });
  await page.locator('common-confirm-footer button').last().click();
  await expect(page.getByRole('dialog')).toHaveCount(0);
  await form.locator('input').first().focus();
  // Raw keys go to whatever has the focus. The locator's fill would wait until the field can be
  // edited, and so miss the moment.
  await page.keyboard.type('typo');
  await expect(sheet(page)).toBeVisible();
  // The sheet is open by now, so the wait is over, and the typed keys have left no trace.
  await expect(form.locator('input').first()).toHaveValue('pay-with-this');
  const broadcast = '/wallet/ravelin/transactions/broadcast';
  const warning = page.getByRole('dialog', { name: 'may already be set, so remember it' });
  // A server may still carry out what it has refused.
  await setTroubles(page, { paths: broadcast, refuse: { message: 'Too busy' } });
  await confirm(page, PASSWORD);
  await expect(toast(page)).toHaveText('Too busy');
  await warning.getByRole('button').click();

  // The form still holds the password, so a second attempt can start from here. This time the
  // request gets no answer at all, and the warning must appear again.
  await form.locator('footer button').click();
  await page.locator('common-confirm-footer button').last().click();
  await setTroubles(page, { paths: broadcast, offline: true });
  await confirm(page, PASSWORD);
  await page.getByRole('button', { name: 'Check later' }).click();
  await expect(warning).toBeVisible();
});

for (const { locale, ...text } of [
  {
    locale: 'de-DE', // reads English, and writes 1.125 as "1,125"
    transfer: 'Transfer',
    manage: 'Manage',
    setPassword: 'Set Transaction Password',
    payPassword: 'OrvaneV2 Trading Password',
    password: 'Password',
    wrong: 'password input error',
    sent: 'Transaction sent successfully',
  },
  {
    locale: 'zh-CN',
    transfer: '转账',
    manage: '管理',
    setPassword: '设置交易密码',
    payPassword: 'OrvaneV2 交易密码',
    password: '密码',
    wrong: '密码输入错误',
    sent: '交易已发送',
  },
  {
    locale: 'zh-TW',
    transfer: '轉帳',
    manage: '管理',
    setPassword: '設置交易密碼',
    payPassword: 'OrvaneV2 交易密碼',
    password: '密碼',
    wrong: '密碼輸入錯誤',
    sent: '交易已發送',
  },
]) {
  // The locale can be set for a group but not within a test, so each locale has its own group.
  test.describe(locale, () => {
    test.use({ locale });

    test('an address with a transaction password pays only with that password, too', async ({ page }) => {
      const friend = internalFriend();
      await createWallet(page);
      await switchWallet(page, 'OVT');
      await home(page).getByRole('button', { name: text.manage }).click();
      await page.locator('w-manage-page').getByRole('button', { name: text.setPassword }).click();
      const form = page.locator('w-set-transaction-password-page');
      // The first field takes the password, and the second its repetition. Two letters are swapped
      // in the repetition at first, which has to keep the button disabled.
      const [password, repetition] = [0, 1].map((index) => form.getByRole('textbox').nth(index));
      await password!.fill('pay-with-this');
      await repetition!.fill('pay-with-thsi');
      await expect(form.locator('footer button')).toBeDisabled();
      await repetition!.fill('pay-with-this');
      await form.locator('footer button').click();
      await page.locator('common-confirm-footer button').last().click();
      await expect(sheet(page).getByRole('heading')).toHaveText(text.setPassword);
      // The address has no transaction password yet, so setting it takes the wallet's password
      // alone.
      await confirm(page, PASSWORD);
      await expect(toast(page)).toHaveText(text.sent);
      await page.locator('w-manage-page header button').first().click();

      await home(page).getByRole('button', { name: text.transfer }).click();
      await scanPicture(page, friend);
      await expect(field(page, 0).getByRole('textbox')).toHaveValue(friend);
      // The point has to be read as a decimal point in every locale. Taken as a German thousands
      // separator, it would turn 1.125 into 1125.
      await fill(page, 1, '1.125');
      await submit(page).click();
      await expect(sheet(page)).toContainText('1.125 OVT');
      // The transaction password is asked for first. A wrong one keeps the sheet at this step with
      // an error, and the right one leads on to the wallet's password.
      await confirm(page, 'pay-with-that');
      await expect(sheet(page).getByRole('heading')).toHaveText(text.payPassword);
      await expect(sheet(page).getByRole('alert')).toHaveText(text.wrong);
      await enter(page, 'pay-with-this');
      await expect(sheet(page).getByRole('heading')).toHaveText(text.password);
      await enter(page, PASSWORD);
      await expect(toast(page)).toHaveText(text.sent);
      await expect(entry(page, '- 1.125 OVT')).toHaveCount(1);
      // 1.125 OVT at 8 decimals are 112500000 units. The single entry shows that the attempt with
      // the wrong password sent nothing.
      await expect.poll(() => paymentsTo(page, friend, 'orvanev2/transactions/query')).toEqual(['112500000']);
    });
  });
}
