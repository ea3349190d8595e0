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
  // Only Chromium tells its brands. On other engines, the platform's browser takes the packages of version 2, and one that
  // names no version those of the first.
  if (isInside && !brands) return 2;
  return isInside ? Number.parseFloat(versionOf(UpdateControllerPlugin.mmid) ?? '1') : 1;
}
