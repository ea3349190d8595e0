/*
 * Creates the wallet's services with a test environment in place of the usual one, and offers
 * three of them to tests without the app's pages.
 */
import { ChainService } from '#chains/chain-service';
import { AppEnvironment, Environment } from '#shell/framework/environment';
import { WalletService } from '#wallet/services/wallet-service';
import { WalletDataStorageService } from '#wallet/stores/store-services';
import { rootInjector } from '#wallet/testing/root-injector';

/** The services as a start of the app makes them. */
const services = rootInjector({ provide: Environment, useValue: new AppEnvironment('test') });

const page = {
  wallet: services.get(WalletService),
  chains: services.get(ChainService),
  wallets: services.get(WalletDataStorageService),
};

declare global {
  interface Window {
    app: typeof page;
  }
}
// Functions that a test evaluates in the page cannot see this module's constants, so they reach
// the services through the global object.
window.app = page;
