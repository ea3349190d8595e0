import { defineConfig } from '@playwright/test';
import { findChromium } from './tools/chromium';

/** The phone on which tests run, unless they choose another screen. */
const phone = { viewport: { width: 390, height: 844 }, deviceScaleFactor: 2, hasTouch: true, isMobile: true };

export const SITE_PORT = Number(process.env['SITE_PORT'] ?? 4610);
export const SAMPLES_PORT = Number(process.env['SAMPLES_PORT'] ?? 4611);

/** When to give up, not how fast the app must be: on a busy machine, everything can take ten times as long. */
const LONGEST = 300_000;

export default defineConfig({
  testDir: 'e2e',
  timeout: LONGEST,
  expect: { timeout: 30_000 },
  forbidOnly: Boolean(process.env['CI']),
  // The report names every test that needed a second try.
  retries: process.env['CI'] ? 1 : 0,
  reporter: 'list',
  use: {
    ...phone,
    // Shorter than the test's limit, so that a step with a misspelt name fails soon.
    actionTimeout: 60_000,
    baseURL: `http://localhost:${SITE_PORT}`,
    launchOptions: { executablePath: findChromium() },
    screenshot: 'only-on-failure',
    // No page transitions: the tests of the framework cover them.
    contextOptions: { reducedMotion: 'reduce' },
  },
  webServer: [
    {
      command: `tsx operator/main.ts --port ${SITE_PORT} --data .data/e2e-${SITE_PORT} --fresh`,
      port: SITE_PORT,
      reuseExistingServer: !process.env['CI'],
      timeout: LONGEST,
    },
    {
      command: `tsx e2e/support/samples-server.ts --port ${SAMPLES_PORT}`,
      port: SAMPLES_PORT,
      reuseExistingServer: !process.env['CI'],
      timeout: LONGEST,
    },
  ],
});
