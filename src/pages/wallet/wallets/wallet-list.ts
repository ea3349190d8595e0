/*
 * Computes the chain tabs and the wallet groups of a list from its input and the chosen tab.
 * Choosing a tab changes one signal, from which the groups follow. What a tapped wallet leads to
 * is left to the parent, through `clickWalletItem`, while backups go straight to `WalletLinks`
 * with the parent's `backUrl`.
 */
import {
  booleanAttribute,
  Component,
  computed,
  inject,
  input,
  output,
  Pipe,
  signal,
  type PipeTransform,
} from '@angular/core';
import { rowOf } from '#chains/vocabulary/chain-names';
import { isImported, type WalletListData } from '#pages/shared/wallet-directory';
import { WalletLinks } from '#pages/shared/wallet-links';
import type { PageAddress } from '#shell/framework/navigation';
import { ChainIconPipe } from '#ui-kit/icons/chain-icon';
import { IconComponent } from '#ui-kit/icons/icons';
import { PAGE_KIT } from '#ui-kit/page/page-kit';
import { AddressHiddenPipe } from '#ui-kit/pipes/pipes';
import type { ActiveWallet } from '#wallet/services/wallet-service';

/** The classes for a chain's colour, and for the colour of the text on it. */
@Pipe({ name: 'bgcolor' })
export class BgcolorPipe implements PipeTransform {
  /**
   * A chain that is unknown or has no colour gets the fallback, which the caller may replace.
   */
  transform(chain: string, fallback = 'bg-black text-white'): string {
    return rowOf(chain)?.color?.classes ?? fallback;
  }
}

export interface WalletItemClick {
  readonly type: 'main' | 'not-main';
  readonly value: ActiveWallet;
}

interface Group extends Pick<WalletItemClick, 'type'> {
  readonly heading: string;
  readonly wallets: readonly ActiveWallet[];
}

/**
 * Stands in for a chain name in the tabs and the filter, so no real chain may have this name.
 */
const ALL_CHAINS = '*';

/** Wallets in groups, beside a column of chains to choose from. */
@Component({
  selector: 'w-home-wallet-list',
  imports: [PAGE_KIT, AddressHiddenPipe, BgcolorPipe, ChainIconPipe, IconComponent],
  templateUrl: './wallet-list.html',
  styleUrl: './wallet-list.css',
})
export class HomeWalletListComponent {
  readonly walletList = input.required<WalletListData>();
  /** Whether to mark the list's `selectedWallet`. */
  readonly selectable = input(false, { transform: booleanAttribute });
  /** Addresses whose main wallets cannot be chosen. */
  readonly disabledAddressList = input<readonly string[]>([]);
  /** The page to which a backup returns. Without it, the list offers no backup. */
  readonly backUrl = input<PageAddress>();
  readonly clickWalletItem = output<WalletItemClick>();

  private readonly links = inject(WalletLinks);
  protected readonly activeChainName = signal(ALL_CHAINS);
  /**
   * The icon's name is built from the chain's name, so each chain in the list needs an icon that
   * is named to match.
   */
  protected readonly tabs = computed(() => [
    { chain: ALL_CHAINS, icon: 'wallet-all', label: $localize`:@@wallets.allChains:All networks` },
    ...this.walletList().chainList.map(({ chain }) => ({ chain, icon: `wallet-${chain}`, label: chain })),
  ]);

  /**
   * On the tab of a chain, the main group has the chain's name as its heading. If no imported
   * wallet belongs to that chain, this group is the only one left.
   */
  protected readonly groups = computed<Group[]>(() => {
    const chain = this.activeChainName();
    const isAll = chain === ALL_CHAINS;
    const shown = (wallets: readonly ActiveWallet[]) =>
      wallets.filter((wallet) => isAll || wallet.chain === chain);
    const { mainWalletList, notMainWalletList } = this.walletList();
    const identity = isAll ? $localize`:@@wallets.identity:Identity Wallets` : chain;
    const groups: Group[] = [
      { type: 'main', heading: identity, wallets: shown(mainWalletList) },
      {
        type: 'not-main',
        heading: $localize`:@@wallets.imported:Other Wallets`,
        wallets: shown(notMainWalletList),
      },
    ];
    // The main group stays even when it is empty; the other one disappears.
    return groups.filter(({ type, wallets }) => type === 'main' || wallets.length > 0);
  });

  protected readonly offersIdentityBackup = computed(
    () => this.activeChainName() === ALL_CHAINS && this.walletList().skipBackup && this.backUrl(),
  );

  protected offersBackup(wallet: ActiveWallet): boolean {
    // Compares with `true`, so a wallet without the flag is not offered a backup.
    return isImported(wallet) && wallet.skipBackup === true && this.backUrl() !== undefined;
  }

  /** Backs up an imported wallet, or the identity wallet if none is given. */
  protected backUp(wallet?: ActiveWallet): void {
    // Relies on `backUrl` being set, which both conditions for offering a backup require.
    void this.links.backUp(this.backUrl()!, wallet && isImported(wallet) ? wallet : undefined);
  }

  protected isSelected({ chain, address }: ActiveWallet): boolean {
    const { selectedWallet } = this.walletList();
    // Compares both chain and address, since one address can occur on several chains. Without a
    // selected wallet, the comparison of chains fails first, so its address is not read.
    return this.selectable() && selectedWallet?.chain === chain && selectedWallet.address === address;
  }
}
