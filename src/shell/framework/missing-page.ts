import { ToastPlugin } from '#shell/device/feedback';
import { ServiceWorkerChannel } from '#shell/request-router/service-worker-channel';
import { sleep } from '#toolkit/deferred';
import type { StandardDialogs } from './dialogs';
import { environment } from './environment';
import { isAtWork, singleFlight } from './pacing';

/** Milliseconds until the next try when not even the first page could be loaded. */
const RETRY_MS = 5_000;

/** Explains that a page could not be loaded. In a browser, its code comes over the network when it is first opened. */
export const explainMissingPage = singleFlight(async (isFirst: boolean, dialogs: StandardDialogs) => {
  if (isFirst) setTimeout(() => location.reload(), RETRY_MS);
  else if (await isReplaced()) return offerRestart(dialogs);
  void ToastPlugin.show($localize`:@@list.failed:This could not be loaded. Please check your connection.`);
});

/** Whether the site has a new version. The files that this page would still load have then been replaced. */
async function isReplaced(): Promise<boolean> {
  const router = new ServiceWorkerChannel();
  const current = environment.APP_VERSION;
  const version = await router.tryRequest(['get-version'], () => current, 5_000);
  router.destroy();
  return version !== current;
}

/** Offers to restart the app, after work such as sending a payment has ended. */
async function offerRestart(dialogs: StandardDialogs): Promise<void> {
  while (isAtWork(document)) await sleep(300);
  const isAccepted = await dialogs.confirm({
    headerTitle: $localize`:@@shell.newVersion:New version`,
    bodyMessage: $localize`:@@shell.restartText:Ravelin has been updated. Restart it to open this page.`,
    confirmText: $localize`:@@shell.restart:Restart`,
  });
  if (isAccepted) location.reload();
}
