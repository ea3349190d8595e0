/*
 * Prepares the figures for the promotion's rules: the start date, the least deposit and the assets
 * accepted on each network. The tiers come from the page's own MintPromotion and the deposit rules
 * from a separate request, and each of the two keeps its own failure state. Figures that haven't
 * arrived are shown as dashes.
 */
import { Component, computed, inject, LOCALE_ID } from '@angular/core';
import { ExternalChainName } from '#chains/vocabulary/chain-names';
import { LoadFailureComponent } from '#pages/shared/load-failure';
import { PageBase } from '#shell/framework/bases';
import type { NoQuery } from '#shell/framework/navigation';
import { PAGE_KIT } from '#ui-kit/page/page-kit';
import { amountFixed } from '#ui-kit/pipes/display-texts';
import { RechargeService, type MintSupportConfig } from '../client/order-services';
import { MintPromotion } from './mint-promotion';
import { MintTierComponent } from './mint-tier';
import { getStartDate } from './mint-tiers';

declare module '#shell/framework/navigation' {
  interface PageQueries {
    'recharge/recharge-rule': NoQuery;
  }
}

/** The rules of the mint promotion. */
@Component({
  selector: 'ky-recharge-rule-page',
  imports: [LoadFailureComponent, MintTierComponent, PAGE_KIT],
  providers: [MintPromotion],
  templateUrl: './recharge-rule-page.html',
})
export class RechargRulePage extends PageBase {
  private readonly recharges = inject(RechargeService);
  private readonly locale = inject(LOCALE_ID);
  protected readonly promotion = inject(MintPromotion);

  @PageBase.State() protected mintSupportConfig?: MintSupportConfig;
  @PageBase.State() protected isUnanswered = false;

  protected readonly startDate = computed(() => {
    const start = this.promotion.start();
    return start ? getStartDate(start, this.locale) : '--';
  });

  @PageBase.OnInit()
  @PageBase.OnResume()
  protected readonly load = async (): Promise<void> => {
    // Started before the first await, so that both requests run at the same time; the last line
    // waits for it.
    const tiers = this.promotion.load();
    try {
      this.mintSupportConfig = await this.recharges.getMintSupportConfig();
      this.isUnanswered = false;
    } catch (error) {
      this.console.warn(error);
      // After a failed refresh, the rules from an earlier answer stay, and the page doesn't count
      // as unanswered.
      this.isUnanswered = !this.mintSupportConfig;
    }
    await tiers;
  };

  protected get leastDeposit(): string {
    const least = this.mintSupportConfig?.depositLimit.min;
    // Compares with undefined, so a minimum of 0 is shown as an amount and not as dashes.
    return least === undefined ? '--' : amountFixed(least, 8, { removeZero: true });
  }

  protected supportOn(chain: keyof typeof STANDARDS): string {
    // A network that the operator leaves out gives an empty list, which is formatted as an empty
    // text.
    const assets = Object.values(this.mintSupportConfig?.depositSupport[chain]?.depositInfo ?? {});
    return new Intl.ListFormat(this.locale, { style: 'narrow' }).format(
      assets.map(({ assetType }) => assetType),
    );
  }

  /**
   * `Object.entries` widens the keys to plain strings; the cast restores the type that `supportOn`
   * asks for. The constant may stand below the class, because this line runs only when a page is
   * created.
   */
  protected readonly standards = Object.entries(STANDARDS) as [keyof typeof STANDARDS, string][];
}

const STANDARDS = {
  [ExternalChainName.ETH]: 'Ethereum (ERC-20)',
  [ExternalChainName.BSC]: 'Binance (BEP-20)',
  [ExternalChainName.TRON]: 'Tron (TRC-20)',
};
