import { rowOf } from '#chains/vocabulary/chain-names';
import { UserFacingError } from '#toolkit/user-facing-error';
import type { CryptoService, PasswordHash } from '#wallet/crypto/crypto-service';
import { AddressBookStore } from './address-book';
import { AddressRecords } from './address-records';
import { Database, isStorageKept } from './database';
import { KeyLock } from './key-lock';
import { RecordProtection, SecretsLostError } from './protected-records';
import type { SecureKeyStore } from './secure-key-store';
import { isRetired, upgradeTables } from './table-upgrades';
import { TokenDetailStore } from './token-details';
import type {
  ChainAddressBook,
  ChainAddressInfo,
  ChainWallet,
  ChainWalletInfo,
  NotMainWallet,
  PublicWalleter,
  Walleter,
  WithTypedPassword,
} from './wallet-records';
import { inTurn, isSameHash, WalletLock } from './wallet-lock';

/** Functions that change the usual order of the lists of wallets and chains. */
export interface WalletDataStorageExpansionTools {
  sortMainWalletList?(list: ChainWallet[]): Promise<ChainWallet[]>;
  sortNotMainWalletList?(lists: NotMainWallet[][]): Promise<NotMainWallet[][]>;
  sortChainList?<T extends { chain: string; symbol: string }>(list: T[]): T[];
}

const MAIN_WALLETER = 'main-Walleter';
/** The key under which the old version number is stored until the tables are upgraded. */
const PENDING_UPGRADE = 'pending-upgrade';

/**
 * Stores the identity wallet, the wallets of every chain and their addresses. Callers pass and receive secrets as plain
 * texts; the device stores them encrypted, and passwords only as hashes.
 */
export class WalletDataStorage {
  private readonly database = new Database(
    'wallet-idb',
    15,
    ['walleter', 'chainWallet', 'notMainWallet', 'chainAddress', 'chainTokenDetail', 'chainAddressBook'],
    (oldVersion, transaction) => void transaction.objectStore('walleter').put(oldVersion, PENDING_UPGRADE),
  );
  private readonly walleters = this.database.table<Walleter>('walleter');
  private readonly chainWallets = this.database.table<ChainWallet>('chainWallet');
  private readonly notMainWallets = this.database.table<NotMainWallet[]>('notMainWallet');
  private readonly addresses = this.database.table<ChainAddressInfo>('chainAddress');
  private readonly addressBook = this.database.table<ChainAddressBook>('chainAddressBook');

  private readonly key = new KeyLock(this.keyStore, 'wallet-data', this.crypto);
  private readonly secretTables = [this.walleters, this.notMainWallets, this.addresses];
  private readonly protection: RecordProtection = new RecordProtection(
    this.crypto,
    this.key,
    ['mnemonic', 'privateKey', 'importPhrase'],
    async () =>
      this.protection.isProtected(await Promise.all(this.secretTables.map((table) => table.values()))),
  );
  /** The application lock, for pages that ask the owner to sign in. */
  readonly lock = new WalletLock(
    this.key,
    this.crypto,
    {
      read: () => this.walleters.get(MAIN_WALLETER),
      update: async (fields) => this.updateWalleter(await this.protect(fields as Partial<Walleter>)),
    },
    this.logger,
  );
  /** Resolves after the upgrade of the tables, even if it has failed. Most accesses to wallet records wait for it. */
  private readonly upgraded = this.upgrade();

  constructor(
    private readonly crypto: CryptoService,
    private readonly keyStore: SecureKeyStore,
    readonly expansionTools: WalletDataStorageExpansionTools,
    private readonly logger: { error(...args: unknown[]): void },
  ) {}

  /**
   * Stores a new identity wallet with its chain wallets and their keys, and deletes wallets that were left behind.
   * Throws if there is an identity wallet. Writes all records in one step: otherwise, an interruption or another tab
   * could leave the phrase of one wallet beside the addresses of another.
   */
  async createWalleter(
    walleter: WithTypedPassword<Walleter>,
    chainWallets: readonly ChainWallet[],
    addresses: readonly ChainAddressInfo[] = [],
  ): Promise<void> {
    await this.upgraded;
    await inTurn(async () => {
      if (await this.walleters.get(MAIN_WALLETER)) throw walletExistsError();
      // A thief at the locked app may have stored a data key that he knows.
      const { password, passwordLock } = walleter;
      await this.key.renew(passwordLock && typeof password === 'string' ? password : undefined);
      const [record, infos] = await this.protectWalleter([walleter as Walleter, addresses] as const);
      const tables = [this.walleters, this.chainWallets, this.addresses, this.notMainWallets].map(
        ({ name }) => name,
      );
      await this.database.write(tables, async (transaction) => {
        const [walleters, wallets, keys, imported] = tables.map((table) => transaction.objectStore(table));
        await Promise.all([
          // First deletes wallets that are left without an identity wallet: their keys are encrypted with the old data key.
          ...[wallets, keys, imported].map((table) => table.clear()),
          walleters.put(record, MAIN_WALLETER),
          ...chainWallets.map((wallet) => wallets.put(wallet, `${wallet.chain}-0`)),
          ...infos.map((info) => keys.put(info, info.addressKey)),
        ]);
      });
    });
  }

  async saveWalleterInfo(walleter: WithTypedPassword<Walleter>): Promise<true> {
    const record = await this.protectWalleter(walleter as Walleter);
    await this.lock.change(walleter, () => this.walleters.put(MAIN_WALLETER, record));
    return true;
  }

  /** Changes only these fields of the identity wallet, in one step, so that other changes to its record are kept. */
  async updateWalleterInfo(fields: Partial<WithTypedPassword<Walleter>>): Promise<true> {
    const changed = await this.protectWalleter(fields as Partial<Walleter>);
    await this.lock.change(fields, () => this.updateWalleter(changed));
    return true;
  }

  /**
   * Changes the identity wallet. If its password changes, imported wallets with a copy of the old hash get the new hash
   * and the hint.
   */
  private async updateWalleter(changed: Partial<Walleter>): Promise<void> {
    const { password, passwordTips } = changed;
    await this.database.write([this.walleters.name, this.notMainWallets.name], async (transaction) => {
      const walleters = transaction.objectStore(this.walleters.name);
      const stored = (await walleters.get(MAIN_WALLETER)) as Walleter | undefined;
      if (!stored) throw new Error('not find walleter info');
      await walleters.put({ ...stored, ...changed }, MAIN_WALLETER);
      if (!password) return;
      const lists = transaction.objectStore(this.notMainWallets.name);
      const share = (wallet: NotMainWallet) =>
        isSameHash(wallet.password, stored.password)
          ? { ...wallet, password, passwordTips: passwordTips ?? wallet.passwordTips }
          : wallet;
      for (let cursor = await lists.openCursor(); cursor; cursor = await cursor.continue()) {
        await cursor.update((cursor.value as NotMainWallet[]).map(share));
      }
    });
  }

  getWalleterInfo(): Promise<Walleter | undefined> {
    return this.readWalleter((stored) => this.protection.reveal(stored));
  }

  /** The identity wallet without its phrase, which a locked app must not have in memory. */
  async getPublicWalleter(): Promise<PublicWalleter | undefined> {
    const stored = await this.readWalleter((record) => this.protection.conceal(record));
    if (!stored) return undefined;
    const { mnemonic: _secret, ...walleter } = stored;
    return { ...walleter, passwordLock: walleter.passwordLock || (await this.key.isLocked()) };
  }

  /** Reads the identity wallet's record. If its secrets are damaged, tries to restore them first. */
  private async readWalleter(
    read: (stored: Walleter | undefined) => Promise<Walleter | undefined>,
  ): Promise<Walleter | undefined> {
    await this.upgraded;
    try {
      return await read(await this.walleters.get(MAIN_WALLETER));
    } catch (error) {
      const isDamaged = error instanceof SecretsLostError && error.cause === 'damaged record';
      if (!isDamaged || !(await this.mendWalleter())) throw error;
      return read(await this.walleters.get(MAIN_WALLETER));
    }
  }

  /**
   * Restores a damaged phrase from its copy in the address record of an internal chain. Only a copy that gives the
   * record's address counts. Returns false if there is none.
   */
  private async mendWalleter(): Promise<boolean> {
    const { addressOf, createKeypair } = await import('#chain-core/model/accounts/account-keys');
    for (const wallet of await this.chainWallets.values()) {
      const { address, addressKey } = wallet;
      const { mnemonic = '' } = (await this.getChainAddressInfo(addressKey).catch(() => undefined)) ?? {};
      if (addressOf(createKeypair(mnemonic).publicKey, address[0]) !== address) continue;
      // The record's copy of the active wallet may hold the damaged secret, so replace it, too.
      await this.updateWalleter(await this.protect({ mnemonic, lastWalletActivate: wallet }));
      return true;
    }
    return false;
  }

  /** Whether the typed text is this wallet's password. */
  verifyWalletPassword(wallet: { readonly password: PasswordHash }, typed: string): Promise<boolean> {
    return this.crypto.verifyPassword(typed, wallet.password);
  }

  saveChainWallet(chain: string, wallet: ChainWallet, index = 0): Promise<true> {
    return this.chainWallets.put(`${chain}-${index}`, wallet);
  }

  getChainWallet(chain: string, index = 0): Promise<ChainWallet | undefined> {
    return this.getChainWalletByKey(`${chain}-${index}`);
  }

  /** Decrypts nothing: these records have no secrets, unless a thief has put one there. */
  async getChainWalletByKey(key: string): Promise<ChainWallet | undefined> {
    await this.upgraded;
    return this.chainWallets.get(key);
  }

  async getAllChainMainWalletKey(): Promise<string[]> {
    await this.upgraded;
    return this.chainWallets.keys();
  }

  async getAllChainMainWallet(): Promise<ChainWallet[]> {
    await this.upgraded;
    return this.orderedMainWallets();
  }

  /** The wallets on a chain: the identity's, then the imported ones. Empty if the identity has none there. */
  async getChainAllWalletInfoByChain(chain: string): Promise<ChainWalletInfo[]> {
    const main = (await this.getAllChainMainWallet()).find((wallet) => wallet.chain === chain);
    if (!main) return [];
    const [imported = [], walleter] = await Promise.all([
      this.notMainWallets.get(main.notMainWalletKey),
      this.getPublicWalleter(),
    ]);
    if (!walleter) throw new Error('walleter not found');
    const { name, address, addressKey } = main;
    const { password, passwordTips } = walleter;
    return [
      { name, address, addressKey, password, passwordTips, importType: 'mnemonic' },
      ...imported.map(({ importPhrase: _secret, ...wallet }) => wallet),
    ];
  }

  async getChainWalletInfoByChainAndAddress(chain: string, address: string): Promise<ChainWalletInfo> {
    const wallet = (await this.getChainAllWalletInfoByChain(chain)).find(
      (entry) => entry.address === address,
    );
    if (!wallet) throw new Error(`address:${address} wallet info not found`);
    return wallet;
  }

  async saveNotMainWallet(listKey: string, list: readonly WithTypedPassword<NotMainWallet>[]): Promise<true> {
    return this.notMainWallets.put(listKey, await this.protect(list as NotMainWallet[]));
  }

  deleteAllNotMainWallet(listKey: string): Promise<true> {
    return this.notMainWallets.delete(listKey);
  }

  /** Adds an imported wallet to a list, or replaces the one with the same address. */
  async updateNotMainWallet(listKey: string, entry: WithTypedPassword<NotMainWallet>): Promise<true> {
    const changed = await this.protect(entry as NotMainWallet);
    await this.notMainWallets.update(listKey, (list = []) =>
      list.some(({ address }) => address === entry.address)
        ? list.map((wallet) => (wallet.address === entry.address ? changed : wallet))
        : [...list, changed],
    );
    return true;
  }

  /** Changes only these fields of an imported wallet, in one step, so that other changes to it are kept. */
  async changeNotMainWallet(
    listKey: string,
    address: string,
    fields: Partial<WithTypedPassword<NotMainWallet>>,
  ): Promise<true> {
    const changed = await this.protect(fields as Partial<NotMainWallet>);
    await this.notMainWallets.update(listKey, (list = []) => {
      if (!list.some((wallet) => wallet.address === address)) {
        throw new Error(`not find wallet:${address}-${listKey}`);
      }
      return list.map((wallet) => (wallet.address === address ? { ...wallet, ...changed } : wallet));
    });
    return true;
  }

  /**
   * Deletes an imported wallet with its address record, and returns it. Returns undefined if the list has no such
   * address. If the wallet's phrase or key is damaged, deletes the wallet, and then throws.
   */
  async deleteNotMainWallet(listKey: string, address: string): Promise<NotMainWallet | undefined> {
    return this.reveal(() =>
      this.database.write([this.notMainWallets.name, this.addresses.name], async (transaction) => {
        const lists = transaction.objectStore(this.notMainWallets.name);
        const list = ((await lists.get(listKey)) ?? []) as NotMainWallet[];
        const removed = list.find((wallet) => wallet.address === address);
        if (removed) {
          await lists.put(
            list.filter((wallet) => wallet !== removed),
            listKey,
          );
          await transaction.objectStore(this.addresses.name).delete(removed.addressKey);
        }
        return removed;
      }),
    );
  }

  async deleteNotMainWalletByChain(chain: string, address: string): Promise<NotMainWallet | undefined> {
    const main = (await this.getAllChainMainWallet()).find((wallet) => wallet.chain === chain);
    if (!main) throw new Error(`chain:${chain} wallet not found`);
    return this.deleteNotMainWallet(main.notMainWalletKey, address);
  }

  async getNotMainWalletListById(listKey: string): Promise<NotMainWallet[]> {
    return (await this.reveal(() => this.notMainWallets.get(listKey))) ?? [];
  }

  async getAllNotMainWalletList(): Promise<NotMainWallet[][]> {
    return this.orderedLists(await this.reveal(() => this.notMainWallets.values()));
  }

  /** The imported wallets for display. Their phrases and keys are empty texts, so they must not be stored again. */
  async getPublicNotMainWalletList(): Promise<NotMainWallet[][]> {
    await this.upgraded;
    return this.orderedLists(this.protection.strip(await this.notMainWallets.values()));
  }

  private async orderedLists(lists: NotMainWallet[][]): Promise<NotMainWallet[][]> {
    lists.sort(([a], [b]) => byChain(a, b));
    return this.expansionTools.sortNotMainWalletList?.(lists) ?? lists;
  }

  async getNotMainWallet(listKey: string, address: string): Promise<NotMainWallet | undefined> {
    const isMeant = (wallet: NotMainWallet) => wallet.address === address;
    return this.reveal(async () => (await this.notMainWallets.get(listKey))?.find(isMeant));
  }

  private readonly records = new AddressRecords(this.addresses, this.protection, this.upgraded);
  readonly saveChainAddressInfo = this.records.saveChainAddressInfo;
  readonly updateChainAddressInfo = this.records.updateChainAddressInfo;
  readonly updateChainAddressAssetsInfo = this.records.updateChainAddressAssetsInfo;
  readonly updateSentPayments = this.records.updateSentPayments;
  readonly deleteChainAddressInfo = this.records.deleteChainAddressInfo;
  readonly getChainAddressInfo = this.records.getChainAddressInfo;
  readonly getPublicAddressInfo = this.records.getPublicAddressInfo;
  readonly getAllChainAddressInfoList = this.records.getAllChainAddressInfoList;
  readonly getKeylessAddressInfos = this.records.getKeylessAddressInfos;

  private readonly tokens = new TokenDetailStore(this.database.table('chainTokenDetail'));
  readonly getChainTokenDetail = this.tokens.getChainTokenDetail;
  readonly saveChainTokenDetail = this.tokens.saveChainTokenDetail;
  readonly updateChainTokenDetail = this.tokens.updateChainTokenDetail;
  readonly getChainTokenLogoUrl = this.tokens.getChainTokenLogoUrl;
  readonly saveChainTokenLogoUrl = this.tokens.saveChainTokenLogoUrl;
  readonly getContractAddressTokenInfo = this.tokens.getContractAddressTokenInfo;
  readonly saveContractAddressTokenInfo = this.tokens.saveContractAddressTokenInfo;

  private readonly contacts = new AddressBookStore(this.addressBook);
  readonly getAllChainAddressBook = this.contacts.getAllChainAddressBook;
  readonly getChainAddressBook = this.contacts.getChainAddressBook;
  readonly saveChainAddressBook = this.contacts.saveChainAddressBook;
  readonly updateChainAddressBook = this.contacts.updateChainAddressBook;
  readonly deleteChainAddressBook = this.contacts.deleteChainAddressBook;

  /** Deletes all wallets and the address book at a sign-out. Token details, logos and contract information stay. */
  async clearAll(): Promise<void> {
    const { walleters, chainWallets, notMainWallets, addresses, addressBook } = this;
    const tables = [walleters, chainWallets, notMainWallets, addresses, addressBook];
    await inTurn(() => this.database.clear(...tables.map((table) => table.name)));
  }

  private protectWalleter<T>(record: T): Promise<T> {
    // The mnemonic may be stored nowhere else, so the browser must not delete it when space runs out.
    void isStorageKept();
    return this.protect(record);
  }

  private async protect<T>(record: T): Promise<T> {
    await this.upgraded;
    return this.protection.protect(record);
  }

  private async reveal<T>(read: () => Promise<T>): Promise<T> {
    await this.upgraded;
    return this.protection.reveal(await read());
  }

  private async orderedMainWallets(): Promise<ChainWallet[]> {
    const wallets = (await this.chainWallets.values()).sort(byChain);
    return this.expansionTools.sortMainWalletList?.(wallets) ?? wallets;
  }

  /**
   * Upgrades the records of earlier releases. Every step can be repeated: one that fails or is interrupted runs again
   * at the next start.
   */
  private async upgrade(): Promise<void> {
    try {
      const pending = this.database.table<number>(this.walleters.name);
      const oldVersion = await pending.get(PENDING_UPGRADE);
      if (oldVersion !== undefined) {
        await upgradeTables(this.database, oldVersion);
        const [first] = await this.orderedMainWallets();
        await this.walleters.update(MAIN_WALLETER, (stored) =>
          stored && first && isRetired(stored.lastWalletActivate)
            ? { ...stored, lastWalletActivate: first }
            : stored,
        );
        await pending.delete(PENDING_UPGRADE);
      }
    } catch (error) {
      this.logger.error(error);
    }
    const conversion = this.protectPlainRecords().catch((error: unknown) => this.logger.error(error));
    // While the key is locked, the conversion may have to wait for the owner to sign in, so nothing else must wait for
    // the conversion.
    if (!(await this.key.isClosed())) await conversion;
  }

  private async protectPlainRecords(): Promise<void> {
    for (const table of this.secretTables) await this.protection.protectPlainRecords(table);
  }
}

export const walletExistsError = () =>
  new UserFacingError($localize`:@@failure.walletExists:Please exit the existing identity wallet.`);

/** Sorts by the chains' priority, then by their names. Lists count by their first wallets; empty ones come last. */
function byChain(a: { chain: string } | undefined, b: { chain: string } | undefined): number {
  if (!a || !b) return Number(!a) - Number(!b);
  const rank = (rowOf(b.chain)?.priority ?? 0) - (rowOf(a.chain)?.priority ?? 0);
  return rank || (a.chain < b.chain ? -1 : Number(a.chain > b.chain));
}
