import { inject } from '@angular/core';
import { WalletDataStorageService } from '#wallet/stores/store-services';
import type { AddressKey } from '#wallet/stores/wallet-records';
import type { ChainEntry } from './chain-registry';
import { newAddressInfo, newChainWallet } from './new-wallet-records';
import { WalletCompletion } from './wallet-completion';

/** Completes the identity wallet, which should have one wallet on each chain of `ChainService`. */
export class IdentityCompletion extends WalletCompletion {
  protected readonly walletStore = inject(WalletDataStorageService);

  protected async getListedAddressKeys(): Promise<readonly AddressKey[]> {
    const [own, imported] = await Promise.all([
      this.walletStore.getAllChainMainWallet(),
      this.walletStore.getPublicNotMainWalletList(),
    ]);
    return [...own, ...imported.flat()].map(({ addressKey }) => addressKey);
  }

  protected async addMissingChains(): Promise<boolean> {
    const chains = (await this.walletStore.getAllChainMainWallet()).map(({ chain }) => chain);
    const missing = [...this.chains.chainConfig_Map.values()].filter(({ chain }) => !chains.includes(chain));
    // Read the phrase only when it is needed: with a locked wallet, the read waits for the owner.
    const walleter = chains.length && missing.length ? await this.walletStore.getWalleterInfo() : undefined;
    for (const entry of walleter ? missing : []) {
      await this.step(`${entry.chain}'s wallet`, () => this.addWallet(entry, walleter!.mnemonic));
    }
    return chains.length > 0;
  }

  private async addWallet(entry: ChainEntry, mnemonic: string): Promise<void> {
    const { chain, coinId } = entry;
    const account = await this.chains.createAddressAndPrivkeyFromMnemonic(chain, coinId, mnemonic);
    const info = newAddressInfo(entry, account, mnemonic);
    // Store the wallet last: until it exists, the next start repeats an interrupted attempt.
    await this.walletStore.saveChainAddressInfo(info.addressKey, info);
    await this.addAuthorisation(info);
    await this.walletStore.saveChainWallet(chain, newChainWallet(entry, info.address));
  }
}
