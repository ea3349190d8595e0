import { Component, inject } from '@angular/core';
import { IconComponent } from '#ui-kit/icons/icons';
import { PAGE_KIT } from '#ui-kit/page/page-kit';
import { MintOrder } from '../orders/mint-order';
import { OrderFormComponent } from '../orders/order-form';
import { OrderPage } from '../orders/order-page';
import { PanelFrameComponent } from '../tab-nav/panel-frame';

@Component({
  selector: 'ky-mint-page',
  imports: [IconComponent, OrderFormComponent, PAGE_KIT, PanelFrameComponent],
  template: `
    <w-panel-frame headerTitle="Mint" i18n-headerTitle="@@orders.mint">
      <button
        endMenu
        voRippleButton
        mode="icon"
        class="-mr-2.5 size-11 text-2xl"
        aria-label="History"
        i18n-aria-label="@@orders.history"
        (click)="gotoHistory()"
      >
        <ky-icon class="[--color-1:var(--color-title)]" name="trade-time" />
      </button>
      <w-order-form submitText="Mint" i18n-submitText="@@orders.mint" [kind]="kind" />
    </w-panel-frame>
  `,
})
export class MintPage extends OrderPage {
  protected readonly kind = inject(MintOrder);
}
