import { UpdateControllerPlugin } from './plugins';

interface BrowserData {
  readonly userAgent: string;
  readonly userAgentData?: {
    readonly brands?: readonly { readonly brand: string; readonly version: string }[];
  };
}

/** The version of the platform's browser; 1 in any other browser. Each package of an app is made for one version. */
export function getTesselBrowserVersion(): number {
  const { userAgent, userAgentData } = navigator as BrowserData;
  const brands = userAgentData?.brands;
  const versionOf = (wanted: string) => brands?.find(({ brand }) => brand === wanted)?.version;
  const isInside =
    userAgent.includes('Tessel') ||
    '__native_close_watcher_kit__' in globalThis ||
    versionOf('TesselBrowser') !== undefined;
  // Only browsers based on Chromium list their brands. The platform's browser counts as version 2 if it has no such
  // list, and as version 1 if the list lacks its version.
  if (isInside && !brands) return 2;
  return isInside ? Number.parseFloat(versionOf(UpdateControllerPlugin.mmid) ?? '1') : 1;
}
