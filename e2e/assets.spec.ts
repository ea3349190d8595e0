/*
 * Follows addresses and payments through the app: from a saved poster into the address book and on
 * to a transfer, from sending to confirmation in the history, through loading failures, and into a
 * scanner that finds no code. Pages are reached by real clicks, and pictures are handed to the
 * scanner as files. The address book test runs once for each language, so it finds many buttons by
 * position and takes the texts that it needs from a table. Waiting payments and failures are
 * arranged from outside, through requests to the operator, `setTroubles` or a route.
 */
import { writeFile } from 'node:fs/promises';
import { expect, test, type Locator, type Page } from '@playwright/test';
import encodeQR from 'qr';
import { findChromium } from '../tools/chromium';
import { createWallet, PASSWORD, setTroubles, switchWallet } from './support/new-wallet';
import { scanPicture } from './support/scan-picture';
import { pullUntil } from './support/touch';

/**
 * An address other than that of the test's own wallet, so the address book test can tell which of
 * the two ended up in a field.
 */
const FRIEND = 'c4o3iQ9zQcu1HVXZiJf8s9BQSQ3sdM8Jbq';

// Reading the clipboard is what `copied` depends on, and without the permission it would fail.
// Reduced motion spares the tests from waiting for animations.
test.use({
  contextOptions: { reducedMotion: 'reduce' },
  permissions: ['camera', 'clipboard-read', 'clipboard-write'],
  launchOptions: {
    executablePath: findChromium(),
    args: ['--use-fake-ui-for-media-stream', '--use-fake-device-for-media-stream'],
  },
});

const openAsset = (page: Page, hasText = 'PWZ') =>
  page.getByTestId('assets').getByRole('listitem').filter({ hasText }).getByRole('button').click();
const history = (page: Page) => page.locator('w-home-token-details-page');
const rows = (page: Page) => history(page).locator('w-paged-list li');
/**
 * The first parameter is the part of the app to search in, not the browser page. Counting from 0
 * works in each language, but a new button in a footer shifts the numbers.
 */
const footerButton = (page: Locator, index: number) => page.locator('footer button').nth(index);
/**
 * Takes the first button of the header as the way back, so it suits only pages that are built like
 * that.
 */
const goBack = (from: Locator) => from.locator('header button').first().click();

/**
 * Returns what a user would paste, which can be longer than what the button shows.
 */
async function copied(page: Page, button: Locator): Promise<string> {
  await button.click();
  return page.evaluate(() => navigator.clipboard.readText());
}

/** The picture that the receive page saves, and the address that stands beside it. */
async function savePoster(page: Page): Promise<{ address: string; poster: string }> {
  const receive = page.locator('w-home-receive-page');
  const address = await copied(page, receive.locator('section button'));
  // The wait begins before the click, because a download that starts at once would otherwise go
  // unnoticed.
  const download = page.waitForEvent('download');
  await footerButton(receive, 1).click();
  // The path belongs to the running test, so the three languages don't overwrite each other's
  // picture.
  const poster = test.info().outputPath('poster.png');
  await (await download).saveAs(poster);
  return { address, poster };
}

/**
 * The texts that the address book test can't replace by a position, because it checks the message
 * itself or finds a button by it.
 */
interface Texts {
  readonly locale: string;
  readonly book: string;
  readonly known: string;
  readonly wrong: string;
  readonly notFound: string;
  readonly again: string;
}

const languages: Texts[] = [
  {
    locale: 'en-US',
    book: 'Address Book',
    known: 'The Address already exists',
    wrong: 'Incorrect Wallet Address',
    notFound: 'QR code not found',
    again: 'Scan again',
  },
  {
    locale: 'zh-CN',
    book: '地址簿',
    known: '该地址已存在',
    wrong: '地址不符合格式规则',
    notFound: '未找到二维码',
    again: '再次扫码',
  },
  {
    locale: 'zh-TW',
    book: '地址簿',
    known: '該地址已存在',
    wrong: '地址不符合格式規則',
    notFound: '未找到二維碼',
    again: '再次掃碼',
  },
];

for (const text of languages) {
  // The locale in the title keeps the three copies of the test apart, as Playwright doesn't accept
  // two tests with the same full title in a file.
  test.describe(text.locale, () => {
    test.use({ locale: text.locale });

    test('an address goes from the poster into the address book, and from there into a payment', async ({
      page,
    }) => {
      await createWallet(page);
      await openAsset(page);
      // On the history page, button 1 opens the receive page and button 0 the transfer page.
      await footerButton(history(page), 1).click();
      const { address, poster } = await savePoster(page);

      await goBack(page.locator('w-home-receive-page'));
      await goBack(history(page));
      await page.locator('w-tabs > nav').getByRole('tab').last().click();
      await page.locator('w-mime-page').getByRole('button', { name: text.book }).click();

      const book = page.locator('w-address-book-page');
      const form = page.locator('w-modify-address-page');
      // Field 0 holds the address, field 1 the name and field 2 a further text about the contact.
      const field = (index: number) => form.locator('w-form-field').nth(index);
      const save = form.locator('header button').last();
      await book.locator('header button').last().click();
      await field(0).getByRole('button').click();
      // First a picture without a code, to see that the scanner says so and can be started again
      // from there.
      await scanPicture(page, 'src/assets/images/Pellor Chain-noxa.png');
      await expect(page.locator('common-card')).toContainText(text.notFound);
      await page.getByRole('button', { name: text.again }).click();
      await scanPicture(page, poster);
      await expect(field(0).getByRole('textbox')).toHaveValue(address);
      // The address alone is not enough; the contact can be saved only once it has a name.
      await expect(save).toBeDisabled();
      await field(1).getByRole('textbox').fill('Anna');
      await save.click();
      await expect(book.getByRole('listitem')).toContainText(['Anna']);
      await expect(book.getByRole('listitem')).toContainText([address]);

      // The same address again, and on a chain to which it does not belong.
      await book.locator('header button').last().click();
      await field(0).getByRole('textbox').fill(address);
      // Leaving the field brings up its message.
      await field(0).getByRole('textbox').blur();
      await expect(field(0).getByRole('alert')).toHaveText(text.known);
      await form.locator('button').filter({ hasText: 'Pellor Chain' }).click();
      await page.locator('w-select-address-type-page').getByRole('button', { name: 'Tron' }).click();
      // The message has to change with the chain alone, without another keystroke in the address
      // field.
      await expect(field(0).getByRole('alert')).toHaveText(text.wrong);
      await form.locator('button').filter({ hasText: 'Tron' }).click();
      await page.locator('w-select-address-type-page').getByRole('button', { name: 'Ravelin' }).click();
      // Ravelin shares the address format, so the text is valid again. It isn't reported as known
      // either, because the stored contact belongs to another chain. The alert element stays in
      // place and only loses its text.
      await expect(field(0).getByRole('alert')).toHaveText('');
      await expect(field(0).getByRole('textbox')).toHaveAttribute('aria-invalid', 'false');
      await goBack(form);

      const sheet = page.locator('w-operate-address-page');
      await book.getByRole('listitem').getByRole('button').click();
      // In this sheet, button 1 edits the contact and button 2, used at the end, deletes it.
      await sheet.getByRole('button').nth(1).click();
      await field(2).getByRole('textbox').fill('myself');
      await save.click();
      await expect(book.getByRole('listitem')).toContainText(['myself']);

      // The transfer page picks from the book.
      await goBack(book);
      await page.locator('w-tabs > nav').getByRole('tab').first().click();
      await openAsset(page);
      await footerButton(history(page), 0).click();
      const receiver = page.locator('w-home-transfer-page textarea');
      const openBook = page.locator('w-home-transfer-page w-form-field').first().getByRole('button');
      await openBook.click();
      // An address that is scanned for a new contact must not become the payment's receiver.
      await book.locator('header button').last().click();
      await field(0).getByRole('button').click();
      const code = test.info().outputPath('friend.gif');
      // At this scale each square of the code is six pixels wide, which gives the scanner enough
      // detail to read.
      await writeFile(code, encodeQR(FRIEND, 'gif', { scale: 6 }));
      await scanPicture(page, code);
      await expect(field(0).getByRole('textbox')).toHaveValue(FRIEND);
      await goBack(form);
      await goBack(book);
      await expect(receiver).toHaveValue('');
      await openBook.click();
      await book.getByRole('listitem').getByRole('button').click();
      // The counterpart to the empty field above: a contact picked from the book does become the
      // receiver.
      await expect(receiver).toHaveValue(address);

      await goBack(page.locator('w-home-transfer-page'));
      await goBack(history(page));
      await page.locator('w-tabs > nav').getByRole('tab').last().click();
      await page.locator('w-mime-page').getByRole('button', { name: text.book }).click();
      await book.getByRole('listitem').getByRole('button').click();
      await sheet.getByRole('button').nth(2).click();
      // Deleting asks first, and the last button of the footer is the one that agrees.
      await page.locator('common-confirm-footer button').last().click();
      await expect(book.getByRole('listitem')).toHaveCount(0);
    });
  });
}

test('a payment waits in the history, and is confirmed there', async ({ page }) => {
  await createWallet(page);
  await openAsset(page);
  // Matches by sign and amount, so the incoming gift can't be confused with the payment sent
  // later, which begins with a minus.
  const gift = rows(page).filter({ hasText: '+ 1,000 PWZ' });
  // The list is pulled down again and again until the gift is there, since it may reach a block
  // only after the page was opened.
  await pullUntil(page, (limit) => expect(gift).toBeVisible(limit));

  // Some of the gift goes back to where it came from.
  await gift.getByRole('button').click();
  const details = page.locator('w-home-token-transaction-details-page');
  // The label has to match in full, because 'To' would otherwise also be found inside longer
  // words.
  const row = (name: string) =>
    details.locator('dl > div').filter({ has: page.getByText(name, { exact: true }) });
  const giver = await copied(page, row('From').getByRole('button'));
  // The own address is needed later to tell the operator whose payments to hold and release.
  const own = await copied(page, row('To').getByRole('button'));
  await goBack(details);
  await footerButton(history(page), 0).click();
  const transfer = page.locator('w-home-transfer-page');
  await transfer.locator('textarea').fill(giver);
  await transfer.locator('w-amount-field input').fill('1.5');
  await footerButton(transfer, 0).click();
  const sheet = page.locator('w-payment-steps');
  await footerButton(sheet, 0).click();
  // Keep the payment out of blocks until the test has seen it waiting.
  await page.request.post('/operator/desk/hold', { data: { address: own } });
  await sheet.getByRole('textbox').fill(PASSWORD);
  await footerButton(sheet, 0).click();

  const sent = rows(page).filter({ hasText: '- 1.5 PWZ' });
  await expect(sent).toContainText('Pending');
  // Together with the same count after the release, this shows that the confirmed payment takes
  // the place of the waiting one and isn't listed beside it.
  await expect(sent).toHaveCount(1);
  await page.request.post('/operator/desk/release', { data: { address: own } });
  await pullUntil(page, (limit) => expect(sent).not.toContainText('Pending', limit));
  await expect(sent).toHaveCount(1);

  await sent.getByRole('button').click();
  await expect(details).toContainText('Successful');
  await expect(row('Type')).toContainText('Transfer');
  await expect(row('Asset Change')).toContainText('- 1.5 PWZ');
  // Eight decimals, the first three of them zero, as in 0.00012345. The exact fee may vary, its
  // size may not.
  await expect(row('Fee')).toContainText(/0\.000\d{5} PWZ/);
  expect(await copied(page, row('To').getByRole('button'))).toBe(giver);
  // 128 hexadecimal digits, that is, a hash of 64 bytes.
  expect(await copied(page, row('Transaction Hash').getByRole('button'))).toMatch(/^[\da-f]{128}$/);
});

test('a history that cannot be loaded says so, waits for the user, and recovers', async ({ page }) => {
  await createWallet(page);
  // Notes each request for the history, including those that fail, as the event comes when a
  // request is sent. `void` only drops the result of the expression.
  const asked: string[] = [];
  page.on(
    'request',
    (request) => void (request.url().endsWith('transactions/query') && asked.push(request.url())),
  );
  // Comes after the wallet has been created, so that only the history is affected.
  await setTroubles(page, { paths: '/wallet/pellor/transactions', offline: true });
  await openAsset(page);
  await expect(history(page).getByRole('alert')).toContainText('could not be loaded');
  // Gives the app time for a repeated attempt of its own. The count must still be 1 afterwards,
  // because only the user may start the next one.
  await page.waitForTimeout(2000);
  expect(asked).toHaveLength(1);
  await setTroubles(page, {});
  await history(page).getByRole('button', { name: 'Try again' }).click();
  await expect(history(page).getByRole('alert')).toHaveCount(0);
});

test('"Try again" finds a payment behind pages of empty transfers, which the history leaves out', async ({
  page,
}) => {
  await createWallet(page);
  let isOffline = true;
  await page.route('**/trans/normal/history', async (route) => {
    // The number of the requested page is renamed, since `page` is already the browser page.
    const { page: number, offset, address } = route.request().postDataJSON();
    // The first two pages arrive and the third breaks off, so the app has loaded something but has
    // nothing to show yet.
    if (isOffline && number === 3) return route.abort();
    const value = number === 4 ? '1000000000000000000' : '0';
    // Pages 1 to 3 are full of transfers of nothing, page 4 has a single entry worth 10^18 wei,
    // which is 1 ETH, and later pages are empty. `Number` turns the comparison into 1 or 0
    // entries.
    const result = Array.from({ length: number < 4 ? offset : Number(number === 4) }, (_, i) => ({
      hash: `0x${number}${i}`,
      from: `0x${'ab'.repeat(20)}`,
      to: address,
      timeStamp: '1700000000',
      value,
      gasUsed: '21000',
      gasPrice: '1000000000',
    }));
    return route.fulfill({ json: { success: true, result: { status: result.length ? '1' : '0', result } } });
  });
  await switchWallet(page, 'ETH');
  await openAsset(page, 'ETH');
  const retry = history(page).getByRole('button', { name: 'Try again' });
  // The button has to appear even though the list is still empty, or the user would take the
  // history for complete.
  await expect(retry).toBeVisible();
  isOffline = false;
  await retry.click();
  // One press has to carry on past the third page, which again holds nothing to show, until the
  // payment is found.
  await expect(rows(page)).toContainText(['+ 1 ETH']);
});

test('a scanner that finds nothing asks whether to continue, and releases the camera', async ({ page }) => {
  // Installed before the app is loaded, so that the timers of the app obey the test's clock from
  // the start.
  await page.clock.install();
  await createWallet(page);
  await page.locator('w-home-page header').getByRole('button', { name: 'Scan' }).click();
  const video = page.locator('video.shown');
  const isPaused = () => video.evaluate((element: HTMLVideoElement) => element.paused);
  await expect(video).toHaveCount(1);

  /** A minute in two steps: after a jump of a whole minute, the app would ask for the password. */
  const passMinute = async () => {
    for (const half of [30_000, 30_000]) await page.clock.fastForward(half);
  };
  await passMinute();
  await expect(page.locator('common-card')).toContainText('QR code not found');
  // While the question is shown, the picture has to stand still.
  expect(await isPaused()).toBe(true);
  await page.getByRole('button', { name: 'Scan again' }).click();
  await expect.poll(isPaused).toBe(false);

  // After "Scan again", the scanner sets its timer when the camera runs, a moment after the video counts as playing.
  const exit = page.getByRole('button', { name: 'Exit' });
  // Time may pass before the timer exists and would then have no effect, so the whole step is
  // repeated until the question comes. The short limit keeps a vain attempt brief.
  await expect(async () => {
    await passMinute();
    await expect(exit).toBeVisible({ timeout: 1000 });
  }).toPass();
  await exit.click();
  await expect(page.getByTestId('wallet')).toBeVisible();
  // Looks for video elements of whatever class, not just the visible one, as a hidden one could
  // still hold the camera.
  await expect(page.locator('video')).toHaveCount(0);
});
