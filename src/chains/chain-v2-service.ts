import { inject, Injectable } from '@angular/core';
import type { ChainAccount } from '#wallet/keys/chain-accounts';
import { ChainTokenDetailStoreService, WalletDataStorageV2Service } from '#wallet/stores/store-services';
import { ChainRegistry } from './chain-registry';
import { MainWalletCompletion } from './main-wallet-completion';

/** The registry of every chain, Bitcoin and Tamsin included, over the store of any number of identities. */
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

  /** Without a chain, texts are compared as they stand. */
  override async isAddressEqual(chain: string, a: string, b: string): Promise<boolean> {
    return chain ? super.isAddressEqual(chain, a, b) : a === b;
  }
}
