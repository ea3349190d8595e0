/*
 * Drives the wallet app in a real Chromium and plays someone who is after the owner's secrets or
 * payments: with the phone in hand, with the browser's files, or with markup in the page. The
 * helpers at the top show the phrase through the app, or look for it behind the app's back in the
 * database, the memory and the clipboard. What copyPhrase returns is the reference for those
 * findings. Absence proves little by itself, so several tests first show that the same search can
 * succeed. Steps within a test build on each other, because pages, clocks and stored data carry
 * over.
 */
import { chromium, expect, test, type Page } from '@playwright/test';
import type { IDBPDatabase } from 'idb';
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { findChromium } from '../tools/chromium';
import { enterPassword, signIn, switchLock } from './support/locked-wallet';
import { chooseChain, createWallet, fillWalletForm, PASSWORD, replaceAddress } from './support/new-wallet';
import { amount, openMintTab, sheet, submit, walletChoice } from './support/order-form';
import { actAsPhone, sendEvent } from './support/phone-bridge';
import { askForPhrase, openPhrase } from './support/phrase-page';
import { inDatabase } from './support/stored-values';

/**
 * A string matches a part of the accessible name and ignores case. Callers pass a regular
 * expression such as /^Mnemonic/ where the name has to start with the word.
 */
const button = (page: Page, name: string | RegExp) => page.getByRole('button', { name });

/**
 * Leaves the page with the phrase open, so callers must close it or send the app to the
 * background. The phrase is taken from the clipboard, which needs the context's clipboard
 * permissions.
 */
async function copyPhrase(page: Page): Promise<string> {
  await openPhrase(page);
  await button(page, 'Copy The Mnemonic').click();
  // Writing to the clipboard takes time. Reading it before the app reports the copy could return
  // the previous content.
  await expect(page.getByText('it clears the clipboard in a minute')).toBeVisible();
  return readClipboard(page);
}

const readClipboard = (page: Page) => page.evaluate(() => navigator.clipboard.readText());

/** Puts the app into the background, or back, as a browser reports it. */
async function setHidden(page: Page, isHidden: boolean): Promise<void> {
  await page.evaluate((value) => {
    // A property on the document itself hides the browser's getter. Without configurable, the
    // second call, which sets it back, would throw. The event follows the change, so that
    // listeners find the new value; visibilityState stays as it is.
    Object.defineProperty(document, 'hidden', { value, configurable: true });
    document.dispatchEvent(new Event('visibilitychange'));
  }, isHidden);
}

/** Tries to decrypt the stored phrase, as a script in the page could. */
async function readStoredPhrase(page: Page): Promise<string> {
  // The stored wrapping key is a key object that crypto.subtle takes as it is, so a script needs
  // no password for this step. The unwrapped data key goes on as plain numbers. AES-GCM verifies
  // its input: a wrong key would reject here.
  const dataKey = await inDatabase(page, 'secure-keys', async (database) => {
    const { wrappingKey, iv, wrapped } = await database.get('keys', 'wallet-data');
    return [...new Uint8Array(await crypto.subtle.decrypt({ name: 'AES-GCM', iv }, wrappingKey, wrapped))];
  });
  // The AES key is the SHA-256 digest of the data key. AES-CTR verifies nothing: a wrong key
  // yields unreadable text, not an error, and TextDecoder replaces invalid bytes. Callers
  // therefore learn the outcome by comparing the result with the phrase.
  const decrypt = async (database: IDBPDatabase, dataKey: number[]) => {
    const { counter, data } = (await database.get('walleter', 'main-Walleter')).mnemonic;
    const digest = await crypto.subtle.digest('SHA-256', new Uint8Array(dataKey));
    const key = await crypto.subtle.importKey('raw', digest, 'AES-CTR', false, ['decrypt']);
    const cipher = { name: 'AES-CTR', counter, length: 128 };
    return new TextDecoder().decode(await crypto.subtle.decrypt(cipher, key, data));
  };
  return inDatabase(page, 'wallet-idb', decrypt, dataKey);
}

/** The texts in the page's memory. */
async function readMemory(page: Page): Promise<string> {
  const debugging = await page.context().newCDPSession(page);
  const parts: string[] = [];
  // The snapshot arrives in chunks before the command is answered, so the parts are complete once
  // send resolves.
  debugging.on('HeapProfiler.addHeapSnapshotChunk', ({ chunk }) => parts.push(chunk));
  await debugging.send('HeapProfiler.takeHeapSnapshot');
  return parts.join('');
}

/** The number of keys in the page's memory that can decrypt stored secrets. */
async function countKeysInMemory(page: Page): Promise<number> {
  const debugging = await page.context().newCDPSession(page);
  const { result } = await debugging.send('Runtime.evaluate', { expression: 'CryptoKey.prototype' });
  // Returns a handle to an array of the living objects that inherit from the prototype, whether or
  // not a variable of the app can be reached from outside.
  const found = await debugging.send('Runtime.queryObjects', { prototypeObjectId: result.objectId! });
  const counted = await debugging.send('Runtime.callFunctionOn', {
    objectId: found.objects.objectId,
    functionDeclaration: `function () { return this.filter((key) => key.algorithm?.name === 'AES-CTR').length; }`,
  });
  // Ending the session also lets go of the array found above. If it were held, it would keep the
  // keys alive, and a later count could not fall to 0.
  await debugging.detach();
  return counted.result.value as number;
}

test('the lock protects the phrase from thieves with the phone, its files or a script in the page', async ({
  page,
  context,
}) => {
  await context.grantPermissions(['clipboard-read', 'clipboard-write']);
  await createWallet(page);

  // A thief who picks the phone up after the owner has entered the password gets no further.
  await askForPhrase(page);
  await setHidden(page, true);
  // Checked while the app is still hidden: the page has to close on the way into the background,
  // not on the return.
  await expect(page.locator('w-mnemonic-backup-tips-page')).toHaveCount(0);
  await setHidden(page, false);
  await page.goBack();
  await page.goBack();

  const phrase = await copyPhrase(page);
  // Twelve words show that a phrase was really copied. The comparisons below would mean little
  // with some other text.
  expect(phrase.split(' ')).toHaveLength(12);

  // When the app goes to the background, the page with the phrase closes.
  await setHidden(page, true);
  await expect(page.locator('w-mnemonics-backup-page')).toHaveCount(0);
  await setHidden(page, false);
  await expect(page.locator('w-manage-identity-wallet-page')).toBeVisible();
  // Two steps back lead from this page to where openPhrase can start again.
  await page.goBack();
  await page.goBack();

  // The quiz with the same words closes, too, even if a dialog covers it: test builds ask there whether to skip the
  // quiz.
  await openPhrase(page);
  const quiz = page.locator('w-mnemonic-confirm-backup-page');
  // The short limits let a failed attempt end after a second, so that toPass can click again. With
  // the default limits, one click could use up the time of the whole test.
  await expect(async () => {
    await button(page, 'Confirm Backed Up').click({ timeout: 1000 });
    await expect(quiz).toBeVisible({ timeout: 1000 });
  }).toPass();
  await expect(page.getByRole('dialog')).toBeVisible();
  await setHidden(page, true);
  await expect(quiz).toHaveCount(0);
  await setHidden(page, false);
  await expect(page.locator('w-manage-identity-wallet-page')).toBeVisible();

  // The app is in the background for 61 seconds, but the device's clock has been set back and shows none of them. The
  // app locks all the same, and empties the clipboard at the next tap.
  expect(await readClipboard(page)).toBe(phrase);
  expect(await countKeysInMemory(page)).toBeGreaterThan(0);
  await setHidden(page, true);
  await page.evaluate(() => {
    // Only the monotonic clock jumps, by 61,000 ms, while Date.now stays as it was. The function
    // is bound because performance.now throws without its receiver. The change lasts until the
    // page is closed.
    const now = performance.now.bind(performance);
    performance.now = () => now() + 61_000;
  });
  await setHidden(page, false);
  const lock = page.locator('w-wallet-sign-in-page');
  await expect(lock).toBeVisible();
  // Polled, because the keys leave memory only when they have been dropped and collected as
  // garbage.
  await expect.poll(() => countKeysInMemory(page)).toBe(0);
  await enterPassword(page, PASSWORD);
  await expect.poll(() => readClipboard(page)).toBe('');
  await expect(lock).toHaveCount(0);
  await page.goBack();
  await page.goBack();

  // After a laptop's sleep, the phrase is still open below the lock. The owner signs in and leaves at once.
  await openPhrase(page);
  // This time Date.now jumps, and no visibility event is sent: the app has to notice by itself
  // that time has passed. Date.now needs no receiver, so it can be taken out of Date as it is.
  await page.evaluate(() => {
    const { now } = Date;
    Date.now = () => now() + 61_000;
  });
  await expect(lock).toBeVisible();
  await enterPassword(page, PASSWORD);
  // Goes to the background right after the password was entered, while the lock may still be
  // opening. The phrase below it must not survive that overlap.
  await setHidden(page, true);
  await expect(lock).toHaveCount(0);
  await expect(page.locator('w-mnemonics-backup-page')).toHaveCount(0);
  await setHidden(page, false);
  await expect(page.locator('w-manage-identity-wallet-page')).toBeVisible();
  await page.close();

  // A new tab shares the stored data, but has its own memory and unchanged clocks, and nobody has
  // entered the password in it.
  const stolen = await context.newPage();
  await stolen.goto('/');
  await expect(stolen.getByText('from a comic')).toBeVisible();
  await stolen.waitForTimeout(1000); // the app continues to load after the page appears
  const memory = await readMemory(stolen);
  // A text that is known to be on the page shows that the snapshot does contain the page's texts.
  expect(memory).toContain('from a comic');
  // Compares a boolean, so that a failure does not print the whole snapshot.
  expect(memory.includes(phrase)).toBe(false);
  expect(await readStoredPhrase(stolen)).not.toBe(phrase);

  // After signing in, the same tab shows the same phrase, so the stored data was intact when it
  // could not be read.
  await signIn(stolen);
  expect(await copyPhrase(stolen)).toBe(phrase);
  await stolen.goto('/');
  await signIn(stolen);
  await switchLock(stolen, false);
  // The counterpart of the check before the sign-in: the same helper now finds the phrase, so its
  // failure there was due to the lock and not to a wrong key name or algorithm.
  expect(await readStoredPhrase(stolen)).toBe(phrase); // without the lock, the browser's profile is all it takes
});

test('the browser does not write a typed phrase or a visible password to its files', async ({
  baseURL,
}, testInfo) => {
  const profile = testInfo.outputPath('profile');
  // Only a persistent context keeps its profile in a folder that the test can search. It is not
  // the fixture's context, so the base URL and the browser have to be passed here, and the test
  // closes it itself.
  const context = await chromium.launchPersistentContext(profile, {
    baseURL,
    executablePath: findChromium(),
  });
  const read = (name: string): Buffer => {
    try {
      return readFileSync(join(profile, name));
    } catch {
      return Buffer.of(); // such as a folder, or a file that the browser has just deleted
    }
  };
  // Reads all files anew on each call, since the browser keeps writing. Text may be stored in one
  // or two bytes per character: "Ab" is 41 62 in UTF-8, but 41 00 62 00 in UTF-16LE.
  const isInFiles = (text: string) =>
    readdirSync(profile, { recursive: true, encoding: 'utf8' })
      .map(read)
      .some((content) => content.includes(text) || content.includes(text, 0, 'utf16le'));
  const [page] = context.pages();
  await page.goto('/');
  await page.locator('w-mnemonic-page footer button').last().click();
  const phrase = 'legal winner thank year wave sausage worth useful legal winner thank yellow';
  await page.locator('textarea').fill(phrase);
  // Makes the password visible before it is typed, so that the field's type no longer keeps it out
  // of the data that browsers save.
  await page.locator('w-input-hidden-icon-swap').first().click();
  await fillWalletForm(page);
  // Browsers store what users have typed, to restore the tab later. Wait until they have stored another field.
  const name = page.locator('w-wallet-form input').first();
  await name.evaluate((field) => field.setAttribute('autocomplete', 'on'));
  await name.fill('Stored name');
  await expect.poll(() => isInFiles('Stored name')).toBe(true);
  // Filtering leaves the texts that were found, so a failure names them.
  expect([phrase, PASSWORD].filter(isInFiles)).toEqual([]);
  await context.close();
});

test('never offers a forged address for receiving payments', async ({ page }) => {
  await createWallet(page);
  const thief = 'cThief';
  await replaceAddress(page, 'walleter', 'main-Walleter', ['lastWalletActivate'], thief);
  // The phone is busy, so the check of all wallets has to wait. An address for receiving payments is checked at once.
  await page.addInitScript(() => {
    // Runs before the app's own scripts on the next load. Callbacks are queued, and push returns
    // the new length, 1 for the first, which serves as the handle. On "idle", the first listener
    // passes the queue to the real function, and the second puts that function back.
    const idle = requestIdleCallback;
    const waiting: IdleRequestCallback[] = [];
    globalThis.requestIdleCallback = (callback) => waiting.push(callback);
    addEventListener('idle', () => waiting.forEach((callback) => idle(callback)), { once: true });
    addEventListener('idle', () => (globalThis.requestIdleCallback = idle), { once: true });
  });
  await page.reload();
  await signIn(page);
  const warning = (text: string) =>
    page.locator(text).getByRole('alert').filter({ hasText: 'does not belong to this wallet' });
  // The checks are still held back, so an address that has not been checked cannot be copied.
  await expect(button(page, 'Copy address')).toBeDisabled();
  await button(page, 'Receive').click();
  await expect(warning('w-home-receive-page')).toBeVisible();
  await page.goBack();
  await page.evaluate(() => dispatchEvent(new Event('idle')));
  await expect(warning('w-home-page')).toBeVisible();
  await button(page, 'Manage').click();
  await expect(warning('w-manage-page')).toBeVisible();
  await expect(page.getByText(thief)).toHaveCount(0);
});

test('an order that pays out to an imported wallet says so, whatever name a thief has given the wallet', async ({
  page,
}) => {
  await createWallet(page);
  await button(page, 'Add wallet').click();
  await chooseChain(page, 'Ravelin');
  await button(page, /^Mnemonic/).click();
  const fields = page.locator('w-wallet-form input:not([type=checkbox])');
  // Waits for the complete form, because the fields are then filled by position. The fourth stays
  // empty.
  await expect(fields).toHaveCount(4);
  for (const [index, value] of ['RVLN', PASSWORD, PASSWORD].entries()) await fields.nth(index).fill(value);
  await page.locator('textarea').fill('any words');
  await button(page, 'Import').click();
  await button(page, 'Switch wallet').click();
  // Several buttons may start with RVLN, as the wallet was given the name of a coin; the last one
  // is taken.
  await page.locator('w-home-wallet-list').getByRole('button', { name: /^RVLN/ }).last().click();
  await openMintTab(page);
  const form = page.locator('ky-mint-page');
  await expect(walletChoice(form, 1)).toContainText('Other wallet');
  await amount(form).fill('100');
  await submit(form).click();
  await expect(sheet(page)).toContainText(/Not your identity wallet\s*RVLN/);
});

test('refuses a password hint that contains the password', async ({ page }) => {
  await page.goto('/');
  await button(page, 'Create Wallet').click();
  await fillWalletForm(page);
  const submit = page.locator('w-mnemonic-create-wallet-page footer button');
  // The button works before the hint is entered, so it is the hint that disables it below.
  await expect(submit).toBeEnabled();
  await page.getByLabel('Password hint').fill(`it is ${PASSWORD}`);
  await expect(page.getByText('The hint must not contain the password')).toBeVisible();
  await expect(submit).toBeDisabled();
});

test("a phone keeps the phrase out of its switcher's picture, and out of the clipboard when the app ends", async ({
  page,
}) => {
  const calls = await actAsPhone(page);
  await createWallet(page);
  // Empties the array in place. The bridge goes on adding to this same array, so a new one would
  // stay empty.
  calls.length = 0;
  await openPhrase(page);
  await expect.poll(() => calls).toContain('PrivacyScreen.enable');
  await button(page, 'Copy The Mnemonic').click();
  await expect.poll(() => calls).toContain('Clipboard.write');

  // The phone may take the picture when the page with the phrase has already closed.
  calls.length = 0;
  await sendEvent(page, 'App.pause');
  await expect(page.locator('w-mnemonics-backup-page')).toHaveCount(0);
  // Something that must not happen cannot be polled for, so a late call gets half a second to show
  // up.
  await page.waitForTimeout(500);
  expect(calls).not.toContain('PrivacyScreen.disable');
  await sendEvent(page, 'App.resume');
  await expect.poll(() => calls).toContain('PrivacyScreen.disable');

  calls.length = 0;
  // The back button may have pages to close first, so it is pressed until the app exits.
  await expect(async () => {
    await sendEvent(page, 'App.backButton', { canGoBack: true });
    expect(calls).toContain('App.exitApp');
  }).toPass();
  // The copy was recorded before the list was emptied. The one write left is therefore made on the
  // way out, and it has to come before the exit.
  expect(calls.filter((call) => /^Clipboard|exitApp/.test(call))).toEqual(['Clipboard.write', 'App.exitApp']);
});

test('markup that got into a page runs no script, and unknown hosts cannot be reached', async ({ page }) => {
  await page.goto('/');
  await expect(button(page, 'Create Wallet')).toBeVisible();
  const refused = await page.evaluate(async () => {
    const directives: string[] = [];
    const listen = (event: SecurityPolicyViolationEvent) => directives.push(event.effectiveDirective);
    // Listens before anything is inserted, since violations are not reported again to later
    // listeners.
    document.addEventListener('securitypolicyviolation', listen);
    document.body.insertAdjacentHTML('beforeend', '<img src="/none" onerror="globalThis.isIn = true">');
    // A script tag in inserted HTML would not run in any case. One that is created and appended
    // would, so here it is the policy that stops it.
    const script = document.createElement('script');
    script.text = 'globalThis.isIn = true';
    document.body.append(script);
    await fetch('https://thief.example').catch(() => undefined);
    // Violations are reported asynchronously, so they get a second to arrive. The result is sorted
    // and free of duplicates, because their order and number do not matter.
    await new Promise((resolve) => setTimeout(resolve, 1000));
    return { directives: [...new Set(directives)].sort(), isIn: 'isIn' in globalThis };
  });
  expect(refused).toEqual({ directives: ['connect-src', 'script-src-attr', 'script-src-elem'], isIn: false });
});

test('a file that was changed on its way is neither run nor kept', async ({ page, context }) => {
  await page.goto('/');
  await expect(button(page, 'Create Wallet')).toBeVisible();
  const spoilt: string[] = [];
  await context.route(/\/locales\/en-US\/(main|chunk)-.*\.js$/, async (route) => {
    const url = route.request().url();
    // Each address is spoilt once. A second request for it gets the true file, so the app can
    // start only if it rejects the first reply and asks again.
    if (spoilt.includes(url)) return route.continue();
    // Noted before the first await, so that a request for the same address in the meantime is not
    // spoilt, too.
    spoilt.push(url);
    const reply = await route.fetch();
    await route.fulfill({ response: reply, body: `${await reply.text()};globalThis.isIn = true;` });
  });
  await page.reload();
  await expect(button(page, 'Create Wallet')).toBeVisible();
  // Shows that the pattern matched and files were really changed.
  expect(spoilt.length).toBeGreaterThan(2);
  expect(await page.evaluate(() => 'isIn' in globalThis)).toBe(false);
});
