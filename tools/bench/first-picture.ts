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

async function newPage(
  selector: string,
  reducedMotion: BrowserContextOptions['reducedMotion'] = 'reduce',
): Promise<Page> {
  const page = await (await browser.newContext({ ...phone, reducedMotion })).newPage();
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

/** Until everything has slid in and the phone has time again. */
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

/** As strangers can send them, each with a picture. */
const giveAssets = (page: Page, count: number) =>
  page.evaluate(
    (count) =>
      new Promise((resolve) => {
        const opening = indexedDB.open('wallet-idb');
        opening.onsuccess = () => {
          const transaction = opening.result.transaction('chainAddress', 'readwrite');
          const table = transaction.objectStore('chainAddress');
          const reading = table.getAll();
          reading.onsuccess = () => {
            for (const info of reading.result) {
              const gifts = Array.from({ length: count }, (_, index) => {
                const picture = `<svg xmlns="http://www.w3.org/2000/svg"><circle r="${index + 10}"/></svg>`;
                const logoUrl = `data:image/svg+xml,${encodeURIComponent(picture)}`;
                return { assetType: `GIFT${index}`, decimals: 8, amount: '1', logoUrl };
              });
              table.put(
                { ...info, assets: [...info.assets, ...gifts], isCustomAssets: true },
                info.addressKey,
              );
            }
          };
          transaction.oncomplete = resolve;
          opening.result.close();
        };
      }),
    count,
  );

const ASSETS = '[data-testid=assets] li';
const BEGINNING = 'w-mnemonic-page button';
const owner = await newPage(ASSETS);
await createWallet(owner);
let newcomer = await newPage(BEGINNING);
const [few, many] = [await newPage(ASSETS, 'no-preference'), await newPage(ASSETS, 'no-preference')];
for (const [page, count] of [
  [few, 5],
  [many, 500],
] as const) {
  await createWallet(page);
  await page.waitForLoadState('networkidle');
  await giveAssets(page, count);
}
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
  {
    name: 'open it with 500 assets, against 5, until all is still',
    ours: () => openWhole(many),
    bare: () => openWhole(few),
    atMost: 2,
  },
];

export async function close(): Promise<void> {
  await browser.close();
  operator.kill();
}
