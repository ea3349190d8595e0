import { deleteDB, openDB } from 'idb';
import { CHAIN_NAME } from '#chains/vocabulary/chain-names';
import { CryptoService } from '#wallet/crypto/crypto-service';
import { saveAuthorizedAddress } from '#wallet/stores/authorized-address';
import { KyvoDataStorage } from '#wallet/stores/kyvo-data-storage';
import { BrowserKeyStore } from '#wallet/stores/secure-key-store';
import { WalletDataStorage } from '#wallet/stores/wallet-data-storage';

/** Opens the stores as the app does at its start. */
function start() {
  const crypto = new CryptoService();
  const keyStore = new BrowserKeyStore();
  return {
    wallets: new WalletDataStorage(crypto, keyStore, {}, console),
    authorisations: new KyvoDataStorage(crypto, keyStore, console),
  };
}

/** A Tron wallet that was imported by private key, as its list entry and as its address record. */
function importedWallet(address: string) {
  const privateKey = `key of ${address}`;
  const shared = { address, addressKey: `Tron-${address}`, chain: CHAIN_NAME.Tron };
  return {
    entry: {
      ...shared,
      name: address,
      symbol: 'TRX',
      notMainWalletKey: 'Tron-TRX',
      coinId: 'TRX - Tron',
      importType: 'privateKey' as const,
      importPhrase: privateKey,
      password: 'password',
    },
    info: { ...shared, mnemonic: '', privateKey, publicKey: '', assets: [{ assetType: 'TRX', decimals: 6 }] },
  };
}

type Rows = Record<string, Record<string, unknown>>;

/** Writes a database as an earlier release left it: table to key to value. */
async function writeDatabase(name: string, version: number, rows: Rows): Promise<void> {
  const database = await openDB(name, version, {
    upgrade: (database) => Object.keys(rows).forEach((table) => database.createObjectStore(table)),
  });
  for (const [table, values] of Object.entries(rows)) {
    for (const [key, value] of Object.entries(values)) await database.put(table, value, key);
  }
  database.close();
}

const page = { start, importedWallet, saveAuthorizedAddress, writeDatabase, deleteDB };

declare global {
  interface Window {
    stores: typeof page;
  }
}
window.stores = page;
