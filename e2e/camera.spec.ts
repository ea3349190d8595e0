/*
 * Lets the scanner read a code from a film that Chromium plays as its camera picture. The first
 * stream that the page gets is already dead, so the test passes only if the page asks for the
 * camera again and removes its video element in the end.
 */
import { expect, test } from '@playwright/test';
import { findChromium } from '../tools/chromium';
import { SAMPLES_PORT } from '../playwright.config';
import { filmOf } from './support/camera-film';

test.use({
  baseURL: `http://localhost:${SAMPLES_PORT}`,
  launchOptions: {
    executablePath: findChromium(),
    args: [
      '--use-fake-ui-for-media-stream',
      '--use-fake-device-for-media-stream',
      `--use-file-for-fake-video-capture=${filmOf('TRavelinAddress')}`,
    ],
  },
});

test('the camera reads a code even if another app interrupts it, and is released afterwards', async ({
  page,
}) => {
  await page.addInitScript(() => {
    const { mediaDevices } = navigator;
    const open = mediaDevices.getUserMedia.bind(mediaDevices);
    let isTaken = false;
    mediaDevices.getUserMedia = async (wanted) => {
      const stream = await open(wanted);
      // Stopped tracks look like a camera that was taken away. Only the first stream is stopped;
      // later ones stay alive.
      if (!isTaken) for (const track of stream.getTracks()) track.stop();
      isTaken = true;
      return stream;
    };
  });
  await page.goto('/?sample=frame');
  await page.getByRole('button', { name: 'Settings' }).click();
  await page.getByRole('button', { name: 'Scan' }).click();
  await expect(page.getByRole('button', { name: 'TRavelinAddress' })).toBeVisible();
  await expect(page.locator('video')).toHaveCount(0);
});
