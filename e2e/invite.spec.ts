/*
 * Follows an invite code from one phone to another and the reward that comes back, with separate
 * browser contexts as the phones. The code travels as a real picture: a replaced share function
 * keeps the file, the helpers write it to disk, and the other phone scans it from there. Further
 * tests take the withdrawal form, the note about the end and the promotion's countdown through
 * refusals, lost answers and shifted clocks. The steps of a test build on each other, so the
 * balance or open page that one step leaves is where the next one starts.
 */
import { readFile, writeFile } from 'node:fs/promises';
import { expect, test, type Browser, type Locator, type Page } from '@playwright/test';
import decodeQR from 'qr/decode.js';
import type { MintRuleConfig } from '#pages/payment/client/order-services';
import { findChromium } from '../tools/chromium';
import { allowSteering, openPage, readWallet } from './support/all-pages';
import { switchLock } from './support/locked-wallet';
import { createWallet, setTroubles, switchWallet } from './support/new-wallet';
import {
  amount,
  balance,
  detail,
  openMintTab,
  order,
  pick,
  tab,
  toast,
  walletChoice,
} from './support/order-form';
import { scanPicture } from './support/scan-picture';
import { pullUntil } from './support/touch';

// Pictures from the album can also be scanned without a camera.
test.use({
  launchOptions: {
    executablePath: findChromium(),
    args: ['--use-fake-device-for-media-stream=device-count=0'],
  },
});

const invitation = (page: Page) => page.locator('ky-invite-page');
const promotion = (page: Page) => page.locator('ky-recharge-page');
/** A sheet has its name once it is drawn. Text that a test types earlier is lost; no user could do that. */
const drawnSheet = (page: Page, content: string) => page.locator(`vo-overlay[aria-label] ${content}`);
const withdrawal = (page: Page) => drawnSheet(page, 'ky-withdraw-component');
/** The top dialog, because another one may still be leaving the screen. */
const dialog = (page: Page) => page.getByRole('dialog').last();
const codeOf = (page: Page) => page.getByTestId('invite-code');

/** A share sheet that keeps the shared file, because headless browsers have none. */
const SHARE_SHEET = `
  navigator.canShare = () => true;
  navigator.share = async ({ files: [file] }) => {
    const bytes = new Uint8Array(await file.arrayBuffer());
    globalThis.shared = { name: file.name, base64: btoa(Array.from(bytes, (byte) => String.fromCharCode(byte)).join('')) };
  };`;

/** Taps the button, and returns the picture that it shares as a file. */
async function share(page: Page, button: Locator): Promise<string> {
  // The page must have got SHARE_SHEET before it loaded. Nothing clears the kept file, so call
  // this once per page load: a second call could return the first picture at once.
  await button.click();
  // The click returns before the bytes of the file have been read, so this polls until the stored
  // value is there.
  const picture = await page.waitForFunction(
    () => (globalThis as { shared?: { name: string; base64: string } }).shared,
  );
  const { name, base64 } = (await picture.jsonValue())!;
  const file = test.info().outputPath(name);
  await writeFile(file, Buffer.from(base64, 'base64'));
  return file;
}

/** Reads the code in a picture, as another app would. */
async function readQrCode(page: Page, file: string): Promise<string> {
  // A picture from a data URL doesn't taint the canvas, so getImageData may read the pixels back.
  const source = `data:image/png;base64,${(await readFile(file)).toString('base64')}`;
  const { data, width, height } = await page.evaluate(async (src) => {
    const image = Object.assign(new Image(), { src });
    // Before the picture is loaded its size may still be 0, and the canvas would stay empty.
    await image.decode();
    const canvas = new OffscreenCanvas(image.width, image.height).getContext('2d')!;
    canvas.drawImage(image, 0, 0);
    const pixels = canvas.getImageData(0, 0, image.width, image.height);
    // The result is serialised on its way to the test, so the pixels go as plain numbers, four per
    // pixel: 100 x 100 pixels make 40,000. The clamped array for the decoder is built again on
    // arrival.
    return { data: Array.from(pixels.data), width: image.width, height: image.height };
  }, source);
  return decodeQR({ data: new Uint8ClampedArray(data), width, height });
}

/** Opens the app on another phone, and creates a wallet there. */
async function newPhone(browser: Browser): Promise<Page> {
  const page = await (await browser.newContext(test.info().project.use)).newPage();
  // Init scripts run only in documents loaded afterwards, so this has to come before the wallet's
  // creation opens the app.
  await page.addInitScript(SHARE_SHEET);
  await createWallet(page);
  return page;
}

/**
 * Starts from a page with the tab bar. It waits for eight word characters because callers then
 * read the code with innerText, which doesn't wait for text to arrive.
 */
async function openInvitation(page: Page): Promise<void> {
  await tab(page, 'Me').click();
  await page.getByRole('button', { name: 'Invite friends' }).click();
  await expect(codeOf(page)).toHaveText(/^\w{8}$/);
  // The phone's clock is drawn over this page, and must be light.
  await expect(page.locator('meta[name=theme-color]')).toHaveAttribute('content', '#222222');
}

/** Scans a picture of the album in the Wallet tab. */
async function scanInvitation(page: Page, picture: string): Promise<void> {
  await tab(page, 'Wallet').click();
  await page.getByRole('button', { name: 'Scan' }).click();
  await scanPicture(page, picture);
}

test('a friend scans the picture, accepts and mints; the reward is withdrawn and arrives', async ({
  browser,
}) => {
  const [host, guest] = [await newPhone(browser), await newPhone(browser)];
  await openInvitation(host);
  const code = await codeOf(host).innerText();
  const picture = await share(host, invitation(host).getByRole('button', { name: 'Share' }));
  await expect(toast(host)).toHaveText('Shared Successfully');

  await scanInvitation(guest, picture);
  await expect(dialog(guest)).toContainText(code);
  await dialog(guest).getByRole('button', { name: 'Accept' }).click();
  await expect(dialog(guest)).toContainText(`You were invited with the code ${code}.`);
  await dialog(guest).getByRole('button').click();
  // The same picture a second time must find the binding made above and not offer to accept again.
  await scanInvitation(guest, picture);
  await expect(dialog(guest)).toContainText('Your account is bound with an invite Code.');
  await dialog(guest).getByRole('button').click();

  await openMintTab(guest);
  const form = guest.locator('ky-mint-page');
  await pick(guest, walletChoice(form, 0), 'Tron');
  await expect(balance(form)).toHaveText('10,000 USDT');
  await order(guest, form, '100');
  await expect(detail(guest)).toBeVisible();

  // 20 % of what the friend has minted, once his order is carried out.
  await expect(async () => {
    // Each attempt leaves the page and opens it again to load the bonus afresh. It ends on the
    // page where it began, so it can be repeated until the order has been carried out.
    await host.goBack();
    await host.getByRole('button', { name: 'Invite friends' }).click();
    // Not the bonus from an earlier run, which is shown among the top inviters.
    const bonus = invitation(host).locator('section').filter({ hasText: 'Available' });
    await expect(bonus).toContainText('20.00 ZUSK', { timeout: 3000 });
  }).toPass();
  await invitation(host).getByRole('button', { name: 'Details' }).click();
  await expect(host.locator('w-reward-record')).toHaveText(/^T\w+\.\.\.\w+\s*\+20\.00 ZUSK/);
  await host.getByRole('button', { name: 'All rewards' }).click();
  const levels = host.locator('ky-level-rewards');
  await levels.first().getByRole('button', { name: 'Details' }).click();
  await expect(levels.first().locator('w-reward-record')).toContainText('+20.00 ZUSK');
  await expect(levels.last().getByRole('button', { name: 'Details' })).toBeDisabled();
  await host.goBack();
  await host.goBack();

  const submitted = host.locator('ky-submitted-page');
  // Two buttons are called Withdraw: this one opens the sheet, and the next one sends its form.
  // Locators are looked up at each use, so both can be defined before the sheet exists.
  const open = invitation(host).getByRole('button', { name: 'Withdraw' });
  const withdraw = withdrawal(host).getByRole('button', { name: 'Withdraw' });
  // The operator accepts the first withdrawal, but its answer is lost. The app finds out from the records.
  await setTroubles(host, { paths: '/payment/withdraw$', silent: true });
  await open.click();
  await amount(withdrawal(host)).fill('5');
  await withdraw.click();
  await expect(submitted).toContainText('5 ZUSK');
  await setTroubles(host, {});
  await submitted.getByRole('button', { name: 'OK' }).click();

  await open.click();
  // Takes all that is left of the reward: 20 - 5 = 15.
  await withdrawal(host).getByRole('button', { name: 'All' }).click();
  await withdraw.click();
  await expect(submitted).toContainText('submitted successfully');
  await expect(submitted).toContainText('15 ZUSK');
  await host.getByRole('button', { name: 'Check the withdrawal records' }).click();
  const records = host.locator('ky-withdraw-history-page li');
  // Given an array, toContainText looks for a separate item per entry, so one finished withdrawal
  // is not enough.
  await pullUntil(host, (limit) => expect(records).toContainText(['Done', 'Done'], limit));
  await records.first().getByRole('button').click();
  await expect(detail(host)).toContainText('Withdraw Detail');
  await expect(detail(host)).toContainText('15ZUSK(Ravelin)');
  await host.goBack();
  await host.goBack();
  await expect(open).toBeDisabled();

  await host.goBack();
  await tab(host, 'Wallet').click();
  await switchWallet(host, 'RVLN');
  const assets = host.getByTestId('assets');
  // Both withdrawals have arrived: 1,000 + 5 + 15 = 1,020.
  await pullUntil(host, (limit) => expect(assets).toContainText('1,020', limit));
});

test('says clearly when a code cannot be accepted, and when a withdrawal has had no answer', async ({
  browser,
}) => {
  const page = await newPhone(browser);
  await openInvitation(page);
  const own = await codeOf(page).innerText();
  await invitation(page).getByRole('button', { name: 'Enter an invite code' }).click();
  const sheet = drawnSheet(page, 'ky-invite-code-binding');
  for (const [typed, problem] of [
    ['NOSUCHCODE', 'There is no such invite code. Please check it.'],
    [own, 'You cannot use your own invite code, nor the code of anyone you have invited.'],
  ] as const) {
    await sheet.getByRole('textbox').fill(typed);
    await sheet.getByRole('button', { name: 'Accept' }).click();
    await expect(sheet.getByRole('alert')).toHaveText(problem);
  }
  // The field still holds the phone's own code, but the alert must now name the missing network
  // instead of the earlier reason.
  await page.context().setOffline(true);
  await sheet.getByRole('button', { name: 'Accept' }).click();
  await expect(sheet.getByRole('alert')).toHaveText('Network not connected');
  await page.context().setOffline(false);
  await sheet.getByRole('button', { name: 'Close' }).click();
  const picture = await share(page, invitation(page).getByRole('button', { name: 'Share' }));
  await page.goBack();
  await scanInvitation(page, picture);
  await expect(dialog(page)).toContainText('Cannot use your own invitation code.');
  await dialog(page).getByRole('button').click();

  // The switches make the operator claim that there are rewards. Its own check knows that there are none.
  await setTroubles(page, {
    paths: '/payment/(invite/myBonus|withdraw/info)',
    result: { withdrawable: '5000000000' },
  });
  await openInvitation(page);
  const open = invitation(page).getByRole('button', { name: 'Withdraw' });
  const withdraw = withdrawal(page).getByRole('button', { name: 'Withdraw' });
  await open.click();
  // The way back leads from the wallets to the form, and only then out of the sheet.
  await withdrawal(page).getByRole('button', { name: 'RVLN' }).click();
  await withdrawal(page).getByRole('button', { name: 'Back' }).click();
  // The claimed 5000000000 counts units with eight decimals, so it stands for 50 ZUSK, and
  // 50.00000001 is one unit too much. 0.5 is below the minimum of 1, while 0 is not accepted as an
  // amount at all. The button has to be disabled in each case, so that none of them can be sent.
  for (const [typed, problem] of [
    ['0.5', 'From 1 to 1,000 ZUSK'],
    ['50.00000001', 'Only 50 ZUSK available'],
    ['0', 'Enter a valid number'],
  ] as const) {
    await amount(withdrawal(page)).fill(typed);
    await expect(withdrawal(page).getByRole('alert')).toHaveText(problem);
    await expect(withdraw).toBeDisabled();
  }
  // 2 lies within the limits of the form, so the request goes out and it is the operator that
  // refuses.
  await amount(withdrawal(page)).fill('2');
  await withdraw.click();
  await expect(toast(page)).toHaveText('That much is no longer available. Please enter a lower amount.');
  await expect(withdrawal(page)).toHaveCount(0);

  const closed = { success: false, error: { code: 10403, message: 'withdraw is closed' } };
  // The reply has status 200, so the app can learn of the refusal only from the body. The pattern
  // ends with withdraw and leaves requests for withdraw/info alone.
  await page.route('**/payment/withdraw', (route) => route.fulfill({ json: closed }));
  await open.click();
  await amount(withdrawal(page)).fill('2');
  await withdraw.click();
  await expect(page.locator('ky-end-note')).toContainText('the event has ended');
  await page.goBack();

  // Routes added later are asked first, so this one takes over from the closed answer.
  await page.route('**/payment/withdraw', (route) => route.abort());
  await open.click();
  await amount(withdrawal(page)).fill('2');
  await withdraw.click();
  // A broken connection does not show whether the operator got the request, so the app must not
  // call the withdrawal failed.
  await expect(dialog(page)).toContainText('Your withdrawal of 2 ZUSK was sent');
  await dialog(page).getByRole('button', { name: 'Check later' }).click();
  // The first withdrawal is still undecided, so a second one must be held back, or the amount
  // could be paid twice.
  await open.click();
  await amount(withdrawal(page)).fill('2');
  await withdraw.click();
  await expect(toast(page)).toHaveText(
    'Your previous withdrawal is not confirmed yet. Please wait a minute.',
  );
});

test('the page about the end of the programme leads to the withdrawals, even if they fail to load at first', async ({
  page,
}) => {
  await allowSteering(page);
  await createWallet(page);
  await openPage(page, 'invite/end-note', await readWallet(page, 'Ravelin'));
  // Set only after the note is open, so that just the loading of the history fails.
  await setTroubles(page, { offline: true, paths: '/payment/' });
  await page.locator('ky-end-note').getByRole('button', { name: 'History' }).click();
  const history = page.locator('ky-history-page');
  const retry = history.getByRole('button', { name: 'Try again' });
  await expect(retry).toBeVisible();
  await setTroubles(page, {});
  await retry.click();
  await expect(history).toContainText('No withdrawals yet');
  await expect(history).toContainText('0.00 ZUSK');
});

test('the promotion counts down into the next tier, and its poster can be scanned', async ({ page }) => {
  await page.addInitScript(SHARE_SHEET);
  await createWallet(page);
  await switchLock(page, false); // otherwise, the app locks when the clock jumps
  await page.goBack();
  const openPromotion = page.getByRole('button', { name: 'Minting ZUSK' });
  // Listening starts before the click, because an answer that came sooner would be missed.
  const answer = page.waitForResponse(/recharge\/rule$/);
  await openPromotion.click();
  const { result } = (await (await answer).json()) as { result: MintRuleConfig };
  // The countdown marks the running tier. The locator is looked up at each use, so after the jump
  // the same constant finds the second tier.
  const current = promotion(page)
    .locator('ky-mint-tier')
    .filter({ has: page.getByTestId('countdown') });
  await expect(current).toContainText('At the beginning');
  await expect(current).toContainText(/Next tier in\s*\d+d \d\d:\d\d:\d\d/);

  // Set both clocks to a few seconds before the second tier begins.
  const next = new Date(result.depositTimeRule[1]!.startDate).getTime();
  await page.goBack();
  // The operator gets an offset and the browser an absolute time. If the tier begins in 60,000 ms,
  // the offset is +52000, which leaves 8 seconds: time to open the page, and few enough for the
  // countdown to end in a single digit.
  await setTroubles(page, { time: `+${next - 8000 - Date.now()}` });
  await page.clock.install({ time: next - 8000 });
  await openPromotion.click();
  // An installed clock runs on, so the countdown reaches zero by itself, and the following checks
  // wait for the tier to change.
  await expect(current).toContainText(/0d 00:00:0\d/);
  await expect(current).toContainText('After 1 million ZUSK are minted');
  await expect(current).toContainText('= 40 RVLN + 100 ZUSK');

  const poster = await share(page, promotion(page).getByRole('button', { name: 'Share' }));
  // The poster's code holds the bare origin, without a path or an invite code.
  expect(await readQrCode(page, poster)).toBe(new URL(page.url()).origin);
});
