import { openDB } from 'idb';
import { ChainService } from '#chains/chain-service';
import { AppEnvironment, Environment } from '#shell/framework/environment';
import { WalletService } from '#wallet/services/wallet-service';
import { WalletDataStorageService } from '#wallet/stores/store-services';
import { rootInjector } from '#wallet/testing/root-injector';

/** The services as a start of the app makes them. */
const services = rootInjector({ provide: Environment, useValue: new AppEnvironment('test') });

/** Every stored value; bytes are read as characters, so that a secret would show in them, too. */
async function readRaw(): Promise<string> {
  const tables = await Promise.all(
    ['wallet-idb', 'kyvo-idb'].map(async (name) => {
      const database = await openDB(name);
      const values = Array.from(database.objectStoreNames, (table) => database.getAll(table));
      database.close();
      return (await Promise.all(values)).flat();
    }),
  );
  return JSON.stringify(tables.flat(), (_key, value: unknown) =>
    value instanceof Uint8Array ? String.fromCharCode(...value) : value,
  );
}

const page = {
  wallet: services.get(WalletService),
  chains: services.get(ChainService),
  wallets: services.get(WalletDataStorageService),
  readRaw,
};

declare global {
  interface Window {
    app: typeof page;
  }
}
window.app = page;
