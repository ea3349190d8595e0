/*
 * Loads and holds the reward details of one invite code, and passes that code on to the detail
 * page and the poster. The code starts as the one chosen in `InviteCodes`; picking another clears
 * the details and loads again. `getInviteRewardInfo` fills the details, both on opening and after
 * a pick.
 */
import { Component, inject } from '@angular/core';
import { LoadFailureComponent } from '#pages/shared/load-failure';
import { PageBase } from '#shell/framework/bases';
import type { NoQuery } from '#shell/framework/navigation';
import { singleFlight } from '#shell/framework/pacing';
import { IconComponent } from '#ui-kit/icons/icons';
import { PAGE_KIT } from '#ui-kit/page/page-kit';
import { WalletService } from '#wallet/services/wallet-service';
import { InviteCodes } from '../client/invite-codes';
import { PaymentService, type InviteRewardInfo } from '../client/payment-service';
import { HeaderButtonComponent } from '../frame/header-button';
import { PaymentFrameComponent } from '../frame/payment-frame';
import { PullAreaComponent } from '../frame/pull-area';
import { InviteCodeChoiceComponent } from '../invite/invite-code-choice';
import { InvitePoster } from '../invite/invite-poster';
import { RewardAmountPipe } from '../invite/reward-amount';
import { MyInviterComponent } from './my-inviter';
import { RewardRecordComponent } from './reward-record';

declare module '#shell/framework/navigation' {
  interface PageQueries {
    'history/invite': NoQuery;
  }
}

/** The rewards of one of the user's invite codes, and the inviter that was bound to this code. */
@Component({
  selector: 'ky-invite-reward-page',
  imports: [
    HeaderButtonComponent,
    IconComponent,
    InviteCodeChoiceComponent,
    LoadFailureComponent,
    MyInviterComponent,
    PAGE_KIT,
    PaymentFrameComponent,
    PullAreaComponent,
    RewardAmountPipe,
    RewardRecordComponent,
  ],
  providers: [InvitePoster],
  templateUrl: './invite-reward-page.html',
})
export class InviteRewardPage extends PageBase {
  private readonly paymentServer = inject(PaymentService);
  private readonly poster = inject(InvitePoster);
  /**
   * Read once, when the page is created, and used for the poster; empty if no wallet is active at
   * that time.
   */
  private readonly walltetAddress = inject(WalletService).lastWalletActivate_subject.value?.address ?? '';

  @PageBase.State() protected inviteCode = inject(InviteCodes).chosen;
  /** Undefined until it has loaded. */
  @PageBase.State() protected myInviteCodeDetails?: InviteRewardInfo;
  /**
   * Set by a failed load and cleared by the next successful one. A failure does not remove details
   * that were loaded before.
   */
  @PageBase.State() protected isUnanswered = false;
  @PageBase.State() protected isInviterOpen = false;

  /**
   * Repeats the request until the code is the same before and after the wait, so details are not
   * stored under another code. For example, if the user picks B while A is loading, the answer for
   * A is dropped and B is requested in the same run.
   */
  @PageBase.OnInit()
  protected readonly getInviteRewardInfo = singleFlight(async (): Promise<void> => {
    try {
      let inviteCode: string;
      let details: InviteRewardInfo;
      do {
        ({ inviteCode } = this);
        details = await this.paymentServer.getInviteRewardInfo(inviteCode);
      } while (inviteCode !== this.inviteCode); // the user has picked another code meanwhile
      this.myInviteCodeDetails = details;
      this.isUnanswered = false;
    } catch (error) {
      this.console.warn(error);
      this.isUnanswered = true;
    }
  });

  protected confirmChangeMyInviteCode(inviteCode: string): void {
    this.inviteCode = inviteCode;
    // The old details belong to the previous code, so they must not stay visible while the new
    // ones load.
    this.myInviteCodeDetails = undefined;
    void this.getInviteRewardInfo();
  }

  protected goToHistoryDetail(): void {
    void this.nav.routeTo('history/detail', { inviteCode: this.inviteCode });
  }

  protected share(): void {
    void this.poster.share(this.poster.of(this.inviteCode, this.walltetAddress));
  }
}
