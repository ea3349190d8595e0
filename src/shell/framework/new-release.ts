import { ServiceWorkerChannel } from '#shell/request-router/service-worker-channel';
import { environment } from './environment';

/** Whether the site has a new version. The files that this page would still load have then been replaced. */
export async function isReplaced(): Promise<boolean> {
  const router = new ServiceWorkerChannel();
  const current = environment.APP_VERSION;
  const version = await router.tryRequest(['get-version'], () => current, 5_000);
  router.destroy();
  return version !== current;
}
