import { findProgram, installPackages } from './programs';

/** Drives WebKit, the engine of Safari and iPhones, on a screen that nobody sees. */
export const hasWebKit = (): boolean => ['WebKitWebDriver', 'Xvfb'].every((name) => findProgram(name));

/** Installs Debian's WebKit where that is possible. It is no condition: Macs, say, have none that can be had so. */
export function tryToHaveWebKit(): void {
  if (hasWebKit()) return;
  try {
    installPackages('webkit2gtk-driver', 'xvfb');
  } catch {
    console.log("WebKit could not be installed (Debian's webkit2gtk-driver and xvfb): its test is left out.");
  }
}
