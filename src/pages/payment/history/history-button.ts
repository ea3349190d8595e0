import { Component } from '@angular/core';
import { IconComponent } from '#ui-kit/icons/icons';
import { PAGE_KIT } from '#ui-kit/page/page-kit';

/** In a page's header: leads to the orders that were made there. */
@Component({
  selector: 'w-history-button',
  imports: [IconComponent, PAGE_KIT],
  template: `
    <button
      voRippleButton
      mode="icon"
      class="-mr-2.5 size-11 text-2xl"
      aria-label="History"
      i18n-aria-label="@@orders.history"
    >
      <ky-icon class="[--color-1:var(--color-title)]" name="trade-time" />
    </button>
  `,
})
export class HistoryButtonComponent {}
