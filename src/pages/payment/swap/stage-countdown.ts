import { computed, Injectable, signal } from '@angular/core';
import { SwapStatus } from '#chains/vocabulary/payment-types';
import type { SwapMarket } from '../client/swap-service';
import { Countdown } from '../frame/countdown';
import { nextStage } from './next-stage';

/** How long after a stage's start the operator is asked again: prices and balances may still change with the stage. */
const SETTLED_MS = 3_000;

/**
 * Counts down to the next stage of the limited-time swap, as long as the page exists. The operator's clock determines
 * the start; the phone's clock only measures the time since the response.
 */
@Injectable()
export class StageCountdown {
  private readonly status = signal(SwapStatus.SWAPPING_IN_PROGRESS);
  private readonly countdown = new Countdown();

  /** Why nobody can swap now; undefined if swaps are possible. */
  readonly closed = computed(() => {
    if (this.status() === SwapStatus.FULLY_CLAIMED) return $localize`:@@swap.snappedUp:Snapped up`;
    if (this.status() !== SwapStatus.NOT_BEGIN) return undefined;
    const left = this.countdown.left();
    if (left === undefined) return $localize`:@@swap.upcoming:Upcoming`;
    return left > 0
      ? $localize`:@@swap.nextStage:Upcoming(Next Starts in ${clockText(left)}:time:)`
      : undefined;
  });

  /** @param onBegin asks the operator again once the stage has begun */
  follow({ swapStatus, serverTime, swapTimeInfos }: SwapMarket, onBegin: () => void): void {
    this.status.set(swapStatus);
    const now = new Date(serverTime).getTime();
    const start = swapStatus === SwapStatus.NOT_BEGIN ? nextStage(now, swapTimeInfos) : undefined;
    this.countdown.start(start && Date.now() + start - now, onBegin, () => SETTLED_MS);
  }
}

/** "01:02:05" */
function clockText(ms: number): string {
  const seconds = Math.ceil(ms / 1000);
  return [Math.floor(seconds / 3600), Math.floor(seconds / 60) % 60, seconds % 60]
    .map((part) => String(part).padStart(2, '0'))
    .join(':');
}
