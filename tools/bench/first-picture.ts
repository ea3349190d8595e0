import { spawn } from 'node:child_process';
import { connect, createServer } from 'node:net';
import { Transform } from 'node:stream';
import { setTimeout as sleep } from 'node:timers/promises';
import { chromium, type BrowserContextOptions, type Page } from '@playwright/test';
import { giveAssets } from '../../e2e/support/many-assets';
import { createWallet } from '../../e2e/support/new-wallet';
import { buildSite } from '../build';
import { ensureChromium } from '../chromium';
import type { BenchRow } from './bench-row';

// On one idle machine, a wallet's assets appeared after about 300 ms, and the first page of a new user after about
// 600 ms.

const PORT = 4690;
const DATA = 'dist/bench';
const phone: BrowserContextOptions = {
  viewport: { width: 390, height: 844 },
  hasTouch: true,
  isMobile: true,
  reducedMotion: 'reduce',
  baseURL: `http://localhost:${PORT}`,
};
const SLOW_PORT = PORT + 1;
const cheapPhone: BrowserContextOptions = {
  viewport: { width: 360, height: 640 },
  baseURL: `http://localhost:${SLOW_PORT}`,
};

await buildSite('test', `${DATA}/site`);
// Runs the operator in a separate process, so that its work doesn't delay the measuring.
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

let line = Promise.resolve();
/**
 * A proxy with 400 ms of delay and 1.5 Mbit/s in all: the browser's own throttling doesn't affect the request router.
 */
const slowLine = createServer((page) => {
  const asking = new Transform({
    transform: (part, _, done) => void sleep(400).then(() => done(null, part)),
  });
  const answering = new Transform({
    transform(part: Buffer, _, done) {
      line = line.then(() => sleep(part.length / 187.5));
      void line.then(() => done(null, part));
    },
  });
  const site = connect(PORT, 'localhost');
  page.on('error', () => site.destroy()).on('close', () => site.destroy());
  site.on('error', () => page.destroy());
  page.pipe(asking).pipe(site).pipe(answering).pipe(page);
}).listen(SLOW_PORT, 'localhost');

/**
 * Opens the app, and waits until the element is drawn. The page reports this itself, because it may be busy afterwards.
 */
async function open(page: Page, selector: string): Promise<void> {
  const isDrawn = page.waitForEvent('console', (message) => message.text() === `drawn ${selector}`);
  await page.goto('/', { waitUntil: 'commit' });
  await isDrawn;
}

async function newPage(selector: string, differences: BrowserContextOptions = {}): Promise<Page> {
  const page = await (await browser.newContext({ ...phone, ...differences })).newPage();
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

/** Opens the app, and waits until the page is idle and no animation runs, except endless ones. */
async function openWhole(page: Page): Promise<void> {
  await open(page, ASSETS);
  await page.evaluate(async () => {
    const sliding = document
      .getAnimations()
      .filter(({ effect }) => effect!.getComputedTiming().endTime !== Infinity);
    await Promise.allSettled(sliding.map(({ finished }) => finished));
    await new Promise((resolve) => requestIdleCallback(resolve));
  });
}

const ASSETS = '[data-testid=assets] li';
const BEGINNING = 'w-mnemonic-page button';
const owner = await newPage(ASSETS);
await createWallet(owner);
let newcomer = await newPage(BEGINNING);
const slides: BrowserContextOptions = { reducedMotion: 'no-preference' };
const [few, many] = [await newPage(ASSETS, slides), await newPage(ASSETS, slides)];
for (const [page, count] of [
  [few, 5],
  [many, 500],
] as const) {
  await createWallet(page);
  await page.waitForLoadState('networkidle');
  await giveAssets(page, count);
}
const reader = await newPage('none');
/** Opens any small file of the same server, to measure how busy the machine is. */
const openPicture = (page = reader) => page.goto('/assets/images/logo.svg');

const [slowOwner, slowReader] = [await newPage(ASSETS, cheapPhone), await newPage('none', cheapPhone)];
await createWallet(slowOwner);
await slowOwner.waitForLoadState('networkidle');
const brakes = await Promise.all([slowOwner, slowReader].map((page) => page.context().newCDPSession(page)));
for (const brake of brakes) await brake.send('Emulation.setCPUThrottlingRate', { rate: 6 });
await brakes[0]!.send('ServiceWorker.enable');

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
    name: 'open it on a cheap phone, with a slow line',
    ours: () => open(slowOwner, ASSETS),
    undo: async () => {
      await slowOwner.waitForLoadState('networkidle');
      await slowOwner.goto('about:blank');
      // Browsers also stop an idle service worker, but only after half a minute.
      await brakes[0]!.send('ServiceWorker.stopAllWorkers');
    },
    bare: () => openPicture(slowReader),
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
  {
    name: 'open it with 500 assets, against 5, until all is still',
    ours: () => openWhole(many),
    bare: () => openWhole(few),
    atMost: 2,
  },
];

export async function close(): Promise<void> {
  await browser.close();
  slowLine.close();
  operator.kill();
}
