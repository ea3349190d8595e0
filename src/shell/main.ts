import type { Provider } from '@angular/core';
import { AppComponent, appRoutes } from './app';
import { bootstrapWalletApp } from './bootstrap-wallet-app';
import { setupDevRegistry } from './framework/dev-registry';
import { environment } from './framework/environment';
import { ServiceWorkerChannel } from './request-router/service-worker-channel';
import { TesselAppBridge } from './services/tessel-app-bridge';

/**
 * Loads the tabs page, or a new user's first page, while the app starts. `index.html` preloads their files, too, but
 * older versions of Safari ignore that. Users who have opened the tabs before will most likely open them again.
 */
function fetchFirstPage(): void {
  const hasSeenTabs = localStorage.getItem('⏲APP_INSTALL_TIMESTAMP') !== null;
  const page = hasSeenTabs ? import('#pages/wallet/tabs/tabs') : import('#pages/onboarding/mnemonic-page');
  // The router imports them, too, and reports a failure.
  Promise.all([import('#pages/routes'), page]).catch(() => undefined);
}

fetchFirstPage();
setupDevRegistry();
// The language page uses this channel through the global variable `swc`.
Object.assign(globalThis, { swc: new ServiceWorkerChannel() });

async function start(): Promise<void> {
  const providers: Provider[] = [];
  if (environment.TESSEL_APP) {
    const platform = await import('#tessel/app-bridge');
    providers.push({ provide: TesselAppBridge, useValue: new platform.TesselAppBridge() });
  }
  await bootstrapWalletApp(
    { environment, AppComponent, appRoutes, defaultStatusBarStyle: 'Light' },
    providers,
  );
}

start().catch((error: unknown) => console.error(error));
