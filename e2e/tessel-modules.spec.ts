/*
 * Runs the app against TesselHost, a simulated platform, and checks what crosses the bridge
 * between them in both directions. The browser's camera plays a film of one QR code, so the scan
 * steps can expect exactly that text. The page calls the kit's elements, the host records what
 * arrives in `calls`, and the assertions read it back. The scanner steps depend on their order:
 * the element that the first one appends to the page is found again by the later ones.
 */
import { expect, test } from '@playwright/test';
import { decode } from 'cborg';
import decodeQR from 'qr/decode.js';
import { findChromium } from '../tools/chromium';
import { filmOf } from './support/camera-film';
import { createWallet } from './support/new-wallet';
import { TesselHost } from './support/tessel-host';

const CODE = 'c9Xt2E1sGkFxxmWuTW68B5C5HiJn14FPAt';

// `filmOf` runs when this module is loaded, because the film is part of the launch arguments.
// Chromium then plays it as its camera and accepts the permission prompt by itself.
test.use({
  permissions: ['camera'],
  launchOptions: {
    executablePath: findChromium(),
    args: [
      '--use-fake-ui-for-media-stream',
      '--use-fake-device-for-media-stream',
      `--use-file-for-fake-video-capture=${filmOf(CODE)}`,
    ],
  },
});

/** The methods of an element of the platform's kit. */
type KitElement = Record<string, (...args: unknown[]) => Promise<unknown>>;

test('the platform scans codes, and its modules get what the page hands them', async ({ page, context }) => {
  // The test's platform reads the codes with the same library as the app. A second page decodes the JPEG pictures.
  const reader = await context.newPage();
  const readPicture = async (picture: Buffer): Promise<string | undefined> => {
    const { width, height, pixels } = await reader.evaluate(async (base64) => {
      const image = await createImageBitmap(await (await fetch(`data:image/jpeg;base64,${base64}`)).blob());
      // A quarter of each side leaves a sixteenth of the pixels: 640 × 480 becomes 160 × 120, or
      // 76,800 RGBA values. The sides have to be multiples of four, as a canvas has whole pixels
      // only and the returned sizes must match it.
      const [width, height] = [image.width / 4, image.height / 4];
      const drawing = new OffscreenCanvas(width, height).getContext('2d')!;
      drawing.drawImage(image, 0, 0, width, height);
      const { data } = drawing.getImageData(0, 0, width, height);
      return { width, height, pixels: Array.from(data).join() };
    }, picture.toString('base64'));
    try {
      return decodeQR({ width, height, data: Uint8Array.from(pixels.split(','), Number) });
    } catch {
      // `decodeQR` throws when it finds no code, which is normal for a camera picture. So that
      // means "no text" here and does not fail the test.
      return undefined;
    }
  };
  const host = await TesselHost.start({
    readPicture,
    answers: { '/window.sys.tessel/createModal': { modalId: 'm1', renderId: 'r1' } },
  });
  const lastCall = (path: string) => host.calls.findLast((call) => call.path === path);
  await createWallet(page, host.page);

  await page.getByTestId('wallet').getByRole('button', { name: 'Transfer' }).click();
  const transfer = page.locator('w-home-transfer-page');
  await transfer.locator('header button').last().click();
  await expect(transfer.getByRole('textbox').first()).toHaveValue(CODE);
  await expect.poll(() => lastCall('/barcode-scanning.sys.tessel/stop')).toBeTruthy();
  await page.goBack();

  // A scan that is stopped at once returns no texts.
  const closed = page.evaluate(async () => {
    const scanner = document.createElement('tessel-barcode-scanning') as HTMLElement & KitElement;
    document.body.append(scanner);
    const scan = scanner['startScanning']!();
    // The timer lets `startScanning` begin first, so the stop arrives while the scan is pending.
    setTimeout(() => void scanner['stopScanning']!(), 0);
    return scan;
  });
  expect(await closed).toEqual({ hasContent: false, content: [], permission: 'UserAgree' });

  // A new scan may start right after the last one was stopped. A call of `taskPhoto` that waits already gets the
  // same texts.
  const scanned = page.evaluate(async () => {
    const scanner = document.querySelector('tessel-barcode-scanning') as unknown as KitElement;
    await scanner['requestFullscreen']!();
    void scanner['stopScanning']!();
    const texts = scanner['taskPhoto']!();
    return [await scanner['startScanning']!({ rotation: 90 }), await texts];
  });
  expect(await scanned).toEqual([{ hasContent: true, content: [CODE], permission: 'UserAgree' }, [CODE]]);

  // This stays pending until the dialog is closed, so it is awaited only after Escape. Closing the
  // dialog gives an empty list, not an error.
  const left = page.evaluate(() => {
    const scanner = document.querySelector('tessel-barcode-scanning') as unknown as KitElement;
    void scanner['requestFullscreen']!();
    return scanner['taskPhoto']!();
  });
  await expect(page.locator('tessel-barcode-scanning dialog')).toBeVisible();
  await page.keyboard.press('Escape');
  expect(await left).toEqual([]);

  await page.evaluate(async () => {
    const element = (tag: string) => document.createElement(tag) as unknown as KitElement;
    const text = new File(['a list'], 'list.txt', { type: 'text/plain' });
    const dot = 'R0lGODlhAQABAAAAACwAAAAAAQABAAA=';
    const picture = new File([Uint8Array.from(atob(dot), (c) => c.charCodeAt(0))], 'dot.gif', {
      type: 'image/gif',
    });
    await element('tessel-share')['share']!({ title: 'Apples', files: [text] });
    await element('tessel-share')['share']!({ text: 'two', files: [picture, text] });
    await element('tessel-media')['savePictures']!({ file: picture, saveLocation: 'album' });
    await element('tessel-status-bar')['setColor']!('#00ff00');
  });
  const shared = host.calls.filter(({ path }) => path === '/share.sys.tessel/share');
  expect(shared.map(({ query }) => query)).toEqual([{ title: 'Apples' }, { text: 'two' }]);
  // The files travel in the body, not in the query. This body is form data with a file name, while
  // the second one is CBOR: a list with a record for each file.
  expect(shared[0]!.body.toString()).toContain('filename="list.txt"');
  const base64 = (content: string) => Buffer.from(content).toString('base64');
  const dot = { name: 'dot.gif', type: 'image/gif', size: 23, encoding: 'base64' };
  const list = { name: 'list.txt', type: 'text/plain', size: 6, encoding: 'base64', data: base64('a list') };
  const records = decode(shared[1]!.body) as { data: string }[];
  expect(records).toEqual([{ ...dot, data: records[0]!.data }, list]);
  // `toEqual` ignores the order of keys, so the order within the encoded record needs a check of
  // its own.
  expect(Object.keys(records[0]!)).toEqual(['name', 'type', 'size', 'encoding', 'data']);
  const { query, body } = lastCall('/media.file.sys.tessel/savePictures')!;
  // A single picture is sent as a list, too, with the same record as in the share call.
  expect([query, decode(body)]).toEqual([{ saveLocation: 'album' }, [records[0]]]);
  expect(lastCall('/window.sys.tessel/setStyle')!.query).toEqual({
    topBarBackgroundColor: '#00ff00',
    topBarContentColor: 'auto',
    wid: 'window-1',
  });

  // The listener has to be in place before the network goes, so this starts first and is awaited
  // after `setOffline`.
  const changes = page.evaluate(
    () =>
      new Promise((resolve) => {
        const network = document.createElement('tessel-network') as unknown as KitElement;
        addEventListener('offline', async () => resolve(await network['getStatus']!()));
      }),
  );
  await context.setOffline(true);
  expect(await changes).toEqual({ connected: false, connectionType: 'none' });
  await context.setOffline(false);

  // The platform keeps the language, and restarts the app.
  await page.getByRole('tab', { name: 'Me' }).click();
  await page.getByText('Language').click();
  const languages = page.locator('w-mime-language');
  await languages.getByRole('radio', { name: '繁体中文' }).click();
  await languages.locator('header button').last().click();
  await expect.poll(() => lastCall('/dns.std.tessel/restart')).toBeTruthy();
  // This is read without polling: the language must already be set when the restart is seen.
  expect(lastCall('/config.sys.tessel/setLang')!.query).toEqual({ lang: 'zh-Hant' });
  host.stop();
});
