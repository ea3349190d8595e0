import type { Provider } from '@angular/core';
import { AppComponent, appRoutes } from './app';
import { bootstrapWalletApp } from './bootstrap-wallet-app';
import { setupDevRegistry } from './framework/dev-registry';
import { environment } from './framework/environment';
import { ServiceWorkerChannel } from './request-router/service-worker-channel';
import { TesselAppBridge } from './services/tessel-app-bridge';

setupDevRegistry();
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
