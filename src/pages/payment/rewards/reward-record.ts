/*
 * Lays out one record in two rows of two columns: address and reward above, time and order amount
 * below. It formats what its inputs carry and loads nothing.
 */
import { DatePipe } from '@angular/common';
import { Component, input } from '@angular/core';
import { AddressHiddenPipe, FormatNumberPipe } from '#ui-kit/pipes/pipes';
import { RewardAmountPipe } from '../invite/reward-amount';

/** An order by an invited user, with the reward for it. */
@Component({
  selector: 'w-reward-record',
  imports: [AddressHiddenPipe, DatePipe, FormatNumberPipe, RewardAmountPipe],
  template: `
    <span class="wrap-anywhere">{{ address() | addressHidden: { startIndex: 6, endIndex: 6 } }}</span>
    <b class="text-end font-medium tabular-nums">+{{ reward() | rewardAmount }} ZUSK</b>
    <time class="text-title/75 text-xs">{{ time() | date: timeFormat() }}</time>
    <span class="text-title/75 text-end text-xs">{{ amount() | formatNumber }} {{ asset() }}</span>
  `,
  host: {
    class:
      'border-line grid grid-cols-[minmax(0,1fr)_auto] gap-x-3 gap-y-1 border-t-(length:--ddpx) py-3 text-sm',
  },
})
export class RewardRecordComponent {
  readonly address = input.required<string>();
  /**
   * Converted by `RewardAmountPipe` and shown as a gain in ZUSK, whereas `amount` only gets number
   * formatting and is labelled with `asset`.
   */
  readonly reward = input.required<string>();
  /**
   * Angular's date pipe reads a number as milliseconds since 1970, so a time in seconds must be
   * converted by the caller.
   */
  readonly time = input.required<number>();
  readonly timeFormat = input.required<string>();
  readonly amount = input.required<string>();
  readonly asset = input.required<string>();
}
