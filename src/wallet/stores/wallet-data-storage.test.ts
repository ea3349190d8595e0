/*
 * Tests `WalletDataStorage` against an IndexedDB in memory, with real encryption and password
 * hashing. Every test starts with an empty factory, and `open` builds a further store on the same
 * data, which plays the part of a second tab or of a restart. The helpers build wallets and
 * address records, and `edit` changes stored records behind the store's back to imitate damage.
 * Several tests deliberately leave promises running side by side, so the place of each `await`
 * matters.
 */
import 'fake-indexeddb/auto';
import { IDBFactory } from 'fake-indexeddb';
import { openDB } from 'idb';
import { beforeEach, describe, expect, it, vi } from 'vitest';
import { addressOf, createKeypair } from '#chain-core/model/accounts/account-keys';
import { CHAIN_NAME } from '#chains/vocabulary/chain-names';
import { CryptoService } from '#wallet/crypto/crypto-service';
import { SecretsLostError, type ProtectedSecret } from './protected-records';
import { BrowserKeyStore } from './secure-key-store';
import { WalletDataStorage, type WalletDataStorageExpansionTools } from './wallet-data-storage';
import type { ChainAddressInfo, ChainWallet } from './wallet-records';

/**
 * All stores share this instance, so a spy on it sees the decryptions of each of them.
 */
const crypto = new CryptoService();
const logger = { error: vi.fn() };
/**
 * Nothing is cached between two calls except what the shared `crypto` holds, so a value read
 * through a new store comes from the database.
 */
const open = (tools: WalletDataStorageExpansionTools = {}) =>
  new WalletDataStorage(crypto, new BrowserKeyStore(), tools, logger);

beforeEach(() => {
  // A new factory has no databases. Without it, the identity wallet of one test would make
  // `createWalleter` fail in the next.
  globalThis.indexedDB = new IDBFactory();
  logger.error.mockClear();
});

/**
 * `Tron` gives the symbol `Tro`, the address key `Tron-main` and the list key `Tron-Tro`. Tests
 * that need the list `Tron-TRX` name it themselves.
 */
function chainWallet(chain: CHAIN_NAME, address = 'main'): ChainWallet {
  const symbol = chain.slice(0, 3);
  const notMainWalletKey = `${chain}-${symbol}`;
  return { name: symbol, chain, symbol, address, addressKey: `${chain}-${address}`, notMainWalletKey };
}

const importedWallet = (chain: CHAIN_NAME, address: string) => ({
  ...chainWallet(chain, address),
  password: 'secret',
  importType: 'privateKey' as const,
  importPhrase: `key of ${address}`,
  coinId: '',
});

/**
 * The default record is stored under `Tron-T1`. Tests that store it under another key override
 * `addressKey`, because `createWalleter` takes the key from that field.
 */
const addressInfo = (fields: Partial<ChainAddressInfo> = {}): ChainAddressInfo => ({
  addressKey: 'Tron-T1',
  address: 'T1',
  chain: CHAIN_NAME.Tron,
  mnemonic: 'a b c',
  privateKey: 'first',
  publicKey: '',
  assets: [{ assetType: 'TRX', decimals: 6 }],
  ...fields,
});

it('corrects decimals that would freeze the app', async () => {
  // The five inputs become 36, 0, 1, 0 and 18: too large is capped at 36, negative becomes 0, a
  // fraction loses its decimals, a text becomes 0, and 18 stays.
  const assets = [1e9, -1, 1.5, 'x' as unknown as number, 18].map((decimals) => ({
    assetType: `${decimals}`,
    decimals,
  }));
  await open().saveChainAddressInfo('Tron-T1', addressInfo({ assets }));
  // Reads the record by its key and again as part of the full list, so both ways of reading must
  // give corrected numbers. That is why the expected row appears twice.
  const shown = [await open().getChainAddressInfo('Tron-T1'), ...(await open().getAllChainAddressInfoList())];
  expect(shown.map((info) => info.assets.map(({ decimals }) => decimals))).toEqual(
    Array(2).fill([36, 0, 1, 0, 18]),
  );
});

describe('lists', () => {
  it("are sorted by the chains' priority, then by name, before the hook reorders them", async () => {
    // Saved in an order that differs from the expected one, so the result can't be right merely
    // because the order of insertion was kept.
    const chains = [CHAIN_NAME.Tron, CHAIN_NAME.Ravelin, CHAIN_NAME.Caltris, CHAIN_NAME.Pellor];
    const store = open();
    for (const chain of chains) {
      await store.saveChainWallet(chain, chainWallet(chain));
      await store.updateNotMainWallet(chainWallet(chain).notMainWalletKey, importedWallet(chain, 'x'));
    }
    // An empty list has no first wallet to take a chain from. `byChain` puts it last, and it shows
    // up below as `undefined`.
    await store.saveNotMainWallet('Binance-BNB', []);
    const ordered = ['Pellor Chain', 'Caltris', 'Ravelin', 'Tron'];
    expect((await store.getAllChainMainWallet()).map(({ chain }) => chain)).toEqual(ordered);
    expect((await store.getAllNotMainWalletList()).map(([first]) => first?.chain)).toEqual([
      ...ordered,
      undefined,
    ]);

    // The hook receives the list already sorted, so reversing it gives exactly the opposite of
    // `ordered`.
    const reversed = open({ sortMainWalletList: async (list) => list.reverse() });
    expect((await reversed.getAllChainMainWallet()).map(({ chain }) => chain)).toEqual(ordered.toReversed());
  });

  it("contain a chain's main wallet and its imported ones, each with its own password", async () => {
    const store = open();
    const main = chainWallet(CHAIN_NAME.Tron);
    // A chain without a main wallet gives an empty list when read, but an error when a wallet is
    // to be deleted from it.
    expect(await store.getChainAllWalletInfoByChain('Tron')).toEqual([]);
    await expect(store.deleteNotMainWalletByChain('Tron', 'x')).rejects.toThrow(
      'chain:Tron wallet not found',
    );
    await store.saveChainWallet('Tron', main);
    // The main wallet's record has no password. It comes from the identity wallet, so the call
    // fails while that is absent.
    await expect(store.getChainAllWalletInfoByChain('Tron')).rejects.toThrow('walleter not found');

    const walleter = {
      name: 'me',
      mnemonic: 'a b c',
      password: 'main',
      passwordTips: '',
      lastWalletActivate: main,
    };
    await store.saveWalleterInfo(walleter);
    await store.updateNotMainWallet(main.notMainWalletKey, importedWallet(CHAIN_NAME.Tron, 'x'));
    const entries = await store.getChainAllWalletInfoByChain('Tron');
    expect(entries.map(({ address }) => address)).toEqual(['main', 'x']);
    // Tries two passwords on two wallets, in the order main/`main`, main/`secret`, x/`main`,
    // x/`secret`. Only the first and the last pair match.
    const checks = entries.flatMap((entry) =>
      ['main', 'secret'].map((typed) => store.verifyWalletPassword(entry, typed)),
    );
    expect(await Promise.all(checks)).toEqual([true, false, false, true]);
    await expect(store.getChainWalletInfoByChainAndAddress('Tron', 'y')).rejects.toThrow(
      'address:y wallet info not found',
    );
  });

  it('are read without decrypting a phrase, and a wallet by decrypting only its own', async () => {
    const store = open();
    const main = chainWallet(CHAIN_NAME.Tron);
    const walleter = { name: 'me', mnemonic: 'a b c', password: 'main', passwordTips: '' };
    await store.createWalleter({ ...walleter, lastWalletActivate: main }, [main]);
    for (const address of ['x', 'y'])
      await store.updateNotMainWallet(main.notMainWalletKey, importedWallet(CHAIN_NAME.Tron, address));
    // The spy starts after the setup, so it counts only decryptions caused by the reads below.
    const opened = vi.spyOn(crypto, 'decryptBinary');
    expect(await store.getChainWalletInfoByChainAndAddress('Tron', 'x')).not.toHaveProperty('importPhrase');
    expect(opened).not.toHaveBeenCalled();
    // Two phrases are in the list, but `getNotMainWallet` picks the wallet before it decrypts.
    // Decrypting the whole list first would give two calls.
    expect((await store.getNotMainWallet(main.notMainWalletKey, 'x'))?.importPhrase).toBe('key of x');
    expect(opened).toHaveBeenCalledOnce();
  });
});

describe('changes', () => {
  it('that overlap are all kept', async () => {
    // Two stores have separate connections, so only the database can keep their changes apart. A
    // lock inside one object wouldn't be enough.
    const [store, otherTab] = [open(), open()];
    const addresses = Array.from({ length: 8 }, (_, i) => `x${i}`);
    await store.saveChainAddressInfo('Tron-T1', addressInfo());
    // Starts 24 changes without waiting in between: three for each of eight addresses. A store
    // that read a record and wrote it back in two separate steps would lose some of them.
    await Promise.all(
      addresses.flatMap((address, i) => {
        // Odd numbers go to one store and even ones to the other, so both write to the same three
        // lists in turn.
        const writer = i % 2 ? store : otherTab;
        return [
          writer.updateNotMainWallet('Tron-TRX', importedWallet(CHAIN_NAME.Tron, address)),
          writer.updateChainAddressAssetsInfo('Tron-T1', [{ assetType: address, decimals: 6 }]),
          writer.updateSentPayments('Tron-T1', (known) => [...known, { txId: address, receiver: 'x' }]),
        ];
      }),
    );
    const stored = await store.getNotMainWalletListById('Tron-TRX');
    // Sorted first, because the order in which overlapping changes arrive isn't part of the
    // promise.
    expect(stored.map(({ address }) => address).sort()).toEqual(addresses);
    expect(stored.every(({ address, importPhrase }) => importPhrase === `key of ${address}`)).toBe(true);
    const { assets, sentPayments } = await store.getChainAddressInfo('Tron-T1');
    // Nine assets are the `TRX` from the setup and the eight added ones. Payments start from an
    // empty list, so there are eight.
    expect([assets, sentPayments].map((list) => list?.length)).toEqual([9, 8]);
  });

  const wallets = [CHAIN_NAME.Tron, CHAIN_NAME.Pellor].map((chain) => chainWallet(chain));
  /** Creates an identity wallet, and names its chain wallets after its phrase. */
  const create = (store: WalletDataStorage, mnemonic: string) =>
    store.createWalleter(
      { name: 'me', mnemonic, password: 'old', passwordTips: '', lastWalletActivate: wallets[0] },
      wallets.map((wallet) => ({ ...wallet, name: mnemonic })),
    );

  it('of two windows that create an identity wallet at the same time, only one succeeds', async () => {
    const [store, otherTab] = [open(), open()];
    // `allSettled` is needed because one of the two calls must fail, and either may be the one.
    const created = await Promise.allSettled([create(store, 'a b c'), create(otherTab, 'd e f')]);
    expect(created.map(({ status }) => status).sort()).toEqual(['fulfilled', 'rejected']);
    const { mnemonic } = (await store.getWalleterInfo())!;
    // Each chain wallet carries its creator's phrase as its name. A mixture of both attempts would
    // show up as a name that differs from the stored phrase.
    expect((await store.getAllChainMainWallet()).map(({ name }) => name)).toEqual([mnemonic, mnemonic]);
  });

  it.each([false, true])(
    'a new identity wallet leaves only its own keys, or none if it is deleted at the same time',
    async (isDeleted) => {
      const [store, otherTab] = [open(), open()];
      // A key that was left without a wallet.
      await store.saveChainAddressInfo('Tron-T0', addressInfo({ addressKey: 'Tron-T0' }));
      const walleter = {
        name: 'me',
        mnemonic: 'a b c',
        password: 'old',
        passwordTips: '',
        lastWalletActivate: wallets[0],
      };
      const made = store.createWalleter(walleter, wallets, [addressInfo()]);
      // When `isDeleted` is false, the second entry is just `false`, which `Promise.all` accepts
      // as a finished value.
      await Promise.all([made, isDeleted && otherTab.clearAll()]);
      const keys = (await otherTab.getAllChainAddressInfoList()).map(({ addressKey }) => addressKey);
      // Either order of creating and deleting is allowed. If the wallet survives, only `Tron-T1`
      // may be there; if not, no key may remain. `Tron-T0` must be gone in both cases.
      expect(keys).toEqual((await otherTab.getPublicWalleter()) ? ['Tron-T1'] : []);
    },
  );

  it('a new password keeps changes that another window makes to the identity wallet at the same time', async () => {
    const [store, otherTab] = [open(), open()];
    await create(store, 'a b c');
    // Not awaited on purpose: the other store's change is made while this one is still under way.
    // Writing back a record read before the hashing would undo the new name.
    const hashed = store.updateWalleterInfo({ password: 'new' });
    await otherTab.updateWalleterInfo({ name: 'renamed', lastWalletActivate: wallets[1] });
    await hashed;
    const walleter = (await store.getWalleterInfo())!;
    expect(walleter).toMatchObject({ mnemonic: 'a b c', name: 'renamed', lastWalletActivate: wallets[1] });
    const checks = ['old', 'new'].map((typed) => store.verifyWalletPassword(walleter, typed));
    expect(await Promise.all(checks)).toEqual([false, true]);

    await store.clearAll();
    // A change after a sign-out must fail. Otherwise it would create an identity wallet that
    // consists of a name and has no phrase.
    await expect(otherTab.updateWalleterInfo({ name: 'again' })).rejects.toThrow('not find walleter info');
    expect(await store.getWalleterInfo()).toBeUndefined();
  });

  it('a new password is passed on to the wallets that share it, and to no others', async () => {
    const store = open();
    await create(store, 'a b c');
    // This is the stored hash, not the typed text. A wallet that shares the password holds a copy
    // of this very hash.
    const { password } = (await store.getWalleterInfo())!;
    const sharing = { ...importedWallet(CHAIN_NAME.Tron, 'x'), password, passwordTips: 'a comic' };
    // The same text as the identity's password, but typed separately and therefore hashed on its
    // own. The wallets are matched by hash, so this one must keep its password.
    const own = { ...importedWallet(CHAIN_NAME.Tron, 'y'), password: 'old' };
    await store.saveNotMainWallet('Tron-TRX', [sharing, own]);
    await store.updateWalleterInfo({ password: 'new', passwordTips: 'a film' });
    const [x, y] = await store.getNotMainWalletListById('Tron-TRX');
    expect([x.password, x.passwordTips]).toEqual([(await store.getWalleterInfo())!.password, 'a film']);
    expect(await store.verifyWalletPassword(y, 'old')).toBe(true);
  });

  it('changing one imported wallet does not affect the others', async () => {
    const store = open();
    for (const address of ['x', 'y'])
      await store.updateNotMainWallet('Tron-TRX', importedWallet(CHAIN_NAME.Tron, address));
    // Passes only two fields. The phrase of `y` must survive although it isn't among them, and so
    // must the whole record of `x`.
    await store.changeNotMainWallet('Tron-TRX', 'y', { name: 'savings', password: 'new' });
    const [x, y] = await store.getNotMainWalletListById('Tron-TRX');
    expect([x.name, y.name, x.importPhrase, y.importPhrase]).toEqual([
      'Tro',
      'savings',
      'key of x',
      'key of y',
    ]);
    const checks = [x, y].map((wallet) => store.verifyWalletPassword(wallet, 'secret'));
    expect(await Promise.all(checks)).toEqual([true, false]);
  });

  it('storing an address again keeps its private key, and changes of its assets are merged', async () => {
    const store = open();
    await store.saveChainAddressInfo('Tron-T1', addressInfo());
    // The second save brings another private key and an empty mnemonic. The result below keeps the
    // key `first` but takes over the empty mnemonic.
    await store.saveChainAddressInfo('Tron-T1', addressInfo({ privateKey: 'second', mnemonic: '' }));
    await store.updateChainAddressInfo('Tron-T1', { isFreezed: true });
    const usdt = { assetType: 'USDT', decimals: 6, amount: '1' };
    await store.updateChainAddressAssetsInfo('Tron-T1', [usdt, { assetType: 'OLD', decimals: 6 }], {
      isCustomAssets: true,
    });
    // Known assets take the new amount but keep their decimals, so `USDT` ends with amount 2 and 6
    // decimals, not 99. `OLD` is removed, and `isCustomAssets` stays true although false is
    // passed.
    await store.updateChainAddressAssetsInfo('Tron-T1', [{ ...usdt, decimals: 99, amount: '2' }], {
      delAssets: [{ assetType: 'OLD' }],
      isCustomAssets: false,
    });
    expect(await store.getChainAddressInfo('Tron-T1')).toEqual(
      addressInfo({
        mnemonic: '',
        isFreezed: true,
        isCustomAssets: true,
        assets: [
          { assetType: 'TRX', decimals: 6 },
          { ...usdt, amount: '2' },
        ],
      }),
    );
    const missing = 'addressKey:Tron-T2 is not fond.';
    await expect(store.getChainAddressInfo('Tron-T2')).rejects.toThrow(missing);
    await expect(store.updateChainAddressAssetsInfo('Tron-T2', [])).rejects.toThrow(missing);
  });

  it('deleting an imported wallet also deletes its address record, and no other', async () => {
    const store = open();
    await store.updateNotMainWallet('Tron-TRX', importedWallet(CHAIN_NAME.Tron, 'T1'));
    await store.saveChainAddressInfo('Tron-T1', addressInfo());
    // No imported wallet has the address `main`, so nothing is deleted. The next line shows that
    // `T1` is still there.
    expect(await store.deleteNotMainWallet('Tron-TRX', 'main')).toBeUndefined();
    expect((await store.deleteNotMainWallet('Tron-TRX', 'T1'))?.importPhrase).toBe('key of T1');
    expect(await store.getNotMainWalletListById('Tron-TRX')).toEqual([]);
    expect(await store.getAllChainAddressInfoList()).toEqual([]);
  });
});

/**
 * The raw form of an address record, in which secrets are encrypted objects and not texts.
 */
interface StoredRecord {
  readonly mnemonic: ProtectedSecret;
  readonly privateKey: ProtectedSecret;
  readonly assets: readonly object[];
}

async function edit(table: string, key: string, change: (stored: StoredRecord) => unknown): Promise<void> {
  // Opened without a version number, so the database keeps its current one and no upgrade runs.
  const database = await openDB('wallet-idb');
  const stored = await database.get(table, key);
  change(stored);
  await database.put(table, stored, key);
  // An open connection would hold up a later attempt to raise the database's version.
  database.close();
}

/** Changes a stored secret, as a failing disk does. */
const damage = (table: string, key: string, secret: 'mnemonic' | 'privateKey') =>
  edit(table, key, (stored) => (stored[secret].data[0]! ^= 1));

/**
 * The same reason that `readWalleter` looks for before it tries to restore a phrase from a copy.
 */
const DAMAGED = new SecretsLostError('damaged record');

it('reports a secret that was changed on the disk as damaged', async () => {
  await open().saveChainAddressInfo('Tron-T1', addressInfo());
  await damage('chainAddress', 'Tron-T1', 'privateKey');
  await expect(open().getChainAddressInfo('Tron-T1')).rejects.toThrow(DAMAGED);
});

it('decrypts no secret that a thief has copied into a field that the app sends away', async () => {
  const renamed = chainWallet(CHAIN_NAME.Tron);
  await open().saveChainAddressInfo('Tron-T1', addressInfo());
  await edit('chainAddress', 'Tron-T1', (record) => {
    const { mnemonic, assets } = record;
    // The database stores this object once for both places, and secrets are allowed in one of them.
    const contractAddress = { mnemonic };
    Object.assign(record, { lastWalletActivate: contractAddress });
    // Puts the encrypted phrase into an asset twice, directly and one level deeper. The check
    // below searches the whole JSON text, so it covers any depth.
    Object.assign(assets[0]!, { mnemonic, contractAddress });
    Object.assign(renamed, { mnemonic });
  });
  const { mnemonic, assets } = await open().getChainAddressInfo('Tron-T1');
  expect(mnemonic).toBe('a b c');
  expect(JSON.stringify(assets)).not.toContain('a b c');
  // Renaming a chain's wallet stores the whole record as it was read.
  await open().saveChainWallet('Tron', renamed);
  // Chain wallets are read without decryption, so the extra field comes back in its encrypted
  // form, just as it was stored.
  expect(await open().getChainWallet('Tron')).toEqual(renamed);
});

it("restores the identity wallet's phrase from a copy, but only from one that gives the wallet's address", async () => {
  const phrase = 'legal winner thank year wave sausage worth useful legal winner thank yellow';
  // `mendWalleter` makes the same call with the first letter of the stored address in place of
  // `b`, and accepts a phrase only if the result equals that address.
  const address = addressOf(createKeypair(phrase).publicKey, 'b');
  const wallets = [CHAIN_NAME.Pellor, CHAIN_NAME.Ravelin].map((chain) => chainWallet(chain, address));
  // Both records have the same address, but the one for Pellor holds a phrase that doesn't produce
  // it. Only the comparison of addresses can tell the two apart.
  const [foreign, own] = wallets.map(({ addressKey }, i) =>
    addressInfo({ addressKey, address, mnemonic: i ? phrase : 'of somebody else' }),
  );
  const walleter = { name: 'me', password: 'secret', passwordTips: '', lastWalletActivate: wallets[0]! };
  await open().createWalleter({ ...walleter, mnemonic: phrase }, wallets, [foreign!, own!]);

  await damage('walleter', 'main-Walleter', 'mnemonic');
  // This read repairs the stored record, too, and doesn't only return a result.
  expect(await open().getPublicWalleter()).toMatchObject({ name: 'me' });
  // Now the good copy is damaged as well. The next read can succeed only because the repaired
  // phrase was written back to the identity wallet.
  await damage('chainAddress', own!.addressKey, 'mnemonic');
  expect(await open().getWalleterInfo()).toMatchObject({ mnemonic: phrase });
  await damage('walleter', 'main-Walleter', 'mnemonic');
  // Only the copy with the foreign phrase is still readable, and it must not be used, so the
  // original error is passed on.
  await expect(open().getPublicWalleter()).rejects.toThrow(DAMAGED);
  await expect(open().getWalleterInfo()).rejects.toThrow(DAMAGED);
});

it('repeats an upgrade that failed at an earlier start', async () => {
  // Version 5 is below 6, so the upgrade also runs the step that shortens the lists of assets.
  const old = await openDB('wallet-idb', 5, {
    upgrade: (database) =>
      ['chainWallet', 'chainAddress', 'notMainWallet'].forEach((table) => database.createObjectStore(table)),
  });
  const orvane = { ...chainWallet(CHAIN_NAME.Tron), chain: 'Orvane' };
  await old.put('chainWallet', orvane, 'Orvane-0');
  await old.put('chainWallet', chainWallet(CHAIN_NAME.Tron), 'Tron-0');
  // Without `assets`, shortening the list throws. This makes the first upgrade fail before it has
  // moved or deleted anything.
  await old.put('chainAddress', { ...addressInfo(), assets: undefined }, 'Tron-T1');
  // An imported phrase may be stored nowhere else, so its wallet moves to the leading chain.
  const imported = { ...importedWallet(CHAIN_NAME.Tron, 'x'), chain: 'Orvane', addressKey: 'Orvane-x' };
  await old.put('notMainWallet', [imported], 'Orvane-ORV');
  // The leading chain already has an imported wallet here, so the move must extend this list and
  // not replace it.
  await old.put('notMainWallet', [importedWallet(CHAIN_NAME.Ravelin, 'y')], 'Ravelin-RVLN');
  await old.put('chainAddress', { ...addressInfo(), address: 'x', chain: 'Orvane' }, 'Orvane-x');
  old.close();

  // The failed upgrade is logged, but reads still work. The record of the retired chain is still
  // there, because deleting comes last.
  expect(await open().getAllChainMainWalletKey()).toContain('Orvane-0');
  expect(logger.error).toHaveBeenCalledOnce();
  const repaired = await openDB('wallet-idb');
  // Repairs the record that stopped the upgrade. The old version number is still stored, so the
  // next store tries again.
  await repaired.put('chainAddress', addressInfo(), 'Tron-T1');
  repaired.close();
  const store = open();
  expect(await store.getAllChainMainWalletKey()).toEqual(['Tron-0']);
  const moved = { chain: 'Ravelin', address: 'x', addressKey: 'Ravelin-x', importPhrase: 'key of x' };
  // Both wallets end up in one list: `y`, which was there before, and then `x` with its chain and
  // address key rewritten and its phrase kept.
  expect(await store.getAllNotMainWalletList()).toMatchObject([[{ address: 'y' }, moved]]);
  expect(await store.getNotMainWalletListById('Ravelin-RVLN')).toHaveLength(2);
  expect(
    (await store.getAllChainAddressInfoList()).map(({ chain, privateKey }) => [chain, privateKey]),
  ).toEqual([
    ['Ravelin', 'first'],
    ['Tron', 'first'],
  ]);
});

it('keeps token details when the user signs out', async () => {
  const store = open();
  // Stored with an empty address and read below without one: both lead to the same key. The detail
  // for `T9` has a key of its own.
  await store.saveChainTokenDetail({ chain: 'Tron', assetType: 'USDT', applyAddress: '', decimals: 6 });
  await store.saveChainTokenDetail({ chain: 'Tron', assetType: 'USDT', applyAddress: 'T9', decimals: 8 });
  expect(await store.getChainTokenLogoUrl('Tron', 'USDT')).toEqual({ queried: false, logoUrl: '' });
  await store.saveChainTokenLogoUrl('Tron', 'USDT');
  await store.saveChainAddressInfo('Tron-T1', addressInfo());
  await store.clearAll();
  expect(await store.getAllChainAddressInfoList()).toEqual([]);
  expect((await store.getChainTokenDetail('Tron', 'USDT')).decimals).toBe(6);
  expect((await store.getChainTokenDetail('Tron', 'USDT', 'T9')).decimals).toBe(8);
  // An unknown address gives an empty record. It doesn't fall back to the detail that was stored
  // without an address.
  expect(await store.getChainTokenDetail('Tron', 'USDT', 'T8')).toEqual({});
  expect(await store.getChainTokenLogoUrl('Tron', 'USDT')).toEqual({ queried: true, logoUrl: '' });
});
