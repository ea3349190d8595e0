/*
 * Shows the assets of an order in a choice sheet and emits the picked one. Opening the sheet fills
 * the choices signal at once, then again with balances if there is an address to read them for.
 * The sheet reports an index, which the template looks up in supportAssetList, so the choices have
 * to keep the order of that list.
 */
import { Component, inject, input, output, signal } from '@angular/core';
import { PaymentFlow, type Holdings } from '#pages/shared/payment/payment-flow';
import { LoggerService } from '#shell/framework/logger';
import { amountFixed } from '#ui-kit/pipes/display-texts';
import type { Choice } from './choice-list';
import { ChoiceSheetComponent } from './choice-sheet';
import type { SupportAsset } from './order-kind';

/** Picks one of the assets that an order may pay or give. */
@Component({
  selector: 'common-select-asset-component',
  imports: [ChoiceSheetComponent],
  template: `
    <w-choice-sheet
      headerTitle="Select a token"
      i18n-headerTitle="@@orders.selectToken"
      [current]="choiceOf(asset())"
      [choices]="choices()"
      [isFixed]="supportAssetList().length < 2"
      (opened)="openAssetList()"
      (chosen)="returnValue$.emit(supportAssetList()[$event]!)"
    />
  `,
})
export class SelectAssetComponent {
  readonly asset = input.required<SupportAsset>();
  readonly supportAssetList = input.required<readonly SupportAsset[]>();
  /** Whose balances are shown; without one, none are. */
  readonly selectAddress = input<string>();
  readonly returnValue$ = output<SupportAsset>();

  private readonly payments = inject(PaymentFlow);
  private readonly console = inject(LoggerService).createLoggerForService(this, 'select-asset');
  protected readonly choices = signal<readonly Choice[] | undefined>(undefined);

  /**
   * Missing holdings show as dashes, whether they are still being read or could not be read.
   * Without an address the amount is left out entirely.
   */
  protected choiceOf(asset: SupportAsset, holdings?: Holdings): Choice {
    const { assetType, chain, logoUrl } = asset;
    const amount = holdings
      ? amountFixed(holdings.balance, holdings.decimals, { removeZero: true, useGrouping: true })
      : '------';
    return {
      assetType,
      chain,
      logoUrl,
      title: assetType,
      detail: chain,
      amount: this.selectAddress() ? amount : undefined,
      isChosen: asset === this.asset(),
    };
  }

  /** The assets at once; what there is of them when that is known. */
  protected async openAssetList(): Promise<void> {
    const assets = this.supportAssetList();
    this.choices.set(assets.map((asset) => this.choiceOf(asset)));
    const address = this.selectAddress();
    if (!address) return;
    // Each failure is caught on its own, because one rejection would make Promise.all reject and
    // hide the balances of all the other assets.
    const read = ({ chain, assetType, contractAddress }: SupportAsset) =>
      this.payments.getHoldings(chain, address, assetType, contractAddress).catch((error: unknown) => {
        this.console.warn(error);
        return undefined;
      });
    const holdings = await Promise.all(assets.map(read));
    // The results are in the order of the assets, so the index joins them. The list read at the
    // start is used again, so that both match.
    this.choices.set(assets.map((asset, index) => this.choiceOf(asset, holdings[index])));
  }
}
