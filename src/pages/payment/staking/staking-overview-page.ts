/*
 * Shows the current mint rate, the token balances held on three outside chains and the ZUSK still
 * available for minting. `updatePageInfo` requests the rate and the pools together, turns them
 * into display rows through `poolOf` and stores everything as one `overview`. `sectionsOf` then
 * splits this into the two titled lists of the template. The same loading function serves the
 * first load, the pull area and the view shown while there is no overview.
 */
import { Component, inject } from '@angular/core';
import { CHAIN_NAME, InternalChainName } from '#chains/vocabulary/chain-names';
import { AssetPictureComponent } from '#pages/shared/asset-picture';
import { ContentStateComponent } from '#pages/shared/content-state';
import { PageBase } from '#shell/framework/bases';
import type { NoQuery } from '#shell/framework/navigation';
import { singleFlight } from '#shell/framework/pacing';
import { expandExponent, multiplyByFraction, parseDecimal, toBigInt } from '#toolkit/exact-numbers';
import { amountFixed, formatNumber } from '#ui-kit/pipes/display-texts';
import { RechargeService, type ContractPoolEntry } from '../client/order-services';
import { PaymentFrameComponent } from '../frame/payment-frame';
import { PullAreaComponent } from '../frame/pull-area';

declare module '#shell/framework/navigation' {
  interface PageQueries {
    'staking/overview': NoQuery;
  }
}

/**
 * One row of a section. `amount` is finished display text and no longer fit for calculation.
 */
interface Pool {
  readonly chain: CHAIN_NAME;
  readonly assetType: string;
  readonly amount: string;
}

interface Overview {
  /** How much ZUSK a dollar token gives. */
  readonly scale: number;
  readonly staked: readonly Pool[];
  readonly minted: readonly Pool[];
}

/** The tokens that the operator has received for ZUSK on the outside chains, and the ZUSK that can still be minted. */
@Component({
  selector: 'ky-staking-overview-page',
  imports: [AssetPictureComponent, ContentStateComponent, PaymentFrameComponent, PullAreaComponent],
  template: `
    <w-payment-frame>
      <w-pull-area withoutControls [refresh]="updatePageInfo">
        @if (overview; as overview) {
          <section class="flex items-center justify-between gap-2 rounded-2xl bg-white p-4">
            <span class="flex -space-x-2 text-[min(1.875rem,8vw)]">
              <w-asset-picture assetType="USDC" chain="Ethereum" />
              <w-asset-picture assetType="USDT" chain="Ethereum" />
            </span>
            <span class="min-w-0 text-center text-sm wrap-anywhere">
              <span class="text-title/75 block" i18n="@@orders.mint">Mint</span>
              <b class="font-medium" i18n="@@orders.overviewRate">1USDT/C={{ overview.scale }}ZUSK</b>
            </span>
            <w-asset-picture class="text-[min(1.875rem,8vw)]" assetType="ZUSK" chain="Ravelin" />
          </section>
          @for (section of sectionsOf(overview); track section.title) {
            <section class="mt-3 rounded-2xl bg-white p-4">
              <h2 class="font-medium">{{ section.title }}</h2>
              <ul>
                @for (pool of section.pools; track $index) {
                  <li class="flex items-center gap-3 pt-4">
                    <w-asset-picture class="text-3xl" [assetType]="pool.assetType" [chain]="pool.chain" />
                    <span class="flex-1">
                      <span class="block font-medium">{{ pool.assetType }}</span>
                      <span class="text-title/75 text-xs">{{ pool.chain }}</span>
                    </span>
                    <span class="text-end tabular-nums">
                      <span class="block font-medium">{{ pool.amount }}</span>
                      <span class="text-title/75 text-xs">$ {{ pool.amount }}</span>
                    </span>
                  </li>
                }
              </ul>
            </section>
          }
        } @else {
          <w-content-state [load]="updatePageInfo" [isUnanswered]="isUnanswered" />
        }
      </w-pull-area>
    </w-payment-frame>
  `,
})
export class StakingOverviewPage extends PageBase {
  private readonly recharges = inject(RechargeService);
  @PageBase.State() protected overview?: Overview;
  /**
   * The template reads this only while there is no `overview`, so a failed refresh leaves the
   * earlier figures on show.
   */
  @PageBase.State() protected isUnanswered = false;

  @PageBase.OnInit()
  protected readonly updatePageInfo = singleFlight(async (): Promise<void> => {
    try {
      // Both answers are needed, since the rate also scales the ZUSK balance. If either request
      // fails, nothing is replaced, so the rate and the amounts on show come from the same load.
      const [{ zusk: scale }, pools] = await Promise.all([
        this.recharges.getMintCurrentRuleConfig(),
        this.recharges.getContractPoolInfo(InternalChainName.RAVELIN),
      ]);
      // The comparison ignores case. If several entries match, the last one counts.
      const zusk = pools.lsk.findLast(({ assetType }) => assetType.toUpperCase() === 'ZUSK');
      // Multiplies the pool's balance by the rate: 3 units at a rate of 2.5 give 7.5, rounded down
      // to 7 so that the page does not show more than the pool covers. The balance is a big
      // integer because a `number` is exact only up to 2^53. `String` writes a tiny rate as
      // `1e-7`, which is why the exponent is expanded before parsing. The entry's other properties
      // are kept, so `poolOf` can treat it like the rest.
      const mintable = zusk && {
        ...zusk,
        balance: String(
          multiplyByFraction(toBigInt(zusk.balance), parseDecimal(expandExponent(String(scale))), 'floor'),
        ),
      };
      // The rows keep this order of chains. Without a ZUSK entry, the minting section has its
      // title but no rows.
      this.overview = {
        scale,
        staked: [
          ...pools.eth.map((entry) => poolOf(CHAIN_NAME.Ethereum, entry)),
          ...pools.bsc.map((entry) => poolOf(CHAIN_NAME.Binance, entry)),
          ...pools.tron.map((entry) => poolOf(CHAIN_NAME.Tron, entry)),
        ],
        minted: mintable ? [poolOf(CHAIN_NAME.Ravelin, mintable)] : [],
      };
    } catch (error) {
      this.console.warn(error);
      this.isUnanswered = true;
    }
  });

  /**
   * Builds new objects each time the template calls it. The template tracks the sections by title,
   * which keeps their elements in place but requires the titles to differ.
   */
  protected sectionsOf({ staked, minted }: Overview) {
    return [
      { title: $localize`:@@orders.stakingPool:USDT/USDC Staking pool`, pools: staked },
      { title: $localize`:@@orders.mintingPool:ZUSK Minting pool`, pools: minted },
    ];
  }
}

/**
 * The default applies when `decimal` is undefined, but not when it is null. The balance is a count
 * of smallest units: with 8 decimals, 150000000 stands for 1.5.
 */
function poolOf(chain: CHAIN_NAME, { assetType, balance, decimal = 8 }: ContractPoolEntry): Pool {
  return { chain, assetType, amount: formatNumber(amountFixed(balance, decimal, { removeZero: true })) };
}
