import { expect, test } from '@playwright/test';
import { SAMPLES_PORT, SITE_PORT } from '../playwright.config';

const site = `http://localhost:${SAMPLES_PORT}`;

for (const { name, host, shown } of [
  { name: 'its host', host: `${site}/?sample=none`, shown: '{"theme":"dark"}' },
  { name: 'no other page', host: `http://localhost:${SITE_PORT}/operator/`, shown: 'nothing' },
]) {
  test(`an app in a frame listens to ${name}`, async ({ page }) => {
    await page.goto(host);
    const heard = await page.evaluate(
      (address) =>
        new Promise((resolve) => {
          const heard: string[] = [];
          addEventListener('message', ({ data, source }) => {
            heard.push(data.cmd);
            if (data.cmd !== 'getEnv') return;
            const reply = { res_id: data.req_id, success: true, result: { theme: 'dark' } };
            (source as Window).postMessage(reply, '*');
            resolve(heard);
          });
          const frame = document.body.appendChild(document.createElement('iframe'));
          frame.onload = () => {
            // The app must ignore an answer to a request that it never made.
            const lie = { res_id: '"C-0-0', success: true, result: 'a lie' };
            frame.contentWindow!.postMessage(lie, '*');
            setTimeout(() => resolve(heard), 3_000);
          };
          frame.src = address;
        }),
      `${site}/?sample=mini-app`,
    );
    const app = page.frameLocator('iframe');
    await expect(app.locator('output')).toHaveText(shown);
    await expect(app.getByRole('heading', { name: 'Own title' })).toBeHidden();
    expect(heard).toEqual(shown === 'nothing' ? [] : ['bootstrap', 'setTitle', 'getEnv']);
  });
}
