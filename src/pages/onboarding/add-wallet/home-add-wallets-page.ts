import { Component, inject } from '@angular/core';
import { showFailure } from '#pages/shared/failures';
import { PageBase } from '#shell/framework/bases';
import type { PageAddress } from '#shell/framework/navigation';
import { ChainIconPipe } from '#ui-kit/icons/chain-icon';
import { IconComponent } from '#ui-kit/icons/icons';
import { PAGE_KIT } from '#ui-kit/page/page-kit';
import { WalletDataStorageService } from '#wallet/stores/store-services';
import type { ChainWallet } from '#wallet/stores/wallet-records';
import { HomeAddWalletStep2Page } from './home-add-wallet-step2-page';

declare module '#shell/framework/navigation' {
  interface PageQueries {
    'wallet/home-add-wallets': { backUrl?: PageAddress };
  }
}

/** Asks for the chain of the new wallet. A sheet then asks how to add it. */
@Component({
  selector: 'w-home-add-wallets-page',
  imports: [ChainIconPipe, HomeAddWalletStep2Page, IconComponent, PAGE_KIT],
  template: `
    <common-page contentBackground="env-2">
      <ul listFadeInRight class="mx-5 my-3 rounded-2xl bg-white py-1">
        @for (row of chainList; track row.chain) {
          <li>
            <button
              voRippleButton
              class="flex min-h-16 w-full items-center gap-3 px-4 text-start"
              (click)="openAddSheet(row)"
            >
              <ky-icon class="text-4xl" [name]="row.symbol | chainIcon: { chain: row.chain }" />
              <span>
                <b class="text-title block font-semibold">{{ row.symbol }}</b>
                <span class="text-text text-sm">{{ row.chain }}</span>
              </span>
              <ky-icon class="text-subtext ml-auto" name="right" />
            </button>
          </li>
        }
      </ul>
      <common-bottom-sheet
        panelClass="h-2/3"
        [isOpen]="selectdChain !== undefined"
        (closed$)="selectdChain = undefined"
      >
        <ng-template><w-home-add-wallet-step2-page [data]="selectdChain!" /></ng-template>
      </common-bottom-sheet>
    </common-page>
  `,
})
export class HomeAddWalletsPage extends PageBase {
  private readonly walletStore = inject(WalletDataStorageService);
  @PageBase.State() protected chainList: readonly ChainWallet[] = [];
  @PageBase.State() protected selectdChain?: ChainWallet;

  @PageBase.OnInit()
  protected async initMenu(): Promise<void> {
    try {
      this.chainList = await this.walletStore.getAllChainMainWallet();
    } catch (error) {
      showFailure(error);
    }
  }

  protected openAddSheet(row: ChainWallet): void {
    this.selectdChain = row;
  }
}
