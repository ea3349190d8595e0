import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import { expect, test, type Page } from '@playwright/test';
import { generateMnemonic } from '@scure/bip39';
import { wordlist } from '@scure/bip39/wordlists/english.js';
import { verifyMessage } from 'ethers';
import { addressOf, createKeypair, detachedVerify } from '#chain-core/model/accounts/account-keys';
import { SITE_PORT } from '../playwright.config';
import { enterPhrase, PASSWORD } from './support/new-wallet';
import { TesselHost } from './support/tessel-host';

const PAY_PASSWORD = 'pay-with-this';
const shop = { short_name: 'Fruit Shop', home: 'https://fruit.example', icons: [] };

const addressPage = (page: Page) => page.locator('w-authorize-address-page');
const signaturePage = (page: Page) => page.locator('w-authorize-signature-page');
const sheet = (page: Page) => page.locator('w-payment-steps').last();

async function enter(page: Page, password: string): Promise<void> {
  await sheet(page).getByRole('textbox').fill(password);
  await sheet(page).locator('footer button').click();
}

/** The operator's own answer, as the asking app would get it. */
async function tellLedger(path: string, content: unknown): Promise<unknown> {
  const reply = await fetch(`http://localhost:${SITE_PORT}/operator/wallet/${path}`, {
    method: 'POST',
    body: JSON.stringify(content),
  });
  const answer = (await reply.json()) as { success?: boolean; result?: unknown };
  expect(answer, JSON.stringify(answer)).toMatchObject({ success: true });
  return answer.result;
}

/** A pay password and a certificate, on an internal chain. Answers the certificate's id. */
async function prepareAccount(phrase: string): Promise<string> {
  const env = { ...process.env, PHRASE: phrase, PAY_PASSWORD };
  const script = 'e2e/support/prepare-account.ts';
  const { stdout } = await promisify(execFile)('tsx', [script, String(SITE_PORT)], { env });
  return stdout.trim();
}

/** Whoever signs for other apps may sign several transactions: the ledger takes them all. */
async function takeOnChain(signed: object): Promise<void> {
  for (const transaction of [signed].flat()) await tellLedger('orvanev2/transactions/broadcast', transaction);
}

interface Address {
  readonly address: string;
  readonly chainName: string;
  readonly publicKey: string;
  readonly magic: string;
}

test('another app asks for addresses and signatures, and the ledgers take what was signed', async ({
  page,
}) => {
  const host = await TesselHost.start({ answers: { 'shop.example.tessel': shop } });
  const phrase = generateMnemonic(wordlist);
  await page.goto(host.page);
  await page.locator('w-mnemonic-page footer button').nth(1).click();
  await enterPhrase(page, phrase);

  // Addresses
  const asked = host.ask('/wallet/authorize/address', { type: 'main' });
  await expect(addressPage(page)).toContainText('Fruit Shop');
  await expect(addressPage(page)).toContainText('shop.example.tessel');
  await addressPage(page).locator('footer button').last().click();
  await page.getByRole('dialog').getByRole('textbox').fill(PASSWORD);
  await page.getByRole('dialog').getByRole('button').last().click();
  const addresses = (await asked) as Address[];
  await expect(addressPage(page)).toHaveCount(0);
  const of = (chain: string) => addresses.find(({ chainName }) => chainName === chain)!;
  const [own, ethereum, tron] = [of('OrvaneV2'), of('Ethereum'), of('Tron')];
  const certificate = await prepareAccount(phrase);
  const friend = addressOf(createKeypair(`friend of ${phrase}`).publicKey, 'c');

  // Each kind of signature. The sender has a pay password on the internal chain alone.
  const onChain = { chainName: 'OrvaneV2', senderAddress: own.address, receiveAddress: friend };
  const message = 'Fruit Shop, 3 apples\n<b>not bold</b>';
  const kinds: {
    readonly request: object;
    readonly shows: readonly string[];
    readonly pays?: boolean;
    readonly accept: (signed: never) => Promise<unknown> | void;
  }[] = [
    {
      request: { type: 0, chainName: 'OrvaneV2', senderAddress: own.address, message },
      shows: ['Message Signature', own.address, '<b>not bold</b>'],
      accept: (signature: string) => {
        const [bytes, key] = [signature, own.publicKey].map((hex) => Buffer.from(hex, 'hex'));
        expect(detachedVerify(Buffer.from(message), bytes!, key!)).toBe(true);
      },
    },
    {
      request: { type: 3, chainName: 'Ethereum', senderAddress: ethereum.address, message: '{"order":7}' },
      shows: ['Message Signature', '{"order":7}'],
      accept: (signature: string) => expect(verifyMessage('{"order":7}', signature)).toBe(ethereum.address),
    },
    {
      request: { type: 1, ...onChain, balance: '150000000', remark: { order: '7' } },
      shows: ['Initiate Transfer', friend, '1.5 OVT', 'order: 7'],
      pays: true,
      accept: takeOnChain,
    },
    {
      request: {
        type: 1,
        chainName: 'Ethereum',
        senderAddress: ethereum.address,
        receiveAddress: `0x${'12'.repeat(20)}`,
        balance: '1000000000000001',
      },
      shows: ['0.001000000000000001 ETH', 'Network fee'],
      accept: (signTransData: string) => tellLedger('eth/trans/send', { signTransData, detail: {} }),
    },
    {
      request: {
        type: 1,
        chainName: 'Tron',
        senderAddress: tron.address,
        receiveAddress: 'TXozF9PxX77LTSYCu4GmPzDB2QJ9RuUs92',
        balance: '3000000',
      },
      shows: ['3 TRX', 'TXozF9PxX77LTSYCu4GmPzDB2QJ9RuUs92'],
      accept: (transaction: object) => tellLedger('tron/trans/broadcast', { ...transaction, detail: {} }),
    },
    {
      request: { type: 2, ...onChain, certificate },
      shows: ['Certificate Transfer'],
      pays: true,
      accept: takeOnChain,
    },
    {
      request: {
        type: 4,
        ...onChain,
        transactionType: 'AST-14',
        giftInfo: {
          parentAssetType: 5,
          assetType: 'OVT',
          amount: '200000000',
          totalGrabableTimes: 2,
          giftDistributionRule: 0,
        },
      },
      shows: ['Initate gifts', 'You give', '2 OVT'],
      pays: true,
      accept: takeOnChain,
    },
  ];
  for (const { request, shows, pays, accept } of kinds) {
    const signed = host.ask('/wallet/authorize/signature', { signaturedata: JSON.stringify([request]) });
    for (const text of shows) await expect(signaturePage(page)).toContainText(text);
    await signaturePage(page).locator('footer button').last().click();
    if (pays) await enter(page, PAY_PASSWORD);
    await enter(page, PASSWORD);
    const [signature] = (await signed) as [never];
    await accept(signature);
    await expect(signaturePage(page)).toHaveCount(0);
  }
  expect([...(await host.raw()).answerCounts.values()]).toEqual(Array(1 + kinds.length).fill(1));
  host.stop();
});
