/*
 * Draws a help button and, on a tap, opens a dialog from its own template, so that a row of
 * details can carry the explanation without its sheet knowing about the dialog.
 */
import { Component, signal } from '@angular/core';
import { IconComponent } from '#ui-kit/icons/icons';
import { PAGE_KIT } from '#ui-kit/page/page-kit';

/** A "?" that explains the operator's fee for payouts on another chain. */
@Component({
  selector: 'w-payout-fee-tips',
  imports: [IconComponent, PAGE_KIT],
  template: `
    <button
      voRippleButton
      type="button"
      mode="icon"
      class="text-text -my-3 size-11 text-lg"
      aria-label="What is this fee?"
      i18n-aria-label="@@orders.payoutFeeHelp"
      (click)="showTxFeeTips()"
    >
      <ky-icon name="help" />
    </button>
    <common-template-dialog-opener [isOpen]="isOpen()" (isOpenChange)="isOpen.set($event)">
      <ng-template>
        <common-card headerTitle="Redemption TX Fee" i18n-headerTitle="@@orders.payoutFee">
          <div class="grid gap-3 text-sm">
            <p i18n="@@orders.payoutFeeReason">
              It pays for the transfer to your receiving wallet. Each network has its own fee.
            </p>
            <p i18n="@@orders.payoutFeeShare">
              It is deducted from what you receive, and is the same for small and large amounts.
            </p>
            <p i18n="@@orders.payoutFeeOther">You also pay the network fee for sending your ZUSK.</p>
          </div>
          <common-card-tip-footer footer />
        </common-card>
      </ng-template>
    </common-template-dialog-opener>
  `,
})
export class PayoutFeeTipsComponent {
  /**
   * Shared by the button and the dialog opener. The opener reports its own changes through
   * `isOpenChange`; if they were not written back here, a dialog that has closed would still count
   * as open.
   */
  protected readonly isOpen = signal(false);

  /**
   * Only ever opens: setting true again while the dialog is open changes nothing.
   */
  protected showTxFeeTips(): void {
    this.isOpen.set(true);
  }
}
