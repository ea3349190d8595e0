import { Component, viewChild } from '@angular/core';
import { PageBase } from '#shell/framework/bases';
import { PAGE_KIT } from '#ui-kit/page/page-kit';
import { TabHostComponent, type TabPanel } from '../tab-nav/tab-host';
import { WithdrawHistoryPage } from './withdraw-history-page';

/** The records of the referral programme. */
@Component({
  selector: 'ky-history-page',
  imports: [PAGE_KIT, TabHostComponent],
  template: `
    <common-page
      noScroll
      headerTitle="History"
      i18n-headerTitle="@@orders.history"
      contentBackground="env-2"
      headerBackground="env-2"
      [contentHeaderArea]="false"
    >
      <w-tab-host [panels]="firstNavLinks" />
    </common-page>
  `,
})
export class HistoryPage extends PageBase {
  protected readonly firstNavLinks: readonly TabPanel[] = [
    { label_text: $localize`:@@invite.withdraw:Withdraw`, component: WithdrawHistoryPage },
  ];
  private readonly host = viewChild.required(TabHostComponent);

  /** Its panels do not hear of it. */
  @PageBase.OnResume()
  protected refresh(): void {
    (this.host().current as WithdrawHistoryPage | undefined)?.updatePageInfo();
  }
}
