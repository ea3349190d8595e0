/*
 * Turns an order's payment record into the texts of its confirmation sheet. The constructor
 * computes the amounts and rows once from the injected data, and the template projects them into
 * the payment steps, which ask for the passwords and produce the answer. `confirmOrder` opens the
 * sheet and waits for that answer. A payout fee adds one more amount and one more row at the end.
 */
import { DIALOG_DATA } from '@angular/cdk/dialog';
import { Component, inject } from '@angular/core';
import { AssetPictureComponent } from '#pages/shared/asset-picture';
import { DetailRowsComponent, type DetailRow } from '#pages/shared/detail-rows';
import type { Overlays } from '#ui-kit/overlays/overlays';
import { amountFixed } from '#ui-kit/pipes/display-texts';
import {
  PAYMENT_DETAILS_PAGE_STATUS,
  type PaymentDetailInput,
  type PaymentDetailOutput,
  type ReceivedAsset,
} from './payment-records';
import { PaymentStepsComponent } from './payment-steps';
import { PayoutFeeTipsComponent } from './payout-fee-tips';

/** Shows what the user pays and gets with an order, and asks for the passwords. */
@Component({
  selector: 'w-swap-payment-details-sheet',
  imports: [AssetPictureComponent, DetailRowsComponent, PaymentStepsComponent],
  template: `
    <w-payment-steps [dataInfo]="dataInfo" [detailsTitle]="title">
      <ul class="grid grid-cols-1 gap-3 py-2">
        @for (asset of amounts; track $index) {
          <li class="flex items-center gap-3">
            <w-asset-picture
              class="text-3xl"
              [assetType]="asset.assetType"
              [chain]="asset.chain"
              [logoUrl]="asset.logoUrl"
            />
            <span class="min-w-0">
              <span class="text-title/75 block text-xs">{{ asset.label }}</span>
              <b class="text-lg font-semibold wrap-anywhere">{{ asset.amount }} {{ asset.assetType }}</b>
              <span class="text-title/75 text-sm"> ({{ asset.chain }})</span>
            </span>
          </li>
        }
      </ul>
      @if (dataInfo.bonus; as bonus) {
        <p class="pb-2 pl-10.5 text-sm">{{ bonus }}</p>
      }
      <w-detail-rows class="-mx-4 block" [rows]="rows" />
    </w-payment-steps>
  `,
})
export class SwapPaymentDetailsSheet {
  /**
   * Has to stay the first field, because the title's initializer and the constructor read it.
   */
  protected readonly dataInfo = inject<PaymentDetailInput>(DIALOG_DATA);
  protected readonly title = TITLES[this.dataInfo.status] ?? '';
  protected readonly amounts: readonly (ReceivedAsset & { readonly label: string })[];
  protected readonly rows: readonly DetailRow[];

  constructor() {
    const { assetType = '', chain, logoUrl, amount, contractDecimals, received = [] } = this.dataInfo;
    // The paid asset comes first, then the received ones in their given order. In the mapped
    // entries `amount` follows the spread, so that the formatted text replaces the raw units.
    this.amounts = [
      {
        label: $localize`:@@orders.pay:Pay`,
        assetType,
        chain,
        logoUrl,
        amount: shown(amount, contractDecimals),
      },
      ...received.map((asset) => ({
        ...asset,
        label: $localize`:@@orders.get:Get`,
        amount: shown(asset.amount),
      })),
    ];
    const {
      senderAddress,
      receiver = '',
      importedReceiver,
      fee,
      decimals,
      symbol,
      payoutFee,
    } = this.dataInfo;
    const [first] = received;
    // The row for an imported wallet appears only if its name is given. The test is for undefined,
    // so an empty name still gets the row.
    this.rows = [
      { label: $localize`:@@payment.from:From`, text: senderAddress },
      { label: $localize`:@@payment.to:To`, text: receiver },
      ...(importedReceiver === undefined
        ? []
        : [{ label: $localize`:@@orders.importedWallet:Not your identity wallet`, text: importedReceiver }]),
      { label: $localize`:@@payment.fee:Network fee`, text: `≈ ${shown(fee, decimals)} ${symbol}` },
    ];
    // Orders without a payout fee, or with nothing to receive, are complete at this point.
    if (payoutFee === undefined || !first) return;
    // Both values have 8 decimals, so they can be subtracted directly: 250000000 less a fee of
    // 10000000 leaves 240000000, shown as 2.4. The fee is taken from the first received asset
    // only.
    const left = shown(BigInt(first.amount) - BigInt(payoutFee));
    this.amounts = [...this.amounts, { ...first, label: $localize`:@@orders.arrives:Arrives`, amount: left }];
    const text = `${shown(payoutFee)} ${first.assetType}`;
    const label = $localize`:@@orders.payoutFee:Redemption TX Fee`;
    this.rows = [...this.rows, { label, text, tips: PayoutFeeTipsComponent }];
  }
}

/**
 * The default of 8 fits received amounts and the payout fee, whatever decimals their asset has.
 * The paid amount and the network fee pass their own decimals, and a paid asset without any falls
 * back to 8.
 */
const shown = (units?: string | bigint, decimals = 8): string =>
  amountFixed(units, decimals, { removeZero: true, useGrouping: true });

/**
 * Covers the order kinds only; for any other status the sheet's title is empty.
 */
const TITLES: Readonly<Partial<Record<PAYMENT_DETAILS_PAGE_STATUS, string>>> = {
  [PAYMENT_DETAILS_PAGE_STATUS.MintDetails]: $localize`:@@orders.mint:Mint`,
  [PAYMENT_DETAILS_PAGE_STATUS.SwapDetails]: $localize`:@@orders.swap:Swap`,
  [PAYMENT_DETAILS_PAGE_STATUS.RedemptionDetails]: $localize`:@@orders.redeemSheet:Redemption`,
};

/** Asks the user to confirm an order. Returns false if they close the sheet. */
export async function confirmOrder(
  overlays: Overlays,
  input: PaymentDetailInput,
): Promise<PaymentDetailOutput> {
  const sheet = await overlays.openUnlocked('bottom-sheet', SwapPaymentDetailsSheet, { input });
  // A sheet that closes without an answer yields undefined, which becomes false here, so callers
  // have one value to test for.
  return ((await sheet.answer) as PaymentDetailOutput | undefined) ?? false;
}
