import { expect, test } from '@playwright/test';
import { findChromium } from '../tools/chromium';
import { findFaults } from './support/accessibility';
import { allowSteering, openPage, pageAddresses, readWallet } from './support/all-pages';
import { createWallet } from './support/new-wallet';

test.use({
  viewport: { width: 320, height: 568 },
  permissions: ['camera'],
  launchOptions: {
    executablePath: findChromium(),
    args: ['--use-fake-ui-for-media-stream', '--use-fake-device-for-media-stream'],
  },
});

test('every page can be read, heard and tapped, and has a name', async ({ page }) => {
  await allowSteering(page);
  await createWallet(page);
  const wallet = await readWallet(page, 'Ravelin');
  const faults: Record<string, string[]> = {};
  const note = async (address: string) => {
    const found = await findFaults(page);
    if (!(await page.title())) found.push('no title');
    // The words of some pages would else be wider than the phone.
    const width = await page.evaluate(() => document.documentElement.scrollWidth);
    if (width > 320) found.push(`${width} px wide`);
    if (found.length > 0) faults[address] = found;
  };
  await note('the tabs');
  // Other apps open those with a number: see the tests of their requests.
  const addresses = (await pageAddresses()).filter((address) => !address.includes(':'));
  expect(addresses.length).toBeGreaterThan(50);
  for (const address of addresses) {
    await test.step(address, async () => {
      await openPage(page, address, wallet);
      await note(address);
    });
  }
  expect(faults).toEqual({});
});
