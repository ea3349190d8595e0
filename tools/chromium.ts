import { spawnSync } from 'node:child_process';
import { chromium } from '@playwright/test';
import { findProgram, installPackages } from './programs';

/** Finds the browser for the tests: the one named by CHROMIUM_PATH, one in PATH, or Playwright's own. */
export function findChromium(): string | undefined {
  const named = process.env['CHROMIUM_PATH'];
  return findProgram(
    ...(named ? [named] : []),
    'chromium',
    'chromium-browser',
    'google-chrome',
    'google-chrome-stable',
    chromium.executablePath(),
  );
}

/** Finds a browser for the tests. If there is none, it installs Debian's Chromium, or else Playwright's. */
export function ensureChromium(): string {
  if (!findChromium()) install();
  const found = findChromium();
  if (found) return found;
  throw new Error('The browser tests need Chromium: install it, or name it in the setting CHROMIUM_PATH.');
}

function install(): void {
  try {
    installPackages('chromium', 'fonts-noto-cjk');
  } catch {
    spawnSync('playwright install chromium', { shell: true, stdio: 'inherit' });
  }
}
