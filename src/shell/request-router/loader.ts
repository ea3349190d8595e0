import { folderOf, PACKED_LANGUAGE, resolveLocale, withBase } from './locale-choice';

/** Milliseconds until the next try, the same as in `splash.html`. */
const RETRY_MS = 5000;

/**
 * Runs on the splash page. Starts packed apps at once. In browsers with service workers, installs the request router,
 * then reloads the page through it.
 */
async function load(): Promise<void> {
  if (location.protocol === 'capacitor:' || 'androidBridge' in globalThis) return startInPlace();
  if (!('serviceWorker' in navigator)) return;
  const registration = await navigator.serviceWorker.register('/service-worker.js', { scope: '/' });
  registration.addEventListener('updatefound', () => void registration.update());
  await activated(registration);
  console.info('loader: the request router is active');
  location.reload();
}

function activated({ installing, waiting, active }: ServiceWorkerRegistration): Promise<void> {
  return new Promise((resolve) => {
    for (const worker of [installing, waiting, active]) {
      const check = () => worker?.state === 'activated' && resolve();
      worker?.addEventListener('statechange', check);
      check();
    }
  });
}

/** Replaces this page with the locale's entry page. Packed apps have all files on the device, and no router. */
async function startInPlace(): Promise<void> {
  const locale = resolveLocale(localStorage.getItem(PACKED_LANGUAGE) || navigator.language);
  const entry = await (await fetch(`${folderOf(locale)}index.html`)).text();
  document.open();
  document.write(withBase(entry, locale));
  document.close();
}

load().catch((error: unknown) => {
  console.error('loader:', error);
  setTimeout(() => location.reload(), RETRY_MS);
});
