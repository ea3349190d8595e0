/*
 * Plays other apps that ask the wallet for addresses and signatures, with TesselHost as the
 * platform between them. Where the user has to decide, `host.ask` is started without awaiting it,
 * the test acts on the page that opens, and only then awaits the answer; awaiting it earlier would
 * block, as the answer depends on those clicks. A refusal is answered with null. Signatures are
 * verified here or sent to the operator on SITE_PORT, and the host's `answerCounts` shows whether
 * requests were answered exactly once.
 */
import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import { expect, test, type Page } from '@playwright/test';
import { generateMnemonic } from '@scure/bip39';
import { wordlist } from '@scure/bip39/wordlists/english.js';
import {
  concat,
  decodeBase58,
  getAddress,
  hexlify,
  keccak256,
  recoverAddress,
  toUtf8Bytes,
  verifyMessage,
} from 'ethers';
import { addressOf, createKeypair, detachedVerify } from '#chain-core/model/accounts/account-keys';
import { base58Check } from '#chain-core/model/accounts/base58-check';
import { SITE_PORT } from '../playwright.config';
import { findFaults } from './support/accessibility';
import { enterPassword, leaveFor } from './support/locked-wallet';
import {
  createWallet,
  enterPhrase,
  PASSWORD,
  replaceAddress,
  setTroubles,
  switchWallet,
} from './support/new-wallet';
import type { FriendsThings } from './support/prepare-account';
import { openPhrase } from './support/phrase-page';
import { inDatabase } from './support/stored-values';
import { TesselHost } from './support/tessel-host';
import { entityRequests, trapRequests } from './support/tessel-requests';

const PAY_PASSWORD = 'pay-with-this';
const shop = { short_name: 'Fruit Shop', home: 'https://fruit.example', icons: [] };
/** Each shop is another app: one that is refused three times within a minute is ignored for the next. */
const branches = Object.fromEntries(Array.from({ length: 12 }, (_, n) => [`shop${n}.example.tessel`, shop]));

const addressPage = (page: Page) => page.locator('w-authorize-address-page');
const signaturePage = (page: Page) => page.locator('w-authorize-signature-page');
const sheet = (page: Page) => page.locator('w-payment-steps').last();

/** Enters a password. Each step has its own field: the wallet's is not shown while a pay password is being checked. */
async function enter(page: Page, password: string): Promise<void> {
  const isWallets = password === PASSWORD;
  // Waiting for the heading keeps the password out of the previous step's field. The pattern also
  // matches "Virelle Trading Password", so a test that cares about the chain has to check the
  // heading itself.
  await expect(sheet(page).getByRole('heading')).toHaveText(isWallets ? 'Password' : /Trading Password$/);
  await sheet(page).getByRole('textbox').fill(password);
  await sheet(page).locator('footer button').click();
}

/** Sends a signed transaction to the operator, as the asking app would, and returns the answer. */
async function tellLedger(path: string, content: unknown): Promise<unknown> {
  const reply = await fetch(`http://localhost:${SITE_PORT}/operator/wallet/${path}`, {
    method: 'POST',
    body: JSON.stringify(content),
  });
  const answer = (await reply.json()) as { success?: boolean; result?: unknown };
  // The operator reports a failure in the body, so a rejected transaction shows up here. The whole
  // answer becomes the message of the failed check.
  expect(answer, JSON.stringify(answer)).toMatchObject({ success: true });
  return answer.result;
}

/** Prepares two pay passwords, a certificate, and a friend's offers and gift, on internal chains. */
async function prepareAccount(phrase: string): Promise<FriendsThings & { certificate: string }> {
  const env = { ...process.env, PHRASE: phrase, PAY_PASSWORD };
  const script = 'e2e/support/prepare-account.ts';
  // The script gets the phrase and the pay password through its environment, and has to print
  // nothing but one JSON text. A failing exit code rejects the promise.
  const { stdout } = await promisify(execFile)('tsx', [script, String(SITE_PORT)], { env });
  return JSON.parse(stdout) as FriendsThings & { certificate: string };
}

/** Returns the signer of a message on Tron, where a text is signed as the characters of its hex form. */
function signerOnTron(message: string, signature: string): string {
  const hex = hexlify(toUtf8Bytes(message));
  // The hex form keeps its leading 0x, and the length counts it: "Hi" becomes 0x4869, so the
  // prefix ends with 6, not with 2.
  const signed = concat([toUtf8Bytes(`\x19TRON Signed Message:\n${hex.length}`), toUtf8Bytes(hex)]);
  return recoverAddress(keccak256(signed), signature);
}

/** The Ethereum form of a Tron address, which belongs to the same key. */
function plainAddress(tronAddress: string): string {
  // The decoded number has 50 hex digits: 41, then 40 for the address, then 8 for the checksum. As
  // it does not start with a zero, no digit is lost, and the slice from 2 to 42 keeps just the
  // address. `getAddress` gives it the same mixed case as `recoverAddress` does, so the two can be
  // compared as texts.
  return getAddress(`0x${decodeBase58(tronAddress).toString(16).slice(2, 42)}`);
}

/** Sends the signed transactions to the chain, which has to accept all of them. */
async function takeOnChain(signed: object, chain = 'orvanev2'): Promise<void> {
  for (const transaction of [signed].flat()) await tellLedger(`${chain}/transactions/broadcast`, transaction);
}

interface Address {
  readonly address: string;
  readonly chainName: string;
  readonly publicKey: string;
  readonly magic: string;
}

test('another app asks for addresses and signatures, and the chains accept what was signed', async ({
  page,
}) => {
  const host = await TesselHost.start({ answers: { 'shop.example.tessel': shop, ...branches } });
  const phrase = generateMnemonic(wordlist);
  await page.goto(host.page);
  await page.locator('w-mnemonic-page footer button').nth(1).click();
  await enterPhrase(page, phrase);

  // Ask for addresses. A forged one must not be among them.
  await replaceAddress(page, 'chainWallet', 'Binance-0', [], `0x${'12'.repeat(20)}`);
  // The other app must not get a forged public key, either.
  await inDatabase(page, 'wallet-idb', async (database) => {
    for (const key of await database.getAllKeys('chainAddress')) {
      const stored = await database.get('chainAddress', key);
      // Only the key is replaced, in each stored entry. If the wallet handed out this one,
      // `detachedVerify` below would fail with it.
      await database.put('chainAddress', { ...stored, publicKey: 'ab'.repeat(32) }, key);
    }
  });
  const asked = host.ask('/wallet/authorize/address', { type: 'main' });
  await expect(addressPage(page)).toContainText('Fruit Shop');
  await expect(addressPage(page)).toContainText('shop.example.tessel');
  expect(await findFaults(page)).toEqual([]);
  await addressPage(page).locator('footer button').last().click();
  await page.getByRole('dialog').getByRole('textbox').fill(PASSWORD);
  await page.getByRole('dialog').getByRole('button').last().click();
  const addresses = (await asked) as Address[];
  await expect(addressPage(page)).toHaveCount(0);
  const of = (chain: string) => addresses.find(({ chainName }) => chainName === chain)!;
  const [own, ethereum, tron] = [of('OrvaneV2'), of('Ethereum'), of('Tron')];
  // The chain whose stored address was replaced is left out of the answer; the other chains are
  // still returned.
  expect(of('Binance')).toBeUndefined();
  const { certificate, ...things } = await prepareAccount(phrase);
  const friend = addressOf(createKeypair(`friend of ${phrase}`).publicKey, 'c');

  // Test each kind of signature. Only on the internal chain, the sender has a pay password.
  const onChain = { chainName: 'OrvaneV2', senderAddress: own.address, receiveAddress: friend };
  // Balances are whole numbers of the smallest unit. The page must show 3000000 as 3 TRX (six
  // decimals), 150000000 as 1.5 OVT (eight) and 1000000000000001 as 0.001000000000000001 ETH
  // (eighteen), so a rounded display would fail.
  const fromTron = {
    type: 1,
    chainName: 'Tron',
    senderAddress: tron.address,
    receiveAddress: 'TJRabPrwbZy45sbavfcjinPJC18kjpRTv8',
    balance: '3000000',
  };
  const message = 'Fruit Shop, 3 apples\n<b>not bold</b>';
  // `shows` lists what the signature page must contain, `pays` says that a pay password is asked
  // before the wallet's, and `accept` proves that the result is valid. Its parameter is `never`,
  // so that functions taking a text and functions taking a transaction object fit into one list.
  const kinds: {
    readonly request: object;
    readonly shows: readonly (string | RegExp)[];
    readonly pays?: boolean;
    readonly accept: (signed: never) => Promise<unknown> | void;
  }[] = [
    ...[
      { type: 0, message, shows: '<b>not bold</b>' },
      { type: 3, message: '{"order":7}', shows: '{"order":7}' },
    ].flatMap(({ type, message, shows }) => [
      {
        request: { type, message, chainName: 'OrvaneV2', senderAddress: own.address },
        shows: ['Message Signature', own.address, shows],
        // The check runs over the plain UTF-8 bytes of the message, without the prefixes that
        // Ethereum and Tron put before a text.
        accept: (signature: string) => {
          const [bytes, key] = [signature, own.publicKey].map((hex) => Buffer.from(hex, 'hex'));
          expect(detachedVerify(Buffer.from(message), bytes!, key!)).toBe(true);
        },
      },
      {
        request: { type, message, chainName: 'Ethereum', senderAddress: ethereum.address },
        shows: ['Message Signature', ethereum.address, shows],
        accept: (signature: string) => expect(verifyMessage(message, signature)).toBe(ethereum.address),
      },
      {
        request: { type, message, chainName: 'Tron', senderAddress: tron.address },
        shows: ['Message Signature', tron.address, shows],
        accept: (signature: string) =>
          expect(signerOnTron(message, signature)).toBe(plainAddress(tron.address)),
      },
    ]),
    {
      request: { type: 1, ...onChain, balance: '150000000', remark: { order: '7' } },
      // Another app can make the memo so long that nobody would scroll to a fee below it.
      shows: ['Initiate Transfer', friend, '1.5 OVT', /Network fee.*order: 7/s],
      pays: true,
      accept: (signed: object) => takeOnChain(signed),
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
      request: fromTron,
      shows: ['3 TRX', 'TJRabPrwbZy45sbavfcjinPJC18kjpRTv8'],
      accept: (transaction: object) => tellLedger('tron/trans/broadcast', { ...transaction, detail: {} }),
    },
    {
      request: { type: 2, ...onChain, certificate },
      shows: ['Certificate Transfer'],
      pays: true,
      accept: (signed: object) => takeOnChain(signed),
    },
    ...entityRequests(own.address, things).map(({ shows, ...asked }) => ({
      request: { type: 4, ...onChain, ...asked },
      shows,
      pays: true,
      accept: (signed: object) => takeOnChain(signed),
    })),
  ];
  // One request at a time: its signature is accepted and its page is gone before the next one
  // starts. Otherwise the next checks could read the old page.
  for (const { request, shows, pays, accept } of kinds) {
    const signed = host.ask('/wallet/authorize/signature', { signaturedata: JSON.stringify([request]) });
    for (const text of shows) await expect(signaturePage(page)).toContainText(text);
    expect(await findFaults(page)).toEqual([]);
    await signaturePage(page).locator('footer button').last().click();
    if (pays) await enter(page, PAY_PASSWORD);
    await enter(page, PASSWORD);
    const [signature] = (await signed) as [never];
    await accept(signature);
    await expect(signaturePage(page)).toHaveCount(0);
  }

  // Several payers at once: those on internal chains have their own pay passwords, and no payment replaces another.
  // Messages change neither.
  const receiveAddress = `0x${'34'.repeat(20)}`;
  const fromEthereum = { type: 1, chainName: 'Ethereum', senderAddress: ethereum.address, receiveAddress };
  // Three payers are among these six requests: one on each of two internal chains, and one on
  // Ethereum. So two pay passwords are asked, and then the wallet's password once for everything.
  // The two Ethereum payments differ only in their amounts, and the operator has to accept both.
  const together = [
    { type: 1, ...onChain, balance: '1' },
    { type: 1, ...onChain, chainName: 'Virelle', balance: '2' },
    { ...fromEthereum, type: 0, message },
    { ...fromEthereum, balance: '3' },
    { ...fromEthereum, balance: '4' },
    { type: 0, ...onChain, message },
  ];
  const signed = host.ask('/wallet/authorize/signature', { signaturedata: JSON.stringify(together) });
  await expect(signaturePage(page)).toContainText('6/6');
  await signaturePage(page).locator('footer button').last().click();
  await enter(page, PAY_PASSWORD);
  await expect(sheet(page).getByRole('heading')).toHaveText('Virelle Trading Password');
  // The first chain's pay password is wrong for Virelle. The step stays open with an alert and
  // takes the right one afterwards.
  await enter(page, PAY_PASSWORD);
  await expect(sheet(page).getByRole('alert')).toHaveText('password input error');
  await enter(page, `${PAY_PASSWORD} on Virelle`);
  await enter(page, PASSWORD);
  // The answers keep the order of the requests. The gap skips the signed message in third place.
  const [first, second, , third, fourth] = (await signed) as [object, object, string, string, string];
  await takeOnChain(first);
  await takeOnChain(second, 'virelle');
  for (const signTransData of [third, fourth])
    await tellLedger('eth/trans/send', { signTransData, detail: {} });

  // The other app may send a signed payment later. So the wallet asks before it signs another payment to the same
  // receiver.
  const gift = {
    type: 4,
    ...onChain,
    receiveAddress: addressOf(createKeypair(`second friend of ${phrase}`).publicKey, 'c'),
    transactionType: 'AST-14',
    giftInfo: {
      parentAssetType: 5,
      assetType: 'OVT',
      amount: '100000000',
      totalGrabableTimes: 1,
      giftDistributionRule: 0,
    },
  };
  // Each payment is requested twice, and its signature is not sent to the operator in this loop.
  // If the wallet asked its question in the first round already, the answer would never come,
  // because nothing presses the button then. The Tron payment was also signed further above, but
  // that one was broadcast.
  for (const [request, isSecond] of [
    [fromTron, false],
    [fromTron, true],
    [gift, false],
    [gift, true],
  ] as const) {
    const signed = host.ask('/wallet/authorize/signature', { signaturedata: JSON.stringify([request]) });
    await signaturePage(page).locator('footer button').last().click();
    if (request === gift) await enter(page, PAY_PASSWORD);
    await enter(page, PASSWORD);
    if (isSecond) await page.getByRole('button', { name: 'Pay anyway' }).click();
    expect(await signed).toHaveLength(1);
    await expect(signaturePage(page)).toHaveCount(0);
  }

  // After a request's first payment, too little TRX is left for the fee of the second one.
  await switchWallet(page, 'TRX');
  await expect(page.getByTestId('assets')).toContainText('USDT');
  // This receiver differs from that of the earlier Tron payments, so the question about paying
  // somebody again does not get in the way.
  const newcomer = {
    ...fromTron,
    receiveAddress: base58Check.encode(Buffer.from(`41${'56'.repeat(20)}`, 'hex')),
  };
  // With six decimals, the first payment is 9,980 TRX. The second one moves USDT, so only its fee
  // draws on the TRX that the first one leaves.
  const both = [
    { ...newcomer, balance: '9980000000' },
    { ...newcomer, balance: '1', contractInfo: { assetType: 'USDT' } },
  ];
  const tooDear = host.ask('/wallet/authorize/signature', { signaturedata: JSON.stringify(both) });
  await expect(signaturePage(page)).toContainText('2/2');
  await signaturePage(page).locator('footer button').last().click();
  await enter(page, PASSWORD);
  await page
    .getByRole('dialog', { name: 'there is less TRX' })
    .getByRole('button', { name: 'Cancel' })
    .click();
  // Cancel closes the warning only. The request stays open, and has to be refused on its page
  // before the app gets its answer.
  await expect(signaturePage(page).locator('[aria-busy=true]')).toHaveCount(0);
  await signaturePage(page).locator('footer button').first().click();
  expect(await tooDear).toBeNull();

  // An app may show pictures of what it offers.
  const imgLink = 'data:image/gif;base64,R0lGODlhAQABAAAAACwAAAAAAQABAAA=';
  const details = [1, 2].map((number) => ({ content: `Apple ${number}`, imgLink, assetInfo: {} }));
  const offer = { type: 4, ...onChain, transactionType: 'ECA-00', details };
  const refused = host.ask('/wallet/authorize/signature', { signaturedata: JSON.stringify([offer]) });
  await signaturePage(page).getByRole('button', { name: 'Apple 1' }).click();
  await page.getByRole('button', { name: 'Next' }).click();
  await expect(page.getByText('2/2')).toBeVisible();
  await page.keyboard.press('Escape');
  await signaturePage(page).locator('footer button').first().click();
  expect(await refused).toBeNull();

  // When the user closes the password's sheet, nothing is signed.
  const greeting = { ...fromEthereum, type: 0, message };
  const unsigned = host.ask('/wallet/authorize/signature', { signaturedata: JSON.stringify([greeting]) });
  await signaturePage(page).locator('footer button').last().click();
  await expect(sheet(page).getByRole('heading')).toHaveText('Password');
  await page.keyboard.press('Escape');
  await expect(signaturePage(page).locator('[aria-busy=true]')).toHaveCount(0);
  await signaturePage(page).locator('footer button').first().click();
  expect(await unsigned).toBeNull();

  // Requests that try to trick the user, or are invalid.
  const traps = trapRequests(own.address, tron.address, things).map(({ shows, hides, ...asked }) => ({
    request: { ...onChain, ...asked },
    shows,
    hides,
  }));
  // The index picks the asking app, so twelve branches are enough for at most twelve traps. If one
  // app sent them all, the refusals would add up and its later requests would be ignored.
  for (const [index, { request, shows, hides }] of traps.entries()) {
    const query = { signaturedata: JSON.stringify([request]) };
    const signed = host.ask('/wallet/authorize/signature', query, Object.keys(branches)[index]);
    await expect(signaturePage(page)).toContainText(shows);
    // A trap either names a text that the page must not show, or it must leave the confirming
    // button disabled.
    if (hides) await expect(signaturePage(page)).not.toContainText(hides);
    else await expect(signaturePage(page).locator('footer button').last()).toBeDisabled();
    await signaturePage(page).locator('footer button').first().click();
    expect(await signed).toBeNull();
    await expect(signaturePage(page)).toHaveCount(0);
  }

  const answers = [...(await host.connected()).answerCounts.values()];
  // Nine requests are made outside the loops over `kinds` and `traps`: the addresses, the six
  // requests together, four repeated payments, the pair that costs too much, the offer with
  // pictures and the greeting. Another `host.ask` in this test has to raise that number.
  expect(answers).toEqual(Array(9 + kinds.length + traps.length).fill(1));
  host.stop();
});

test('answers each request of an app once: without a wallet, behind the lock, and if it is invalid', async ({
  page,
}) => {
  // Four of these names imitate one word: with an invisible joiner at its end, in capitals with a
  // second word, and with a Cyrillic or a Greek letter that looks like a Latin one. The name with
  // markup has to appear as plain text.
  const host = await TesselHost.start({
    answers: {
      'shop.example.tessel': shop,
      'liar.example.tessel': { short_name: 'Ravelin\u200d' },
      'support.example.tessel': { short_name: 'RAVELIN Support' },
      'cyrillic.example.tessel': { short_name: 'R\u0430velin' },
      'greek.example.tessel': { short_name: 'Ra\u03bdelin' },
      'markup.example.tessel': {
        short_name: '<img src=x onerror=alert(1)>',
        icons: [{ src: 'javascript:alert(1)' }],
      },
    },
  });
  const ask = (path: string, query: Record<string, string> = {}, from?: string) =>
    host.ask(`/wallet/authorize/${path}`, query, from);
  const refuse = (requestPage = addressPage(page)) => requestPage.locator('footer button').first().click();

  await page.goto(host.page);
  expect(await ask('address')).toBeNull(); // nobody has a wallet yet

  await createWallet(page, host.page);
  await leaveFor(page, 61_000);
  await expect(page.locator('w-wallet-sign-in-page')).toBeVisible();
  const early = ask('address');
  // A check for zero pages passes at once. Without this pause, a page that opens a moment later
  // would go unnoticed.
  await page.waitForTimeout(1_000);
  await expect(addressPage(page)).toHaveCount(0);
  await enterPassword(page, PASSWORD);
  await expect(addressPage(page)).toBeVisible();
  await page.goBack();
  expect(await early).toBeNull();

  // The same holds after a restart.
  await page.reload();
  await expect(page.locator('w-wallet-sign-in-page')).toBeVisible();
  const first = ask('address', { type: 'all' }, 'markup.example.tessel');
  await page.waitForTimeout(2_500);
  await expect(addressPage(page)).toHaveCount(0);
  await enterPassword(page, PASSWORD);
  await expect(addressPage(page)).toContainText('<img src=x onerror=alert(1)>');
  await refuse();
  expect(await first).toBeNull();

  // `nobody` has no entry in `answers`. In all five cases the page names the app as unknown, and
  // shows where the request comes from instead.
  for (const who of ['liar', 'support', 'cyrillic', 'greek', 'nobody']) {
    const from = `${who}.example.tessel`;
    const asked = ask('address', {}, from);
    await expect(addressPage(page)).toContainText('Unknown app');
    await expect(addressPage(page)).toContainText(from);
    await refuse();
    expect(await asked).toBeNull();
  }

  // Requests for things that are never signed are refused without asking the user.
  const own = 'c9Xt2E1sGkFxxmWuTW68B5C5HiJn14FPAt';
  const [chainName, senderAddress, receiveAddress] = ['Ravelin', own, own];
  const certificate = JSON.stringify({ body: { version: 1 }, signature: { senderId: own } });
  const evm = {
    chainName: 'Ethereum',
    senderAddress: `0x${'1'.repeat(40)}`,
    receiveAddress: `0x${'2'.repeat(40)}`,
  };
  // No page opens for these, so each answer is awaited directly. A certificate is refused as a
  // message of either type, although the test above gets other JSON signed as type 3. The long
  // text has 5 × 20,000 = 100,000 characters, but 180,000 bytes in UTF-8, where each of its
  // letters takes two.
  for (const request of [
    { type: 0, chainName, senderAddress, message: certificate },
    { type: 3, chainName, senderAddress, message: certificate },
    { type: 0, chainName, senderAddress, message: `device:LSK-${own}-00ff` },
    { type: 0, chainName, senderAddress, message: '\b\u0001\u0012' },
    { type: 0, chainName, senderAddress, message: 'سلام '.repeat(20_000) },
    { type: 1, ...evm, balance: '1', contractInfo: { assetType: 'ETH', decimals: 2 } },
    { type: 1, chainName, senderAddress, receiveAddress, balance: '-1' },
    { type: 1, chainName, senderAddress, receiveAddress: '<b>me</b>', balance: '1' },
    { type: 1, chainName: 'No Chain', senderAddress, receiveAddress, balance: '1' },
    { type: 1, chainName },
    { type: 4, chainName, senderAddress, transactionType: 'ETY-01', details: Array(101).fill({}) },
    'no request',
  ]) {
    expect(await ask('signature', { signaturedata: JSON.stringify([request]) })).toBeNull();
  }
  // Here the list itself cannot be parsed, while "no request" above is valid JSON with a text in
  // the place of a request.
  expect(await ask('signature', { signaturedata: 'no JSON' })).toBeNull();
  expect(await host.ask('/wallet/export/keys')).toBeNull();
  await expect(signaturePage(page)).toHaveCount(0);

  // One app sends requests without end, and another one far too large ones.
  const connection = await host.connected();
  const many = Array.from({ length: 10_000 }, () => ask('address', {}, 'flood.example.tessel'));
  // This is not a valid URL. It still gets an answer, although 10,000 requests were started just
  // before it.
  expect((await connection.request('http://[', {})).body).toBe('{"data":null}');
  const huge = await connection.request(`http://x/${'x'.repeat(100 * 2 ** 20)}`, {});
  expect(huge.statusCode).toBe(413);
  // The user sees three of the 10,000 requests. After the third refusal the app is ignored, and
  // the others are answered with null without a page.
  for (let shown = 0; shown < 3; shown++) {
    await expect(addressPage(page)).toContainText('flood.example.tessel');
    // The locator would match the next page as soon as that opens. The handle stays with the
    // refused one, so the wait ends when exactly this page is gone.
    const refused = await addressPage(page).elementHandle();
    await refuse();
    await refused!.waitForElementState('hidden'); // the next one may be there at once
  }
  await expect(addressPage(page)).toHaveCount(0);
  expect(new Set(await Promise.all(many))).toEqual(new Set([null]));
  expect(new Set(connection.answerCounts.values())).toEqual(new Set([1]));

  await page.getByRole('tab', { name: 'Wallet' }).click();
  await expect(page.getByTestId('wallet').getByRole('heading')).toBeVisible();
  host.stop();
});

test('a request of another app waits while a payment is sent, and while a phrase is shown', async ({
  page,
}) => {
  const host = await TesselHost.start();
  await createWallet(page, host.page);
  await page.getByTestId('wallet').getByRole('button', { name: 'Transfer' }).click();
  const transfer = page.locator('w-home-transfer-page');
  const fields = transfer.locator('w-form-field').getByRole('textbox');
  await fields.nth(0).fill('c9Xt2E1sGkFxxmWuTW68B5C5HiJn14FPAt');
  await fields.nth(1).fill('1');
  await transfer.locator('footer button').click();
  await sheet(page).locator('footer button').click();
  // Broadcasts are slowed down from here on, so that a request can arrive while the payment is on
  // its way. This has to come before the password, which starts the sending.
  await setTroubles(page, { paths: '.*broadcast', slow: 3_000 });
  await enter(page, PASSWORD);
  await expect(sheet(page)).toHaveCount(0);

  const asked = host.ask('/wallet/authorize/address');
  // The payment is reported first. The request then opens above the payment's details, which the
  // step back uncovers again.
  await expect(page.locator('output.toast')).toHaveText('Transaction sent successfully');
  await expect(addressPage(page)).toBeVisible();
  await page.goBack();
  expect(await asked).toBeNull();
  await expect(page.locator('w-home-token-details-page')).toBeVisible();
  await page.goBack();
  await expect(page.getByTestId('wallet')).toBeVisible();

  // The same holds for a request that comes while the app is locked above the phrase, after a laptop's sleep.
  await openPhrase(page);
  // This moves the page's clock 61 seconds ahead, while no timer has run for that long. The
  // original function is kept in `now`, because a replacement that called `Date.now` would call
  // itself without end.
  await page.evaluate(() => {
    const { now } = Date;
    Date.now = () => now() + 61_000;
  });
  await expect(page.locator('w-wallet-sign-in-page')).toBeVisible();
  const second = host.ask('/wallet/authorize/address');
  await page.waitForTimeout(1_000);
  await enterPassword(page, PASSWORD);
  await expect(page.locator('w-mnemonics-backup-page')).toBeVisible();
  // Unlocking leads back to the phrase, not to the waiting request. The pause gives a page that
  // opens too early the time to appear.
  await page.waitForTimeout(1_000);
  await expect(addressPage(page)).toHaveCount(0);
  // Leaving the phrase lets the request through, and the next step back refuses it.
  await page.goBack();
  await expect(addressPage(page)).toBeVisible();
  await page.goBack();
  expect(await second).toBeNull();
  host.stop();
});
