import { Component, inject } from '@angular/core';
import { HistoryButtonComponent } from '../history/history-button';
import { MintOrder } from '../orders/mint-order';
import { OrderFormComponent } from '../orders/order-form';
import { OrderPage } from '../orders/order-page';
import { PanelFrameComponent } from '../tab-nav/panel-frame';
import { InviterFieldComponent } from './inviter-field';

@Component({
  selector: 'ky-mint-page',
  imports: [HistoryButtonComponent, InviterFieldComponent, OrderFormComponent, PanelFrameComponent],
  template: `
    <w-panel-frame headerTitle="Mint" i18n-headerTitle="@@orders.mint">
      <w-history-button endMenu (click)="gotoHistory()" />
      <w-order-form #form submitText="Mint" i18n-submitText="@@orders.mint" [kind]="kind">
        <w-inviter-field [wallet]="form.payingWallet" />
      </w-order-form>
    </w-panel-frame>
  `,
})
export class MintPage extends OrderPage {
  protected readonly kind = inject(MintOrder);
}
