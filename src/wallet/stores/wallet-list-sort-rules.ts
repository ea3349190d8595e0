/*
 * Supplies the wallet storage with sorting hooks that move entries of LEADING_CHAIN to the front;
 * lists, groups and chains share one helper.
 */
import { LEADING_CHAIN } from '#chains/vocabulary/chain-names';
import type { WalletDataStorageExpansionTools } from './wallet-data-storage';

/** Puts the leading chain first. */
export const WalletListSortRules: Required<WalletDataStorageExpansionTools> = {
  sortMainWalletList: async (list) => homeFirst(list, ({ chain }) => chain),
  sortNotMainWalletList: async (groups) => homeFirst(groups, ([first]) => first?.chain),
  sortChainList: (list) => homeFirst(list, ({ chain }) => chain),
};

function homeFirst<T>(list: T[], chainOf: (item: T) => string | undefined): T[] {
  const isLater = (item: T) => Number(chainOf(item) !== LEADING_CHAIN);
  // The stable sort keeps ties in order and changes the passed list; an empty group counts as
  // later.
  return list.sort((one, other) => isLater(one) - isLater(other));
}
