import { spawnSync } from 'node:child_process';
import { chromium } from '@playwright/test';
import { findProgram, installPackages } from './programs';

/** The browser for the tests: the setting CHROMIUM_PATH, what stands on the path, or Playwright's own. */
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

/** Installs Debian's Chromium where that is possible, elsewhere Playwright's. */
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
