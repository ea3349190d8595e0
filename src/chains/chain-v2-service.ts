import { inject, Injectable } from '@angular/core';
import type { ChainAccount } from '#wallet/keys/chain-accounts';
import { ChainTokenDetailStoreService, WalletDataStorageV2Service } from '#wallet/stores/store-services';
import { ChainRegistry } from './chain-registry';
import { MainWalletCompletion } from './main-wallet-completion';

/** The registry of all chains, Bitcoin and Tamsin included, for the store that can hold several identities. */
@Injectable({ providedIn: 'root' })
export class ChainV2Service extends ChainRegistry {
  protected readonly completion: MainWalletCompletion = new MainWalletCompletion(this);

  constructor() {
    super(
      { wallets: inject(WalletDataStorageV2Service), tokens: inject(ChainTokenDetailStoreService) },
      () => true,
    );
    this.completion.start();
  }

  override async createAddressAndPrivkeyFromMnemonic(
    chain: string,
    coinId: string,
    mnemonic: string,
    index = 0,
    purpose = 44,
  ): Promise<ChainAccount & { readonly index: number; readonly purpose: number }> {
    const account = await super.createAddressAndPrivkeyFromMnemonic(chain, coinId, mnemonic, index, purpose);
    return { ...account, index, purpose };
  }

  /** Whether two addresses are the same. Without a chain, the texts are compared as they are. */
  override async isAddressEqual(chain: string, a: string, b: string): Promise<boolean> {
    return chain ? super.isAddressEqual(chain, a, b) : a === b;
  }
}
