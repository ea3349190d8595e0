import { randomBytes } from 'node:crypto';
import { expect, test, type Page } from '@playwright/test';
import { Mnemonic, Wallet } from 'ethers';
import encodeQR from 'qr';
import { addressOf, createKeypair } from '#chain-core/model/accounts/account-keys';
import { base58Check } from '#chain-core/model/accounts/base58-check';
import { CHAIN_NAME } from '#chains/vocabulary/chain-names';
import { internalAccount } from '#operator/fixtures/test-client';
import { findChromium } from '../tools/chromium';
import { PASSWORD, setTroubles } from './support/new-wallet';
import { pullDown } from './support/touch';

test.use({
  permissions: ['camera', 'clipboard-read', 'clipboard-write'],
  actionTimeout: 15_000,
  launchOptions: {
    executablePath: findChromium(),
    args: ['--use-fake-ui-for-media-stream', '--use-fake-device-for-media-stream'],
  },
});

const transfer = (page: Page) => page.locator('w-home-transfer-page');
const field = (page: Page, index: number) => transfer(page).locator('w-form-field').nth(index);
const submit = (page: Page) => transfer(page).locator('footer button');
const sheet = (page: Page) => page.locator('w-payment-steps');
const goOn = (page: Page) => sheet(page).locator('footer button');
const history = (page: Page) => page.locator('w-home-token-details-page');
const toast = (page: Page) => page.locator('output.toast');

/** Brings a wallet back whose keys are known here, too. */
async function restoreWallet(page: Page): Promise<string> {
  const phrase = Mnemonic.fromEntropy(randomBytes(16)).phrase;
  await page.goto('/');
  await page.locator('w-mnemonic-page footer button').last().click();
  await page.locator('textarea').fill(phrase);
  const fields = page.locator('w-wallet-form input:not([type=checkbox])');
  for (const [index, value] of ['Anna', PASSWORD, PASSWORD].entries()) await fields.nth(index).fill(value);
  await page.locator('w-agreement-box').getByRole('checkbox').check();
  await page.locator('w-mnemonic-recover-wallet-page footer button').click();
  await page.waitForURL(/\/wallet\/tabs/);
  return phrase;
}

async function switchTo(page: Page, wallet: string): Promise<void> {
  await page.locator('w-home-page header button').first().click();
  await page.locator('w-home-wallet-list').getByRole('button', { name: wallet }).click();
  await expect(page.getByTestId('wallet').getByRole('heading')).toHaveText(wallet);
}

const openTransfer = (page: Page) =>
  page
    .getByTestId('wallet')
    .locator('button')
    .filter({ has: page.locator('ky-icon') })
    .nth(2)
    .click();

async function scanPicture(page: Page, text: string): Promise<void> {
  await transfer(page).locator('header button').last().click();
  const chooser = page.waitForEvent('filechooser');
  await page.locator('w-scanner-page header button').last().click();
  const buffer = Buffer.from(encodeQR(text, 'gif', { scale: 6 }));
  await (await chooser).setFiles({ name: 'code.gif', mimeType: 'image/gif', buffer });
}

/** From the sheet's details to the sent payment. */
async function confirm(page: Page, ...passwords: string[]): Promise<void> {
  await goOn(page).click();
  for (const password of passwords) {
    await sheet(page).getByRole('textbox').fill(password);
    await goOn(page).click();
  }
}

/** Adds a token to an address, as the page for it does. */
function addToken(page: Page, chain: string, token: object): Promise<void> {
  return page.evaluate(
    ([chain, token]) =>
      new Promise<void>((resolve, reject) => {
        const opening = indexedDB.open('wallet-idb');
        opening.onsuccess = () => {
          const addresses = opening.result
            .transaction('chainAddress', 'readwrite')
            .objectStore('chainAddress');
          addresses.openCursor().onsuccess = ({ target }) => {
            const cursor = (target as IDBRequest<IDBCursorWithValue | null>).result;
            if (!cursor) return resolve(opening.result.close());
            const record = cursor.value as { chain: string; assets: object[] };
            if (record.chain === chain) cursor.update({ ...record, assets: [...record.assets, token] });
            cursor.continue();
          };
        };
        opening.onerror = () => reject(opening.error);
      }),
    [chain, token] as const,
  );
}

const internalFriend = () => addressOf(createKeypair(randomBytes(16).toString('hex')).publicKey, 'c');
const evmFriend = () => Wallet.createRandom().address;
const tronFriend = () => base58Check.encode(Buffer.from(`41${evmFriend().slice(2)}`, 'hex'));

interface Case {
  readonly wallet: string;
  readonly asset: string;
  readonly friend: string;
  readonly amount: string;
  readonly units: string;
  /** Where the operator lists what was paid to the friend. Unlike a question for the balance, this brings no gifts. */
  readonly path: string;
  readonly query: object;
}

const contracts = {
  Binance: '0x7FA4af74233b86454A3A0aA08D6DB518Ee55FECe',
  Tron: 'TXozF9PxX77LTSYCu4GmPzDB2QJ9RuUs92',
};
const page1 = { page: 1, offset: 20, limit: 20, maxHeight: 1e9 };

function casesOf(): Case[] {
  const [rvln, ovt, eth, bsc, trx, trc] = [
    internalFriend(),
    internalFriend(),
    evmFriend(),
    evmFriend(),
    tronFriend(),
    tronFriend(),
  ] as const;
  return [
    {
      wallet: 'RVLN',
      asset: 'RVLN',
      friend: rvln,
      amount: '1.5',
      units: '150000000',
      path: 'ravelin/transactions/query',
      query: { ...page1, recipientId: rvln },
    },
    {
      wallet: 'OVT',
      asset: 'OVT',
      friend: ovt,
      amount: '2',
      units: '200000000',
      path: 'orvanev2/transactions/query',
      query: { ...page1, recipientId: ovt },
    },
    {
      wallet: 'ETH',
      asset: 'ETH',
      friend: eth,
      amount: '0.25',
      units: '250000000000000000',
      path: 'eth/trans/normal/history',
      query: { ...page1, address: eth },
    },
    {
      wallet: 'BSC',
      asset: 'USDT',
      friend: bsc,
      amount: '7.5',
      units: '7500000000000000000',
      path: 'bsc/trans/bep20/history',
      query: { ...page1, address: bsc, contractaddress: contracts.Binance },
    },
    {
      wallet: 'TRX',
      asset: 'TRX',
      friend: trx,
      amount: '3',
      units: '3000000',
      path: 'tron/trans/common/history',
      query: { ...page1, address: trx },
    },
    {
      wallet: 'TRX',
      asset: 'USDT',
      friend: trc,
      amount: '4',
      units: '4000000',
      path: 'tron/trans/trc20/history',
      query: { ...page1, address: trc, contract_address: contracts.Tron },
    },
  ];
}

async function paymentsTo(page: Page, { path, query }: Pick<Case, 'path' | 'query'>): Promise<string[]> {
  const reply = await page.request.post(`/operator/wallet/${path}`, { data: query });
  const { result } = await reply.json();
  const internal = result.trs?.map((entry: any) => entry.transaction.asset.transferAsset.amount);
  return internal ?? (result.data ?? result.result).map(({ value }: { value: string }) => value);
}

test('pays on every family of chains; each payment arrives once and stands in the history once', async ({
  page,
}) => {
  test.setTimeout(240_000);
  const phrase = await restoreWallet(page);
  await addToken(page, 'Binance', { assetType: 'USDT', decimals: 18, contractAddress: contracts.Binance });
  await addToken(page, 'Tron', { assetType: 'USDT', decimals: 6, contractAddress: contracts.Tron });
  for (const payment of casesOf()) {
    const { wallet, asset, friend, amount, units } = payment;
    await switchTo(page, wallet);
    await openTransfer(page);
    await scanPicture(page, friend);
    await expect(field(page, 0).getByRole('textbox')).toHaveValue(friend);
    if (asset !== wallet) {
      await transfer(page).locator('form > div').first().getByRole('button').click();
      await page.locator('w-clq-home-select-token-page').getByRole('button', { name: asset }).click();
    }
    await field(page, 1).getByRole('textbox').fill(amount);
    await submit(page).click();
    await expect(sheet(page)).toContainText(`${amount} ${asset}`);
    await confirm(page, PASSWORD);
    await expect(toast(page)).toHaveText('Transaction sent successfully');
    await expect(
      history(page)
        .getByRole('listitem')
        .filter({ hasText: `- ${amount} ${asset}` }),
    ).toHaveCount(1);
    await expect.poll(() => paymentsTo(page, payment), { timeout: 30_000 }).toEqual([units]);
    await history(page).locator('header button').first().click();
  }
});

test('says what is wrong; a payment is neither lost nor doubled', async ({ page, context }) => {
  test.setTimeout(120_000);
  const friend = internalFriend();
  const arrived = { path: 'ravelin/transactions/query', query: { ...page1, recipientId: friend } };
  const error = (index: number) => field(page, index).getByRole('alert');
  const fill = (index: number, text: string) => field(page, index).getByRole('textbox').fill(text);

  await restoreWallet(page);
  await switchTo(page, 'RVLN');
  await page.getByRole('button', { name: 'Copy address' }).click();
  const own = await page.evaluate(() => navigator.clipboard.readText());
  await openTransfer(page);
  for (const [index, text, problem] of [
    [0, own, 'Receive cannot be the same'],
    [0, evmFriend(), 'Incorrect Wallet Address'],
    [0, friend, ''],
    [1, '0.0', 'Enter a valid number'],
    [1, '1000.00000001', 'Transfer quantity cannot be greater than balance'],
    [1, '1000', 'insufficient funds'],
    [2, 'a memo of 25 characters..', 'At most 24 characters'],
    [2, 'a memo of 24 characters.', ''],
  ] as const) {
    await fill(index, text);
    await expect(error(index)).toHaveText(problem);
    await expect(submit(page)).toBeDisabled();
  }
  await fill(1, '5');

  await context.setOffline(true);
  await submit(page).click();
  await expect(toast(page)).toHaveText('Network not connected');
  await context.setOffline(false);

  await submit(page).click();
  await confirm(page, 'a wrong password');
  await expect(sheet(page).getByRole('alert')).toHaveText('password input error');

  // The chain wants more than it said before.
  const path = '/wallet/ravelin/transactions';
  await setTroubles(page, {
    paths: `${path}/broadcast`,
    refuse: { message: 'fee is not enough', minFee: 50_000 },
  });
  await confirm(page, PASSWORD);
  await expect(toast(page)).toHaveText('The fee must be at least 0.0006 RVLN');

  // It takes the payment, and answers nothing any more.
  await setTroubles(page, { paths: path, silent: true });
  await submit(page).click();
  await expect(sheet(page)).toContainText('≈ 0.0006 RVLN');
  await confirm(page, PASSWORD);
  await expect(page.getByRole('dialog')).toContainText('No answer yet', { timeout: 30_000 });
  await setTroubles(page, {});
  await page.getByRole('button', { name: 'Send again' }).click();
  await expect(toast(page)).toHaveText('Transaction sent successfully');
  await expect(history(page).getByRole('listitem').filter({ hasText: '- 5 RVLN' })).toHaveCount(1);
  await expect.poll(() => paymentsTo(page, arrived), { timeout: 30_000 }).toEqual(['500000000']);
});
