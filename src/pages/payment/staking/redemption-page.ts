/*
 * Places the order form for redeeming ZUSK in a payment frame and explains the rules in a dialog.
 * The form is set up by `kind`, which also supplies the rate figures for the dialog. Unlike the
 * mint page, this one gives the form no `prepare` step, as it has no inviter's code to save.
 */
import { Component, inject } from '@angular/core';
import type { NoQuery } from '#shell/framework/navigation';
import { PAGE_KIT } from '#ui-kit/page/page-kit';
import { PaymentFrameComponent } from '../frame/payment-frame';
import { OrderFormComponent } from '../orders/order-form';
import { OrderPage } from '../orders/order-page';
import { RedemptionOrder } from '../orders/redemption-order';

declare module '#shell/framework/navigation' {
  interface PageQueries {
    redemption: NoQuery;
  }
}

/**
 * The two rules about the rate appear only if `increaseInfo()` returns a value; those about the
 * fee and the time do not depend on it. One numerator serves both tokens: with a numerator of 2, a
 * denominator of 25 and a step of 30 days, the first rule promises 2 USDT or 2 USDC for 25 ZUSK
 * during the first 30 days.
 */
@Component({
  selector: 'ky-redemption-page',
  imports: [OrderFormComponent, PAGE_KIT, PaymentFrameComponent],
  template: `
    <w-payment-frame headerTitle="Redemption" i18n-headerTitle="@@orders.redeem">
      <w-order-form submitText="Redeem" i18n-submitText="@@orders.redeemSubmit" [kind]="kind">
        <button
          voRippleButton
          class="text-title min-h-11 -ml-1 justify-self-start px-1 text-sm underline underline-offset-2"
          i18n="@@orders.rules"
          (click)="isRulesOpen = true"
        >
          How redemption works
        </button>
      </w-order-form>
    </w-payment-frame>
    <common-template-dialog-opener [(isOpen)]="isRulesOpen">
      <ng-template>
        <common-card headerTitle="How redemption works" i18n-headerTitle="@@orders.rules">
          <ul class="grid gap-3 text-sm">
            @if (kind.increaseInfo(); as info) {
              <li i18n="@@orders.ruleStart">
                For the first {{ info.increaseStepDay }} days, you receive
                {{ info.startIncrease.numerator }} USDT or {{ info.startIncrease.numerator }} USDC for
                {{ info.startIncrease.denominator }} ZUSK.
              </li>
              <li i18n="@@orders.ruleIncrease">
                Every {{ info.increaseStepDay }} days, the rate rises by {{ info.increaseStepRate }} USDT or
                USDC per ZUSK.
              </li>
            }
            <li i18n="@@orders.ruleFee">
              The redemption fee covers the transfer on the other network. It is deducted from what you
              receive.
            </li>
            <li i18n="@@orders.ruleTime">
              Your tokens are sent as soon as your ZUSK have arrived. You can follow an order in the
              redemption history.
            </li>
          </ul>
          <common-card-tip-footer footer />
        </common-card>
      </ng-template>
    </common-template-dialog-opener>
  `,
})
export class RedemptionPage extends OrderPage {
  protected readonly kind = inject(RedemptionOrder);
  /**
   * Bound in both directions: the button sets it to true, and the dialog opener can write false
   * back on closing. Without that, a second tap would set true again, change nothing and open
   * nothing.
   */
  @OrderPage.State() protected isRulesOpen = false;
}
