import { inject, Injectable } from '@angular/core';
import { ChainService } from '#chains/chain-service';
import type { CHAIN_NAME } from '#chains/vocabulary/chain-names';
import { AddressCheck } from '#wallet/services/address-check';
import { WalletService, type ActiveWallet } from '#wallet/services/wallet-service';
import { WalletDataStorageService } from '#wallet/stores/store-services';
import type { ChainWallet, NotMainWallet } from '#wallet/stores/wallet-records';

/** A chain in the tabs beside a list of wallets. */
export interface WalletListChainEntry {
  readonly chain: string;
  readonly symbol: string;
}

/** The content of a list of wallets. */
export interface WalletListData {
  /** The identity wallet's own wallets. */
  readonly mainWalletList: readonly ChainWallet[];
  readonly notMainWalletList: readonly NotMainWallet[];
  readonly chainList: readonly WalletListChainEntry[];
  /** The wallet to mark as the chosen one. */
  readonly selectedWallet?: ActiveWallet;
  /** Whether the identity wallet's phrase was never confirmed. */
  readonly skipBackup: boolean;
}

/** A wallet that the user can choose on the payment pages. */
export interface SelectWalletItem {
  readonly notMainWalletKey: string;
  readonly addressKey: string;
  readonly name: string;
  readonly chain: CHAIN_NAME;
  readonly symbol: string;
  readonly address: string;
  readonly isMain: boolean;
  /** The balance of the chain's main asset. Missing while it is unknown. */
  balance?: string;
  readonly decimals: number;
}

/** Lists wallets and chains for pages. */
@Injectable({ providedIn: 'root' })
export class SelectWalletService {
  private readonly chains = inject(ChainService);
  private readonly walletStore = inject(WalletDataStorageService);
  private readonly wallets = inject(WalletService);
  private readonly check = inject(AddressCheck);

  /** The wallets of all chains, or of some, in the order in which pages list chains. */
  async getWalletListData(chains?: readonly string[]): Promise<WalletListData> {
    const chainList = this.chains.supportChainList().filter(({ chain }) => !chains || chains.includes(chain));
    const [main, imported, walleter] = await Promise.all([
      this.walletStore.getAllChainMainWallet(),
      this.walletStore.getPublicNotMainWalletList(),
      this.walletStore.getPublicWalleter(),
    ]);
    const order = chainList.map(({ chain }) => chain);
    return {
      mainWalletList: inOrder(main, order),
      notMainWalletList: inOrder(imported.flat(), order),
      chainList,
      selectedWallet: this.wallets.lastWalletActivate_subject.value,
      skipBackup: walleter?.skipBackup === true,
    };
  }

  /**
   * The wallets of these chains, in their order. Each chain's main wallet comes first. Leaves out wallets whose stored
   * address has failed `AddressCheck`.
   */
  async getWalletList(chains: readonly string[]): Promise<SelectWalletItem[]> {
    const { mainWalletList, notMainWalletList } = await this.getWalletListData();
    const own = [...mainWalletList, ...notMainWalletList].filter((wallet) => !this.check.isForeign(wallet));
    return inOrder<ActiveWallet>(own, chains).map((wallet) => {
      const { notMainWalletKey, addressKey, name, chain, symbol, address } = wallet;
      const { decimals } = this.chains.getChainInfo(chain);
      return {
        notMainWalletKey,
        addressKey,
        name,
        chain,
        symbol,
        address,
        decimals,
        isMain: mainWalletList.includes(wallet),
      };
    });
  }
}

/** The wallets, for a route's `resolve`, which runs again whenever the user comes back from another page. */
export const walletListResolveMap = { walletList: () => inject(SelectWalletService).getWalletListData() };

export const isImported = (wallet: ActiveWallet): wallet is NotMainWallet => 'importPhrase' in wallet;

function inOrder<Wallet extends { readonly chain: string }>(
  wallets: readonly Wallet[],
  chains: readonly string[],
): Wallet[] {
  return chains.flatMap((chain) => wallets.filter((wallet) => wallet.chain === chain));
}
