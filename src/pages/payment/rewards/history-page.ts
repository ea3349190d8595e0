/*
 * Shows the withdrawals of rewards as the only panel of a tab host and keeps that panel up to
 * date. The panel does its own loading; this page merely reaches it through the host and asks it
 * to reload on resume and whenever `watchPending` calls for it.
 */
import { Component, viewChild } from '@angular/core';
import { watchPending } from '#pages/wallet/history/pending-watch';
import { PageBase } from '#shell/framework/bases';
import { PaymentFrameComponent } from '../frame/payment-frame';
import { TabHostComponent, type TabPanel } from '../tab-nav/tab-host';
import { WithdrawHistoryPage } from './withdraw-history-page';

declare module '#shell/framework/navigation' {
  interface PageQueries {
    history: { tabIndex?: number };
  }
}

/** The history of the referral programme: the withdrawals of rewards. */
@Component({
  selector: 'ky-history-page',
  imports: [PaymentFrameComponent, TabHostComponent],
  template: `
    <w-payment-frame headerTitle="History" i18n-headerTitle="@@orders.history">
      <w-tab-host [panels]="firstNavLinks" />
    </w-payment-frame>
  `,
})
export class HistoryPage extends PageBase {
  protected readonly firstNavLinks: readonly TabPanel[] = [
    { label_text: $localize`:@@invite.withdraw:Withdraw`, component: WithdrawHistoryPage },
  ];
  private readonly host = viewChild.required(TabHostComponent);

  /**
   * Undefined as long as the host has no current panel; the callers then see nothing unfinished
   * and refresh nothing. The cast holds because `firstNavLinks` names no other component.
   */
  private get shown(): WithdrawHistoryPage | undefined {
    return this.host().current as WithdrawHistoryPage | undefined;
  }

  @PageBase.OnInit()
  protected watchWithdrawals(): void {
    watchPending(
      this,
      () => !!this.shown?.hasUnfinished,
      () => this.refresh(),
    );
  }

  /** The panels do not notice that the user has returned from another page, so this page refreshes them. */
  @PageBase.OnResume()
  protected async refresh(): Promise<void> {
    await this.shown?.updatePageInfo();
  }
}
