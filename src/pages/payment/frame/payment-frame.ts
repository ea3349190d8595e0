import { Component, inject, input } from '@angular/core';
import { TabShell } from '#pages/wallet/tabs/tab-shell';
import { PAGE_KIT } from '#ui-kit/page/page-kit';
import { TabHostComponent } from '../tab-nav/tab-host';

/**
 * A frame for payment pages, with a grey background for white cards. It does not scroll: the content has to, for example
 * in `w-pull-area`. Inside a `w-tab-host`, the frame shows no header.
 */
@Component({
  selector: 'w-payment-frame',
  imports: [PAGE_KIT],
  template: `
    <common-page
      noScroll
      contentBackground="env-2"
      headerBackground="env-2"
      [headerTitle]="headerTitle()"
      [hideHeader]="isPanel"
      [hideBackButton]="isTab"
      [contentHeaderArea]="false"
    >
      <ng-content select="[endMenu]" ngProjectAs="[endMenu]" />
      <ng-content />
    </common-page>
  `,
  host: { class: 'contents' },
})
export class PaymentFrameComponent {
  readonly headerTitle = input<string>();
  protected readonly isPanel = inject(TabHostComponent, { optional: true }) !== null;
  protected readonly isTab = inject(TabShell, { optional: true }) !== null;
}
