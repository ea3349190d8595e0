import { Component, inject, viewChild } from '@angular/core';
import { TabShell } from '#pages/wallet/tabs/tab-shell';
import { PageBase } from '#shell/framework/bases';
import { NamedDialogs } from '#shell/framework/dialogs';
import { IconComponent } from '#ui-kit/icons/icons';
import { PAGE_KIT } from '#ui-kit/page/page-kit';
import { AuthorizedFetchService } from '../client/authorized-fetch-service';
import { RechargeService } from '../client/order-services';
import { HeaderButtonComponent } from '../frame/header-button';
import { PaymentFrameComponent } from '../frame/payment-frame';
import type { OrderPage } from '../orders/order-page';
import { buildMintFactorList } from '../recharge/mint-tiers';
import { TabHostComponent, type TabPanel } from '../tab-nav/tab-host';
import { MintPage } from './mint-page';
import { RedemptionPage } from './redemption-page';

declare module '#shell/framework/navigation' {
  interface PageQueries {
    staking: { tabIndex?: number };
  }
}

/** "false" once the user has read what minting means. */
const TIP_SETTING = 'isFirstToMint';
/** The start of the last promotion to which the user was invited. */
const PROMOTION_SETTING = 'shownRechargePromotion';

/** The Mint tab: the forms for minting ZUSK and for redeeming it. */
@Component({
  selector: 'ky-staking-page',
  imports: [HeaderButtonComponent, IconComponent, PAGE_KIT, PaymentFrameComponent, TabHostComponent],
  template: `
    <w-payment-frame headerTitle="Mint" i18n-headerTitle="@@tabs.mint">
      <button endMenu wHeaderButton="history" i18n="@@orders.history" (click)="gotoHistory()">History</button>
      <w-tab-host [panels]="panels" [(index)]="tabIndex" />
    </w-payment-frame>
    <common-template-dialog-opener [isOpen]="isFirst && isShown" (closed$)="gotoMint()">
      <ng-template>
        <common-card headerTitle="Mint ZUSK" i18n-headerTitle="@@orders.tipTitle">
          <ky-icon class="mx-auto block w-fit text-6xl" name="Ravelin-zusk" />
          <p class="mt-3 text-center text-sm" i18n="@@orders.tip">
            Pay with USDT or USDC on another network, and receive ZUSK.
          </p>
          @if (scale) {
            <p class="mt-1 text-center font-medium" i18n="@@orders.tipRate">1 USDT = {{ scale }} ZUSK</p>
          }
          <common-card-tip-footer footer />
        </common-card>
      </ng-template>
    </common-template-dialog-opener>
  `,
})
export class StakingPage extends PageBase {
  protected readonly panels: readonly TabPanel[] = [
    { label_text: $localize`:@@orders.mint:Mint`, component: MintPage },
    { label_text: $localize`:@@orders.redeem:Redemption`, component: RedemptionPage },
  ];
  @PageBase.State() protected tabIndex = 0;
  @PageBase.State() protected isFirst = localStorage.getItem(TIP_SETTING) !== 'false';
  /** Inside the tabs, false until this tab is opened: the page is created before that. */
  @PageBase.State() protected isShown = inject(TabShell, { optional: true }) === null;
  @PageBase.State() protected scale?: number;

  private readonly host = viewChild.required(TabHostComponent);
  private readonly device = inject(AuthorizedFetchService);
  private readonly recharges = inject(RechargeService);
  private readonly dialogs = inject(NamedDialogs);

  /** Opens the tab that the page's parameter names. The parameter may be any text, or even a list. */
  @PageBase.OnInit()
  protected selectTab(): void {
    const { tabIndex } = this.nav.getQueryParams(this.activatedRoute.snapshot);
    if (tabIndex === '1') this.tabIndex = 1;
  }

  /** Runs when the tab is opened, also by the button "Mint" in the Wallet tab. */
  updatePageInfo(reason?: string): void {
    // Select the panel now, because the shown panel is refreshed below.
    if (reason === 'mint') this.host().index.set(0);
    this.isShown = true;
    // Ask users whom the operator does not know to verify their identity now, not when the app starts.
    this.device.getVerifyToken().catch((error: unknown) => this.console.warn(error));
    void (this.host().current as OrderPage | undefined)?.updatePageInfo();
    if (this.isFirst) void this.readScale();
    else void this.invite();
  }

  /** Invites the user to each promotion at most once. */
  private async invite(): Promise<void> {
    try {
      const tiers = buildMintFactorList(await this.recharges.getMintRuleConfig());
      const begin = String(tiers[0]?.startTime);
      if (localStorage.getItem(PROMOTION_SETTING) === begin) return;
      const { depositId } = await this.recharges.getMintCurrentRuleConfig();
      const isOver = depositId === tiers.at(-1)?.depositId;
      // The user may have opened another tab or page meanwhile.
      const isInView = !this.isPaused && getComputedStyle(this.hostElement).visibility === 'visible';
      if (isOver || !isInView) return;
      localStorage.setItem(PROMOTION_SETTING, begin);
      await this.dialogs.openDialogByName('activityRechargeInvite');
    } catch (error) {
      this.console.warn(error);
    }
  }

  private async readScale(): Promise<void> {
    try {
      this.scale = (await this.recharges.getMintCurrentRuleConfig()).zusk;
    } catch (error) {
      this.console.warn(error);
    }
  }

  protected gotoHistory(): void {
    (this.host().current as OrderPage | undefined)?.gotoHistory();
  }

  protected gotoMint(): void {
    this.isFirst = false;
    localStorage.setItem(TIP_SETTING, 'false');
    void this.invite();
  }
}
