/*
 * Joins the order form for minting with the field for the inviter's code. The two depend on each
 * other: the form's paying wallet feeds the field, and the field's `saveTyped` is given to the
 * form as its `prepare` step. That function yields false if a typed code could not be saved.
 */
import { Component, inject } from '@angular/core';
import type { NoQuery } from '#shell/framework/navigation';
import { HeaderButtonComponent } from '../frame/header-button';
import { PaymentFrameComponent } from '../frame/payment-frame';
import { MintOrder } from '../orders/mint-order';
import { OrderFormComponent } from '../orders/order-form';
import { OrderPage } from '../orders/order-page';
import { InviterFieldComponent } from './inviter-field';

declare module '#shell/framework/navigation' {
  interface PageQueries {
    mint: NoQuery;
  }
}

@Component({
  selector: 'ky-mint-page',
  imports: [HeaderButtonComponent, InviterFieldComponent, OrderFormComponent, PaymentFrameComponent],
  template: `
    <w-payment-frame headerTitle="Mint" i18n-headerTitle="@@orders.mint">
      <button endMenu wHeaderButton="history" i18n="@@orders.history" (click)="gotoHistory()">History</button>
      <w-order-form
        #form
        submitText="Mint"
        i18n-submitText="@@orders.mint"
        [kind]="kind"
        [prepare]="inviter.saveTyped"
      >
        <w-inviter-field #inviter [wallet]="form.paying?.wallet" />
      </w-order-form>
    </w-payment-frame>
  `,
})
export class MintPage extends OrderPage {
  /**
   * The order form is the same component as on the redemption page; this object makes it a form
   * for minting.
   */
  protected readonly kind = inject(MintOrder);
}
