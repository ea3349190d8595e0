import { execFileSync } from 'node:child_process';
import { accessSync, constants } from 'node:fs';
import { delimiter, join } from 'node:path';

const NAMES = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable'];

/** The browser for the tests: the setting CHROMIUM_PATH, or what stands on the path. */
export function findChromium(): string | undefined {
  const folders = (process.env['PATH'] ?? '').split(delimiter);
  const candidates = folders.flatMap((folder) => NAMES.map((name) => join(folder, name)));
  return [process.env['CHROMIUM_PATH'] ?? '', ...candidates].find((file) => {
    try {
      if (file) accessSync(file, constants.X_OK);
      return Boolean(file);
    } catch {
      return false;
    }
  });
}

/** Installs Debian's Chromium where that is possible, else says what to install. */
export function ensureChromium(): string {
  const present = findChromium();
  if (present) return present;
  try {
    if (process.getuid?.() !== 0) throw new Error('not root');
    console.log('Installing Chromium …');
    const apt = (...args: string[]) =>
      execFileSync('apt-get', ['-qq', ...args], { stdio: ['ignore', 'ignore', 'inherit'] });
    apt('update');
    apt('install', '-y', 'chromium', 'fonts-noto-cjk');
  } catch {
    throw new Error('The browser tests need Chromium: install it, or name it in the setting CHROMIUM_PATH.');
  }
  return findChromium() ?? ensureFailed();
}

function ensureFailed(): never {
  throw new Error('Chromium was installed but is not on the path: name it in the setting CHROMIUM_PATH.');
}
