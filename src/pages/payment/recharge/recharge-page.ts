/*
 * Runs the main page of the mint promotion: a selection of tiers, the pools' balances, the steps
 * to take part, a poster to share and the way to the mint page. The page provides its own
 * MintPromotion, so tier components inside it read the tiers and countdown that are loaded here.
 * Loading refreshes tiers and balances side by side, and a failed answer leaves the earlier values
 * in place.
 */
import { Component, computed, inject } from '@angular/core';
import { CHAIN_NAME, InternalChainName } from '#chains/vocabulary/chain-names';
import { ActionButtonComponent } from '#pages/shared/action-button';
import { AssetPictureComponent } from '#pages/shared/asset-picture';
import { LoadFailureComponent } from '#pages/shared/load-failure';
import { PosterImageRenderer } from '#pages/shared/poster/poster-image-renderer';
import { PosterSharing, type Poster } from '#pages/shared/poster/poster-sharing';
import { PageBase } from '#shell/framework/bases';
import type { NoQuery } from '#shell/framework/navigation';
import { IconComponent } from '#ui-kit/icons/icons';
import { PAGE_KIT } from '#ui-kit/page/page-kit';
import { addressHidden, amountFixed, formatNumber } from '#ui-kit/pipes/display-texts';
import { RechargeService, type ContractPoolEntry, type ContractPoolInfo } from '../client/order-services';
import { HeaderButtonComponent } from '../frame/header-button';
import { MintPromotion } from './mint-promotion';
import { MintTierComponent } from './mint-tier';
import { PromotionFrameComponent } from './promotion-frame';

/**
 * Merges into the navigation module's interface, which adds this route's name and says that it
 * takes no query.
 */
declare module '#shell/framework/navigation' {
  interface PageQueries {
    recharge: NoQuery;
  }
}

/**
 * Applies to entries on the Ravelin network, and to others whose `decimal` is undefined.
 */
const DECIMALS = 8;
/**
 * Has a list for each network, so `pools` can map them all before the first answer.
 */
const NO_POOLS: ContractPoolInfo = { eth: [], bsc: [], tron: [], lsk: [] };

/** The mint promotion: the rewards of its first and last tiers, and how to take part. */
@Component({
  selector: 'ky-recharge-page',
  imports: [
    ActionButtonComponent,
    AssetPictureComponent,
    HeaderButtonComponent,
    IconComponent,
    LoadFailureComponent,
    MintTierComponent,
    PAGE_KIT,
    PromotionFrameComponent,
  ],
  providers: [MintPromotion, PosterSharing],
  templateUrl: './recharge-page.html',
})
export class RechargePage extends PageBase {
  private readonly recharges = inject(RechargeService);
  private readonly renderer = inject(PosterImageRenderer);
  protected readonly promotion = inject(MintPromotion);
  protected readonly posters = inject(PosterSharing);

  @PageBase.State() protected contractPoolInfo = NO_POOLS;

  /** The first two and the last two tiers, if there are more than four. */
  protected readonly factorList = computed(() => {
    // With seven tiers, this shows the first, second, sixth and seventh. The length check matters
    // for short lists: with three tiers, the two slices would both contain the second one.
    const all = this.promotion.factorList() ?? [];
    return all.length > 4 ? [...all.slice(0, 2), ...all.slice(-2)] : all;
  });

  /**
   * Builds the groups anew on each read and drops those without rows, so the result is empty until
   * balances have arrived.
   */
  protected get pools() {
    const { eth, bsc, tron, lsk } = this.contractPoolInfo;
    // Don't pass this function straight to `map`: the index would arrive as `decimals`.
    const amountOf = ({ balance, assetType }: ContractPoolEntry, decimals = DECIMALS) =>
      `${formatNumber(amountFixed(balance, decimals))} ${assetType}`;
    const onChain = (name: CHAIN_NAME) => (entry: ContractPoolEntry) => ({
      name,
      amount: amountOf(entry, entry.decimal),
    });
    return [
      {
        title: $localize`:@@recharge.outsidePools:Received on other networks`,
        rows: [
          ...eth.map(onChain(CHAIN_NAME.Ethereum)),
          ...bsc.map(onChain(CHAIN_NAME.Binance)),
          ...tron.map(onChain(CHAIN_NAME.Tron)),
        ],
      },
      {
        title: $localize`:@@recharge.insidePools:Ready to be paid out on the Ravelin network`,
        rows: lsk.map((entry) => ({ name: addressHidden(entry.address), amount: amountOf(entry) })),
      },
    ].filter(({ rows }) => rows.length > 0);
  }

  protected readonly steps = [
    {
      icon: 'receive',
      text: $localize`:@@recharge.step1:Have USDT or USDC on the Tron, Ethereum or Binance network`,
    },
    { icon: 'mint', text: $localize`:@@recharge.step2:Choose the receiving wallet, and mint` },
    { icon: 'manage-wallets', text: $localize`:@@recharge.step3:ZUSK and RVLN arrive in your wallet` },
  ];

  /** Also runs when the user returns, because the tiers may have changed. */
  @PageBase.OnInit()
  @PageBase.OnResume()
  protected readonly load = async (): Promise<void> => {
    // Both parts catch their own request errors, so one failing doesn't keep the other from
    // finishing.
    await Promise.all([this.promotion.load(), this.getContractPoolInfo()]);
  };

  private async getContractPoolInfo(): Promise<void> {
    try {
      const pools = await this.recharges.getContractPoolInfo(InternalChainName.RAVELIN);
      // Networks that the answer leaves out get an empty list.
      this.contractPoolInfo = { ...NO_POOLS, ...pools };
    } catch (error) {
      this.console.warn(error);
    }
  }

  protected readonly poster: Poster = {
    content: 'recharge',
    fileName: 'ravelin-recharge',
    draw: async () => {
      // Imported only when a poster is drawn, so that opening the page doesn't load the poster's
      // code.
      const { RechargePosterShareComponent } = await import('./recharge-poster');
      return this.renderer.draw(RechargePosterShareComponent);
    },
  };

  protected goToMint(): void {
    void this.nav.routeTo('mint');
  }
}
