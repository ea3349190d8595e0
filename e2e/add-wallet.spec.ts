/*
 * Tests how wallets and tokens get into the app: import by phrase or private key, creation with a
 * phrase of its own or in one step, and the token list of an Ethereum wallet. The tests first let
 * `createWallet` set up the identity wallet. For a further wallet, `addWallet` then leads to the
 * chosen way, `fillForm` fills in the form, and the test supplies the secret and submits. The
 * locators are looked up again at each use, so one constant can serve several visits to a page.
 * Failures are provoked through `setTroubles`, altered replies, an emptied store or a broken
 * database write.
 */
import { expect, test, type Locator, type Page } from '@playwright/test';
import { HDNodeWallet } from 'ethers';
import { addressOf, createKeypair } from '#chain-core/model/accounts/account-keys';
import { chooseChain, createWallet, PASSWORD, setTroubles, switchWallet } from './support/new-wallet';
import { inDatabase } from './support/stored-values';

/**
 * A string has to match the whole name, including case, so 'Confirm' doesn't also find 'Confirm
 * Backed Up'. Names that continue with changing text, such as an address, need a pattern instead.
 */
const button = (from: Page | Locator, name: string | RegExp) =>
  from.getByRole('button', { name, exact: typeof name === 'string' });
/**
 * The text may stand anywhere in the row and case is ignored, so a name that also occurs in
 * another row would match both, and an assertion about a single row would then fail.
 */
const asset = (page: Page, name: string) =>
  page.getByTestId('assets').getByRole('listitem').filter({ hasText: name });
const wallet = (page: Page, name: string) =>
  page.locator('w-home-manage-wallets-page').getByRole('listitem').filter({ hasText: name });

/** Opens the page that adds a wallet in this way. `entry` is the button of the current page that leads there. */
async function addWallet(page: Page, chain: string, way: RegExp, entry = /^Add wallet$/i): Promise<void> {
  // The default pattern ignores case, because the buttons that lead here don't have to be
  // capitalised alike.
  await button(page, entry).click();
  await chooseChain(page, chain);
  // The search is limited to this page, because buttons of a page underneath could match the same
  // pattern.
  await button(page.locator('w-home-add-wallet-step2-page'), way).click();
}

/**
 * Needs a page on which the tab bar is shown, such as the wallet's home after `createWallet`.
 */
async function openWallets(page: Page): Promise<void> {
  await page.getByRole('tab', { name: 'Me' }).click();
  await button(page, 'Manage Wallets').click();
}

/** Fills in the name, the password and its repetition. */
async function fillForm(page: Page, ...values: string[]): Promise<void> {
  // The form has four such fields, but the tests pass three values, so the last field stays empty.
  // Waiting for the full count first makes sure that the positions used below are final.
  const fields = page.locator('w-wallet-form input:not([type=checkbox])');
  await expect(fields).toHaveCount(4);
  for (const [index, value] of values.entries()) await fields.nth(index).fill(value);
}

// The phrase and the key are well-known examples, so the expected addresses can be written down
// here and don't depend on the app's own calculation.
test('imports published wallets by phrase and by key, each only once', async ({ page }) => {
  await createWallet(page);
  await openWallets(page);
  const [secret, submit] = [page.locator('textarea'), button(page, 'Import')];

  await addWallet(page, 'Ethereum', /^Mnemonic/);
  await fillForm(page, 'Abandoned', PASSWORD, PASSWORD);
  await secret.fill('abandon '.repeat(11)); // no error while the user may still be typing
  // The text is hidden at first anyway, so without the pause the assertion would pass before a
  // check could have run.
  await page.waitForTimeout(1000);
  await expect(page.getByText('Mnemonic input error')).toBeHidden();
  // Twelve valid words, but the last one also carries the checksum of the phrase, and "abandon"
  // doesn't fit there while "about" does.
  await secret.fill('abandon '.repeat(12));
  await expect(page.getByText('Mnemonic input error')).toBeVisible();
  await expect(submit).toBeDisabled();
  // The valid phrase, typed untidily: a line break in front, a capital A and a space at the end.
  // `slice(1)` drops the first small "a", which the capital replaces. The import has to accept it
  // and arrive at the usual address.
  await secret.fill(`\nA${'abandon '.repeat(11).slice(1)}about `);
  await submit.click();
  await expect(wallet(page, 'Abandoned')).toContainText('0x9858EfFD...EcaEda94');

  const key = '4c0883a69102937d6231471b5dbb6204fe5129617082792ae468d01a3f362318';
  await addWallet(page, 'Ethereum', /^Private Key/);
  // Without its first two digits the key has 62 hexadecimal digits, which make 31 bytes and not
  // 32.
  await secret.fill(key.slice(2));
  await expect(page.getByText('PrivateKey input error')).toBeVisible();
  await expect(page.getByText('Private must be 32 bytes long')).toBeVisible();
  await secret.fill(key);
  await expect(page.getByText('PrivateKey input error')).toBeHidden();
  await fillForm(page, 'By key', PASSWORD, PASSWORD);
  await submit.click();
  await expect(wallet(page, 'By key')).toContainText('0x2c7536E3...96a65c23');

  await addWallet(page, 'Ethereum', /^Private Key/);
  // The same key in another notation. It must be recognised by the address that it leads to, since
  // the text differs from the one entered before.
  await secret.fill(`0x${key}`);
  await fillForm(page, 'Again', PASSWORD, PASSWORD);
  await submit.click();
  await expect(page.getByText('The Address already exists')).toBeVisible();
  // The refused import leaves the input in place, so the user can correct it.
  await expect(secret).toHaveValue(`0x${key}`);
  // The first step back leaves the form, the second the page on which chain and way are chosen.
  await page.goBack();
  await page.goBack();
  await expect(wallet(page, 'By key')).toBeVisible();
  await expect(wallet(page, 'Again')).toHaveCount(0);
});

test('if the operator refuses the phone, the app lists the wallets that it accepts; importing one is enough', async ({
  page,
  request,
}) => {
  const path = '/payment/verify/token';
  // This wallet is unknown to the app until it is imported at the end; before that, the test uses
  // it to sign on its own.
  const former = HDNodeWallet.createRandom();
  await page.goto('/');
  // Set before the wallet is created, so the operator refuses this phone from its first request
  // on.
  await setTroubles(page, { paths: path, refuse: { code: 10201, message: 'can not auth' } });
  await createWallet(page);

  // The user has to prove who they are only when the operator is needed, as after an import.
  const refused = page.waitForRequest(`**${path}`);
  await addWallet(page, 'Pellor Chain', /^Mnemonic/);
  await fillForm(page, 'New', PASSWORD, PASSWORD);
  await page.locator('textarea').fill('a new secret');
  await expect(page.getByRole('dialog')).toHaveCount(0);
  await button(page, 'Import').click();
  await expect(page.getByRole('dialog')).toContainText('Identity Verification');

  // Authorise this device as if the app had been installed on it before.
  const { deviceId } = (await refused).postDataJSON() as { deviceId: string };
  // The signed text joins the device and the address, so the signature vouches for this address on
  // this device only.
  const signature = await former.signMessage(`${deviceId}:ETH-${former.address}`);
  const authInfos = [{ chainId: 'ETH', address: former.address, signature }];
  await request.post((await refused).url(), { data: { deviceId, authInfos } });
  // From here on the app gets real answers again, and these now name the address that has just
  // been authorised.
  await setTroubles(page, {});

  await button(page, 'View bound wallet addresses').click();
  await expect(page.locator('ky-my-invite-code').getByRole('listitem')).toContainText([former.address]);
  // Only an answer that contains the address counts, so an earlier reply on the same path can't
  // end the wait.
  const accepted = page.waitForResponse(
    async (response) => response.url().endsWith(path) && (await response.text()).includes(former.address),
  );
  await addWallet(page, 'Ethereum', /^Mnemonic/, /^Go to import$/);
  await fillForm(page, 'Former', PASSWORD, PASSWORD);
  await page.locator('textarea').fill(former.mnemonic!.phrase);
  await button(page, 'Import').click();
  await accepted;
  await expect(page.getByTestId('wallet')).toBeVisible();
  // Checked after the accepting answer has arrived; before that, a missing dialog would prove
  // nothing.
  await expect(page.getByRole('dialog')).toHaveCount(0);
});

test('internal chains accept any text but blanks as a phrase, and no private keys', async ({ page }) => {
  await createWallet(page);
  await addWallet(page, 'Pellor Chain', /^Mnemonic\(Normal\)/);
  await fillForm(page, 'Free', PASSWORD, PASSWORD);
  // Blanks alone don't count as a phrase, although this chain takes free text.
  await page.locator('textarea').fill('   ');
  await page.waitForTimeout(600); // a check would have ended by then
  await expect(button(page, 'Import')).toBeDisabled();
  await page.locator('textarea').fill('correct horse');
  await button(page, 'Import').click();
  await expect(page.getByText('success', { exact: true })).toBeVisible();
  await button(page, 'Switch wallet').click();
  // The name of this button goes on after the wallet's name, hence the pattern with only a
  // beginning.
  await button(page, /^Free/).click();
  await expect(page.getByTestId('wallet')).toContainText('Free');
  await expect(asset(page, 'PWZ')).toContainText('1,000');

  // Without a check, a typing error would open another, empty wallet.
  await addWallet(page, 'Pellor Chain', /^Mnemonic/);
  await fillForm(page, 'Meant', PASSWORD, PASSWORD);
  await page.locator('textarea').fill('abandon '.repeat(11)); // a word is missing
  await button(page, 'Import').click();
  await expect(page.getByText('A word may be wrong or missing')).toBeVisible();
  await page.goBack();
  // The first text has two letters swapped in its last word, the second is the phrase that was
  // meant. Both lead to a wallet on this chain, but to different addresses.
  const texts = ['abuot', 'about'].map((last) => 'abandon '.repeat(11) + last);
  await page.locator('textarea').fill(texts[0]!);
  await button(page, 'Import').click();
  const choices = page.locator('w-phrase-choice-page ul').getByRole('button');
  // The page has to offer exactly these two addresses in this order: first that of the text as
  // typed, then that of the corrected phrase.
  await expect(choices).toContainText(texts.map((text) => addressOf(createKeypair(text).publicKey, 'c')));
  await choices.last().click();
  await button(page, 'Switch wallet').click();
  // The last eight characters are enough to tell the two wallets apart, and they remain visible
  // where an address is shortened in the middle.
  await expect(button(page, /^Meant/)).toContainText(
    addressOf(createKeypair(texts[1]!).publicKey, 'c').slice(-8),
  );
  await page.goBack();

  await button(page, 'Add wallet').click();
  await chooseChain(page, 'Ravelin');
  // Waiting for this button first shows that the choices have been drawn; otherwise the count of
  // zero below could hold merely because the page is still empty.
  await expect(button(page, /^Mnemonic/)).toBeVisible();
  await expect(button(page, /^Private Key/)).toHaveCount(0);
});

test('creates a wallet with its own phrase, once the user has confirmed the phrase', async ({ page }) => {
  await createWallet(page);
  await openWallets(page);
  const words = page.locator('w-mnemonic-words > *');
  // Goes as far as the page that shows the phrase and stops there, before the wallet is confirmed.
  // It has to start on the list of wallets.
  const createUntilPhrase = async () => {
    await addWallet(page, 'Tron', /^Create with/);
    // The password differs from that of the identity wallet, since a wallet made this way has one
    // of its own.
    await fillForm(page, ' Savings ', 'another-password', 'another-password');
    await button(page, '12 words').click();
    // Both lengths are pressed in turn to check that the later choice counts: 24 words have to
    // appear.
    await button(page, '24 words').click();
    await button(page, 'Next').click();
    await button(page, 'Backup Your Mnemonic Now').click();
    await expect(words).toHaveCount(24);
  };
  // A user writes the phrase down and imports it by hand. The next wallet needs another phrase.
  await createUntilPhrase();
  // The word is the last node of its box; whatever stands before it there must not get into the
  // phrase.
  const written = await words.evaluateAll((boxes) => boxes.map((box) => box.lastChild!.textContent!.trim()));
  // Leads back to the choice of chain and way, and the wallet whose phrase was shown is given up
  // unconfirmed.
  await page.goBack();
  await chooseChain(page, 'Tron');
  await button(page, /^Mnemonic/).click();
  await fillForm(page, 'By hand', PASSWORD, PASSWORD);
  await page.locator('textarea').fill(written.join(' '));
  await button(page, 'Import').click();
  await expect(wallet(page, 'By hand')).toBeVisible();
  // If the same phrase were offered again, its address would already belong to the wallet imported
  // by hand, and "Savings" could not be added beside it.
  await createUntilPhrase();
  await button(page, 'Confirm Backed Up').click();
  await button(page.getByRole('dialog'), 'Confirm').click(); // test builds fill in the words
  await button(page, 'Confirm').click();
  await expect(wallet(page, 'Savings')).toBeVisible();
  // Confirming the phrase during creation counts as the backup, so the list must not ask for
  // another one.
  await expect(button(wallet(page, 'Savings'), 'Back up')).toHaveCount(0);
});

test.describe('in one step', () => {
  const steps = (page: Page) => page.locator('w-home-one-step-create-wallet-page');

  test('creates a wallet, backs it up with the identity’s password, enters the next one', async ({
    page,
  }) => {
    await createWallet(page);
    await openWallets(page);
    // No form appears on this way: the app chooses the name, and the password is the one of the
    // identity wallet.
    await addWallet(page, 'Binance', /^Create in one step/);
    await button(page, 'Go to backup').click();
    await button(page, 'Backup Your Mnemonic Now').click();
    await button(page, 'Confirm Backed Up').click();
    await button(page.getByRole('dialog'), 'Confirm').click();
    await button(page, 'Confirm').click();
    await expect(wallet(page, 'BSC-1')).toBeVisible();
    await expect(button(wallet(page, 'BSC-1'), 'Back up')).toHaveCount(0);
    // Backing up the new wallet must not mark the identity wallet as backed up too.
    await expect(button(page, 'Back up')).toHaveCount(1); // the identity's

    await addWallet(page, 'Binance', /^Create in one step/);
    await button(page, 'Enter my new wallet').click();
    await expect(page.getByTestId('wallet')).toContainText('BSC-2');
    // Stops before the dialog is confirmed, so that the test can change the database between the
    // password and the confirmation.
    const backUp = async () => {
      await button(page, 'This wallet is not backed up yet').click();
      await page.getByRole('dialog').getByRole('textbox').fill(PASSWORD);
    };
    await backUp();
    await button(page.getByRole('dialog'), 'Confirm').click();
    await expect(button(page, 'Backup Your Mnemonic Now')).toBeVisible();

    // If another window deletes the wallet meanwhile, the identity's phrase must not appear in place of the wallet's.
    await page.goBack();
    await backUp();
    // Empties the store of the added wallets after the page has read from it, as a second window
    // could do.
    await inDatabase(page, 'wallet-idb', (database) => database.clear('notMainWallet'));
    await button(page.getByRole('dialog'), 'Confirm').click();
    await expect(page.locator('output.toast')).toContainText('Something went wrong');
    // Checked after the message has appeared, when the attempt is over and a phrase could no
    // longer turn up late.
    await expect(button(page, 'Backup Your Mnemonic Now')).toHaveCount(0);
  });

  test('creates no wallet if the user leaves in time, and can try again after a failure', async ({
    page,
  }) => {
    await createWallet(page);
    await openWallets(page);
    await addWallet(page, 'Tron', /^Create in one step/);
    // The user has to leave while this text is shown, that is, before the wallet has been stored.
    await expect(steps(page).getByText('Hold on')).toBeVisible();
    await page.goBack();
    await page.waitForTimeout(5000); // it would exist by then

    await page.evaluate(() => {
      const { put } = IDBObjectStore.prototype;
      // The replacement puts the original method back before it throws, so exactly one write fails
      // and "Try again" meets a working database. The change lives in the loaded document and
      // would be lost on a reload, so the test goes on without one.
      IDBObjectStore.prototype.put = () => {
        IDBObjectStore.prototype.put = put;
        throw new DOMException('', 'QuotaExceededError');
      };
    });
    await chooseChain(page, 'Tron');
    await button(page, /^Create in one step/).click();
    await expect(page.getByText('The storage of this device is full')).toBeVisible();
    await button(page, 'Try again').click();
    // The number 1 is the proof for the first half of the test: had the abandoned wallet been
    // created after all, this one would be TRX-2.
    await expect(steps(page)).toContainText('TRX-1');
  });
});

/** Creates the identity wallet, switches to its Ethereum wallet, and opens the list of the chain's tokens. */
async function openTokens(page: Page): Promise<Locator> {
  await createWallet(page);
  await switchWallet(page, 'ETH');
  // Waits until the balance has loaded before leaving the page, so the Ethereum wallet is known to
  // be the current one.
  await expect(asset(page, 'ETH')).toContainText('10');
  await button(page, 'Add token').click();
  return page.locator('w-home-add-token-page');
}

test('an added token appears at once on the wallet’s home, even offline', async ({ page, context }) => {
  const tokens = await openTokens(page);
  const token = (name: string) => tokens.getByRole('listitem').filter({ hasText: name });
  // The chain's own coin has only the button that opens its details. Other tokens have a second
  // one that adds or removes them, which is why `first()` is used to open the details below.
  await expect(token('ETH').getByRole('button')).toHaveCount(1);
  await token('USDT').getByRole('button').first().click();
  await expect(page.locator('w-home-token-info-page')).toContainText('Tether');
  await page.goBack();

  const search = tokens.getByRole('textbox');
  await search.fill('no such token');
  await search.press('Enter');
  await expect(page.getByText('No token found')).toBeVisible();
  // Part of the name in small letters has to be enough, and the button has to do the same as the
  // Enter key above.
  await search.fill('usd');
  await button(tokens, 'Search').click();
  await expect(token('USDT')).toBeVisible();
  await expect(token('ETH')).toHaveCount(0);

  // Known tokens are listed automatically, so this one has to be removed before it can be added.
  await button(token('USDT'), 'Remove').click();
  await button(token('USDT'), 'Add').click();
  await expect(button(token('USDT'), 'Remove')).toBeVisible();
  // The connection is cut before the return to the home page, so the token can only appear there
  // from what the phone already knows. Its balance follows once the connection is back.
  await context.setOffline(true);
  await page.goBack();
  await expect(asset(page, 'USDT')).toBeVisible();
  await context.setOffline(false);
  await expect(asset(page, 'USDT')).toContainText('10,000');

  await button(page, 'Add token').click();
  await button(token('USDT'), 'Remove').click();
  await expect(button(token('USDT'), 'Add')).toBeVisible();
  await page.goBack();
  await expect(asset(page, 'USDT')).toHaveCount(0);
});

test('two tokens with the same name are not mistaken for each other', async ({ page }) => {
  // Has to be in place before the list is first requested. The reply is the real one with one more
  // token, which shares the symbol USDT but has an address of its own.
  await page.route('**/wallet/eth/contract/tokens', async (route) => {
    const reply = await route.fetch();
    const json = (await reply.json()) as { result: { data: object[] } };
    json.result.data.push({ address: `0x${'5'.repeat(40)}`, symbol: 'USDT', icon: '', decimals: 6 });
    await route.fulfill({ json });
  });
  const named = (await openTokens(page)).getByRole('listitem').filter({ hasText: 'USDT' });
  // The added token was appended to the reply, so it is the last of the two rows. Both locators go
  // by position and rely on the rows keeping their order when their buttons change.
  const [genuine, other] = [named.first(), named.last()];
  await expect(button(genuine, 'Remove')).toBeVisible();
  await expect(button(other, 'Add')).toBeVisible();
  const icon = (token: Locator) => token.locator('w-asset-picture ky-icon');
  // With equal names, the picture is what tells the rows apart at a glance, even though this token
  // comes without an icon.
  await expect(icon(other)).not.toHaveText(await icon(genuine).innerText());

  const info = page.locator('w-home-token-info-page');
  await other.getByRole('button').first().click();
  // The details have to belong to the row that was pressed. If they were looked up by symbol, the
  // other token's name would appear here.
  await expect(info).toContainText('5'.repeat(40));
  await expect(info).not.toContainText('Tether');
  await page.goBack();

  // Only one token of each name can be listed, because transfers identify a token only by its name.
  await button(other, 'Add').click();
  // Cancelling must leave the listed token as it was.
  await button(page.getByRole('dialog', { name: 'Same name, different token' }), 'Cancel').click();
  await expect(button(genuine, 'Remove')).toBeVisible();
  await button(other, 'Add').click();
  await button(page, 'Add anyway').click();
  // Adding the second token takes the first one off the list, so the buttons of the two rows have
  // changed places.
  await expect(button(other, 'Remove')).toBeVisible();
  await expect(button(genuine, 'Add')).toBeVisible();
});
