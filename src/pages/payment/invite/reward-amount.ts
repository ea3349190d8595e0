import { Pipe, type PipeTransform } from '@angular/core';
import { amountFixed, formatNumber, type NumberLike } from '#ui-kit/pipes/display-texts';
import { REWARD_DECIMALS } from './withdrawals';

/** A reward in ZUSK for a narrow place, "--" until it is known: nobody has lost what is still loading. */
@Pipe({ name: 'rewardAmount' })
export class RewardAmountPipe implements PipeTransform {
  transform(units?: NumberLike): string {
    return units === undefined ? '--' : formatNumber(amountFixed(units, REWARD_DECIMALS));
  }
}
