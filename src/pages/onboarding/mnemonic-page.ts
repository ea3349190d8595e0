/*
 * Offers the two ways to an identity wallet, creating one or restoring one. Both buttons are plain
 * links through wNavLink, so the class has no navigation code of its own. If the wallet service
 * reports that the data was cleared, a paragraph above the buttons points the user to restoring.
 * The back button is disabled for as long as the page is open.
 */
import { Component, inject } from '@angular/core';
import { ActionButtonComponent } from '#pages/shared/action-button';
import { SplashScreenPlugin } from '#shell/device/bars';
import { PageBase } from '#shell/framework/bases';
import type { NoQuery } from '#shell/framework/navigation';
import { PAGE_KIT } from '#ui-kit/page/page-kit';
import { WalletService } from '#wallet/services/wallet-service';

declare module '#shell/framework/navigation' {
  interface PageQueries {
    'wallet/mnemonic': NoQuery;
  }
}

/** The first page on a device without a wallet. */
@Component({
  selector: 'w-mnemonic-page',
  imports: [ActionButtonComponent, PAGE_KIT],
  template: `
    <common-page
      hideHeader
      footerBackground="transparent"
      contentClass="grid grid-rows-[minmax(0,1fr)] place-items-center"
      [backButtonDisable]="true"
    >
      <h1 class="contents">
        <img
          class="max-h-full w-full max-w-[388px]"
          alt="Ravelin"
          src="/assets/images/wallet-sign-in-logo.svg"
        />
      </h1>
      <div footer fadeInUp class="grid gap-3">
        @if (wasCleared) {
          <p class="text-center text-sm text-balance" i18n="@@onboarding.cleared">
            Your wallet's data is gone from this device. Your assets are still on the blockchain: restore the
            wallet from its mnemonic.
          </p>
        }
        <button wAction wNavLink="wallet/mnemonic/mnemonic-create-wallet" i18n="@@onboarding.create">
          Create Wallet
        </button>
        <button
          wAction="outlined"
          wNavLink="wallet/mnemonic/mnemonic-recover-wallet"
          i18n="@@onboarding.restore"
        >
          Already have a wallet, go to restore
        </button>
      </div>
    </common-page>
  `,
})
export class MnemonicPage extends PageBase {
  /**
   * Read once, when the page is created; a later change in the service does not alter the
   * paragraph on an open page.
   */
  protected readonly wasCleared = inject(WalletService).wasCleared;

  @PageBase.OnInit()
  protected hideSplashScreen(): void {
    // The result is dropped with void, so the page goes on without waiting for the plugin.
    void SplashScreenPlugin.hide();
  }
}
