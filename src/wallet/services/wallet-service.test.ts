/*
 * Runs the wallet services together on an in-memory IndexedDB, with a fake wallet server in place
 * of the network. Within a test, several calls of `start` share one database, so they act as
 * windows that are open side by side or as later starts of the app. The tests steer the server
 * through `answer` and `balanceOf`, and then compare the stored records with what the services
 * publish. Some open the database directly to change records behind the stores' back. The last
 * groups test the refresh and the merging of assets with small fakes or with plain data.
 */
import '@angular/localize/init';
import 'fake-indexeddb/auto';
import type { Provider } from '@angular/core';
import { IDBFactory } from 'fake-indexeddb';
import { openDB } from 'idb';
import { beforeEach, describe, expect, it, vi } from 'vitest';
import { CHAIN_SERVICE_EXPANSION_TOOLS, ChainService } from '#chains/chain-service';
import { CodeUnavailableError } from '#chains/code-unavailable';
import { BinanceChainService, EthereumChainService } from '#chains/outside/evm-chain-service';
import { allChains, CHAIN_NAME } from '#chains/vocabulary/chain-names';
import { chainTable } from '#chains/vocabulary/chain-table';
import { knownTokensOf } from '#chains/vocabulary/known-tokens';
import { DevicePlugin } from '#shell/device/app';
import { AppEnvironment, Environment } from '#shell/framework/environment';
import { sleep } from '#toolkit/deferred';
import { WalletFetchService } from '#wallet/client/wallet-fetch-service';
import { CryptoService } from '#wallet/crypto/crypto-service';
import {
  KyvoDataStorageService,
  WalletDataStorageService,
  WalletDataStorageV2Service,
} from '#wallet/stores/store-services';
import type { ChainAddressInfo } from '#wallet/stores/wallet-records';
import { rootInjector } from '#wallet/testing/root-injector';
import { AddressCheck } from './address-check';
import { AssetRefresh, mergeAssets } from './asset-refresh';
import { WalletService, type ImportedWallet } from './wallet-service';

/**
 * The phrase is shared by the identity and by `imported`. An import that keeps it leads to an
 * address that the identity already has, so tests that need a further wallet pass another
 * `importPhrase`.
 */
const mnemonic = 'test test test test test test test test test test test junk';
const identity = { name: 'me', mnemonic, password: 'secret', passwordTips: '' };

const imported: ImportedWallet = {
  name: 'second',
  chain: CHAIN_NAME.Caltris,
  symbol: 'CLQ',
  coinId: '',
  notMainWalletKey: 'Caltris-CLQTEST',
  importPhrase: mnemonic,
  importType: 'mnemonic',
  password: 'p',
};

/** Waits for work that the app does by itself, which takes a busy machine a while. */
const until = (check: () => unknown) => vi.waitFor(check, 15_000);

/** The wallet server's answers to requests for an address's assets, and for one balance. Others get null. */
let answer: () => Promise<unknown>;
/**
 * Has no default: a test must set it before a refresh gets an empty asset list, because the app
 * then asks for each balance.
 */
let balanceOf: (assetType: string) => unknown;
const ask = async (path: string, query?: { assetType: string }) => {
  // The balance is looked up at the time of the request, so a test can change it between two
  // refreshes. If it is undefined, the server doesn't know the balance, which is not the same as a
  // balance of 0.
  if (path.endsWith('/address/balance')) return { amount: balanceOf(query!.assetType) };
  return path.endsWith('/address/asset') ? answer() : null;
};
const server = { APP_URL: (path: string) => path, get: ask, post: ask };

/** Starts the app's services, without the given chains. */
function start(needRemoveChain: string[] = [], ...providers: Provider[]) {
  // Each call builds its own injector, so nothing in the services' memory passes from one start to
  // the next. What a second start knows, it has read from the database.
  const services = rootInjector(
    { provide: Environment, useValue: new AppEnvironment('test') },
    { provide: WalletFetchService, useValue: server },
    { provide: CHAIN_SERVICE_EXPANSION_TOOLS, useValue: { needRemoveChain } },
    ...providers,
  );
  return {
    wallet: services.get(WalletService),
    check: services.get(AddressCheck),
    chains: services.get(ChainService),
    wallets: services.get(WalletDataStorageService),
    authorisations: services.get(KyvoDataStorageService),
    otherWallets: services.get(WalletDataStorageV2Service),
  };
}

/** The number of chains on which an identity has a wallet. */
const served = allChains.filter((chain) => chainTable[chain].registry === 'both').length;
/**
 * Without these four chains, the internal chains that remain share one address. The tests of
 * authorisations rely on this, and also on each of the four being counted in `served`.
 */
const OUTSIDE_AND_MORE = [CHAIN_NAME.Tron, CHAIN_NAME.Ethereum, CHAIN_NAME.Binance, CHAIN_NAME.Virelle];

// A new factory gives each test an empty database. The device's id is the key under which
// authorisations are stored, so a test that changes it acts as if the data had moved to another
// device.
beforeEach(() => {
  globalThis.indexedDB = new IDBFactory();
  answer = async () => null;
  vi.spyOn(DevicePlugin, 'uuid').mockResolvedValue('device');
});

describe('the identity wallet', () => {
  // The information is requested before the wallet exists, and the promise must stay open until
  // the creation has stored everything. A value published too early would lack chains here.
  it('is published once it is stored, with a wallet and an authorisation on every chain', async () => {
    const { wallet, wallets, authorisations } = start();
    const waiting = wallet.getMainWalletInfo();
    await wallet.createMainWallet(identity, true);
    const { chainList, lastWalletActivate, skipBackup } = await waiting;
    expect([chainList.length, lastWalletActivate.chain, skipBackup]).toEqual([served, 'Pellor Chain', true]);
    expect(chainList.find(({ chain }) => chain === CHAIN_NAME.Binance)?.name).toBe('BSC');
    const { authInfos, dirty } = (await authorisations.getAuthorized('device'))!;
    // The internal chains share one address and its authorisation.
    expect([authInfos.map(({ chainId }) => chainId).sort(), dirty]).toEqual([
      ['BSC', 'ETH', 'LSK', 'TRON'],
      true,
    ]);
    const infos = await wallets.getAllChainAddressInfoList();
    expect(infos.every(({ privateKey, assets }) => privateKey && assets.length === 1)).toBe(true);

    // The identity must be signed out before another can be created. The next start then reads the
    // same list from the database, in the same order.
    await expect(wallet.createMainWallet(identity)).rejects.toThrow('exit the existing identity wallet');
    const again = start().wallet;
    expect((await again.getMainWalletInfo()).chainList).toEqual(chainList);
  });

  // Both windows may find the database without an identity, but only one creation may succeed. The
  // authorisations must then belong to the winner: if the loser could still write its own, the
  // device would have signatures for an address that no stored wallet has.
  it('has its own authorisations, even if two windows create wallets at the same time', async () => {
    const windows = [start(OUTSIDE_AND_MORE), start(OUTSIDE_AND_MORE)];
    const phrases = [mnemonic, 'legal winner thank year wave sausage worth useful legal winner thank yellow'];
    const creations = windows.map(({ wallet }, i) =>
      wallet.createMainWallet({ ...identity, mnemonic: phrases[i]! }),
    );
    const results = await Promise.allSettled(creations);
    expect(results.map(({ status }) => status).sort()).toEqual(['fulfilled', 'rejected']);
    const [{ authorisations, wallets }] = windows;
    // A missing record becomes an empty list, which fails the comparison below instead of passing
    // unnoticed. The set is needed because several entries may name the same address.
    const { authInfos = [] } = (await authorisations.getAuthorized('device')) ?? {};
    const [{ address: own }] = await wallets.getAllChainMainWallet();
    expect(new Set(authInfos.map(({ address }) => address))).toEqual(new Set([own]));
  });

  // The active wallet belongs to a window, not to the database. The first window reads its data
  // again after the second one has chosen the import, and must still show Pellor.
  it('stays the active one in a window if another window chooses another wallet, or deletes one', async () => {
    const { wallet: first } = start(OUTSIDE_AND_MORE);
    await first.createMainWallet(identity);
    const { wallet: second, wallets } = start(OUTSIDE_AND_MORE);
    const address = await second.createNotMainWallet('Caltris-CLQTEST', {
      ...imported,
      importPhrase: 'another',
    });
    const chosen = (await wallets.getNotMainWallet('Caltris-CLQTEST', address))!;
    await second.activate(chosen);
    await first.upDateMainWalleter();
    const shown = first.lastWalletActivate_subject;
    expect(shown.value).toMatchObject({ chain: CHAIN_NAME.Pellor });
    expect(second.lastWalletActivate_subject.value).toMatchObject({ address });

    await second.deleteNotMainWallet('Caltris-CLQTEST', address);
    // The other window has deleted the record in the meantime. The refusal must come before the
    // wallet is published, or the page would show an address whose key is gone.
    await expect(first.activate(chosen)).rejects.toThrow('is not fond');
    expect(shown.value).toMatchObject({ chain: CHAIN_NAME.Pellor });
  });

  // Secrets are needed to sign and to export, but not to show a list or balances. The spy sits on
  // the prototype and so sees each instance of the service. It is set only after the wallets
  // exist, and restored at the end, because later tests have to decrypt.
  it('is started, shown and kept up to date without decrypting a secret', async () => {
    const before = start(OUTSIDE_AND_MORE).wallet;
    await before.createMainWallet(identity);
    await before.createNotMainWallet('Caltris-CLQTEST', { ...imported, importPhrase: 'another' });
    const decrypt = vi.spyOn(CryptoService.prototype, 'decryptBinary');
    const { wallet, wallets, chains } = start(OUTSIDE_AND_MORE);
    expect(await wallets.getPublicNotMainWalletList()).toMatchObject([
      [{ name: 'second', importPhrase: '' }],
    ]);
    await wallet.getMainWalletInfo();
    await wallet.getActivateWalletAssets();
    await chains.stopCompletion();
    expect(decrypt).not.toHaveBeenCalled();
    decrypt.mockRestore();
  });

  // The first start knows only internal chains. The second one finds the identity without wallets
  // on the others and adds them by itself, from the stored phrase, which is why the test has to
  // wait. The four authorisations are one for the shared internal address and one for each of the
  // three outside chains.
  it('gets a wallet on a chain that was added later', async () => {
    await start(OUTSIDE_AND_MORE).wallet.createMainWallet(identity);
    const { wallets, authorisations } = start();
    await until(async () => expect(await wallets.getAllChainMainWallet()).toHaveLength(served));
    const tron = (await wallets.getChainWallet('Tron'))!;
    expect(await wallets.getChainAddressInfo(tron.addressKey)).toMatchObject({
      mnemonic,
      address: tron.address,
      assets: [{ assetType: 'TRX', decimals: 6 }],
    });
    // The operator refuses orders from an address without an authorisation.
    await until(async () =>
      expect((await authorisations.getAuthorized('device'))?.authInfos).toHaveLength(4),
    );
  });

  // Ethereum and Binance give the same address. A search for missing authorisations that compared
  // addresses alone would take Binance for done because Ethereum has an entry, so the chain has to
  // count, too.
  it('is authorised for a chain that was added later, even if it shares its address with another chain', async () => {
    await start([CHAIN_NAME.Binance]).wallet.createMainWallet(identity);
    // The app is closed, or its code cannot be loaded, before the new address is authorised.
    const cut = vi.spyOn(BinanceChainService.prototype, 'getChainAuthInfo');
    cut.mockRejectedValue(new CodeUnavailableError('offline'));
    start();
    // The failing start must have reached the signing before the mock is removed. Otherwise it
    // could still sign with the real method, and the last start would have nothing left to repair.
    await until(() => expect(cut).toHaveBeenCalled());
    cut.mockRestore();
    const { authorisations } = start();
    await until(async () => {
      const { authInfos = [] } = (await authorisations.getAuthorized('device')) ?? {};
      expect(authInfos.map(({ chainId }) => chainId)).toContain('BSC');
    });
  });

  // Only Ethereum's signing fails, while the other chains could be signed. Nothing may be stored
  // even so: a partial list could later be taken for a complete one. Once the code loads again,
  // the same call has to give the whole list, with one entry for each served chain.
  it('gets all authorisations or none if the signing code cannot be loaded', async () => {
    const before = start();
    await before.wallet.createMainWallet(identity);
    vi.mocked(DevicePlugin.uuid).mockResolvedValue('another');
    const offline = vi.spyOn(EthereumChainService.prototype, 'getChainAuthInfo');
    offline.mockRejectedValue(new CodeUnavailableError('offline'));
    const { chains, authorisations } = start();
    await expect(chains.generateAuthorizedInfo()).rejects.toThrow('could not be loaded');
    expect(await authorisations.getAuthorized('another')).toBeUndefined();
    offline.mockRestore();
    await chains.generateAuthorizedInfo();
    expect((await authorisations.getAuthorized('another'))?.authInfos).toHaveLength(served);
  });

  it('gets new authorisations on another device, except for addresses without a usable key', async () => {
    const before = start(OUTSIDE_AND_MORE);
    await before.wallet.createMainWallet(identity);
    const [info] = await before.wallets.getAllChainAddressInfoList();
    // Three records test which addresses are signed for. This one has neither a phrase nor a key
    // that can be read, so it gets no authorisation, and must not keep the others from getting
    // theirs. The next one lacks only its key, which can be made again from the phrase.
    const broken = { ...info, addressKey: 'Caltris-x', mnemonic: '', privateKey: 'no key' };
    await before.wallets.saveChainAddressInfo('Caltris-x', broken);
    const lost = { ...info, addressKey: 'Caltris-y', privateKey: '' };
    await before.wallets.saveChainAddressInfo('Caltris-y', lost);
    const listed = [broken, lost].map(({ addressKey }) => ({ ...imported, address: addressKey, addressKey }));
    // Listing the two as imported makes them wallets of the user. The record `Caltris-z` below is
    // in no list, so it must not be counted although its key is usable.
    await before.wallets.saveNotMainWallet('Caltris-CLQTEST', listed);
    // A record that an interrupted import has left.
    await before.wallets.saveChainAddressInfo('Caltris-z', { ...info, addressKey: 'Caltris-z' });

    vi.mocked(DevicePlugin.uuid).mockResolvedValue('another');
    const { authorisations, wallets } = start([...OUTSIDE_AND_MORE, CHAIN_NAME.Dunmore]);
    // Dunmore is left out only in this start, so its record exists but has no chain service. Of
    // the `served` chains, the four of the constant and Dunmore are subtracted, and the import
    // with the restored key adds one.
    await until(async () => expect(await authorisations.getAllAuthorized()).toHaveLength(1));
    // The addresses on the remaining chains, and the one whose key was restored.
    const left = served - OUTSIDE_AND_MORE.length - 1;
    await until(async () =>
      expect((await authorisations.getAuthorized('another'))?.authInfos).toHaveLength(left + 1),
    );
    expect((await wallets.getChainAddressInfo('Caltris-y')).privateKey).toBe(info.privateKey);
  });

  // Two pieces of work are held open across the sign-out: a refresh whose answer is kept back, and
  // an import that waits 200 ms for the device's id. Whatever they do afterwards, no record,
  // authorisation or balance may come back.
  it('leaves nothing behind after a sign-out, even if a refresh and an import were running', async () => {
    const { wallet, wallets, authorisations, chains, otherWallets } = start(OUTSIDE_AND_MORE);
    await wallet.createMainWallet(identity);
    let reply!: (value: unknown) => void;
    answer = () => new Promise((resolve) => (reply = resolve));
    const refreshed = wallet.getActivateWalletAssets();
    // The server must have received the request before the sign-out. Otherwise the refresh might
    // not have started, and the late answer below would test nothing.
    await until(() => expect(reply).toBeTruthy());
    vi.mocked(DevicePlugin.uuid).mockImplementationOnce(() => sleep(200, () => 'device'));
    const added = wallet.createNotMainWallet('Caltris-CLQTEST', { ...imported, importPhrase: 'another' });
    const others = {
      mainWalletId: 'x',
      importType: 'mnemonic',
      importPhrase: mnemonic,
      addressKeyList: [],
    } as const;
    await otherWallets.saveMainWalletInfo(others);
    await wallet.mainWalletSignOut();
    await added;
    expect(await otherWallets.getAllMainWalletInfo()).toEqual([]);
    const { magic, symbol } = chains.getChainService(CHAIN_NAME.Pellor).config;
    // The answer arrives after the sign-out. The refresh still holds the old session, which
    // `clear` has replaced, so the 5 coins must not be published.
    reply({ assets: { [magic]: { [symbol]: { assetType: symbol, assetNumber: '5' } } } });
    await refreshed;
    expect(await wallets.getAllChainAddressInfoList()).toEqual([]);
    expect(await authorisations.getAllAuthorized()).toEqual([]);
    expect(chains.getChainBalanceSubject(CHAIN_NAME.Pellor).value).toEqual({});
    // A new identity can be created at once, which shows that neither the old wallet nor the
    // interrupted import blocks it.
    await wallet.createMainWallet(identity);
    expect((await wallet.getMainWalletInfo()).name).toBe('me');
  });
});

it("shows the chain's answer to the latest request, unless the amount is impossible", async () => {
  const { wallet, wallets, chains } = start(OUTSIDE_AND_MORE);
  await wallet.createMainWallet(identity);
  const { addressKey, address, chain, symbol } = (await wallets.getChainWallet(CHAIN_NAME.Pellor))!;
  const { magic } = chains.getChainService(CHAIN_NAME.Pellor).config;
  // Each request leaves its reply function here, so the test decides in which order the server
  // answers.
  const replies: ((assetNumber: string) => void)[] = [];
  const assetsOf = (assetNumber: string) => ({ [magic]: { any: { assetType: symbol, assetNumber } } });
  answer = () => new Promise((resolve) => replies.push((amount) => resolve({ assets: assetsOf(amount) })));

  const refreshes: Promise<void>[] = [];
  for (const questions of [1, 2, 3, 4]) {
    refreshes.push(wallet.getActivateWalletAssets());
    // The next refresh starts only after this request has arrived. So the position in `replies` is
    // the same as in `refreshes`, and the rows below can name a question by its index.
    await until(() => expect(replies).toHaveLength(questions));
  }
  // The second question is answered first and sets 5. The first one's 9 is then older and is
  // dropped. The impossible amount for the third is refused, but is no sign of outdated balances,
  // because a fourth question is still open. Only the failure of that last one sets the flag, and
  // the 5 stays throughout.
  for (const [question, amount, isOutdated] of [
    [1, '5', false],
    [0, '9', false],
    [2, '9'.repeat(100), false], // an amount of a million digits would freeze every later start
    [3, 'NaN', true],
  ] as const) {
    replies[question](amount);
    await refreshes[question];
    const { assets } = await wallets.getChainAddressInfo(addressKey);
    const shown = chains.getChainBalanceSubject(chain).value[address][symbol];
    expect([assets[0].amount, shown, wallet.isOutdated()]).toEqual(['5', '5', isOutdated]);
  }
  // The failure says nothing about another wallet.
  await wallet.activate((await wallets.getChainWallet(CHAIN_NAME.Ravelin))!);
  expect(wallet.isOutdated()).toBe(false);
});

// Each row has the second reply, the single balances that the server then gives, and the amounts
// to be shown. Before it, the address held 5 PWZ and 7 ZUSK. If both balances are 0, PWZ stays
// with 0 as the main asset, and ZUSK is removed. If one of them is not 0, as in `PWZ: '5', ZUSK:
// '0'`, the whole reply is uncertain and both old amounts stay. A balance that is missing counts
// as the last known one.
it.each([
  ['an empty address', { assets: {} }, { PWZ: '0', ZUSK: '0' }, { PWZ: '0' }],
  ['a server that is behind', { assets: {} }, { PWZ: '5', ZUSK: '0' }, { PWZ: '5', ZUSK: '7' }],
  ['a server that forgets a token', { assets: {} }, { PWZ: '0', ZUSK: '7' }, { PWZ: '5', ZUSK: '7' }],
  ['a server that knows no balance', { assets: {} }, {}, { PWZ: '5', ZUSK: '7' }],
  ['a server that knows no assets', {}, { PWZ: '0', ZUSK: '0' }, { PWZ: '5', ZUSK: '7' }],
  ['an empty address that the server forgets', null, { PWZ: '0', ZUSK: '0' }, { PWZ: '0' }],
  ['a server that is behind and sends null', null, { PWZ: '5', ZUSK: '0' }, { PWZ: '5', ZUSK: '7' }],
  ['a server that does not know the address yet', { success: true }, {}, { PWZ: '5', ZUSK: '7' }],
])(
  'shows 0 only when the chain confirms it: %s',
  async (_, reply, balances: Record<string, string>, shown) => {
    const { wallet, wallets, chains } = start(OUTSIDE_AND_MORE);
    await wallet.createMainWallet(identity);
    const { addressKey, address, chain } = (await wallets.getChainWallet(CHAIN_NAME.Pellor))!;
    const { magic } = chains.getChainService(CHAIN_NAME.Pellor).config;
    const held = Object.entries({ PWZ: '5', ZUSK: '7' }).map(([assetType, assetNumber]) => {
      return { assetType, assetNumber };
    });
    answer = async () => ({ assets: { [magic]: held } });
    await wallet.getActivateWalletAssets();
    answer = async () => reply;
    // Set together with the second reply. The first reply lists assets, so no single balance is
    // asked for until now.
    balanceOf = (assetType) => balances[assetType];
    await wallet.getActivateWalletAssets();
    const { assets } = await wallets.getChainAddressInfo(addressKey);
    expect(Object.fromEntries(assets.map(({ assetType, amount }) => [assetType, amount]))).toEqual(shown);
    expect(chains.getChainBalanceSubject(chain).value[address]).toEqual(shown);
  },
);

// The address has no stored amount yet. The main asset is still asked for, and without an answer
// its amount counts as 0, so the total is certain and 0 is shown. For an address with known
// amounts, the same silence would keep those.
it.each([null, { success: true }, { assets: {} }])(
  'shows 0 for a new address if the server answers %j',
  async (reply) => {
    const { wallet, wallets, chains } = start(OUTSIDE_AND_MORE);
    await wallet.createMainWallet(identity);
    const { address, chain } = (await wallets.getChainWallet(CHAIN_NAME.Pellor))!;
    answer = async () => reply;
    balanceOf = () => undefined;
    await wallet.getActivateWalletAssets();
    const shown = chains.getChainBalanceSubject(chain).value[address];
    expect([shown, wallet.isOutdated()]).toEqual([{ PWZ: '0' }, false]);
  },
);

it('asks for the balances again half a minute after the database could not be read', async () => {
  const { wallet, wallets } = start(OUTSIDE_AND_MORE);
  await wallet.createMainWallet(identity);
  const questions = vi.fn(async () => ({ assets: {} }));
  answer = questions;
  balanceOf = () => '0';
  // Only the first read fails, and it comes before the chain is asked. That is why the flag is set
  // while the server has had no question.
  vi.spyOn(wallets, 'getPublicAddressInfo').mockRejectedValueOnce(new Error('disk error'));
  // Only `setTimeout` is faked, so the half minute passes at once while the other timers, on which
  // the database may depend, go on. The real one is put back even if an assertion fails.
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  try {
    await wallet.getActivateWalletAssets();
    expect([wallet.isOutdated(), questions.mock.calls.length]).toEqual([true, 0]);
    await vi.advanceTimersByTimeAsync(30_000);
  } finally {
    vi.useRealTimers();
  }
  // Advancing the time only starts the second refresh. Its reads and its request end later, so the
  // result is awaited with real timers.
  await until(() => expect([wallet.isOutdated(), questions.mock.calls.length]).toEqual([false, 1]));
});

// Goes through the ways in which a stored address can differ from its key: first changes to the
// wallet's entry alone, then changes to the record with the secrets, and at last a start without
// the chains' code, where nothing can be compared and no address may be accused.
it("finds an address that a thief has put in place of the wallet's own", async () => {
  // `run` waits for an idle moment before each wallet. With this stub, a requested idle callback
  // comes with the next timer.
  vi.stubGlobal('requestIdleCallback', (callback: () => void) => setTimeout(callback));
  const before = start();
  await before.wallet.createMainWallet(identity);
  await before.wallet.createNotMainWallet('Caltris-CLQTEST', { ...imported, importPhrase: 'another' });
  // This address has a record, but under Binance. The last row of the loop below uses it on
  // Ethereum, where the key `Ethereum-…` leads to no record, so a key held on one chain doesn't
  // vouch for an address on another.
  const onBinance = await before.wallet.createNotMainWallet('Binance-BNB', {
    ...imported,
    chain: CHAIN_NAME.Binance,
    notMainWalletKey: 'Binance-BNB',
    importPhrase: 'ab'.repeat(32),
    importType: 'privateKey',
  });
  const stored = (await before.wallets.getChainWallet(CHAIN_NAME.Ethereum))!;
  const address = `0x${'12'.repeat(20)}`;

  const addressKey = `Ethereum-${address}`;
  // The second and third rows fail because `addressKey` isn't made of the chain and the address.
  // In the last two it is, but no record exists under it.
  for (const [wallet, isForeign] of [
    [stored, false],
    [{ ...stored, address }, true],
    [{ ...stored, address, addressKey: null as unknown as string }, true],
    [{ ...stored, address, addressKey }, true], // without a record
    [{ ...stored, address: onBinance, addressKey: `Ethereum-${onBinance}` }, true],
  ] as const) {
    await before.wallets.saveChainWallet(CHAIN_NAME.Ethereum, wallet);
    // A new start has no earlier results, so each row is judged by itself. `confirm` comes first
    // because it must work without `run`.
    const check = start([]).check;
    expect(await check.confirm(wallet)).toBe(!isForeign);
    await check.run();
    const shown = [
      ...(await before.wallets.getAllChainMainWallet()),
      ...(await before.wallets.getPublicNotMainWalletList()).flat(),
    ];
    // `run` has covered the identity's wallets and the imports, and may accuse only the changed
    // one. This also shows that its findings don't spread to Binance, where the same address is
    // genuine.
    expect(shown.filter((one) => check.isForeign(one))).toEqual(isForeign ? [wallet] : []);
  }

  // A thief can also damage the key, which is noticed, or delete it: then the phrase still proves the genuine address.
  const database = await openDB('wallet-idb');
  const record = await database.get('chainAddress', stored.addressKey);
  // The clone has its own bytes, so the flipped bit doesn't reach `record`, which is put back
  // later.
  const damaged = structuredClone(record);
  damaged.privateKey.data[0] ^= 1;
  for (const [spoilt, isKnown] of [
    [damaged, false],
    [{ ...record, privateKey: '' }, true],
  ]) {
    await database.put('chainAddress', spoilt, stored.addressKey);
    // The changed address fails in both rows because its `addressKey` is still the genuine one.
    // For the genuine address the rows differ: a damaged key fails the check, while an empty one
    // leaves the phrase to prove it.
    const answers = [await before.check.confirm({ ...stored, address }), await before.check.confirm(stored)];
    expect(answers).toEqual([false, isKnown]);
  }
  await database.put('chainAddress', record, stored.addressKey);
  const privateKey = `0x${'cd'.repeat(32)}`;
  const addressOfThief = await before.chains.getChainAddressByPrivateKey(privateKey, CHAIN_NAME.Ethereum);
  // In these rows, `addressKey` fits the address and a record exists, so the secrets have to
  // decide. A copied record gives the genuine address instead of the replaced one. A malformed one
  // counts as failed. A foreign key without a phrase does fit its address, but lacks the
  // identity's phrase. With a copy of that phrase, the address is made from the phrase and
  // differs.
  for (const [forged, replaced = address] of [
    [record],
    [{ ...record, assets: null }],
    [{ ...record, privateKey: { tag: null } }],
    [{ ...record, mnemonic: '', privateKey }, addressOfThief],
    [{ ...record, privateKey }, addressOfThief], // with a copy of the encrypted phrase
  ] as const) {
    const wallet = { ...stored, address: replaced, addressKey: `Ethereum-${replaced}` };
    await before.wallets.saveChainWallet(CHAIN_NAME.Ethereum, wallet);
    await database.put('chainAddress', forged, wallet.addressKey);
    expect(await before.check.confirm(wallet)).toBe(false);
    // The forged wallet is also refused beside the genuine one: as the active wallet, which is a copy, or as a second
    // wallet of the chain, even if it is listed as imported, too.
    await before.wallets.saveChainWallet(CHAIN_NAME.Ethereum, stored);
    // The wallet is now in neither list. It still counts as the identity's, because only a wallet
    // that is listed solely as imported is excused from having the identity's phrase.
    expect(await before.check.confirm(wallet)).toBe(false);
    // The entry goes to the second place of the chain, so the genuine one stays in the first. All
    // that the row has written is deleted below, or it would change the result of the next row.
    await before.wallets.saveChainWallet(CHAIN_NAME.Ethereum, wallet, 1);
    await database.put('notMainWallet', [wallet], 'Ethereum-ETH');
    expect(await before.check.confirm(wallet)).toBe(false);
    await database.delete('notMainWallet', 'Ethereum-ETH');
    await database.delete('chainWallet', 'Ethereum-1');
    await database.delete('chainAddress', wallet.addressKey);
  }
  database.close();

  // Without a network, the code that makes addresses may be missing, which says nothing about the addresses.
  await before.wallets.saveChainWallet(CHAIN_NAME.Ethereum, stored);
  const offline = () => Promise.reject(new TypeError('Failed to fetch dynamically imported module'));
  // `doMock` acts on imports that come after it, so the mocks are set before the new start. The
  // older services may have loaded the code already and would not show the failure.
  vi.doMock('#chains/outside/index', offline);
  vi.doMock('#chains/internal/internal-chain-service', offline);
  const { check, wallets } = start([]);
  await check.run();
  vi.doUnmock('#chains/outside/index');
  vi.doUnmock('#chains/internal/internal-chain-service');
  const shown = await wallets.getAllChainMainWallet();
  expect(shown.filter((one) => check.isForeign(one))).toEqual([]);
});

describe('an import', () => {
  // A failed save of the authorisations doesn't undo the identity. The next import must then sign
  // for the identity's address as well as for its own, or the first one would stay without an
  // authorisation.
  it("also signs the identity's authorisations if they could not be stored", async () => {
    const { wallet, authorisations } = start(OUTSIDE_AND_MORE);
    vi.spyOn(authorisations, 'saveAuthorized').mockRejectedValueOnce(new Error('disk full'));
    await wallet.createMainWallet(identity);
    const address = await wallet.createNotMainWallet('Caltris-CLQTEST', {
      ...imported,
      importPhrase: 'another',
    });
    const { authInfos } = (await authorisations.getAuthorized('device'))!;
    const { chainList } = await wallet.getMainWalletInfo();
    expect(authInfos.map((info) => info.address)).toEqual(
      expect.arrayContaining([chainList[0].address, address]),
    );
  });

  // The same address is refused whether it belongs to the identity or to an earlier import. A
  // failed import must not count as such: if it left the wallet listed, the repetition would be
  // refused as a duplicate.
  it('is refused for a known address, and can be repeated after a failure', async () => {
    const { wallet, wallets, authorisations } = start(OUTSIDE_AND_MORE);
    await wallet.createMainWallet(identity);
    const add = (importPhrase: string) =>
      wallet.createNotMainWallet('Caltris-CLQTEST', { ...imported, importPhrase });
    await expect(add(mnemonic)).rejects.toThrow('The Address already exists');

    const append = vi.spyOn(authorisations, 'appendAuthorized').mockRejectedValueOnce(new Error('disk full'));
    await expect(add('another phrase')).rejects.toThrow('disk full');
    append.mockRestore();
    const address = await add('another phrase');
    await expect(add('another phrase')).rejects.toThrow('The Address already exists');
    expect(await wallets.getNotMainWallet('Caltris-CLQTEST', address)).toMatchObject({ name: 'second' });
  });
});

it('asks the chain again if the user has chosen a token during the request', async () => {
  const addressOf = (...tokens: string[]) => ({
    addressKey: 'key',
    chain: CHAIN_NAME.Ethereum,
    address: 'me',
    isCustomAssets: true,
    assets: ['ETH', ...tokens].map((assetType) => {
      return { assetType, decimals: 6, contractAddress: assetType === 'ETH' ? undefined : `0x${assetType}` };
    }),
  });
  // Reports the main asset and just those tokens whose contracts it is asked for: `0xUSDT` becomes
  // `USDT`, and the empty contract becomes `ETH`.
  const getAddressAssets = async (_address: string, contracts: readonly string[]) => ({
    assets: ['', ...contracts].map((contract) => ({ assetType: contract.slice(2) || 'ETH', amount: '5' })),
  });
  const chainInfo = { service: { getAddressAssets }, symbol: 'ETH', decimals: 18 };
  const wallets = {
    getPublicAddressInfo: async () => addressOf('USDT'),
    updateChainAddressAssetsInfo: async () => true,
  };
  const services = rootInjector(
    {
      provide: ChainService,
      useValue: { getChainInfo: () => chainInfo },
    },
    { provide: WalletDataStorageService, useValue: wallets },
  );
  // The refresh starts with ETH alone, but the record read after the answer has USDT, too. Its
  // contract was not in the request, so showing 0 for it would be wrong, and the refresh asks
  // again with the new list.
  const balances = await services.get(AssetRefresh).refresh(addressOf() as ChainAddressInfo);
  expect(balances).toEqual({ ETH: '5', USDT: '5' });
});

it('matches amounts to tokens by their contracts, and lists known tokens that a restored phrase has', async () => {
  const [usdt, usdc] = ['USDT', 'USDC'].map(
    (name) => knownTokensOf('Ethereum', 'dev').find(({ symbol }) => symbol === name)!.contract,
  );
  // `held` lists what the address has as name, contract and amount. The fake reports a token only
  // if its contract was asked for, so an amount in the result also proves that the request named
  // the contract.
  const refresh = async (isCustomAssets: boolean, listed: string[][], held: string[][]) => {
    const assets = [['ETH'], ...listed].map(([assetType, contractAddress]) => {
      return { assetType, contractAddress, decimals: 6 };
    });
    const info = { addressKey: 'key', chain: CHAIN_NAME.Ethereum, address: 'me', isCustomAssets, assets };
    const getAddressAssets = async (_address: string, contracts: readonly string[]) => ({
      assets: held
        .filter(([, contract]) => !contract || contracts.includes(contract))
        .map(([assetType, contractAddress, amount]) => ({ assetType, contractAddress, amount })),
    });
    const service = { getAddressAssets, config: { network: 'dev' } };
    const chains = {
      getChainInfo: () => ({ service, symbol: 'ETH', decimals: 18 }),
      getChainService: () => service,
    };
    const wallets = {
      getPublicAddressInfo: async () => info,
      updateChainAddressAssetsInfo: async () => true,
    };
    return rootInjector(
      { provide: ChainService, useValue: chains },
      { provide: WalletDataStorageService, useValue: wallets },
    )
      .get(AssetRefresh)
      .refresh(info as ChainAddressInfo);
  };
  const eth = ['ETH', '', '1'];
  // Two tokens are called USDT, and the false one comes first. If names were compared, the listed
  // USDT would show 77777 instead of 5.
  const renamed = [eth, ['USDT', '0xfun', '77777'], ['USDT', usdt!, '5']];
  expect(
    await refresh(
      true,
      [
        ['USDT', usdt!],
        ['FUN', '0xfun'],
      ],
      renamed,
    ),
  ).toEqual({
    ETH: '1',
    USDT: '5',
    FUN: '77777',
  });
  // Nothing but ETH is listed, yet known tokens are asked for, and USDT is added with its 5. USDC
  // is reported with 0 and is left out, so the list doesn't fill with empty tokens. If the user
  // has chosen the list, neither is asked for.
  const restored = [eth, ['USDT', usdt!, '5'], ['USDC', usdc!, '0']];
  expect(await refresh(false, [], restored)).toEqual({ ETH: '1', USDT: '5' });
  expect(await refresh(true, [], restored)).toEqual({ ETH: '1' });
});

// Each row has the listed contract, the added one and the one that must be left. On Ethereum,
// `0xAB` and `0xab` are the same contract, and the listed spelling stays. In each case a single
// ZUSK remains.
it.each([
  [CHAIN_NAME.Ethereum, '0xAB', '0xab', '0xAB'],
  [CHAIN_NAME.Ethereum, '0xAB', '0xcd', '0xcd'],
  [CHAIN_NAME.Pellor, undefined, '0xcd', undefined], // assets of internal chains have no contracts
])(
  'a new token on %s replaces a listed one of the same name if its contract is another',
  async (chain, known, added, left) => {
    const { wallet, wallets } = start();
    const tokenOf = (contractAddress?: string) => ({ assetType: 'ZUSK', decimals: 8, contractAddress });
    const shared = { addressKey: 'own', address: 'own', mnemonic: '', privateKey: '', publicKey: '' };
    await wallets.saveChainAddressInfo('own', { ...shared, chain, assets: [tokenOf(known)] });
    await wallet.listToken('own', tokenOf(added));
    const { assets } = await wallets.getPublicAddressInfo('own');
    expect(assets.map(({ contractAddress }) => contractAddress)).toEqual([left]);
  },
);

describe('reported assets', () => {
  const main = { symbol: 'CLQ', decimals: 8 };
  const stored = ['CLQ', 'OLD', 'QRV'].map((assetType) => ({ assetType, decimals: 8, amount: '1' }));
  // Each stored asset starts with 1 and each reported one has 7. So in the result, 7 comes from
  // the report, 0 means that the report lacks the asset, and a 1 would be an old amount that was
  // wrongly kept.
  const merge = (isCustomAssets: boolean, reported: string[]) => {
    const info = { assets: stored, isCustomAssets } as ChainAddressInfo;
    const report = reported.map((assetType) => ({ assetType, amount: '7' }));
    const { kept, gone } = mergeAssets(info, report, main);
    return [
      kept.map(({ assetType, amount }) => `${assetType} ${amount}`),
      gone.map(({ assetType }) => assetType),
    ];
  };

  // In the first row, CLQ is not reported but stays with 0 as the main asset, OLD goes, and NEW is
  // added. In the last row, the user's choice keeps OLD with 0 and shuts NEW out.
  it.each<[isCustom: boolean, reported: string[], kept: string[], gone: string[]]>([
    [false, ['QRV', 'NEW'], ['CLQ 0', 'QRV 7', 'NEW 7'], ['OLD']],
    [false, [], ['CLQ 0'], ['OLD', 'QRV']],
    [true, ['QRV', 'NEW'], ['CLQ 0', 'OLD 0', 'QRV 7'], []],
  ])('replace the stored ones, unless the user chose those (%s, %j)', (isCustom, reported, kept, gone) => {
    expect(merge(isCustom, reported)).toEqual([kept, gone]);
  });

  it("use the chain's decimals only if the report names none", () => {
    const info = { assets: [] } as unknown as ChainAddressInfo;
    // Without decimals, the asset takes the chain's 8. A reported 0 stays 0, because `??` replaces
    // only a missing value, but it is marked as a default like the first, since 0 may mean that
    // the server doesn't know. Only the 6 counts as known.
    const report = [undefined, 0, 6].map((decimals, i) => ({ assetType: `T${i}`, amount: '1', decimals }));
    const { kept } = mergeAssets(info, report, main);
    expect(kept.map(({ decimals, useDefaultDecimals }) => [decimals, useDefaultDecimals])).toEqual([
      [8, true],
      [0, true],
      [6, false],
    ]);
  });
});
