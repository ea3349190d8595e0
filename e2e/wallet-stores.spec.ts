/*
 * Tests the wallet and authorisation stores against real browser databases, through the helpers on
 * `window.stores`. The tests cover old records that are upgraded, two tabs that write together, an
 * import cut off halfway, and a lost encryption key. Pages of one test share a browser context and
 * so its databases, while loading a page again discards what its stores held in memory. Results
 * come from the stores' own methods and from `readRaw`, which shows what is really stored.
 */
import { expect, test, type Page } from '@playwright/test';
import { servePage } from './support/page-bundle';
import { readRaw } from './support/stored-values';
import type {} from './support/wallet-stores-page';

let site: Awaited<ReturnType<typeof servePage>>;
test.beforeAll(async () => void (site = await servePage('e2e/support/wallet-stores-page.ts')));
test.afterAll(() => site.close());

async function open(page: Page): Promise<Page> {
  await page.goto(site.url);
  await page.waitForFunction(() => 'stores' in window);
  return page;
}

const phrase = 'legal winner thank year wave sausage worth useful legal winner thank yellow';
/**
 * Each of these must be a value that the old records below contain. A secret added to the records
 * but not here would go unchecked.
 */
const secrets = [phrase, 'old password', 'imported key', 'imported password', 'private key', 'bearer token'];

/** Records as an earlier release stored them, with all secrets in plain text. */
function plainWallets(activeChain: string) {
  // The keys follow from the chain: 'Tron' gives `notMainWalletKey` 'Tron-X' and `addressKey`
  // 'Tron-A', the key of a row in `chainAddress`.
  const wallet = (chain: string) => ({
    name: chain,
    chain,
    symbol: 'X',
    notMainWalletKey: `${chain}-X`,
    address: 'A',
    addressKey: `${chain}-A`,
  });
  const imported = { ...wallet(activeChain), importPhrase: 'imported key', password: 'imported password' };
  const assets = ['TRX', 'USDT', 'USDC'].map((assetType) => ({ assetType, decimals: 6 }));
  const address = { ...wallet('Tron'), mnemonic: phrase, privateKey: 'private key', assets };
  return {
    walleter: {
      'main-Walleter': {
        name: 'me',
        mnemonic: phrase,
        password: 'old password',
        lastWalletActivate: imported,
      },
    },
    chainWallet: { 'Tron-0': wallet('Tron'), 'Orvane-0': wallet('Orvane') },
    notMainWallet: { [`${activeChain}-X`]: [imported] },
    chainAddress: {
      'Tron-A': address,
      'Tron-B': { ...address, isCustomAssets: true },
      'Orvane-A': { ...address, chain: 'Orvane' },
    },
  };
}

// The last item has one asset count for each address expected after the upgrade. Both cases start
// with three address rows: version 5 ends with two addresses, version 14 with three.
for (const [version, activeChain, assetCounts] of [
  [5, 'Tron', [1, 3]],
  // Orvane is a retired chain, so its imported wallet moves to the leading chain.
  [14, 'Orvane', [1, 3, 3]],
] as const) {
  test(`a database of version ${version} keeps its wallets and no plain secret`, async ({ page }) => {
    await open(page);
    const found = await page.evaluate(
      async ([version, rows]) => {
        const { stores } = window;
        // Both databases must be written before `start()`, so that the stores meet the old
        // versions when they open them.
        await stores.writeDatabase('wallet-idb', version, rows);
        const token = { deviceId: 'me', authInfos: [], dirty: false, token: 'bearer token' };
        await stores.writeDatabase('kyvo-idb', 8, { authorized: { me: token } });
        const { wallets, authorisations } = stores.start();
        const walleter = (await wallets.getWalleterInfo())!;
        const addresses = await wallets.getAllChainAddressInfoList();
        return {
          mnemonic: walleter.mnemonic,
          activeChain: walleter.lastWalletActivate.chain,
          checks: await Promise.all(
            ['old password', 'Old password'].map((typed) => wallets.verifyWalletPassword(walleter, typed)),
          ),
          privateKeys: addresses.map(({ privateKey }) => privateKey),
          assetCounts: addresses.map(({ assets }) => assets.length),
          chains: await wallets.getAllChainMainWalletKey(),
          token: (await authorisations.getAuthorized('me'))?.token,
        };
      },
      [version, plainWallets(activeChain)] as const,
    );
    // The expected private keys take their number from `assetCounts`: [1, 3] stands for two
    // addresses, each with its key still readable. The second password check differs from the
    // first by one capital letter and must fail.
    expect(found).toEqual({
      mnemonic: phrase,
      activeChain: 'Tron',
      checks: [true, false],
      privateKeys: assetCounts.map(() => 'private key'),
      assetCounts,
      chains: ['Tron-0'],
      token: 'bearer token',
    });
    const raw = await readRaw(page);
    // Proves that `readRaw` sees the wallet record. Without this, an empty result would pass the
    // search for secrets below.
    expect(raw).toContain('"name":"me"');
    expect(secrets.filter((secret) => raw.includes(secret))).toEqual([]);
  });
}

test('two tabs that start and write at once lose no wallet', async ({ page, context }) => {
  const tabs = await Promise.all([open(page), open(await context.newPage())]);
  // Gives '0-0' to '0-7' for the first tab and '1-0' to '1-7' for the second. All 16 wallets go
  // into the one list 'Tron-TRX', so a tab that wrote back an outdated copy of the list would drop
  // entries of the other.
  const names = [0, 1].map((tab) => Array.from({ length: 8 }, (_, i) => `${tab}-${i}`));
  await Promise.all(
    tabs.map((tab, t) =>
      tab.evaluate(async (names) => {
        const { start, importedWallet } = window.stores;
        const { wallets } = start();
        await Promise.all(
          names.map((name) => wallets.updateNotMainWallet('Tron-TRX', importedWallet(name).entry)),
        );
      }, names[t]),
    ),
  );
  const phrases = await page.evaluate(async () => {
    const list = await window.stores.start().wallets.getNotMainWalletListById('Tron-TRX');
    return list.map(({ importPhrase }) => importPhrase);
  });
  // Writes finish in no fixed order, hence the sort. It is a text sort, which matches `names`
  // while the numbers have one digit: with more than ten names, '0-10' would come before '0-2'.
  expect(phrases.sort()).toEqual(names.flat().map((name) => `key of ${name}`));
});

test('an interrupted import can be repeated', async ({ page, context }) => {
  const cutOff = await open(await context.newPage());
  await cutOff.evaluate(async () => {
    const { start, importedWallet, saveAuthorizedAddress } = window.stores;
    const { wallets, authorisations } = start();
    // The outer promise resolves when the signature is asked for, and the signature itself never
    // comes. That holds the import at this point until the page is closed, so its own promise must
    // not be awaited.
    await new Promise((stopped) => {
      const neverSigned = () => new Promise<never>(() => stopped(undefined));
      void saveAuthorizedAddress(wallets, authorisations, importedWallet('T1').info, 'phone', neverSigned);
    });
  });
  await cutOff.close();

  await open(page);
  const stored = await page.evaluate(async () => {
    const { start, importedWallet, saveAuthorizedAddress } = window.stores;
    const { wallets, authorisations } = start();
    const { info, entry } = importedWallet('T1');
    const listedBefore = await wallets.getNotMainWalletListById('Tron-TRX');
    const sign = async () => ({ chainId: 'TRON', address: 'T1', signature: 'signed' });
    await saveAuthorizedAddress(wallets, authorisations, info, 'phone', sign);
    await wallets.updateNotMainWallet('Tron-TRX', entry);
    return {
      listedBefore: listedBefore.length,
      listed: (await wallets.getNotMainWalletListById('Tron-TRX')).length,
      privateKey: (await wallets.getChainAddressInfo('Tron-T1')).privateKey,
      authorised: (await authorisations.getAuthorized('phone'))?.authInfos.length,
    };
  });
  // No wallet is listed after the first attempt, and the second leaves one list entry and one
  // authorisation, so repeating the import adds no duplicates.
  expect(stored).toEqual({ listedBefore: 0, listed: 1, privateKey: 'key of T1', authorised: 1 });
});

test('reports a lost data key, and never replaces it while wallets depend on it', async ({ page }) => {
  await open(page);
  await page.evaluate(async () => {
    const { start, importedWallet, deleteDB } = window.stores;
    await start().wallets.saveChainAddressInfo('Tron-T1', importedWallet('T1').info);
    await deleteDB('secure-keys');
  });
  const before = await readRaw(page);

  await open(page);
  const attempts = await page.evaluate(async () => {
    const { wallets } = window.stores.start();
    const { info } = window.stores.importedWallet('T2');
    // Turns either outcome into a string that can leave the page. An attempt that succeeds gives
    // its value as text, which does not match the expected error name.
    const errorOf = (attempt: Promise<unknown>) => attempt.then(String, (error: Error) => error.name);
    return [
      await errorOf(wallets.getChainAddressInfo('Tron-T1')),
      await errorOf(wallets.saveChainAddressInfo('Tron-T2', info)),
    ];
  });
  expect(attempts).toEqual(['SecretsLostError', 'SecretsLostError']);
  // The refused save must leave storage exactly as it was, including the record that can no longer
  // be read.
  expect(await readRaw(page)).toBe(before);

  const restored = await page.evaluate(async () => {
    const { wallets } = window.stores.start();
    // Once no record depends on the lost key, saving works again.
    await wallets.clearAll();
    await wallets.saveChainAddressInfo('Tron-T2', window.stores.importedWallet('T2').info);
    return (await wallets.getChainAddressInfo('Tron-T2')).privateKey;
  });
  expect(restored).toBe('key of T2');
});
