import { Component, inject } from '@angular/core';
import { ComponentBase } from '#shell/framework/bases';
import { StrokeTextComponent } from '#ui-kit/components/stroke-text';
import { RippleButtonDirective } from '#ui-kit/directives/ripple-button';
import { OpenedOverlay } from '#ui-kit/overlays/overlays';

/** An invitation to mint ZUSK. A tap on its texts or its picture opens the page with the details. */
@Component({
  selector: 'ky-recharge-dialog',
  imports: [RippleButtonDirective, StrokeTextComponent],
  template: `
    <h1 class="sr-only">
      <ng-container i18n="@@recharge.staking">Staking USDT / USDC,</ng-container>&ngsp;
      <ng-container i18n="@@recharge.minting">Minting ZUSK</ng-container>
    </h1>
    <button
      class="group block w-[min(18rem,90vw)] font-bold text-white outline-none"
      (click)="nav.routeTo('recharge')"
    >
      <vo-stroke-text
        class="text-xl"
        aria-hidden="true"
        strokeColor="#1829f5"
        text="Staking USDT / USDC,"
        i18n-text="@@recharge.staking"
      />
      <vo-stroke-text
        class="text-[min(2.25rem,12vw)]"
        aria-hidden="true"
        strokeColor="#1829f5"
        text="Minting ZUSK"
        i18n-text="@@recharge.minting"
      />
      <img class="max-h-[42vh] w-full object-contain" src="/assets/images/dialog-recharge.webp" alt="" />
      <span
        class="to-virelle inline-block rounded-full bg-linear-to-r from-caltris px-10 py-3 -outline-offset-4 outline-white group-focus-visible:outline-2"
        i18n="@@recharge.details"
        >View details</span
      >
    </button>
    <button
      voRippleButton
      mode="icon"
      class="mx-auto mt-6 block size-11 text-white"
      (click)="overlay.close()"
    >
      <svg
        class="size-full rounded-full border-2 fill-none stroke-current stroke-2 p-2"
        viewBox="0 0 24 24"
        role="img"
        aria-label="Close"
        i18n-aria-label="@@page.close"
      >
        <path d="M6 6l12 12M18 6L6 18" />
      </svg>
    </button>
  `,
})
export class RechargeDialogComponent extends ComponentBase {
  protected readonly overlay = inject(OpenedOverlay);
}
