/*
 * Drives the wallet in a browser through creating, restoring, backing up and unlocking, and
 * compares what the user sees with what the database holds. A phrase read from the backup page
 * travels through the tests as a plain string: it answers the quiz, is typed into the restore
 * form, and goes through a second derivation whose address must equal the stored one. The helpers
 * need the labels of the language that the browser's locale selects. Tests that interrupt a
 * password check must pause the hashing before the tap that starts it.
 */
import { pbkdf2Sync } from 'node:crypto';
import { expect, test, type ConsoleMessage, type Locator, type Page } from '@playwright/test';
import { wordlist as simplified } from '@scure/bip39/wordlists/simplified-chinese.js';
import { wordlist as traditional } from '@scure/bip39/wordlists/traditional-chinese.js';
import { HDNodeWallet } from 'ethers';
import type { ChainWallet } from '#wallet/stores/wallet-records';
import { phone } from '#wallet/testing/phone';
import { signIn, switchLock } from './support/locked-wallet';
import { createWallet, fillWalletForm, pauseHashing, PASSWORD } from './support/new-wallet';
import { actAsPhone } from './support/phone-bridge';
import { inDatabase, readRaw } from './support/stored-values';

/**
 * Most of these are matched as the exact name of a button, so a changed label in the app must be
 * changed here, too. The sentences are looked up as text on the page, where a part is enough.
 */
const ENGLISH = {
  create: 'Create Wallet',
  restore: 'Already have a wallet, go to restore',
  words: 'words',
  next: 'Next',
  backup: 'Backup Your Mnemonic Now',
  written: 'Confirm Backed Up',
  complete: 'All words are in the right order.',
  cancel: 'Cancel',
  confirm: 'Confirm',
  agreementBegin: 'By creating or restoring a wallet',
  restoreWallet: 'Restore wallet',
};
/**
 * Taken from the English texts, so a language that lacks a label does not compile. The values are
 * plain strings, which lets the translations differ.
 */
type Texts = typeof ENGLISH;

const TEXTS: Record<'en-US' | 'zh-CN' | 'zh-TW', Texts> = {
  'en-US': ENGLISH,
  'zh-CN': {
    create: '创建钱包',
    restore: '恢复钱包',
    words: '个字',
    next: '下一步',
    backup: '立即备份助记词',
    written: '确认已备份',
    complete: '顺序正确，助记词已全部确认。',
    cancel: '取消',
    confirm: '确认',
    agreementBegin: '创建或恢复钱包，即表示您接受本协议',
    restoreWallet: '恢复钱包',
  },
  'zh-TW': {
    create: '創建錢包',
    restore: '恢復錢包',
    words: '個字',
    next: '下一步',
    backup: '立即備份助記詞',
    written: '確認已備份',
    complete: '順序正確，助記詞已全部確認。',
    cancel: '取消',
    confirm: '確認',
    agreementBegin: '創建或恢復錢包，即表示您接受本協議',
    restoreWallet: '恢復錢包',
  },
};

/**
 * Without an exact match, "Confirm" would also find "Confirm Backed Up", and a click on two
 * matches fails.
 */
const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });
const passwordField = (page: Page) => page.getByRole('textbox', { name: 'Wallet password' });

/** Fills in the forms from the first page to the phrase, and returns the phrase. */
async function createUntilPhrase(
  page: Page,
  text: Texts,
  length = 12,
  language = 'English',
): Promise<string> {
  await page.goto('/');
  await button(page, text.create).click();
  await fillWalletForm(page);
  // The form starts with English and 12 words. The button that opens a choice bears the current
  // value, so only a value that differs from the start needs the two clicks.
  if (language !== 'English') {
    await button(page, 'English').click();
    await button(page, language).click();
  }
  // With 24 words on a Chinese page, this opens the choice with "12 个字" and then picks "24 个字".
  if (length !== 12) {
    await button(page, `12 ${text.words}`).click();
    await button(page, `${length} ${text.words}`).click();
  }
  await button(page, text.next).click();
  await button(page, text.backup).click();
  return shownPhrase(page, length);
}

async function shownPhrase(page: Page, length = 12): Promise<string> {
  const words = page.locator('w-mnemonics-backup-page w-mnemonic-words > *');
  // Reading all boxes at once does not wait for them, so the full number must be there first.
  // Otherwise, a phrase could be cut short without an error.
  await expect(words).toHaveCount(length);
  // The word is the last node in its box; whatever stands before it is left out. An empty box
  // would throw here.
  const shown = await words.evaluateAll((boxes) => boxes.map((box) => box.lastChild!.textContent!.trim()));
  return shown.join(' ');
}

/** Puts the words back in order, after one mistake. */
async function passQuiz(page: Page, text: Texts, phrase: string): Promise<void> {
  await button(page, text.written).click();
  await button(page, text.cancel).click(); // test builds offer to fill in the words
  // The quiz shows two lists of words: first the slots with the picked words, then the pool to
  // pick from. The locators search anew at each use, so they stay valid while words move.
  const [slots, pool] = [0, 1].map((index) => page.locator('w-mnemonic-words').nth(index)) as [
    Locator,
    Locator,
  ];
  const words = phrase.split(' ');
  // A phrase may hold a word twice, which gives two buttons of the same name. Leaving out the
  // disabled ones and taking the first finds one that has not been used yet.
  const left = (word: string) =>
    pool.getByRole('button', { name: word, exact: true, disabled: false }).first();

  // The mistake needs a word that differs from the first one. In "abandon abandon … about", that
  // is "about", since a second "abandon" would be accepted as right.
  const wrong = words.find((word) => word !== words[0])!;
  await left(wrong).click();
  await left(words[0]!).click();
  // The list has one entry, so there must be exactly one filled slot. It proves that the right
  // first word was not taken while the wrong one stood before it.
  await expect(slots.getByRole('button')).toHaveText([new RegExp(wrong)]);
  // A tap on a filled slot gives the word back. The slots must be empty again here, because the
  // loop expects one word after its first tap, two after the second, and so on.
  await slots.getByRole('button').click();
  for (const [index, word] of words.entries()) {
    await left(word).click();
    await expect(slots.getByRole('button')).toHaveCount(index + 1); // the next word may be the same one
  }
  await expect(page.getByText(text.complete)).toBeVisible();
  await button(page, text.confirm).click();
  await page.waitForURL(/\/wallet\/tabs/);
}

/**
 * @param choice which wallet to open if the phrase can be read in both Chinese scripts; the first has the typed script
 */
async function restore(page: Page, text: Texts, phrase: string, choice?: 'first' | 'last'): Promise<void> {
  await page.goto('/');
  await button(page, text.restore).click();
  // The line break and the blanks around the phrase are deliberate: a pasted phrase often has
  // them, and they must not make it invalid or change the wallet.
  await page.locator('textarea').fill(`\n ${phrase} `);
  await fillWalletForm(page);
  await button(page, text.restoreWallet).click();
  // The page with the choice appears only for a phrase that fits both scripts. Without a choice
  // given, the form must lead straight to the wallet.
  if (choice) await page.locator('w-phrase-choice-page ul').getByRole('button')[choice]().click();
  await page.waitForURL(/\/wallet\/tabs/);
}

/**
 * Maps each chain to its address, read from the database and not from the page. If a chain had two
 * wallets, the last one read would win, so this suits a phone with a single set of wallets.
 */
const addresses = (page: Page): Promise<Record<string, string>> =>
  inDatabase(page, 'wallet-idb', async (database) => {
    const wallets = (await database.getAll('chainWallet')) as ChainWallet[];
    return Object.fromEntries(wallets.map(({ chain, address }) => [chain, address]));
  });

/** Derives the account with another library than the wallet's. */
function ethereumAccount(phrase: string): { address: string; privateKey: string } {
  // The BIP-39 seed with an empty passphrase, which leaves only "mnemonic" as the salt. The
  // normalization matters for phrases beyond ASCII, as the same visible sign can have several
  // encodings with different hashes.
  const seed = pbkdf2Sync(phrase.normalize('NFKD'), 'mnemonic', 2048, 64, 'sha512');
  // The path of the first Ethereum account. The returned wallet has more properties than the two
  // in the return type, which are all that the tests use.
  return HDNodeWallet.fromSeed(seed).derivePath("m/44'/60'/0'/0/0");
}

test('a new wallet opens again after a restart, and going back never leads into its creation', async ({
  page,
}) => {
  const phrase = await createUntilPhrase(page, ENGLISH);
  await passQuiz(page, ENGLISH, phrase);
  expect((await addresses(page))['Ethereum']).toBe(ethereumAccount(phrase).address);
  await page.reload();
  await signIn(page);
  // This loads the app anew at an address inside the creation. It must end at the lock, where the
  // second sign-in can go on, and not at a page that would make or show a phrase.
  await page.goto('/wallet/mnemonic/mnemonic-create-wallet');
  await signIn(page);
});

test('restores a published phrase with its published addresses', async ({ page }) => {
  // Each of the eleven repeats brings its own blank, so "about" becomes the twelfth word without
  // another separator.
  await restore(page, ENGLISH, `${'abandon '.repeat(11)}about`);
  // Only these two chains are compared; the wallet may hold addresses on others.
  expect(await addresses(page)).toMatchObject({
    Ethereum: '0x9858EfFD232B4033E47d90003D41EC34EcaEda94',
    Tron: 'TUEZSdKsoDHQMeZwihtdoBiN46zxhGWYdH',
  });
});

test('going back does not leave the form while its wallet is being created', async ({ page }) => {
  await page.goto('/');
  await button(page, ENGLISH.restore).click();
  await page.locator('textarea').fill(`${'abandon '.repeat(11)}about`);
  await fillWalletForm(page);
  // Must come before the tap on the restore button, or the hashing could be over before the test
  // goes back.
  const resume = await pauseHashing(page);
  await button(page, ENGLISH.restoreWallet).click();
  // The form's own button is gone while the hash is computed, but the browser can still go back,
  // which is the case tried next.
  await expect(button(page, 'Back')).toHaveCount(0);
  await expect(page.locator('[data-hashing]')).toHaveCount(1);
  await page.goBack();
  await page.waitForTimeout(500); // the form would be gone by then
  await expect(page.locator('w-mnemonic-recover-wallet-page')).toBeVisible();
  // Lets the held hash finish. The refused step back must not have spoiled the creation, so the
  // wallet still opens.
  await resume();
  await page.waitForURL(/\/wallet\/tabs/);
});

// The tag selects the browser's locale and the labels, while the language is the name of the word
// list in its own script. The constant assertion keeps the tags literal, as the lookup of the
// texts needs.
for (const [tag, length, language] of [
  ['zh-CN', 24, '中文（简体）'],
  ['zh-TW', 36, '中文（繁體）'],
] as const) {
  test.describe(tag, () => {
    test.use({ locale: tag });

    test(`creates and restores a wallet with a phrase of ${length} words`, async ({
      page,
      browser,
      baseURL,
    }) => {
      const text = TEXTS[tag];
      const phrase = await createUntilPhrase(page, text, length, language);
      await passQuiz(page, text, phrase);
      const created = await addresses(page);
      expect(created['Ethereum']).toBe(ethereumAccount(phrase).address);

      // A separate context shares no storage with the first one, so the wallet there can come only
      // from the phrase.
      const otherPhone = await browser.newContext({ locale: tag, baseURL });
      const restored = await otherPhone.newPage();
      await restored.goto('/');
      await button(restored, text.restore).click();
      await restored.locator('w-agreement-box a').click();
      await expect(restored.getByText(text.agreementBegin)).toBeVisible();
      // Both Chinese scripts have the same words at the same positions, and a user may write the other one without
      // noticing. Chinese is written without blanks.
      const inTraditional = phrase.replace(/\S/g, (sign) => traditional[simplified.indexOf(sign)]!);
      // Each script hashes to another seed, so the script of the created wallet must be picked. On
      // the simplified page the phrase is typed in traditional signs, 24 of them in a row, and the
      // original reading is the last choice. On the other page it is typed as created, so the
      // first one fits.
      if (tag === 'zh-CN') await restore(restored, text, inTraditional.replaceAll(' ', ''), 'last');
      else await restore(restored, text, phrase, 'first');
      expect(await addresses(restored)).toEqual(created);
      await otherPhone.close();
    });
  });
}

test('says when the user agreement cannot be loaded, and loads it at another try', async ({
  page,
  context,
}) => {
  // The request gets an answer, but one with an error status. The app must look at the status, or
  // it would show "Bad gateway" as the agreement.
  await context.route('**/assets/user-agreement/*', (route) =>
    route.fulfill({ status: 502, body: 'Bad gateway' }),
  );
  await page.goto('/');
  await button(page, ENGLISH.create).click();
  await page.locator('w-agreement-box a').click();
  await expect(page.getByText('could not be loaded')).toBeVisible();
  await context.unroute('**/assets/user-agreement/*');
  await button(page, 'Try again').click();
  await expect(page.getByText(ENGLISH.agreementBegin)).toBeVisible();
  await expect(page.getByText('could not be loaded')).toBeHidden();
});

test('reminds of a skipped backup; a phrase that was written down earlier stays valid', async ({ page }) => {
  const onPaper = await createUntilPhrase(page, ENGLISH);
  // Going back and on again must not replace the phrase, because the user may have written it down
  // by now. The comparison after the reminder checks that.
  await page.goBack();
  await button(page, ENGLISH.next).click();
  await button(page, 'Skip Backup').click();
  const question = page.getByRole('dialog');
  await expect(question).toContainText('If it not backed up');
  await expect(question).not.toContainText('wrote down before');
  await button(page, 'Give Up Backup').click();
  await page.waitForURL(/\/wallet\/tabs/);
  // Looked up again at each use, so the same locator can later show that the reminder has gone,
  // both at once and after a reload.
  const reminder = page.getByRole('button', { name: 'This wallet is not backed up yet' });
  await reminder.click();
  await page.getByRole('dialog').getByRole('textbox').fill(PASSWORD);
  await page.getByRole('dialog').getByRole('button', { name: ENGLISH.confirm }).click();
  // The reminder leads into the same backup pages, but there the user has already skipped once,
  // and the offer to skip is left out.
  await expect(button(page, 'Skip Backup')).toHaveCount(0);
  await button(page, ENGLISH.backup).click();
  expect(await shownPhrase(page)).toBe(onPaper);
  // The marks on the surrounding element tell translation tools to leave the page alone.
  // Translated words would be useless as a phrase.
  await expect(page.locator('.notranslate[translate=no] w-mnemonics-backup-page')).toContainText(
    'Identity Wallet: Anna',
  );
  await passQuiz(page, ENGLISH, onPaper);
  await expect(page.getByTestId('assets')).toBeVisible();
  await expect(reminder).toHaveCount(0);
  await page.reload();
  await signIn(page);
  await expect(page.getByTestId('assets')).toBeVisible();
  await expect(reminder).toHaveCount(0);
});

test.describe('the lock', () => {
  test('opens only with the right password', async ({ page }) => {
    await createWallet(page);
    await page.goto('/wallet/tabs');
    await page.waitForURL(/wallet-sign-in/);
    await expect(page.getByText('from a comic')).toBeVisible();
    await expect(button(page, 'Use fingerprint')).toBeHidden();

    await expect(passwordField(page)).toBeFocused();
    // The focus is checked first because these keys go to whatever has it. The line break at the
    // end presses Enter and so submits the password.
    await page.keyboard.type('wrong-horse\n');
    await expect(page.getByText('Password inout error')).toBeVisible();
    await page.goBack();
    await expect(page).toHaveURL(/wallet-sign-in/);

    await signIn(page);
  });

  test('can be switched off with the password; going back during the check changes nothing', async ({
    page,
  }) => {
    await createWallet(page);
    await page.getByRole('tab', { name: 'Me' }).click();
    await button(page, 'Application lock').click();
    const lock = page.getByRole('switch', { name: 'Wallet password' });
    await lock.click();
    await passwordField(page).fill(PASSWORD);
    const resume = await pauseHashing(page);
    await button(page, 'Unlock').click();
    await expect(page.locator('[data-hashing]')).toHaveCount(1);
    // The check is still held at this point. When it finishes later, it must neither turn the
    // switch off nor go back a second time from the page that the user has reached.
    await button(page, 'Back').click();
    await expect(passwordField(page)).toHaveCount(0);
    await resume();
    await page.waitForTimeout(500); // a second step back would have ended by then
    await expect(lock).toBeChecked();

    await page.goBack();
    await switchLock(page, false);
    // A reload would bring the lock back if it were still on, so seeing the assets without a
    // sign-in proves that the switch was saved.
    await page.reload();
    await expect(page.getByTestId('assets')).toBeVisible();
  });

  test('opens with the fingerprint, unless the phone refuses fingerprints after too many failures', async ({
    page,
  }) => {
    // The test keeps this object and changes its finger and its lockout while the app runs; the
    // bridge answers from the same object.
    const own = phone();
    const calls = await actAsPhone(page, own);
    /** Expects a message, shown by the phone or in the page. */
    const expectMessage = (text: RegExp) =>
      expect.poll(async () => calls.join('\n') + (await page.locator('body').innerText())).toMatch(text);
    await createWallet(page);
    await switchLock(page, true);
    const byFinger = page.getByRole('switch', { name: 'Fingerprint' });
    await byFinger.click();
    await expect(byFinger).toBeChecked();
    own.finger = 'of somebody else';
    await page.goto('/');
    await expect(page.getByText('Fingerprint verification failed')).toBeVisible();
    own.lockOut = 'for a while';
    await button(page, 'Try again').click();
    await expectMessage(/try again in 30 seconds/);

    own.lockOut = undefined;
    own.finger = 'own';
    // Empties the array in place, since the bridge keeps adding to the same one. The earlier
    // message about 30 seconds would otherwise satisfy the next expectation.
    calls.length = 0;
    await button(page, 'Use fingerprint').click();
    // The phone would accept the finger again, but the app still counts its own wait. Some seconds
    // may have passed, so 20 to 30 are accepted.
    await expectMessage(/try again in (2\d|30) seconds/);
    await expect(passwordField(page)).toBeVisible();
    // Moves the stored start of the wait 30 seconds into the past, so the test need not sit it
    // out.
    await page.evaluate(() => sessionStorage.setItem('👆INGERPRINT_INTERVAL', String(Date.now() - 30_000)));
    await button(page, 'Use fingerprint').click();
    await page.waitForURL(/\/wallet\/tabs/);
    // A successful unlock must clear the stored time, or the next failure would meet an old wait.
    expect(await page.evaluate(() => sessionStorage.getItem('👆INGERPRINT_INTERVAL'))).toBeNull();

    own.lockOut = 'for good';
    await page.goto('/');
    await button(page, 'Ok').click();
    await page.goto('/');
    await button(page, 'Use fingerprint').click();
    await expectMessage(/System fingerprinting has been disabled/);
  });

  test('is skipped once after a change of language', async ({ page }) => {
    await createWallet(page);
    await page.getByRole('tab', { name: 'Me' }).click();
    await button(page, 'Language').click();
    await page.getByRole('radio', { name: '简体中文' }).click();
    await button(page, 'Save').click();
    await expect(page.locator('html')).toHaveAttribute('lang', 'zh-Hans');
    await expect(page.getByTestId('assets')).toBeVisible();
    // The saved language restarts the page without asking for the password. That exception must be
    // used up by now, so an ordinary reload meets the lock.
    await page.reload();
    await page.waitForURL(/wallet-sign-in/);
  });
});

test('never stores, logs or puts into an address any phrase, password or key in plain text', async ({
  page,
}) => {
  // Gathers console messages, visited addresses and snapshots of the storage. The listeners are
  // set before the first page opens, so nothing from the start is missed.
  const told: string[] = [];
  page.on('console', (message: ConsoleMessage) => told.push(message.text()));
  page.on('framenavigated', (frame) => told.push(frame.url()));
  // Runs before the page's own scripts at each load, so the app finds its logging switched on from
  // the beginning.
  await page.addInitScript(() => localStorage.setItem('logger', 'enable'));
  const look = async () => {
    const seen = await page.evaluate(() => [
      location.href,
      history.state,
      { ...localStorage },
      { ...sessionStorage },
    ]);
    told.push(JSON.stringify(seen), await readRaw(page));
  };

  const phrase = await createUntilPhrase(page, ENGLISH);
  await look();
  await button(page, ENGLISH.written).click();
  await page.getByRole('dialog').getByRole('button', { name: ENGLISH.confirm }).click(); // fills in the words
  await look();
  await button(page, ENGLISH.confirm).click();
  await page.waitForURL(/\/wallet\/tabs/);
  await page.goto('/');
  // The snapshot after this is taken with the password typed but not sent, to catch a form that
  // saves its draft.
  await passwordField(page).fill(PASSWORD);
  await look();
  await button(page, 'Unlock').click();
  await page.waitForURL(/\/wallet\/tabs/);
  await look();

  const everything = told.join('\n');
  // Shows that the collection works: the address is public and must turn up. If nothing had been
  // gathered, the search for secrets would pass without meaning.
  expect(everything).toContain(ethereumAccount(phrase).address);
  const { privateKey } = ethereumAccount(phrase);
  const [first, second, third] = phrase.split(' ');
  // Single words are too common to search for, so neighbors are taken, both as plain text and as a
  // JSON list. The key loses its "0x", because it may be stored without one, and case is ignored.
  for (const secret of [
    PASSWORD,
    privateKey.slice(2),
    `${first} ${second} ${third}`,
    `"${first}","${second}"`,
  ]) {
    expect(everything.toLowerCase().includes(secret.toLowerCase()), secret).toBe(false);
  }
});
