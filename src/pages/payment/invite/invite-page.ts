/*
 * Shows one of the user's invite codes with its rewards, the inviter's code and the top inviters.
 * Loading starts with the page and again on each resume; it finds the code first, then asks for
 * the three parts at once. Switching codes takes the same path, so requests for different codes
 * can overlap, and the shown code decides which answers still count. The reward rates load
 * separately and have defaults. The binding sheet and the poster are left to services.
 */
import { DatePipe } from '@angular/common';
import { Component, inject } from '@angular/core';
import { ActionButtonComponent } from '#pages/shared/action-button';
import { failureText } from '#pages/shared/failures';
import { inviteCodeText } from '#pages/shared/scanned-text';
import { PageBase } from '#shell/framework/bases';
import type { NoQuery } from '#shell/framework/navigation';
import { singleFlight } from '#shell/framework/pacing';
import { sleep } from '#toolkit/deferred';
import { QrcodeComponent } from '#ui-kit/components/qrcode';
import { IconComponent } from '#ui-kit/icons/icons';
import { PAGE_KIT } from '#ui-kit/page/page-kit';
import { WalletService } from '#wallet/services/wallet-service';
import { InviteCodes } from '../client/invite-codes';
import { PaymentService, type InviteBonusInfo } from '../client/payment-service';
import { SwapService } from '../client/swap-service';
import { HeaderButtonComponent } from '../frame/header-button';
import { PromotionFrameComponent } from '../recharge/promotion-frame';
import { InviteCodeBindingService } from './invite-code-binding';
import { InviteCodeChoiceComponent } from './invite-code-choice';
import { InvitePoster } from './invite-poster';
import { RewardAmountPipe } from './reward-amount';
import { WithdrawButtonComponent } from './withdraw-button';

declare module '#shell/framework/navigation' {
  // The page takes no query; the code to show comes from the InviteCodes service instead.
  interface PageQueries {
    invite: NoQuery;
  }
}

/** "true" once the user has been shown where to enter the inviter's code. */
const TIP_SETTING = 'FIRST_SHOW_FILL_INVITE_CODE_TIPS';
const TIP_MS = 3_000;

/**
 * Fills in for fields that the operator's answer lacks, so that the page shows zeros once an
 * answer has come.
 */
const NO_BONUS: InviteBonusInfo = { totalBonus: '0', withdrawn: '0', withdrawable: '0', yesterdayBonus: '0' };

/** The referral programme: the user's code for friends, and the rewards for their orders. */
@Component({
  selector: 'ky-invite-page',
  imports: [
    ActionButtonComponent,
    DatePipe,
    HeaderButtonComponent,
    IconComponent,
    InviteCodeChoiceComponent,
    PAGE_KIT,
    PromotionFrameComponent,
    QrcodeComponent,
    RewardAmountPipe,
    WithdrawButtonComponent,
  ],
  providers: [InvitePoster],
  templateUrl: './invite-page.html',
})
export class InvitePage extends PageBase {
  private readonly codes = inject(InviteCodes);
  private readonly paymentServer = inject(PaymentService);
  private readonly swaps = inject(SwapService);
  private readonly binding = inject(InviteCodeBindingService);
  protected readonly poster = inject(InvitePoster);
  /**
   * Read once when the page is created, and empty if no wallet is active.
   */
  protected readonly activateAddress = inject(WalletService).lastWalletActivate_subject.value?.address ?? '';

  @PageBase.State() protected inviteCode = '';
  // Undefined until the operator has answered.
  @PageBase.State() protected superiorInviteCode?: string;
  @PageBase.State() protected myBonusInfo?: InviteBonusInfo;
  @PageBase.State() protected talentList: Awaited<ReturnType<PaymentService['getInviteTopList']>> = [];
  /** The inviters' shares in an order's value, in percent, by level. */
  @PageBase.State() protected rewards: readonly number[] = [20, 10];
  /** Why numbers may be missing. */
  @PageBase.State() protected problem = '';

  @PageBase.State() protected isQrCodeOpen = false;
  @PageBase.State() protected isTipShown = false;
  protected readonly nowDate = new Date();

  protected readonly steps = [
    { icon: 'share', text: $localize`:@@invite.step1:Share your code` },
    { icon: 'invite', text: $localize`:@@invite.step2:A friend accepts it` },
    { icon: 'mint', text: $localize`:@@invite.step3:Their orders earn you ZUSK` },
  ];

  protected get qrCodeText(): string {
    return inviteCodeText(this.inviteCode);
  }
  /** The top three inviters: the second is shown on the left of the first, the third on the right. */
  protected get podium() {
    // With fewer than three inviters the entries are undefined, but the places stay. A single
    // inviter thus still stands in the middle, between two empty places.
    return [1, 0, 2].map((place) => ({ place, entry: this.talentList[place] }));
  }

  /** Also runs when the user returns: there may be new rewards, or the user has verified their identity. */
  @PageBase.OnInit()
  @PageBase.OnResume()
  protected readonly loadInviteCode = singleFlight(async (): Promise<void> => {
    // Not awaited, because the rates do not depend on the code. It handles its own errors, so a
    // failure here neither delays the rest nor sets the problem text.
    void this.loadRewards();
    try {
      // Once a code is shown, later runs reload that one, so a resume does not undo the user's
      // choice.
      await this.show(this.inviteCode || (await this.codes.ofActiveWallet()));
    } catch (error) {
      this.console.warn(error);
      this.problem = failureText(error);
    }
  });

  private async loadRewards(): Promise<void> {
    try {
      // If this fails, the default rates or those loaded earlier stay.
      this.rewards = (await this.swaps.getSwapLimitedRewards()).rewards;
    } catch (error) {
      this.console.warn(error);
    }
  }

  /** Loads the rewards of a code. Ignores responses for a code that is no longer shown. */
  private async show(inviteCode: string): Promise<void> {
    // On a change of code, the old numbers must not stand beside the new code while its answers
    // are on their way. On a mere reload they stay visible.
    if (inviteCode !== this.inviteCode) {
      this.myBonusInfo = undefined;
      this.superiorInviteCode = undefined;
    }
    // Set before the requests start, because the check below compares against it. The choice is
    // also stored in the shared service.
    this.inviteCode = this.codes.chosen = inviteCode;
    // If the user picks code A and then B, late answers for A find B shown and are dropped. The
    // same goes for answers that arrive after the page has been destroyed.
    const isShown = () => inviteCode === this.inviteCode && !this.isDestroyed;
    // The parts are applied as they arrive. If one request fails, the others still fill in their
    // parts, but the whole call rejects.
    await Promise.all([
      this.paymentServer.getMySuperiorCode(inviteCode).then((superior) => {
        if (!isShown()) return;
        this.superiorInviteCode = superior?.inviteCode ?? '';
        // The tip needs an explicit empty code. An answer without any entry also counts as no
        // inviter, but does not show the tip.
        if (superior?.inviteCode === '') void this.showTip();
      }),
      this.paymentServer.getInviteMyBonusInfo(inviteCode).then((bonus) => {
        if (isShown()) this.myBonusInfo = { ...NO_BONUS, ...bonus };
      }),
      this.paymentServer.getInviteTopList().then((list) => {
        if (isShown()) this.talentList = list;
      }),
    ]);
    // Reached only if all three requests have succeeded, so an earlier problem stays visible until
    // a full load.
    if (isShown()) this.problem = '';
  }

  private async showTip(): Promise<void> {
    if (localStorage.getItem(TIP_SETTING)) return;
    // Stored before the wait, so that the tip does not appear a second time if the page is closed
    // or reloaded meanwhile.
    localStorage.setItem(TIP_SETTING, 'true');
    this.isTipShown = true;
    await sleep(TIP_MS);
    this.isTipShown = false;
  }

  protected async fillInInviteCode(): Promise<void> {
    const { inviteCode, superiorInviteCode = '' } = this;
    // The sheet's answer is true only after a code has been bound; the reload then fetches the
    // inviter's code from the operator.
    if (await this.binding.openInviteCodeComponent(inviteCode, superiorInviteCode))
      await this.loadInviteCode();
  }

  protected async switchInviteCodeRefresh(inviteCode: string): Promise<void> {
    try {
      await this.show(inviteCode);
    } catch (error) {
      // A failure for a code that the user has already left would be misleading beside the new
      // one, so it is ignored.
      if (inviteCode === this.inviteCode) this.problem = failureText(error);
    }
  }

  protected share(): void {
    void this.poster.share(this.poster.of(this.inviteCode, this.activateAddress));
  }

  protected openRules(): void {
    // The rules page gets the rates that are shown here, as JSON text in its query, so that both
    // pages agree.
    const swapLimitedRewards = JSON.stringify({ rewards: this.rewards });
    void this.nav.routeTo('invite/invite-rule', { swapLimitedRewards });
  }
}
