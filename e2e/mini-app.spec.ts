/*
 * Checks whose messages an app in a frame accepts. Two host pages embed the same sample app and
 * post it the same made-up answer. Under the address of the sample site the app takes it over and
 * shows the theme; under another port, and so another origin, it must ignore it and ask for
 * nothing.
 */
import { expect, test } from '@playwright/test';
import { SAMPLES_PORT, SITE_PORT } from '../playwright.config';

declare global {
  interface Window {
    heard: string[];
    answered: Promise<unknown>;
  }
}

const site = `http://localhost:${SAMPLES_PORT}`;

for (const { name, host, shown, heard } of [
  {
    name: 'its host',
    host: `${site}/?sample=none`,
    shown: '{"theme":"dark"}',
    heard: ['bootstrap', 'setTitle', 'getEnv'],
  },
  { name: 'no other page', host: `http://localhost:${SITE_PORT}/operator/`, shown: 'nothing', heard: [] },
]) {
  test(`an app in a frame listens to ${name}`, async ({ page }) => {
    // The app's request then has an id that any page can guess.
    await page.addInitScript(() => {
      // Init scripts run in each frame before the page's own, so the framed app gets these fixed
      // values too.
      Math.random = () => 0;
      performance.now = () => 0;
    });
    await page.goto(host);
    await page.evaluate((address) => {
      window.heard = [];
      addEventListener('message', ({ data }) => window.heard.push(data.cmd));
      const frame = document.createElement('iframe');
      frame.src = address;
      // Browsers may not draw a frame of another origin while it is out of view.
      document.body.prepend(frame);
    }, `${site}/?sample=mini-app`);
    const app = page.frameLocator('iframe');
    const output = app.locator('output');
    await expect(output).toHaveText('nothing');
    await output.evaluate(() => {
      // Waits for the message, a drawn frame and one more task, so that 'nothing' means ignored
      // and not merely late.
      window.answered = new Promise((resolve) => {
        addEventListener('message', () => requestAnimationFrame(() => setTimeout(resolve)));
      });
    });
    await page.evaluate(() => {
      frames[0]!.postMessage({ res_id: '"C-0-0', success: true, result: { theme: 'dark' } }, '*');
    });
    await output.evaluate(() => window.answered);
    await expect(output).toHaveText(shown);
    await expect(app.getByRole('heading', { name: 'Own title' })).toBeHidden();
    expect(await page.evaluate(() => window.heard)).toEqual(heard);
  });
}
