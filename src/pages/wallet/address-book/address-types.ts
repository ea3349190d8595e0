import { inject, Injectable } from '@angular/core';
import type { Resolve } from '@angular/router';
import type { ChainService } from '#chains/chain-service';
import { NavController } from '#shell/framework/navigation';
import { WalletDataStorageService } from '#wallet/stores/store-services';
import type { ChainAddressBook } from '#wallet/stores/wallet-records';

/** The chain of an address book's entry. */
export type AddressType = Pick<ChainAddressBook, 'chain' | 'symbol' | 'iconName'>;

export function addressTypeOf({ chain, symbol }: Omit<AddressType, 'iconName'>): AddressType {
  return { chain, symbol, iconName: `${chain}-${symbol.toLowerCase()}` };
}

/** Finds the entry with this address, even if it is spelled differently. */
export async function findContact(
  chains: ChainService,
  wallets: WalletDataStorageService,
  chain: string,
  address: string,
): Promise<ChainAddressBook | undefined> {
  for (const entry of await wallets.getAllChainAddressBook()) {
    if (entry.chain === chain && (await chains.isAddressEqual(chain, entry.address, address))) return entry;
  }
  return undefined;
}

/** Resolves the entry to edit. For a new one, chooses the chain of the query, or else of the last active wallet. */
@Injectable({ providedIn: 'root' })
export class ModifyAddressResolver implements Resolve<AddressType & Partial<ChainAddressBook>> {
  private readonly nav = inject(NavController);
  private readonly walletStore = inject(WalletDataStorageService);

  async resolve(): Promise<AddressType & Partial<ChainAddressBook>> {
    const query = this.nav.getQueryParams() as Partial<ChainAddressBook>;
    if (query.addressBookId) return query as ChainAddressBook;
    const { chain, symbol = '' } = query;
    if (chain) return addressTypeOf({ chain, symbol });
    const walleter = await this.walletStore.getPublicWalleter();
    if (!walleter) throw new Error('not find mainWalleter');
    return addressTypeOf(walleter.lastWalletActivate);
  }
}
