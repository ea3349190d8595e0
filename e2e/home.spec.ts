/*
 * Follows a user through the home page of the wallet and the pages that open from it: balances,
 * switching, scanning, paying and the language. Tests begin with createWallet, and those that
 * reload the page sign in again before they go on. The operator is the server behind the app; the
 * tests give coins there, make it slow or let it refuse, and then watch what the page shows. Many
 * cases depend on an exact order, such as a switch while an answer is still on its way, so
 * requests are held back or delayed instead of hoping for the right moment.
 */
import { expect, test, type Locator, type Page } from '@playwright/test';
import encodeQR from 'qr';
import { findChromium } from '../tools/chromium';
import { enterPassword, leaveFor, signIn } from './support/locked-wallet';
import { giveAssets } from './support/many-assets';
import { createWallet, PASSWORD, setTroubles, switchWallet } from './support/new-wallet';
import { openMintTab } from './support/order-form';
import { openPhrase } from './support/phrase-page';
import { pullDown, pullUntil } from './support/touch';

// Permissions are granted in advance and the camera is Chromium's own test picture, so no prompt
// stops a test.
test.use({
  permissions: ['camera', 'clipboard-read', 'clipboard-write'],
  launchOptions: {
    executablePath: findChromium(),
    args: ['--use-fake-ui-for-media-stream', '--use-fake-device-for-media-stream'],
  },
});

const home = (page: Page) => page.locator('w-home-page');
const asset = (page: Page, name: string): Locator =>
  page.getByTestId('assets').getByRole('listitem').filter({ hasText: name });
const tab = (page: Page, name: string) => page.locator('w-tabs > nav').getByRole('tab', { name });

/** The active wallet's address, copied as a user would. */
async function copyAddress(page: Page): Promise<string> {
  await home(page).getByRole('button', { name: 'Copy address' }).click();
  // The message comes first, since the clipboard may still hold an older text before it.
  await expect(page.getByText('Copy success')).toBeVisible();
  return page.evaluate(() => navigator.clipboard.readText());
}

/** Has the operator's faucet give a thousand coins more. */
async function giveCoins(page: Page, address: string): Promise<void> {
  const reply = await page.request.post('/operator/desk/gift', { data: { address } });
  expect((await reply.json()).success).toBe(true);
}

/** Holds back requests until the returned function is called. */
async function holdRequests(page: Page, url: string): Promise<() => void> {
  // The function given to a promise runs at once, so goOn is set before it is returned; the
  // exclamation mark tells this to TypeScript. After the call the promise stays resolved, and
  // later requests pass without waiting.
  let goOn!: () => void;
  const seen = new Promise<void>((resolve) => (goOn = resolve));
  await page.context().route(url, async (route) => {
    await seen;
    await route.continue();
  });
  return goOn;
}

test('shows the stored balances at once, then the new ones; all requests use one access token', async ({
  page,
}) => {
  const tokens: string[] = [];
  // Listens before the wallet exists, so that requests of the first start count as well as those
  // after the reload.
  page.on('request', (request) => {
    if (request.url().endsWith('/payment/verify/token')) tokens.push(request.url());
  });
  await createWallet(page);
  await expect(asset(page, 'PWZ')).toContainText('1,000');
  await expect(asset(page, 'PWZ')).toContainText('$50.00');
  await expect(page.getByText('This wallet is not backed up yet')).toBeVisible();

  const goOn = await holdRequests(page, '**/operator/**');
  // The gift is sent by Playwright and not by the page, so the route does not hold it back. The
  // server then has 2,000 coins while the page can only know of 1,000.
  await giveCoins(page, await copyAddress(page));
  await page.reload();
  await signIn(page);
  // These are the stored values, as no answer can have arrived yet. At $0.05 a coin, 1,000 coins
  // are $50.00, and 2,000 will be $100.00.
  await expect(asset(page, 'PWZ')).toContainText('1,000');
  await expect(asset(page, 'PWZ')).toContainText('$50.00');
  goOn();
  await expect(asset(page, 'PWZ')).toContainText('2,000');
  await expect(asset(page, 'PWZ')).toContainText('$100.00');
  expect(tokens).toHaveLength(1);
});

test('on a laptop, pages, sheets and the camera picture are as wide as a phone', async ({ page }) => {
  await page.setViewportSize({ width: 1440, height: 900 });
  await createWallet(page);
  // A column of 448 pixels in the middle of 1440 starts at (1440 - 448) / 2 = 496. The comparison
  // ignores the other measures of the box.
  const column = { x: 496, width: 448 };
  expect(await home(page).boundingBox()).toMatchObject(column);
  await home(page).getByRole('button', { name: 'Switch wallet' }).click();
  expect(await page.getByRole('dialog').boundingBox()).toMatchObject(column);
  // The sheet has to be closed first, or it would cover the button for scanning.
  await page.keyboard.press('Escape');
  await home(page).getByRole('button', { name: 'Scan' }).click();
  expect(await page.locator('video').boundingBox()).toMatchObject(column);
});

test('draws hundreds of assets only as the user scrolls to them', async ({ page }) => {
  await createWallet(page);
  await expect(asset(page, 'PWZ')).toContainText('1,000');
  await page.waitForLoadState('networkidle');
  await giveAssets(page, 200);
  await page.reload();
  await signIn(page);
  const assets = page.getByTestId('assets').getByRole('listitem');
  await expect(assets.nth(10)).toBeVisible();
  expect(await assets.count()).toBeLessThan(100);
  // The last item is only the last one drawn so far, and scrolling to it makes the list draw more.
  // The step is therefore repeated until the last gift is on the screen; the short limit keeps a
  // failed try from wasting time.
  await expect(async () => {
    await assets.last().scrollIntoViewIfNeeded();
    await expect(asset(page, 'GIFT199')).toBeInViewport({ timeout: 200 });
  }).toPass();
});

test('switches the wallet: name, address, balances; a late answer for the former wallet changes nothing', async ({
  page,
}) => {
  await createWallet(page);
  await expect(asset(page, 'PWZ')).toContainText('1,000');
  const first = await copyAddress(page);
  // Answers below this path are delayed, so the refresh started by the pull is still pending when
  // the wallet changes.
  await setTroubles(page, { slow: 1500, paths: '/wallet/pellor' });
  await pullDown(page);
  await switchWallet(page, 'ETH');
  await expect(page.getByRole('heading', { name: 'Ethereum' })).toBeVisible();
  await expect(asset(page, 'ETH')).toContainText('$25,000.00');
  // Longer than the delay of 1500, so the late answer has come in by now and would have spoiled
  // the list.
  await page.waitForTimeout(2000);
  await expect(asset(page, 'ETH')).toContainText('10');
  await expect(asset(page, 'PWZ')).toHaveCount(0);
  expect(await copyAddress(page)).not.toBe(first);
});

test('if the phone’s storage is full, the app says so, and users can still switch wallets', async ({
  page,
}) => {
  await createWallet(page);
  await expect(asset(page, 'PWZ')).toContainText('1,000');
  await page.evaluate(() => {
    // Replaced only now, because creating the wallet has to store its data. The change lasts until
    // the page is reloaded, so this test must not reload.
    IDBObjectStore.prototype.put = () => {
      throw new DOMException('', 'QuotaExceededError');
    };
  });
  await switchWallet(page, 'ETH');
  await expect(page.getByText('The storage of this device is full')).toBeVisible();
  // The chosen wallet stays when the user comes back from another page.
  await home(page).getByRole('button', { name: 'Receive' }).click();
  await page.locator('w-home-receive-page header button').first().click();
  await expect(page.locator('w-home-receive-page')).toHaveCount(0);
  await expect(page.getByRole('heading', { name: 'Ethereum' })).toBeVisible();
});

test('each window pays from the wallet that it shows', async ({ page, context }) => {
  await createWallet(page);
  // A page of the same context shares the storage, so the choice of RVLN there is visible to the
  // first window too.
  const otherWindow = await context.newPage();
  await otherWindow.goto('/');
  await signIn(otherWindow);
  await switchWallet(otherWindow, 'RVLN');
  await page.bringToFront();
  // After a little more than a minute away, the app asks for the password again. Unlocking must
  // bring back the wallet of this window and not the one chosen last in the other.
  await leaveFor(page, 61_000);
  await enterPassword(page, PASSWORD);
  await expect(home(page).getByRole('heading', { name: 'PWZ' })).toBeVisible();
  await home(page).getByRole('button', { name: 'Transfer' }).click();
  await expect(page.locator('w-home-transfer-page')).toContainText('PWZ');
});

test('"Forward" opens no history of a wallet that is no longer active: "Transfer" would pay from another one', async ({
  page,
}) => {
  await createWallet(page);
  const history = page.locator('w-home-token-details-page');
  await asset(page, 'PWZ').getByRole('button').click();
  await expect(history).toBeVisible();
  await page.goBack();
  // First the normal case: with the same wallet, "Forward" does open the history again.
  await page.goForward();
  await expect(history).toBeVisible();
  await page.goBack();
  await switchWallet(page, 'ETH');
  // That the history is absent would also be true before the browser has moved at all. The
  // recorded steps prove that it went to the history's address and was then sent back to the tabs.
  const steps: string[] = [];
  page.on('console', (message) => void (message.text().startsWith('step') && steps.push(message.text())));
  await page.evaluate(() => addEventListener('popstate', () => console.log('step to', location.pathname)));
  await page.goForward();
  await expect
    .poll(() => steps)
    .toEqual(['step to /wallet/mnemonic/home-token-details', 'step to /wallet/tabs']);
  await expect(history).toHaveCount(0);
});

test('a sheet that was opened while the next page loads closes when that page appears', async ({ page }) => {
  await createWallet(page);
  // The chunk with the next page is held back, which leaves time to open the sheet in between.
  const goOn = await holdRequests(page, '**/chunk-*');
  await home(page).getByRole('button', { name: 'Transfer' }).click();
  await expect(home(page).getByRole('progressbar')).toBeVisible();
  await home(page).getByRole('button', { name: 'Switch wallet' }).click();
  await expect(page.locator('w-home-wallet-list')).toBeVisible();
  goOn();
  await expect(page.locator('w-home-transfer-page')).toBeVisible();
  await expect(page.getByRole('dialog')).toHaveCount(0);
});

test('the start requests no data that only unopened tabs show', async ({ page }) => {
  await createWallet(page);
  const asked: string[] = [];
  // Added after the wallet was created, so that the requests of the reload are what counts.
  page.on('request', (request) => void asked.push(new URL(request.url()).pathname));
  const terms = () =>
    asked.filter((path) => /payment\/(recharge|redemption)|priceList|swap\/market$/.test(path));
  await page.reload();
  await signIn(page);
  await expect(page.locator('w-mime-page')).toBeAttached(); // the last tab to be built
  await page.waitForLoadState('networkidle');
  expect(terms()).toEqual([]);

  // Shows that leaving out these requests at the start does no harm: the forms still appear once
  // their tabs are opened.
  await openMintTab(page);
  await expect(page.locator('ky-mint-page form')).toBeVisible();
  await page.getByRole('tab', { name: 'Redemption' }).click();
  await expect(page.locator('ky-redemption-page form')).toBeVisible();
});

test('pulling down refreshes the balances', async ({ page }) => {
  await createWallet(page);
  await expect(asset(page, 'PWZ')).toContainText('1,000');
  await giveCoins(page, await copyAddress(page));
  // The check gets its time limit from pullUntil, so it must pass it on instead of waiting for the
  // default time.
  await pullUntil(page, (limit) => expect(asset(page, 'PWZ')).toContainText('2,000', limit));
});

test('says when it cannot reach the server, and recovers by itself', async ({ page, context }) => {
  // Installed before the app starts, so that its timers follow the clock that is moved forward
  // below.
  await page.clock.install();
  await createWallet(page);
  await expect(asset(page, 'PWZ')).toContainText('1,000');
  // Elements with the role but without text do not count, so a count of zero means that the page
  // reports nothing.
  const notice = home(page).getByRole('status').filter({ hasText: /\w/ });

  await expect(page.locator('w-mime-page')).toBeAttached(); // it comes in an idle moment
  await context.setOffline(true);
  await expect(notice).toContainText('You are offline');
  await home(page).getByRole('button', { name: 'Add wallet' }).click(); // a page that is not here yet
  await expect(page.locator('output.toast')).toContainText('could not be loaded');
  await tab(page, 'Me').click();
  await page.getByRole('button', { name: 'Version' }).click();
  await expect(page.getByRole('status').filter({ hasText: 'Network not connected' })).toBeVisible();
  await tab(page, 'Wallet').click();
  await context.setOffline(false);
  await expect(notice).toHaveCount(0);

  // One round without a connection, one with a server that answers but refuses. Both have to show
  // the same notice and keep the last known balance.
  for (const troubles of [{ offline: true }, { refuse: { message: 'system is too busy', code: 10000 } }]) {
    await setTroubles(page, troubles);
    await pullUntil(page, (limit) => expect(notice).toContainText('could not be updated', limit));
    await expect(asset(page, 'PWZ')).toContainText('1,000');
    await setTroubles(page, {});
    await expect(async () => {
      // Each try moves the clock on by 31 seconds, and the short limit below leaves time for
      // further tries.
      await page.clock.fastForward('00:31'); // the timer for the next try may not run yet
      await expect(notice).toHaveCount(0, { timeout: 2000 });
    }).toPass();
  }
});

test('restarts in the chosen language, without asking for the password this time', async ({ page }) => {
  await createWallet(page);
  await openPhrase(page);
  await page.getByRole('button', { name: 'Copy The Mnemonic' }).click();
  await expect(page.getByText('it clears the clipboard in a minute')).toBeVisible();
  // The phrase leaves the clipboard at the first tap after a reload.
  await page.reload();
  await signIn(page);
  // The reload ended the page that had promised to clear the clipboard, so the next one has to do
  // it. This happens some time after the sign-in, hence the poll.
  await expect.poll(() => page.evaluate(() => navigator.clipboard.readText())).toBe('');

  await tab(page, 'Me').click();
  await page.getByRole('button', { name: 'Language' }).click();
  // Nothing to save as long as no other language is chosen.
  await expect(page.getByRole('button', { name: 'Save' })).toBeDisabled();
  await page.getByRole('radio', { name: '繁体中文' }).click();
  await page.getByRole('button', { name: 'Save' }).click();
  await expect(page.locator('html')).toHaveAttribute('lang', 'zh-Hant');
  // The home page appears without a sign-in here. The reload below is an ordinary one, and after
  // it the password is needed again.
  await expect(home(page)).toContainText('此錢包尚未備份');
  await page.reload();
  await expect(page.locator('w-wallet-sign-in-page')).toBeVisible();
});

test('pays a scanned address from a wallet on a matching chain', async ({ page }) => {
  await createWallet(page);
  const address = '0x52908400098527886E0F7030069857D2E4169EE7';
  const code = JSON.stringify({ protocal: 'address', address, amount: '0.5', assetType: 'ETH' });
  // The same picture is used for both tries, so if the first fails and the second works, the
  // difference lies in the files that could be loaded.
  const buffer = Buffer.from(encodeQR(code, 'gif', { scale: 6 }));
  const scan = async () => {
    // Waiting starts before the click, or the chooser could open while nobody listens.
    const chooser = page.waitForEvent('filechooser');
    await page.locator('w-scanner-page').getByRole('button', { name: 'Album' }).click();
    await (await chooser).setFiles({ name: 'code.gif', mimeType: 'image/gif', buffer });
  };

  // On a bad line, the album opens all the same, and the user can try again if the picture cannot be read.
  await page.context().route('**/worker-*.js', (route) => route.abort());
  await home(page).getByRole('button', { name: 'Scan' }).click();
  await expect(page.locator('video.shown')).toHaveCount(1);
  // A handler that does nothing leaves the requests hanging, as on a very slow line, while abort
  // above makes them fail at once. It is added only when the camera picture is shown, so that the
  // scanner itself can load.
  await page.context().route('**/chunk-*.js', () => {});
  await scan();
  await page.getByRole('button', { name: 'Scan again' }).click();
  await page.context().unrouteAll();
  await scan();

  const payers = page.locator('w-home-select-wallet-transation-page');
  // The code names ETH, but an address of this form is also valid on BSC, so both wallets are
  // offered.
  await expect(payers.getByRole('listitem')).toHaveText([/BSC/, /ETH/]);
  await payers.getByRole('button', { name: /^ETH/ }).click();
  const transfer = page.locator('w-home-transfer-page');
  // The address and the amount of 0.5 have to come from the code, since nothing was typed.
  await expect(transfer.getByRole('textbox').first()).toHaveValue(address);
  await expect(transfer.getByRole('textbox').nth(1)).toHaveValue('0.5');
});
