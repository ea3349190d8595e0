import { inject, Injectable } from '@angular/core';
import { ChainService } from '#chains/chain-service';
import { isInternalChain, LOCAL_TO_NODE_CHAIN_NAME } from '#chains/vocabulary/chain-names';
import type { SelectWalletItem } from '#pages/shared/wallet-directory';
import { addressHidden, amountFixed } from '#ui-kit/pipes/display-texts';
import type { Choice } from './choice-list';

/** The balances of wallets, in their chains' main assets. */
@Injectable({ providedIn: 'root' })
export class WalletBalances {
  private readonly chains = inject(ChainService);

  /** Wallets that the server does not know get no balance. */
  async of(wallets: readonly SelectWalletItem[]): Promise<SelectWalletItem[]> {
    const queryParams = wallets.map(({ chain, address, symbol }) => ({
      chainName: LOCAL_TO_NODE_CHAIN_NAME[chain]!,
      address,
      assetType: isInternalChain(chain) ? symbol : undefined,
    }));
    const answers = await this.chains.getWalletListBalance({ queryParams });
    return wallets.map((wallet) => {
      const tag = LOCAL_TO_NODE_CHAIN_NAME[wallet.chain];
      const known = answers.find(({ chainName, address }) => chainName === tag && address === wallet.address);
      return { ...wallet, balance: known?.amount };
    });
  }
}

/**
 * A wallet in a list to choose from. Imported wallets are marked: someone who had the unlocked phone for a moment could
 * have added one, under any name.
 */
export function walletChoice(wallet: SelectWalletItem, chosen: SelectWalletItem): Choice<SelectWalletItem> {
  const { chain, symbol, name, address, balance, decimals, isMain } = wallet;
  const amount = amountFixed(balance, decimals, { removeZero: true, useGrouping: true });
  return {
    item: wallet,
    assetType: symbol,
    chain,
    title: addressHidden(name),
    mark: isMain ? undefined : $localize`:@@orders.imported:Other wallet`,
    detail: `${chain} · ${addressHidden(address, { startIndex: 6, endIndex: 6 })}`,
    amount: balance === undefined ? '------' : `${amount} ${symbol}`,
    isChosen: chain === chosen.chain && address === chosen.address,
    isDisabled: balance === undefined,
  };
}
