import { ToastPlugin } from '#shell/device/feedback';
import { ServiceWorkerChannel } from '#shell/request-router/service-worker-channel';
import { sleep } from '#toolkit/deferred';
import type { StandardDialogs } from './dialogs';
import { environment } from './environment';
import { isAtWork, singleFlight } from './pacing';

/** Milliseconds until the next try when not even the first page could be loaded. */
const RETRY_MS = 5_000;

/** Addresses of pages that have failed to open since the app started. */
const missing = new Set<string>();

/** Explains that a page could not be loaded. In a browser, most code comes over the network when it is first used. */
export const explainMissingPage = singleFlight(
  async (address: string, isFirst: boolean, dialogs: StandardDialogs) => {
    if (isFirst) setTimeout(() => location.reload(), RETRY_MS);
    else if (await needsRestart(address)) return offerRestart(dialogs);
    void ToastPlugin.show($localize`:@@list.failed:This could not be loaded. Please check your connection.`);
  },
);

/**
 * Whether the site can be reached, but the page probably can't be loaded until the app restarts. Either the site has a
 * new version, without the files that this version would load, or a file was lost before: older versions of Chromium do
 * not request such a file again.
 */
async function needsRestart(address: string): Promise<boolean> {
  const wasMissing = missing.has(address);
  missing.add(address);
  const router = new ServiceWorkerChannel();
  const version = await router.tryRequest(['get-version'], () => undefined, 5_000);
  router.destroy();
  return version !== undefined && (wasMissing || version !== environment.APP_VERSION);
}

/** Offers to restart the app, after work such as sending a payment has ended. */
async function offerRestart(dialogs: StandardDialogs): Promise<void> {
  while (isAtWork(document)) await sleep(300);
  const isAccepted = await dialogs.confirm({
    headerTitle: $localize`:@@shell.restartTitle:Restart Ravelin?`,
    bodyMessage: $localize`:@@shell.restartText:This page can only be opened after a restart.`,
    confirmText: $localize`:@@shell.restart:Restart`,
  });
  if (isAccepted) location.reload();
}
