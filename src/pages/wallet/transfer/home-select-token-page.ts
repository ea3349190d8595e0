/*
 * Shows a button for each asset of one address, with its balance, and hands the tapped asset back
 * to the page that opened this one. The address key and the chain come in as query parameters.
 * Once the page is ready, it reads the asset list a single time and then rebuilds the rows
 * whenever the chain's balances change. A tap emits the choice through `returnValue$` and goes
 * back.
 */
import { Component, inject } from '@angular/core';
import { ChainService } from '#chains/chain-service';
import { AssetAmountComponent } from '#pages/shared/asset-amount';
import { AssetPictureComponent } from '#pages/shared/asset-picture';
import { PageBase } from '#shell/framework/bases';
import { ReturnValueSubject } from '#shell/framework/page-results';
import { PAGE_KIT } from '#ui-kit/page/page-kit';
import { WalletDataStorageService } from '#wallet/stores/store-services';
import type { AddressKey } from '#wallet/stores/wallet-records';

/**
 * Interface merging adds this route's parameters to the typed navigation; nothing here runs.
 */
declare module '#shell/framework/navigation' {
  interface PageQueries {
    'wallet/mnemonic/home-select-token': { addressKey: AddressKey; chain: string };
  }
}

/** The chosen asset. Its amount is missing if the balance is unknown. */
export interface SelectedToken {
  readonly assetType: string;
  readonly amount?: string;
  readonly decimals: number;
}

/**
 * A row keeps the asset's type under `tokeyName`, hence the `Omit`. `confirmSelect` turns it back
 * into `assetType`.
 */
interface TokenRow extends Omit<SelectedToken, 'assetType'> {
  readonly tokeyName: string;
  readonly logoUrl?: string;
  readonly contract?: string;
}

/** Lists the assets of an address, and returns the one that the user taps. */
@Component({
  selector: 'w-clq-home-select-token-page',
  imports: [AssetAmountComponent, AssetPictureComponent, PAGE_KIT],
  template: `
    <common-page contentSafeArea contentBackground="env-2" contentClass="pt-3" [contentHeaderArea]="false">
      @for (row of tokeyArr; track row.tokeyName) {
        <button
          voRippleButton
          class="mb-2 flex min-h-16 w-full items-center gap-3 rounded-2xl bg-white px-4 text-start"
          (click)="confirmSelect(row)"
        >
          <w-asset-picture
            class="text-4xl"
            [assetType]="row.tokeyName"
            [chain]="chain"
            [logoUrl]="row.logoUrl"
            [contract]="row.contract"
          />
          <span class="flex min-w-0 flex-1 flex-wrap items-center gap-x-3 py-2">
            <span class="min-w-0 font-medium wrap-anywhere">{{ row.tokeyName }}</span>
            <w-asset-amount class="ml-auto text-end" [units]="row.amount" [decimals]="row.decimals" />
          </span>
        </button>
      }
    </common-page>
  `,
})
export class HomeSelectTokenPage extends PageBase {
  readonly returnValue$ = new ReturnValueSubject<SelectedToken>();

  @PageBase.QueryParam('addressKey') protected addressKey = '';
  @PageBase.QueryParam('chain') protected chain = '';
  /**
   * Empty until the first balances arrive. Each update replaces the whole array, and `track` finds
   * the rows again by `tokeyName`, so that name has to be unique in the list.
   */
  @PageBase.State() protected tokeyArr: readonly TokenRow[] = [];

  private readonly chains = inject(ChainService);
  private readonly walletStore = inject(WalletDataStorageService);

  @PageBase.OnReady()
  protected async getTokenType(): Promise<void> {
    // Needed before the subscription, because each emission of balances maps over these assets.
    const { address, assets } = await this.walletStore.getPublicAddressInfo(this.addressKey);
    this.takeUntilDestroy(this.chains.getChainBalanceSubject(this.chain)).subscribe((balances) => {
      this.tokeyArr = assets.map(({ assetType: tokeyName, decimals, logoUrl, contractAddress: contract }) => {
        // Balances are keyed by address, then by asset. If either level is missing, the amount is
        // undefined and not "0", so that an unknown balance stays distinct from an empty one.
        return { tokeyName, amount: balances[address]?.[tokeyName], decimals, logoUrl, contract };
      });
    });
  }

  protected confirmSelect({ tokeyName: assetType, amount, decimals }: TokenRow): void {
    this.returnValue$.next({ assetType, amount, decimals });
    this.nav.back();
  }
}
