/*
 * Puts the same wallet list to two uses. The sheet gets its wallets from whoever opens it and
 * returns the tapped one, while the manage page takes them from its route's resolved data and
 * passes a tap to `WalletLinks`. Each also decides where a backup returns: the sheet to the
 * address it was given, the manage page to itself.
 */
import { Component, computed, inject, input, Output } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import type { WalletListData } from '#pages/shared/wallet-directory';
import { WalletLinks } from '#pages/shared/wallet-links';
import { PageBase } from '#shell/framework/bases';
import type { NoQuery, PageAddress } from '#shell/framework/navigation';
import { ReturnValueSubject } from '#shell/framework/page-results';
import { IconComponent } from '#ui-kit/icons/icons';
import { PAGE_KIT } from '#ui-kit/page/page-kit';
import type { ActiveWallet } from '#wallet/services/wallet-service';
import { HomeWalletListComponent } from './wallet-list';

declare module '#shell/framework/navigation' {
  interface PageQueries {
    'wallet/home-manage-wallets': NoQuery;
  }
}

/** A sheet that returns the wallet that the user taps. */
@Component({
  selector: 'ky-select-wallet-list-page',
  imports: [HomeWalletListComponent, PAGE_KIT],
  template: `
    <common-page headerTitle="Wallets" i18n-headerTitle="@@wallets.title" noScroll>
      @if (backUrl()) {
        <button
          endMenu
          voRippleButton
          class="text-primary min-h-11"
          i18n="@@wallets.manage"
          (click)="nav.routeTo('wallet/home-manage-wallets')"
        >
          Manage
        </button>
      }
      <w-home-wallet-list
        selectable
        [walletList]="walletList()"
        [backUrl]="backUrl()"
        (clickWalletItem)="returnValue$.return($event.value)"
      />
    </common-page>
  `,
})
export class SelectWalletListPage extends PageBase {
  readonly walletList = input.required<WalletListData>();
  /** The page to which a backup returns. With it, the sheet also has a button to manage the wallets. */
  readonly backUrl = input<PageAddress>();
  /**
   * The decorator makes the subject an output of the component, so an opener can listen to it like
   * any other output.
   */
  @Output() readonly returnValue$ = new ReturnValueSubject<ActiveWallet>();
}

/**
 * Lists the wallets to manage them. It leaves `selectable` at its default of false, so no wallet
 * is marked as the selected one.
 */
@Component({
  selector: 'w-home-manage-wallets-page',
  imports: [HomeWalletListComponent, IconComponent, PAGE_KIT],
  template: `
    <common-page noScroll>
      <button
        endMenu
        voRippleButton
        mode="icon"
        class="-mr-2 size-11 text-2xl"
        aria-label="Add Wallet"
        i18n-aria-label="@@wallets.add"
        (click)="nav.routeTo('wallet/home-add-wallets', { backUrl })"
      >
        <ky-icon name="add" />
      </button>
      <w-home-wallet-list
        [walletList]="walletList()"
        [backUrl]="backUrl"
        (clickWalletItem)="links.manage($event.value)"
      />
    </common-page>
  `,
})
export class HomeManageWalletsPage extends PageBase {
  protected readonly links = inject(WalletLinks);
  /**
   * Has to equal this page's key in `PageQueries` above. It is passed both to the list, for
   * backups, and to the page that adds wallets.
   */
  protected readonly backUrl = 'wallet/home-manage-wallets';
  /**
   * With `requireSync`, the data must be there at the moment of subscribing, otherwise `toSignal`
   * throws. In return, the signal has no undefined state that `walletList` would have to handle.
   */
  private readonly resolved = toSignal(this.resolveData$, { requireSync: true });
  /**
   * The cast is not checked: the route has to resolve its data under exactly this key and in this
   * shape.
   */
  protected readonly walletList = computed(() => this.resolved()['walletList'] as WalletListData);
}
