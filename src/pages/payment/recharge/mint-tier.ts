/*
 * Renders one row of the mint promotion: its heading, a countdown if the row is the current tier,
 * and then either a small reward table or, for the last tier, a closing notice. The row comes from
 * the parent, while the current tier's number and the countdown text come from the MintPromotion
 * around it, so tiers under the same provider share one timer. The countdown is left out once the
 * current number equals the count of tiers.
 */
import { Component, inject, input } from '@angular/core';
import { AssetPictureComponent } from '#pages/shared/asset-picture';
import { MintPromotion } from './mint-promotion';
import { rewardOf, type MintFactorRow } from './mint-tiers';

/** A tier of the promotion: the rewards for a deposit, and how long the current tier lasts. */
@Component({
  selector: 'ky-mint-tier',
  imports: [AssetPictureComponent],
  template: `
    @let tier = row();
    @let isCurrent = tier.depositId === promotion.currentDepositId();
    <h3 class="font-medium">{{ tier.text }}</h3>
    @if (isCurrent && !promotion.isBeMinted()) {
      <p
        class="bg-title mt-2 flex w-fit flex-wrap items-center gap-x-2 rounded-full px-3 py-1 text-sm text-white"
        data-testid="countdown"
      >
        <span i18n="@@recharge.nextIn">Next tier in</span>
        <b class="font-semibold tabular-nums">{{ promotion.currentCountdownTime() }}</b>
      </p>
    }
    @if (tier.isLast) {
      <p class="text-title/75 mt-2 flex items-center gap-3 text-sm">
        <w-asset-picture class="text-3xl" assetType="ZUSK" chain="Ravelin" />
        <ng-container i18n="@@recharge.over">The promotion then ends. You can still mint ZUSK.</ng-container>
      </p>
    } @else {
      <table class="mt-2 w-full text-sm">
        <thead class="text-title/75 text-xs">
          <tr>
            <th class="py-1 text-start font-normal" i18n="@@recharge.deposit">You pay</th>
            <th class="py-1 text-end font-normal" i18n="@@recharge.reward">You receive</th>
          </tr>
        </thead>
        <tbody class="tabular-nums">
          @for (deposit of [100, 200]; track deposit) {
            <tr>
              <td class="py-1 pr-1 whitespace-nowrap">{{ deposit }} USDT/USDC</td>
              <td class="py-1 text-end font-medium">
                = {{ rewardOf(deposit, tier.rvln) }} RVLN + {{ rewardOf(deposit, tier.zusk) }} ZUSK
              </td>
            </tr>
          }
        </tbody>
      </table>
      <p class="text-title/75 text-sm" aria-hidden="true">...</p>
    }
  `,
  host: { class: 'block' },
})
export class MintTierComponent {
  /**
   * The factor texts feed the table: with an rvln of "0.29", its two lines show 29 and 58 RVLN. A
   * last row shows no table, so its factors stay unused here.
   */
  readonly row = input.required<MintFactorRow>();

  /**
   * Needs a provider further up, such as the page, because this component lists none and injection
   * fails without one.
   */
  protected readonly promotion = inject(MintPromotion);
  /**
   * A template reaches only members of its class, so the imported function needs this field.
   */
  protected readonly rewardOf = rewardOf;
}
