import { spawn } from 'node:child_process';
import { chromium, type BrowserContextOptions, type Page } from '@playwright/test';
import { createWallet } from '../../e2e/support/new-wallet';
import { buildSite } from '../build';
import { ensureChromium } from '../chromium';
import type { BenchRow } from './bench-row';

/** On a quiet machine, the assets of a wallet stand there after 300 ms, and the first page of a new phone after 600 ms. */

const PORT = 4690;
const DATA = 'dist/bench';
const phone: BrowserContextOptions = {
  viewport: { width: 390, height: 844 },
  hasTouch: true,
  isMobile: true,
  reducedMotion: 'reduce',
  baseURL: `http://localhost:${PORT}`,
};

await buildSite('test', `${DATA}/site`);
// A process of its own: what the operator sets up must not speed up other rows.
const operator = spawn(
  process.execPath,
  [
    '--import',
    'tsx',
    'operator/main.ts',
    '--port',
    `${PORT}`,
    '--site',
    `${DATA}/site`,
    '--data',
    DATA,
    '--fresh',
  ],
  { stdio: ['ignore', 'pipe', 'inherit'] },
);
await new Promise((ready) => operator.stdout.once('data', ready));
const browser = await chromium.launch({ executablePath: ensureChromium() });

/** Opens the app, and waits until the element has been drawn: the page itself tells, since it may be busy afterwards. */
async function open(page: Page, selector: string): Promise<void> {
  const isDrawn = page.waitForEvent('console', (message) => message.text() === `drawn ${selector}`);
  await page.goto('/', { waitUntil: 'commit' });
  await isDrawn;
}

async function newPage(selector: string): Promise<Page> {
  const page = await (await browser.newContext(phone)).newPage();
  await page.addInitScript((selector) => {
    const observer = new MutationObserver(() => {
      if (!document.querySelector(selector)) return;
      observer.disconnect();
      requestAnimationFrame(() => setTimeout(() => console.log(`drawn ${selector}`)));
    });
    observer.observe(document, { subtree: true, childList: true });
  }, selector);
  return page;
}

const ASSETS = '[data-testid=assets] li';
const BEGINNING = 'w-mnemonic-page button';
const owner = await newPage(ASSETS);
await createWallet(owner);
let newcomer = await newPage(BEGINNING);
const reader = await newPage('none');
/** Any page of the same server: tells how busy the machine is. */
const openPicture = () => reader.goto('/assets/images/logo.svg');

export const rows: readonly BenchRow[] = [
  {
    name: 'open the app, until the assets are drawn',
    ours: () => open(owner, ASSETS),
    undo: async () => {
      await owner.waitForLoadState('networkidle');
      await owner.goto('about:blank');
    },
    bare: openPicture,
  },
  {
    name: 'open it for the first time',
    ours: () => open(newcomer, BEGINNING),
    undo: async () => {
      await newcomer.context().close();
      newcomer = await newPage(BEGINNING);
    },
    bare: openPicture,
  },
];

export async function close(): Promise<void> {
  await browser.close();
  operator.kill();
}
