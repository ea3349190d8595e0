import { findProgram, installPackages } from './programs';

/** The browser for the tests: the setting CHROMIUM_PATH, or what stands on the path. */
export function findChromium(): string | undefined {
  const named = process.env['CHROMIUM_PATH'];
  return findProgram(
    ...(named ? [named] : []),
    'chromium',
    'chromium-browser',
    'google-chrome',
    'google-chrome-stable',
  );
}

/** Installs Debian's Chromium where that is possible, else says what to install. */
export function ensureChromium(): string {
  const present = findChromium();
  if (present) return present;
  try {
    installPackages('chromium', 'fonts-noto-cjk');
  } catch {
    throw new Error('The browser tests need Chromium: install it, or name it in the setting CHROMIUM_PATH.');
  }
  return findChromium() ?? ensureFailed();
}

function ensureFailed(): never {
  throw new Error('Chromium was installed but is not on the path: name it in the setting CHROMIUM_PATH.');
}
