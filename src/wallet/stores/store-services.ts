/*
 * Makes the storage classes available through Angular's injector. Each subclass collects its
 * dependencies with `inject` and hands them to a base class that takes plain constructor
 * arguments. All are provided in root, so the application shares one instance of each.
 * `WalletDataStorageService` and `WalletDataStorageV2Service` receive the same sorting tools,
 * while the token details and the address book of the V2 service live in databases of their own.
 */
import { inject, Injectable, InjectionToken } from '@angular/core';
import { LoggerService } from '#shell/framework/logger';
import { UnlockRequests } from '#shell/framework/unlock-requests';
import { CryptoService } from '#wallet/crypto/crypto-service';
import { AddressBookStore } from './address-book';
import { Database } from './database';
import { KyvoDataStorage } from './kyvo-data-storage';
import { MainWalletStorage } from './main-wallet-storage';
import { SECURE_KEY_STORE } from './secure-key-store';
import { TokenDetailStore } from './token-details';
import { WalletDataStorage, type WalletDataStorageExpansionTools } from './wallet-data-storage';
import { WalletListSortRules } from './wallet-list-sort-rules';

/**
 * Without another provider, the factory supplies `WalletListSortRules`. Providing a different
 * value for this token changes the order of lists in both wallet stores at once.
 */
export const WALLET_DATA_STORAGE_EXPANSION_TOOLS = new InjectionToken<WalletDataStorageExpansionTools>(
  'wallet-data-storage.service.expansion-tools',
  { providedIn: 'root', factory: () => WalletListSortRules },
);

@Injectable({ providedIn: 'root' })
export class WalletDataStorageService extends WalletDataStorage {
  constructor() {
    super(
      inject(CryptoService),
      inject(SECURE_KEY_STORE),
      inject(WALLET_DATA_STORAGE_EXPANSION_TOOLS),
      inject(LoggerService).createLoggerForService(WalletDataStorageService, 'walletDataStorage'),
    );
    // `inject` works only while the constructor runs, so the observer is fetched here and not on
    // the first event.
    this.lock.awaited$.subscribe(inject(UnlockRequests));
  }
}

@Injectable({ providedIn: 'root' })
export class KyvoDataStorageService extends KyvoDataStorage {
  constructor() {
    super(
      inject(CryptoService),
      inject(SECURE_KEY_STORE),
      inject(LoggerService).createLoggerForService(KyvoDataStorageService, 'kyvoDataStorage'),
    );
  }
}

/** Token details of `ChainV2Service`. They stay after a sign-out. */
@Injectable({ providedIn: 'root' })
export class ChainTokenDetailStoreService extends TokenDetailStore {
  constructor() {
    super(new Database('chainTokenDetail-idb', 1, ['chainTokenDetail']).table('chainTokenDetail'));
  }
}

/** The address book of `WalletDataStorageV2Service`. */
@Injectable({ providedIn: 'root' })
class ChainAddressBookStorageService extends AddressBookStore {
  constructor() {
    super(new Database('chainAddressBook-idb', 1, ['chainAddressBook']).table('chainAddressBook'));
  }

  /**
   * `WalletDataStorage.clearAll` clears tables of `wallet-idb` and doesn't reach this separate
   * database, so the book needs its own way to be emptied.
   */
  clearAll(): Promise<void> {
    return this.table.clear();
  }
}

@Injectable({ providedIn: 'root' })
export class WalletDataStorageV2Service extends MainWalletStorage {
  constructor() {
    super(
      inject(CryptoService),
      inject(SECURE_KEY_STORE),
      inject(WALLET_DATA_STORAGE_EXPANSION_TOOLS),
      inject(ChainAddressBookStorageService),
    );
  }
}
