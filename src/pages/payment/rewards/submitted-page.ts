/*
 * Shows the receiving address and the amount of a submitted withdrawal as the page's query
 * parameters carry them; it sends no request itself. From here, the user either goes back or opens
 * the withdrawal records. The other two parameters serve this second way: they decide the route
 * and the invite code with which the records start.
 */
import { Component, inject } from '@angular/core';
import { FROM_TYPE } from '#chains/chain-contract';
import { ActionButtonComponent } from '#pages/shared/action-button';
import { PageBase } from '#shell/framework/bases';
import { IconComponent } from '#ui-kit/icons/icons';
import { PAGE_KIT } from '#ui-kit/page/page-kit';
import { InviteCodes } from '../client/invite-codes';

declare module '#shell/framework/navigation' {
  interface PageQueries {
    'history/submitted': { receiveAddress: string; amount: string; fromType: FROM_TYPE; inviteCode: string };
  }
}

/** Confirms that the operator has accepted a withdrawal. */
@Component({
  selector: 'ky-submitted-page',
  imports: [ActionButtonComponent, IconComponent, PAGE_KIT],
  template: `
    <common-page headerTitle="" contentSafeArea>
      <div class="grid justify-items-center gap-2 pt-6 text-center">
        <ky-icon class="text-6xl" name="trade-successful" />
        <h1 class="text-lg font-semibold" i18n="@@invite.submitted">submitted successfully</h1>
        <p class="text-title/75 text-sm" i18n="@@invite.arrival">
          It is expected to arrive within 1-3 working days
        </p>
        <button
          voRippleButton
          class="min-h-11 px-3 text-sm font-medium underline underline-offset-2"
          i18n="@@invite.checkRecords"
          (click)="goToHistory()"
        >
          Check the withdrawal records
        </button>
      </div>
      <dl class="mt-4 grid gap-2">
        <dt class="text-sm">
          <ng-container i18n="@@invite.receiveAddress">Address to receive</ng-container> ZUSK
        </dt>
        <dd class="bg-env-2 mb-3 rounded-2xl p-4" [voBreakEvenly]="orderInfo.receiveAddress"></dd>
        <dt class="text-sm" i18n="@@invite.amount">Amount</dt>
        <dd class="bg-env-2 flex justify-between gap-3 rounded-2xl p-4">
          <span class="truncate tabular-nums">{{ orderInfo.amount }}</span> ZUSK
        </dd>
      </dl>
      <button footer wAction i18n="@@invite.ok" (click)="nav.back()">OK</button>
    </common-page>
  `,
})
export class SubmittedPage extends PageBase {
  /**
   * Initial values for the query parameters. With `INVITE` as the initial origin, `goToHistory`
   * opens the history page unless the parameters name `WITHDRAW`.
   */
  @PageBase.QueryParams() protected readonly orderInfo = {
    receiveAddress: '',
    amount: '',
    fromType: FROM_TYPE.INVITE,
    inviteCode: '',
  };
  private readonly codes = inject(InviteCodes);

  /** Users who opened the withdrawal from the records return to them. */
  protected goToHistory(): void {
    // Must come before the navigation: `WithdrawHistoryPage` copies `chosen` into its own field
    // when it is created, so a later change would not reach that field.
    this.codes.chosen = this.orderInfo.inviteCode;
    // With `WITHDRAW`, the records lie one step back, and opening them by route would put a second
    // copy of them on top. Any other origin needs the route.
    if (this.orderInfo.fromType === FROM_TYPE.WITHDRAW) this.nav.back();
    else void this.nav.routeTo('history', { tabIndex: 1 }, true);
  }
}
