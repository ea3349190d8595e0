import { AppComponent, appRoutes } from './app';
import { bootstrapWalletApp } from './bootstrap-wallet-app';
import { setupDevRegistry } from './framework/dev-registry';
import { environment } from './framework/environment';
import { ServiceWorkerChannel } from './request-router/service-worker-channel';

setupDevRegistry(environment);
Object.assign(globalThis, { swc: new ServiceWorkerChannel() });

bootstrapWalletApp({ environment, AppComponent, appRoutes }).catch((error: unknown) => console.error(error));
