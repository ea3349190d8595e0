import type { CryptoService } from '#wallet/crypto/crypto-service';
import type { AddressBookStore } from './address-book';
import { AddressRecords } from './address-records';
import { Database } from './database';
import { unlockedKey, RecordProtection } from './protected-records';
import type { SecureKeyStore } from './secure-key-store';
import type { WalletDataStorageExpansionTools } from './wallet-data-storage';
import type { AddressKey, ChainAddressInfo, WalletImportType } from './wallet-records';

/** An identity with all its addresses. The store can hold any number of identities. */
export interface MainWalletInfo {
  readonly mainWalletId: string;
  readonly importType: WalletImportType;
  /** The phrase, private key or other text from which the identity was made. */
  readonly importPhrase: string;
  readonly addressKeyList: readonly AddressKeyEntry[];
}

/** The parameters from which an address's keys were derived. */
interface Derivation {
  readonly mainWalletId: string;
  readonly symbol: string;
  /** The last number of the derivation path. */
  readonly index: number;
  /** The first number of the derivation path. Each number gives another kind of Bitcoin address. */
  readonly purpose: number;
}

export interface AddressKeyEntry extends Derivation {
  readonly chainName: string;
  readonly address: string;
  readonly addressKey: AddressKey;
}

export interface MainWalletAddressInfo extends ChainAddressInfo, Derivation {
  readonly name: string;
}

/** The wallet store of `ChainV2Service`. It encrypts secrets, but no password locks its key. */
export class MainWalletStorage {
  private readonly database = new Database('wallet-v2-idb', 1, ['mainWallet', 'chainAddress']);
  private readonly mainWallets = this.database.table<MainWalletInfo>('mainWallet');
  private readonly addresses = this.database.table<MainWalletAddressInfo>('chainAddress');
  private readonly protection: RecordProtection = new RecordProtection(
    this.crypto,
    unlockedKey(this.keyStore, 'wallet-v2-data'),
    ['mnemonic', 'privateKey', 'importPhrase'],
    async () => this.protection.isProtected([await this.mainWallets.values(), await this.addresses.values()]),
  );

  constructor(
    private readonly crypto: CryptoService,
    private readonly keyStore: SecureKeyStore,
    readonly expansionTools: WalletDataStorageExpansionTools,
    /** The address book, which only this store uses. */
    readonly addressBook: AddressBookStore & { clearAll(): Promise<void> },
  ) {}

  async afterInit(): Promise<void> {
    await this.database.open();
  }

  async getAllMainWalletInfo(): Promise<MainWalletInfo[]> {
    return this.protection.reveal(await this.mainWallets.values());
  }

  async getMainWalletInfo(mainWalletId: string): Promise<MainWalletInfo | undefined> {
    return this.protection.reveal(await this.mainWallets.get(mainWalletId));
  }

  async saveMainWalletInfo(info: MainWalletInfo): Promise<true> {
    return this.mainWallets.put(info.mainWalletId, await this.protection.protect(info));
  }

  private readonly records = new AddressRecords(this.addresses, this.protection);
  readonly saveChainAddressInfo = this.records.saveChainAddressInfo;
  readonly updateChainAddressInfo = this.records.updateChainAddressInfo;
  readonly getChainAddressInfo = this.records.getChainAddressInfo;
  readonly getAllChainAddressInfoList = this.records.getAllChainAddressInfoList;
  readonly getKeylessAddressInfos = this.records.getKeylessAddressInfos;

  /** Deletes everything at a sign-out. */
  async clearAll(): Promise<void> {
    await this.database.clear(this.mainWallets.name, this.addresses.name);
    await this.addressBook.clearAll();
  }
}
