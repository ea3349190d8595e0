import { AppComponent, appRoutes } from './app';
import { bootstrapWalletApp } from './bootstrap-wallet-app';
import { setupDevRegistry } from './framework/dev-registry';
import { environment } from './framework/environment';
import { ServiceWorkerChannel } from './request-router/service-worker-channel';

setupDevRegistry();
Object.assign(globalThis, { swc: new ServiceWorkerChannel() });

bootstrapWalletApp({ environment, AppComponent, appRoutes, defaultStatusBarStyle: 'Light' }).catch(
  (error: unknown) => console.error(error),
);
