/*
 * Pays coins to a test wallet on a local operator, opens that wallet in a browser of a phone's
 * size and takes three screenshots. These stay in memory as base64 and are laid side by side on a
 * second page, whose own screenshot becomes the picture. The payments come before the wallet is
 * opened, and the operator runs until the browser has closed. Its data lies in a temporary folder
 * that is removed at the end.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { chromium } from '@playwright/test';
import { internalChains } from '#chains/vocabulary/chain-names';
import { chainTable } from '#chains/vocabulary/chain-table';
import { startOperator } from '#operator/operator';
import { enterPhrase, switchWallet } from '../e2e/support/new-wallet';
import { ensureChromium } from './chromium';
import { buildTestSite } from './test-builds';

// `npx tsx tools/readme-picture.ts` draws the picture at the top of README.md: three screens of the app in a row.

const PICTURE = 'tools/readme-picture.webp';

/** A well-known test phrase, and its address on Ethereum. */
const PHRASE = `${'abandon '.repeat(11)}about`;
/**
 * Payments go here before the app has seen the phrase, so the two constants must change together.
 */
const ADDRESS = '0x9858EfFD232B4033E47d90003D41EC34EcaEda94';
/**
 * Amounts in the smallest units: 2.4183 ETH with 18 decimals, 1,250.50 USDT and 840 USDC with 6.
 */
const BALANCES = { ETH: 2_418_300_000_000_000_000n, USDT: 1_250_500_000n, USDC: 840_000_000n };

await buildTestSite();
const data = await mkdtemp(join(tmpdir(), 'picture-'));
/**
 * Port 0 lets the system choose a free port, which is read back from `operator.port` below.
 */
const operator = await startOperator({ port: 0, site: 'dist', data, network: 'pub' });
const ethereum = operator.chains.find(({ name }) => name === 'ETH')!;
for (const [asset, amount] of Object.entries(BALANCES)) await ethereum.send(ADDRESS, { asset, amount });

const browser = await chromium.launch({ executablePath: ensureChromium() });
const phone = { viewport: { width: 390, height: 844 }, deviceScaleFactor: 2, hasTouch: true, isMobile: true };
const page = await browser.newPage({
  ...phone,
  baseURL: `http://localhost:${operator.port}`,
  reducedMotion: 'reduce',
});
// The public networks, because some coins have other names on test networks.
const settings = internalChains.map((chain) => chainTable[chain].settingsKey);
// Init scripts run before the page's own scripts, so the app finds these settings when it first
// starts.
await page.addInitScript((names) => names.forEach((name) => localStorage.setItem(name, 'pub')), settings);
const screens: string[] = [];
const take = async () => screens.push((await page.screenshot()).toString('base64'));

await page.goto('/');
await page.locator('w-mnemonic-page footer button').nth(1).click();
await enterPhrase(page, PHRASE);
await switchWallet(page, 'ETH');
// This is the USDC balance. Once it shows, the balances have arrived, and the picture won't catch
// a screen without them.
await page.getByText('$840.00').waitFor();
await take();
await page.locator('w-home-page header button').first().click();
await page.locator('w-home-wallet-list').getByText('Tron').waitFor();
await take();
await page.keyboard.press('Escape');
await page.getByRole('tab', { name: 'Swap' }).click();
await page.getByRole('radio', { name: '3M' }).click();
await take();

/**
 * Each screen gets (840 − 2 × 18) / 3 = 268 pixels of width and so about 580 of height, which fits
 * into 600.
 */
const paper = await browser.newPage({ viewport: { width: 840, height: 600 }, deviceScaleFactor: 2 });
await paper.setContent(`<!doctype html>
  <style>
    body { display: flex; align-items: start; gap: 18px; margin: 0 }
    img { flex: 1; min-width: 0; border-radius: 20px; outline: 1px solid #0002; outline-offset: -1px }
  </style>
  ${screens.map((screen) => `<img src="data:image/png;base64,${screen}">`).join('')}`);
// Only the body is taken, so the picture ends where the screens end. Without a background, the
// rounded corners stay transparent.
await paper.locator('body').screenshot({ path: PICTURE, quality: 90, omitBackground: true });
await browser.close();
await operator.stop();
await rm(data, { recursive: true });
