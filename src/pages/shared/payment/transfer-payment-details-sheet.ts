import { DIALOG_DATA } from '@angular/cdk/dialog';
import { Component, inject } from '@angular/core';
import { AmountFixedPipe } from '#ui-kit/pipes/pipes';
import type { Overlays } from '#ui-kit/overlays/overlays';
import { PaymentStepsComponent } from './payment-steps';
import {
  PAYMENT_DETAILS_PAGE_STATUS,
  type PaymentDetailInput,
  type PaymentDetailOutput,
} from './payment-records';

/** Shows what a transfer, or a new pay password, will do, and collects the passwords for it. */
@Component({
  selector: 'w-transfer-payment-details-sheet',
  imports: [AmountFixedPipe, PaymentStepsComponent],
  templateUrl: './transfer-payment-details-sheet.html',
})
export class TransferPaymentDetailsSheet {
  protected readonly dataInfo = inject<PaymentDetailInput>(DIALOG_DATA);
  protected readonly isTransfer = this.dataInfo.status !== PAYMENT_DETAILS_PAGE_STATUS.TransactionPassword;
  protected readonly title = this.isTransfer
    ? $localize`:@@payment.details:Payment Details`
    : $localize`:@@payment.setPassword:Set Transaction Password`;
}

/** Also a dismissed sheet answers: with false. */
export async function confirmPayment(
  overlays: Overlays,
  input: PaymentDetailInput,
): Promise<PaymentDetailOutput> {
  const sheet = overlays.open('bottom-sheet', TransferPaymentDetailsSheet, { input });
  return ((await sheet.answer) as PaymentDetailOutput | undefined) ?? false;
}
