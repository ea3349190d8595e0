/*
 * Shows the withdrawals of one invite code page by page, together with the withdrawal info for the
 * same code. Both requests first wait for `chooseCode`, which settles the code, and then run side
 * by side. `updatePageInfo` and `refresh` reload both, and picking another code starts both anew.
 * A code found through the active wallet is also stored in `InviteCodes`, where other pages read
 * it.
 */
import { Component, inject } from '@angular/core';
import { FROM_TYPE } from '#chains/chain-contract';
import { ChainService } from '#chains/chain-service';
import { WithdrawRecordState, type PaymentOrderRecord } from '#chains/vocabulary/payment-types';
import { showFailure } from '#pages/shared/failures';
import { PagedList, withoutRepeats } from '#pages/shared/paged-list';
import { PagedListComponent } from '#pages/shared/paged-list-view';
import { PageBase } from '#shell/framework/bases';
import type { NoQuery } from '#shell/framework/navigation';
import { singleFlight } from '#shell/framework/pacing';
import { PAGE_KIT } from '#ui-kit/page/page-kit';
import { AddressHiddenPipe, DayFormatPipe, WithdrawTypePipe } from '#ui-kit/pipes/pipes';
import { InviteCodes } from '../client/invite-codes';
import { listPage } from '../client/operator-service';
import { WithdrawService, type WithdrawInfo } from '../client/order-services';
import { PaymentFrameComponent } from '../frame/payment-frame';
import { orderDetailQuery } from '../history/recorded-order';
import { InviteCodeChoiceComponent } from '../invite/invite-code-choice';
import { RewardAmountPipe } from '../invite/reward-amount';
import { WithdrawButtonComponent } from '../invite/withdraw-button';

declare module '#shell/framework/navigation' {
  interface PageQueries {
    'history/withdraw': NoQuery;
  }
}

/** The withdrawals of an invite code's rewards, and the amount that can still be withdrawn. */
@Component({
  selector: 'ky-withdraw-history-page',
  imports: [
    AddressHiddenPipe,
    DayFormatPipe,
    InviteCodeChoiceComponent,
    PAGE_KIT,
    PagedListComponent,
    PaymentFrameComponent,
    RewardAmountPipe,
    WithdrawButtonComponent,
    WithdrawTypePipe,
  ],
  templateUrl: './withdraw-history-page.html',
})
export class WithdrawHistoryPage extends PageBase {
  /**
   * Must stay above `inviteCode`: fields are initialised in order, and that one reads
   * `this.codes`.
   */
  private readonly codes = inject(InviteCodes);
  private readonly operator = inject(WithdrawService);
  private readonly chains = inject(ChainService);

  /**
   * Templates reach only members of the class, so the enum is exposed as one.
   */
  protected readonly FROM_TYPE = FROM_TYPE;
  protected readonly DONE = WithdrawRecordState.DONE;
  @PageBase.State() protected inviteCode = this.codes.chosen;
  @PageBase.State() protected withdrawInfo?: WithdrawInfo;

  /**
   * Repeats are dropped by `orderId`: if a new withdrawal shifts the records between two requests,
   * page 2 can begin with one that page 1 already had.
   */
  protected readonly list = new PagedList<PaymentOrderRecord>(
    async (page = 1) => {
      await this.chooseCode();
      const { dataList, pageSize } = await this.operator.getWithdrawRecords(this.inviteCode, page, PAGE_SIZE);
      // Passes on the page size that the answer names, not the `PAGE_SIZE` that was asked for.
      return listPage(dataList, page, pageSize);
    },
    withoutRepeats(({ orderId }) => orderId),
  );

  /** `HistoryPage` also calls this regularly while a withdrawal is in review. */
  @PageBase.OnInit()
  @PageBase.OnResume()
  async updatePageInfo(): Promise<void> {
    // The list shows its own failure.
    await Promise.all([this.getWithdrawInfo(), this.list.renew().catch(() => {})]);
  }

  /**
   * Looks only at the entries that the list holds, so a withdrawal in review on a page not yet
   * loaded does not count.
   */
  get hasUnfinished(): boolean {
    return this.list.entries().some(({ state }) => state === WithdrawRecordState.REVIEW);
  }

  /**
   * Unlike `updatePageInfo`, this passes a failure of the list on to its caller. As an arrow
   * function, it keeps `this` when it is handed over as a value.
   */
  protected readonly refresh = async (): Promise<void> => {
    await Promise.all([this.getWithdrawInfo(), this.list.refresh()]);
  };

  /** Takes the active wallet's invite code if none was chosen yet. */
  private readonly chooseCode = singleFlight(async () => {
    const inviteCode = this.inviteCode || (await this.codes.ofActiveWallet());
    // If the user picked a code while the request ran, `||=` skips both assignments and that pick
    // stays. Otherwise, an answer X becomes `chosen` first and then the page's own code.
    this.inviteCode ||= this.codes.chosen = inviteCode;
  });

  private async getWithdrawInfo(): Promise<void> {
    try {
      await this.chooseCode();
      const { inviteCode } = this;
      const info = await this.operator.getWithdrawInfo(inviteCode);
      // An answer for a code that is no longer selected is dropped; its figures would otherwise
      // stand beside another code's list.
      if (inviteCode === this.inviteCode) this.withdrawInfo = info;
    } catch (error) {
      this.console.warn(error);
    }
  }

  protected confirmChangeMyInviteCode(inviteCode: string): void {
    // Must be set first, because both reloads below read it.
    this.inviteCode = inviteCode;
    this.withdrawInfo = undefined;
    void this.getWithdrawInfo();
    this.list.restart();
  }

  protected readonly gotoDetails = singleFlight(async (record: PaymentOrderRecord): Promise<void> => {
    try {
      const detail = await this.operator.getWithdrawDetail({ orderId: record.orderId });
      // The user may have left during the request; without this check, the detail page would open
      // over whatever is shown by then.
      if (this.isDestroyed) return;
      const query = orderDetailQuery('Withdraw Detail', record, detail, this.chains);
      await this.nav.routeTo('mint/transaction-detail', query);
    } catch (error) {
      showFailure(error);
    }
  });
}

/**
 * Can stand below the class because the loader reads it only when a page is requested, after the
 * module has been evaluated.
 */
const PAGE_SIZE = 20;
