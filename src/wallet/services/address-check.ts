import { inject, Injectable, signal } from '@angular/core';
import { ChainService } from '#chains/chain-service';
import { CodeUnavailableError } from '#chains/code-unavailable';
import { LoggerService } from '#shell/framework/logger';
import { whenIdle } from '#shell/framework/pacing';
import { SecretsLostError } from '#wallet/stores/protected-records';
import { WalletDataStorageService } from '#wallet/stores/store-services';
import type { AddressKey, ChainAddressInfo } from '#wallet/stores/wallet-records';
import type { ActiveWallet } from './active-balances';

type CheckedWallet = Pick<ActiveWallet, 'addressKey' | 'chain' | 'address'>;
type ShownAddress = Pick<ActiveWallet, 'chain' | 'address'>;
type Lists = readonly [ownWallets: readonly ActiveWallet[], imported: readonly ActiveWallet[]];

/**
 * Compares the wallets' stored addresses with their keys. Addresses are not encrypted: a thief of a locked device could
 * replace them with his own, and would receive what others pay to the owner.
 */
@Injectable({ providedIn: 'root' })
export class AddressCheck {
  private readonly chains = inject(ChainService);
  private readonly walletStore = inject(WalletDataStorageService);
  private readonly console = inject(LoggerService).createLoggerForService(this, 'AddressCheck');
  /**
   * Whether each checked address has passed the check. The map's keys name the chain, too, because chains share
   * addresses.
   */
  private readonly found = signal<ReadonlyMap<string, boolean>>(new Map());

  /** Whether the address has failed the check, so that it may be a thief's. The app must ask nobody to pay to it. */
  isForeign(shown: ShownAddress): boolean {
    return this.found().get(keyOf(shown)) === false;
  }

  /** Whether the address has been checked, and nothing was found wrong with it. */
  isOwn(shown: ShownAddress): boolean {
    return this.found().get(keyOf(shown)) === true;
  }

  /** Checks all wallets. To be called in an idle moment after signing in. */
  async run(): Promise<void> {
    const lists = await this.readLists();
    const wallets = lists.flat();
    const hasRecord = await Promise.all(wallets.map((wallet) => this.hasRecord(wallet)));
    for (const [index, wallet] of wallets.entries()) {
      await whenIdle();
      this.note(wallet, hasRecord[index] && (await this.fitsKey(wallet, lists)));
    }
  }

  /** Checks one wallet at once, before the app tells anybody to pay to it: `run` may not have reached it yet. */
  async confirm(wallet: CheckedWallet): Promise<boolean> {
    return this.note(wallet, (await this.hasRecord(wallet)) && (await this.fitsKey(wallet)));
  }

  private note(wallet: CheckedWallet, isOwn: boolean): boolean {
    this.found.update((found) => new Map(found).set(keyOf(wallet), isOwn));
    return isOwn;
  }

  private async readLists(): Promise<Lists> {
    const [main, imported] = await Promise.all([
      this.walletStore.getAllChainMainWallet(),
      this.walletStore.getPublicNotMainWalletList(),
    ]);
    return [main, imported.flat()];
  }

  private hasRecord({ addressKey }: CheckedWallet): Promise<boolean> {
    return this.walletStore.getPublicAddressInfo(addressKey).then(
      () => true,
      // Any other failure, such as a blocked database, says nothing about the address.
      (error: unknown) => !String(error).includes('is not fond'),
    );
  }

  /**
   * Returns false if the address doesn't belong to its key, or if its record has no usable key, or has another phrase
   * than the identity to which the wallet belongs. Returns true after failures that prove nothing. Keys are read one by
   * one, so that none stays in memory when the app locks meanwhile.
   */
  private async fitsKey(wallet: CheckedWallet, lists?: Lists): Promise<boolean> {
    const { addressKey, chain, address } = wallet;
    // A thief who replaces an address can give it the `addressKey` of any record, or none.
    if (addressKey !== keyOf(wallet)) return false;
    let info: ChainAddressInfo;
    try {
      info = await this.walletStore.getChainAddressInfo(addressKey);
      // All wallets of the identity have its phrase, so a record with another phrase, or none, may be a thief's.
      const belongsToIdentity = isOfIdentity(wallet, lists ?? (await this.readLists()));
      const identity = belongsToIdentity && (await this.walletStore.getWalleterInfo());
      if (identity && info.mnemonic !== identity.mnemonic) return false;
    } catch (error) {
      // A thief can also damage the key, or write nonsense. Other errors prove nothing: the wallet may be deleted.
      const isDamaged = error instanceof SecretsLostError && error.cause === 'damaged record';
      return !(isDamaged || error instanceof TypeError || error instanceof RangeError);
    }
    if (!info.privateKey && !info.mnemonic) return false;
    try {
      return await this.chains.isAddressEqual(chain, await this.addressFrom(info, chain), address);
    } catch (error) {
      this.console.warn(error);
      return error instanceof CodeUnavailableError;
    }
  }

  /**
   * The address that belongs to a record's secrets. The phrase counts more than the key, because a thief can put a copy
   * of the encrypted phrase beside a key of his own. Without a network, the code that reads phrases may be missing:
   * then the key has to do.
   */
  private async addressFrom({ mnemonic, privateKey }: ChainAddressInfo, chain: string): Promise<string> {
    const { coinId } = this.chains.getChainInfo(chain);
    try {
      if (mnemonic)
        return (await this.chains.createAddressAndPrivkeyFromMnemonic(chain, coinId, mnemonic)).address;
    } catch (error) {
      if (!privateKey) throw error;
    }
    return this.chains.getChainAddressByPrivateKey(privateKey, chain);
  }
}

/** Whether the wallet counts as the identity's. It does unless it is listed only as imported. */
function isOfIdentity(wallet: ShownAddress, [ownWallets, imported]: Lists): boolean {
  const isSame = (other: ShownAddress) => keyOf(other) === keyOf(wallet);
  return ownWallets.some(isSame) || !imported.some(isSame);
}

const keyOf = ({ chain, address }: ShownAddress): AddressKey => `${chain}-${address}`;
