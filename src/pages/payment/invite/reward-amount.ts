import { Pipe, type PipeTransform } from '@angular/core';
import { amountFixed, formatNumber, type NumberLike } from '#ui-kit/pipes/display-texts';
import { REWARD_DECIMALS } from './withdrawals';

/** A reward in ZUSK, shortened. "--" until it is known, because "0" would look like a loss. */
@Pipe({ name: 'rewardAmount' })
export class RewardAmountPipe implements PipeTransform {
  transform(units?: NumberLike): string {
    return units === undefined ? '--' : formatNumber(amountFixed(units, REWARD_DECIMALS));
  }
}
