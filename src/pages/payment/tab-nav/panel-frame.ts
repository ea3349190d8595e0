import { Component, inject, input } from '@angular/core';
import { PAGE_KIT } from '#ui-kit/page/page-kit';
import { TabHostComponent } from './tab-host';

/** Around pages that also stand as panels under the tabs of another one, which then has the header. */
@Component({
  selector: 'w-panel-frame',
  imports: [PAGE_KIT],
  template: `
    <common-page
      noScroll
      contentBackground="env-2"
      headerBackground="env-2"
      [headerTitle]="headerTitle()"
      [hideHeader]="isPanel"
      [contentHeaderArea]="false"
    >
      <ng-content select="[endMenu]" ngProjectAs="[endMenu]" />
      <ng-content />
    </common-page>
  `,
})
export class PanelFrameComponent {
  readonly headerTitle = input<string>();
  protected readonly isPanel = inject(TabHostComponent, { optional: true }) !== null;
}
