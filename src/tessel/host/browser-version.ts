import { UpdateControllerPlugin } from './plugins';

interface BrowserData {
  readonly userAgent: string;
  readonly userAgentData?: {
    readonly brands?: readonly { readonly brand: string; readonly version: string }[];
  };
}

/** The version of the platform's browser, by which it chooses among the packages of an app. */
export function getTesselBrowserVersion(): number {
  const { userAgent, userAgentData } = navigator as BrowserData;
  const brands = userAgentData?.brands;
  const versionOf = (wanted: string) => brands?.find(({ brand }) => brand === wanted)?.version;
  const isInside =
    userAgent.includes('Tessel') ||
    '__native_close_watcher_kit__' in globalThis ||
    versionOf('TesselBrowser') !== undefined;
  // Only Chromium lists its brands. Without a list, the platform's browser takes packages for version 2; with a list
  // that lacks its version, packages for version 1.
  if (isInside && !brands) return 2;
  return isInside ? Number.parseFloat(versionOf(UpdateControllerPlugin.mmid) ?? '1') : 1;
}
