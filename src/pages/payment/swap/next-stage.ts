import type { SwapMarket } from '../client/swap-service';

const DAY = 86_400_000;
/** UTC+8, in which the operator gives the stages. */
const UTC_PLUS_8 = 8 * 3_600_000;

/**
 * When the next of the daily stages starts, in milliseconds since 1970. A stage that starts right now is not the next
 * one.
 */
export function nextStage(serverTime: number, stages: SwapMarket['swapTimeInfos']): number | undefined {
  const midnight = Math.floor((serverTime + UTC_PLUS_8) / DAY) * DAY - UTC_PLUS_8;
  const starts = stages.map(({ startTime: { hours, minutes } }) => {
    const today = midnight + (hours * 60 + minutes) * 60_000;
    return today > serverTime ? today : today + DAY;
  });
  return starts.length > 0 ? Math.min(...starts) : undefined;
}
