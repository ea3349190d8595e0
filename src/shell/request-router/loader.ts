import { isDeployed, readMetadata, resolveLocale, savedLanguage } from './locale-choice';

/** Runs on the splash page: puts the site under the request router, then loads it again. */
async function load(): Promise<void> {
  if (!('serviceWorker' in navigator)) {
    if (location.protocol === 'capacitor:') await startInPlace();
    return;
  }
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

/** The iOS web view has no service workers for packaged apps: its page becomes the locale's entry page. */
async function startInPlace(): Promise<void> {
  const chosen = resolveLocale((await savedLanguage.read()) || navigator.language);
  const locale = isDeployed(await readMetadata(), chosen) ? chosen : 'en-US';
  const folder = `/locales/${locale}/`;
  const entry = await (await fetch(`${folder}index.html`)).text();
  document.open();
  document.write(entry.replace('<base href="/"', `<base href="${folder}"`));
  document.close();
}

load().catch((error: unknown) => console.error('loader:', error));
