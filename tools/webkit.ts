import { findProgram, installPackages } from './programs';

/** Whether the test in WebKit, the engine of Safari and iPhones, can run. It needs a driver and a virtual screen. */
export const hasWebKit = (): boolean => ['WebKitWebDriver', 'Xvfb'].every((name) => findProgram(name));

/** Tries to install Debian's WebKit if there is none. If that fails, as on macOS, its test is left out. */
export function tryToInstallWebKit(): void {
  if (hasWebKit()) return;
  try {
    installPackages('webkit2gtk-driver', 'xvfb');
  } catch {
    console.log("WebKit could not be installed (Debian's webkit2gtk-driver and xvfb): its test is left out.");
  }
}
