/*
 * Runs the completion of main wallets against an in-memory IndexedDB. A first injector stores
 * wallets that know only Ethereum; a second one opens the same database, as the app does after an
 * update. Asking it for `ChainV2Service` starts work that nobody awaits, so the test polls for the
 * results. It then checks the address lists, the raw tables and the device's authorisations.
 */
import 'fake-indexeddb/auto';
import { IDBFactory } from 'fake-indexeddb';
import { openDB } from 'idb';
import { beforeEach, expect, test, vi } from 'vitest';
import { DevicePlugin } from '#shell/device/app';
import { AppEnvironment, Environment } from '#shell/framework/environment';
import type { MainWalletInfo } from '#wallet/stores/main-wallet-storage';
import { KyvoDataStorageService, WalletDataStorageV2Service } from '#wallet/stores/store-services';
import { rootInjector } from '#wallet/testing/root-injector';
import { ChainV2Service } from './chain-v2-service';
import { CHAIN_NAME, internalChains } from './vocabulary/chain-names';
import { chainTable } from './vocabulary/chain-table';

beforeEach(() => {
  // A new factory means an empty database, so no test sees the records of another.
  globalThis.indexedDB = new IDBFactory();
  vi.spyOn(DevicePlugin, 'uuid').mockResolvedValue('device');
});

const services = () => rootInjector({ provide: Environment, useValue: new AppEnvironment('production') });
/**
 * Eleven times "abandon" and then "about": twelve words with a valid checksum, the well-known BIP
 * 39 test phrase.
 */
const phrase = `${'abandon '.repeat(11)}about`;

/**
 * Each wallet starts with this entry, so Ethereum isn't missing and stays first in the lists.
 */
const ethereum = {
  mainWalletId: '',
  chainName: 'Ethereum',
  address: '0x1',
  addressKey: 'Ethereum-0x1',
  symbol: 'ETH',
  index: 0,
  purpose: 44,
};

/** A key that an interrupted import has left. No wallet lists it, so it must not be authorised. */
const leftKey = {
  ...ethereum,
  name: 'ETH',
  chain: CHAIN_NAME.Ethereum,
  address: '0x19e7e376e7c213b7e7e7e46cc70a5dd086daff2a',
  addressKey: 'Ethereum-left',
  mnemonic: '',
  privateKey: `0x${'11'.repeat(32)}`,
  publicKey: '',
  assets: [],
};

test('an update gives identities an address on each new chain, and one of each address type on Bitcoin', async () => {
  const mainWallets: Omit<MainWalletInfo, 'addressKeyList'>[] = [
    { mainWalletId: 'phrase', importType: 'mnemonic', importPhrase: phrase },
    { mainWalletId: 'text', importType: 'mnemonic', importPhrase: 'my own secret' },
    { mainWalletId: 'key', importType: 'privateKey', importPhrase: '0x11' },
  ];
  const store = services().get(WalletDataStorageV2Service);
  for (const wallet of mainWallets) await store.saveMainWalletInfo({ ...wallet, addressKeyList: [ethereum] });
  await store.saveChainAddressInfo(leftKey.addressKey, leftKey);

  // Built after the writes above, so that its services meet the wallets as stored data.
  const app = services();
  const completed = app.get(WalletDataStorageV2Service);
  const chainsOf = async (id: string) =>
    (await completed.getMainWalletInfo(id))!.addressKeyList.map(
      ({ chainName, purpose }) => `${chainName} ${purpose}`,
    );
  app.get(ChainV2Service);
  const internal = internalChains
    .filter((name) => chainTable[name].registry === 'both')
    .map((name) => `${name} 44`);
  const bitcoin = [44, 49, 84, 86].map((purpose) => `Bitcoin ${purpose}`);
  await vi.waitFor(async () => {
    expect(await chainsOf('text')).toEqual(['Ethereum 44', ...internal, 'Tamsin 44']);
  }, 15_000);
  // Read without another wait, which works only if this wallet is completed before 'text'.
  expect(await chainsOf('phrase')).toEqual([
    ...['Ethereum 44', 'Tron 44', 'Binance 44'],
    ...[...internal, ...bitcoin, 'Tamsin 44'],
  ]);
  expect(await chainsOf('key')).toEqual(['Ethereum 44']);

  // The first Taproot address of the test phrase, as BIP 86 gives it, so a wrong derivation path
  // fails here.
  const taproot = 'Bitcoin-bc1p5cyxnuxmeuwuvkwfem96lqzszd02n6xdcjrs20cac6yqjjwudpxqkedrcr';
  expect(await completed.getChainAddressInfo(taproot)).toMatchObject({
    mnemonic: phrase,
    purpose: 86,
    name: 'BTC',
  });
  const infos = await completed.getAllChainAddressInfoList();
  // Binance's wallet name differs from its symbol, so this proves that `walletName` wins.
  expect(infos.find(({ chain }) => chain === 'Binance')?.name).toBe('BSC');

  // Opened past the store, to see what is really written to the database.
  const raw = await openDB('wallet-v2-idb');
  const tables = await Promise.all([...raw.objectStoreNames].map((table) => raw.getAll(table)));
  raw.close();
  // Guards the next check, which empty tables would also pass.
  expect(JSON.stringify(tables)).toContain('Bitcoin');
  // `0x11` covers the imported key and the beginning of the left key.
  expect(JSON.stringify(tables)).not.toMatch(/abandon|my own secret|0x11/);

  // A Bitcoin key is authorised under its legacy address, whichever address is in use.
  const legacy = { chainId: 'BITCOIN', address: '1LqBGSKuX5yYUonjxT5qGfpUsXKYYWeabA', signature: '' };
  await vi.waitFor(async () => {
    const { authInfos = [] } = (await app.get(KyvoDataStorageService).getAuthorized('device')) ?? {};
    // One for each purpose, since each path yields a key with its own legacy address.
    expect(authInfos.filter(({ chainId }) => chainId === 'BITCOIN')).toHaveLength(4);
    expect(authInfos).toContainEqual(legacy);
    // Lower-cased, because Ethereum addresses may carry a checksum in their capitals.
    expect(authInfos.filter(({ address }) => address.toLowerCase() === leftKey.address)).toEqual([]);
  }, 15_000);
});
