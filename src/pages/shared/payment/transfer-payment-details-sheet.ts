/*
 * Prepares the title, amount and rows of a payment that is not an order. The constructor chooses
 * between two layouts by status, and the payment steps show the result before they ask for the
 * passwords. `confirmPayment` opens the sheet and reduces its answer to the list of payers.
 */
import { DIALOG_DATA } from '@angular/cdk/dialog';
import { Component, inject } from '@angular/core';
import { DetailRowsComponent, type DetailRow } from '#pages/shared/detail-rows';
import type { Overlays } from '#ui-kit/overlays/overlays';
import { amountFixed } from '#ui-kit/pipes/display-texts';
import { PaymentStepsComponent } from './payment-steps';
import {
  PAYMENT_DETAILS_PAGE_STATUS,
  type Confirmation,
  type PaymentDetailInput,
  type PaymentDetailOutput,
} from './payment-records';

/** Shows the details of a transfer or of a new pay password, unless the page has done so, and asks for the passwords. */
@Component({
  selector: 'w-transfer-payment-details-sheet',
  imports: [DetailRowsComponent, PaymentStepsComponent],
  template: `
    <w-payment-steps [dataInfo]="dataInfo" [detailsTitle]="title">
      @if (amount) {
        <p class="py-4 text-center text-3xl font-semibold wrap-anywhere">
          {{ amount }} <span class="text-xl">{{ dataInfo.assetType }}</span>
        </p>
      }
      <w-detail-rows class="-mx-4 block" [rows]="rows" />
    </w-payment-steps>
  `,
})
export class TransferPaymentDetailsSheet {
  protected readonly dataInfo = inject<PaymentDetailInput>(DIALOG_DATA);
  /**
   * Assigned in both branches of the constructor, which is why it has no initializer.
   */
  protected readonly title: string;
  protected readonly amount?: string;
  protected readonly rows: readonly DetailRow[];

  constructor() {
    const { chain, fee, decimals, symbol, status } = this.dataInfo;
    const chainRow = { label: $localize`:@@payment.chain:Network`, text: chain };
    const feeRow = {
      label: $localize`:@@payment.fee:Network fee`,
      text: `≈ ${amountFixed(fee, decimals, { removeZero: true, useGrouping: true })} ${symbol}`,
    };
    // A new pay password has no receiver or amount. The early return leaves `amount` undefined, so
    // the template omits the large figure.
    if (status === PAYMENT_DETAILS_PAGE_STATUS.TransactionPassword) {
      const kind = $localize`:@@payment.setPassword:Set Transaction Password`;
      this.title = kind;
      this.rows = [chainRow, { label: $localize`:@@payment.kind:Type`, text: kind }, feeRow];
      return;
    }
    const { amount, contractDecimals, receiveAddress = '', senderAddress, contact, memo } = this.dataInfo;
    this.title = $localize`:@@payment.details:Payment Details`;
    // Uses the paid asset's decimals, while the fee above uses those of the main asset: the two
    // can differ when a token is sent.
    this.amount = amountFixed(amount, contractDecimals, { removeZero: true, useGrouping: true });
    // Contact and memo get a row only if they are not empty. The receiver's address is listed even
    // when a contact is known, so the user can compare it.
    this.rows = [
      ...(contact ? [{ label: $localize`:@@payment.contact:Contact`, text: contact }] : []),
      { label: $localize`:@@payment.to:To`, text: receiveAddress },
      { label: $localize`:@@payment.from:From`, text: senderAddress },
      ...(memo ? [{ label: $localize`:@@transfer.memo:Memo`, text: memo }] : []),
      chainRow,
      feeRow,
    ];
  }
}

/** Asks the user to confirm a payment. Returns the entered pay passwords, or false if the user closes the sheet. */
export async function confirmPayment(
  overlays: Overlays,
  input: PaymentDetailInput,
): Promise<Confirmation['passwords'] | false> {
  const sheet = await overlays.openUnlocked('bottom-sheet', TransferPaymentDetailsSheet, { input });
  const answer = (await sheet.answer) as PaymentDetailOutput | undefined;
  // Any confirmation counts as an answer, even if no payer in it has a pay password. Only false or
  // a missing answer means that the user has not confirmed.
  return answer ? answer.passwords : false;
}
