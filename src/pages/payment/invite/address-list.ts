/*
 * Lists addresses, each with a button that copies the whole address. It keeps no state; the list
 * comes from the parent.
 */
import { Component, input } from '@angular/core';
import { IconComponent } from '#ui-kit/icons/icons';
import { PAGE_KIT } from '#ui-kit/page/page-kit';

/** The addresses that belong to an invite code, for copying. */
@Component({
  selector: 'w-address-list',
  imports: [IconComponent, PAGE_KIT],
  template: `
    <ul>
      @for (address of addresses(); track address) {
        <li class="border-line flex items-center gap-2 border-t-(length:--ddpx) py-1">
          <span class="text-title min-w-0 flex-1 text-xs" [voBreakEvenly]="address"></span>
          <button
            voRippleButton
            mode="icon"
            class="text-text -mr-3 size-11 shrink-0 text-lg"
            aria-label="Copy"
            i18n-aria-label="@@transaction.copy"
            [wClickToCopy]="address"
          >
            <ky-icon name="copy" />
          </button>
        </li>
      }
    </ul>
  `,
})
export class AddressListComponent {
  /**
   * Rows are tracked by the address itself, so an address should not occur twice. An empty array
   * gives an empty list.
   */
  readonly addresses = input.required<readonly string[]>();
}
