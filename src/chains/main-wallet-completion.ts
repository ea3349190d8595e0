/*
 * Gives main wallets that were imported by mnemonic an address on each configured chain they lack.
 * `addMissingChains` goes through the wallets one at a time, `completeWallet` finds the gaps, and
 * `addAddress` derives an address and saves its record. The wallet's list is saved last: after an
 * interruption, records may exist that no list names, but the chain still counts as missing and
 * the next run adds it.
 */
import { inject } from '@angular/core';
import { MnemonicService } from '#wallet/keys/mnemonic-service';
import type { AddressKeyEntry, MainWalletInfo } from '#wallet/stores/main-wallet-storage';
import { WalletDataStorageV2Service } from '#wallet/stores/store-services';
import type { AddressKey } from '#wallet/stores/wallet-records';
import type { ChainEntry } from './chain-registry';
import { newAddressInfo } from './new-wallet-records';
import { chainTable } from './vocabulary/chain-table';
import { WalletCompletion } from './wallet-completion';

/**
 * Purposes of Bitcoin's derivation paths, one for each kind of address: legacy, nested and native segregated witness,
 * and Taproot.
 */
const BITCOIN_PURPOSES = [44, 49, 84, 86];

/**
 * Completes the identities of `WalletDataStorageV2Service`, each of which lists its addresses. Identities that were
 * imported by private key stay as they are.
 */
export class MainWalletCompletion extends WalletCompletion {
  protected readonly walletStore = inject(WalletDataStorageV2Service);
  private readonly mnemonics = inject(MnemonicService);

  /**
   * Includes wallets imported by private key, which `addMissingChains` passes over.
   */
  protected async getListedAddressKeys(): Promise<readonly AddressKey[]> {
    const wallets = await this.walletStore.getAllMainWalletInfo();
    return wallets.flatMap(({ addressKeyList }) => addressKeyList).map(({ addressKey }) => addressKey);
  }

  /**
   * False means that there are no main wallets at all. True doesn't mean that an address was
   * added.
   */
  protected async addMissingChains(): Promise<boolean> {
    await this.walletStore.afterInit();
    const mainWallets = await this.walletStore.getAllMainWalletInfo();
    if (mainWallets.length === 0) return false;
    for (const { mainWalletId, importType } of mainWallets) {
      if (importType !== 'mnemonic') continue;
      await this.step(`the main wallet ${mainWalletId}`, () => this.completeWallet(mainWalletId));
    }
    return true;
  }

  private async completeWallet(mainWalletId: string): Promise<void> {
    // Read again, because the wallet may have changed or gone while earlier ones were completed.
    const wallet = await this.walletStore.getMainWalletInfo(mainWalletId);
    if (!wallet) return;
    // One address of any purpose is enough for a chain to count as present.
    const missing = [...this.chains.chainConfig_Map.values()].filter(
      ({ chain }) => !wallet.addressKeyList.some(({ chainName }) => chainName === chain),
    );
    // Internal chains make a key from any text, the others only from a valid phrase.
    const isPhrase = (await this.mnemonics.findPhraseErrors(wallet.importPhrase)) === undefined;
    const added: AddressKeyEntry[] = [];
    for (const entry of missing) {
      const { family } = chainTable[entry.chain];
      // A text such as 'my own secret' therefore gets addresses on internal chains only.
      if (family !== 'internal' && !isPhrase) continue;
      // Bitcoin yields four entries, any other chain one. They are awaited in turn, so the list
      // keeps the order of the chains and purposes.
      for (const purpose of family === 'bitcoin' ? BITCOIN_PURPOSES : [44]) {
        added.push(await this.addAddress(wallet, entry, purpose));
      }
    }
    if (added.length === 0) return;
    await this.walletStore.saveMainWalletInfo({
      ...wallet,
      addressKeyList: [...wallet.addressKeyList, ...added],
    });
  }

  private async addAddress(
    { mainWalletId, importPhrase }: MainWalletInfo,
    entry: ChainEntry,
    purpose: number,
  ): Promise<AddressKeyEntry> {
    const { chain, coinId, symbol } = entry;
    const account = await this.chains.createAddressAndPrivkeyFromMnemonic(
      chain,
      coinId,
      importPhrase,
      0,
      purpose,
    );
    // Goes into both the record and the list entry, so the two agree on how the address was
    // derived.
    const derivation = { mainWalletId, symbol, index: 0, purpose };
    const info = newAddressInfo(entry, account, importPhrase);
    // Binance, for example, is called 'BSC' here; a chain without a wallet name goes by its
    // symbol.
    const name = chainTable[chain].walletName ?? symbol;
    await this.walletStore.saveChainAddressInfo(info.addressKey, { ...info, ...derivation, name });
    return { ...derivation, chainName: chain, address: info.address, addressKey: info.addressKey };
  }
}
