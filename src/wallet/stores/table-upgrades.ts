/*
 * Brings stored wallet records up to date after the database version has risen.
 * `WalletDataStorage` calls `upgradeTables` at its start, and keeps the old version number until
 * the call succeeds, so a failed run starts again from the first step. Imported wallets of retired
 * chains are first copied to the leading chain, and only then are the records of retired chains
 * deleted.
 */
import { LEADING_CHAIN, RETIRED_CHAIN, rowOf } from '#chains/vocabulary/chain-names';
import type { Database } from './database';
import type { ChainAddressInfo, ChainWallet, NotMainWallet } from './wallet-records';

/** Upgrades the tables of wallets from an older version. Each step can be repeated. */
export async function upgradeTables(database: Database, oldVersion: number): Promise<void> {
  if (oldVersion < 6) await dropUnchosenAssets(database);
  // Must run before the loop below, which deletes the lists and address records that this step
  // reads.
  await moveImportedToLeadingChain(database);
  for (const name of ['chainWallet', 'notMainWallet', 'chainAddress', 'chainAddressBook']) {
    const table = database.table<{ chain: string } | { chain: string }[]>(name);
    for (const key of await table.keys()) {
      const record = await table.get(key);
      // A list of imported wallets is judged by its first wallet. An empty list gives undefined,
      // which doesn't count as retired, so it stays.
      if (isRetired(Array.isArray(record) ? record[0] : record)) await table.delete(key);
    }
  }
}

export const isRetired = (record: { chain: string } | undefined): boolean =>
  record !== undefined && Object.values<string>(RETIRED_CHAIN).includes(record.chain);

async function dropUnchosenAssets(database: Database): Promise<void> {
  const addresses = database.table<ChainAddressInfo>('chainAddress');
  for (const key of await addresses.keys()) {
    await addresses.update(key, (stored) =>
      stored && !stored.isCustomAssets ? { ...stored, assets: stored.assets.slice(0, 1) } : undefined,
    );
  }
}

/**
 * Moves imported wallets of retired chains to the leading chain, where they have the same address: their phrases may
 * be stored nowhere else.
 */
async function moveImportedToLeadingChain(database: Database): Promise<void> {
  const { symbol, coinId, decimals } = rowOf(LEADING_CHAIN)!;
  const notMainWalletKey = `${LEADING_CHAIN}-${symbol}`;
  const tables = ['notMainWallet', 'chainAddress', 'chainWallet'];
  // One transaction covers the three tables, so a wallet can't arrive on the leading chain without
  // the address record that holds its keys.
  await database.write(tables, async (transaction) => {
    const [lists, addresses, mainWallets] = tables.map((table) => transaction.objectStore(table));
    const all = ((await lists.getAll()) as NotMainWallet[][]).flat();
    const main = (await mainWallets.get(`${LEADING_CHAIN}-0`)) as ChainWallet | undefined;
    // The list is written back as a whole, so it starts with the wallets already on the leading
    // chain. They also make a repeated run harmless: a wallet moved earlier is found by its
    // address and skipped.
    const kept = all.filter(({ chain }) => chain === LEADING_CHAIN);
    for (const wallet of all.filter(isRetired)) {
      const { address } = wallet;
      if ([main, ...kept].some((known) => known?.address === address)) continue;
      const home = { chain: LEADING_CHAIN, addressKey: `${LEADING_CHAIN}-${address}` };
      kept.push({ ...wallet, ...home, symbol, coinId, notMainWalletKey });
      // Reads under the old key and writes under the new one, for example from `Orvane-x` to
      // `Ravelin-x`. The old record stays until `upgradeTables` deletes it.
      const info = (await addresses.get(wallet.addressKey)) as ChainAddressInfo | undefined;
      const assets = [{ assetType: symbol, decimals }];
      if (info) await addresses.put({ ...info, ...home, assets }, home.addressKey);
    }
    if (kept.length > 0) await lists.put(kept, notMainWalletKey);
  });
}
