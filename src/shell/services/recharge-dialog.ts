import { Component } from '@angular/core';
import { ComponentBase } from '#shell/framework/bases';
import { StrokeTextComponent } from '#ui-kit/components/stroke-text';

/** An invitation to recharge; a tap anywhere on it accepts. */
@Component({
  selector: 'ky-recharge-dialog',
  imports: [StrokeTextComponent],
  template: `
    <button class="block w-[min(18rem,90vw)] font-bold text-white" (click)="nav.routeTo('recharge')">
      <vo-stroke-text
        class="text-xl"
        strokeColor="#1829f5"
        text="Staking USDT / USDC,"
        i18n-text="@@recharge.staking"
      />
      <vo-stroke-text
        class="text-[min(2.25rem,12vw)]"
        strokeColor="#1829f5"
        text="Minting ZUSK"
        i18n-text="@@recharge.minting"
      />
      <img class="w-full" src="/assets/images/dialog-recharge.webp" alt="" />
      <span
        class="to-virelle inline-block rounded-full bg-linear-to-r from-caltris px-10 py-3"
        i18n="@@recharge.details"
        >View details</span
      >
    </button>
  `,
})
export class RechargeDialogComponent extends ComponentBase {}
