import { toFixedText, toFraction, trimZeros } from '#toolkit/exact-numbers';
import type { Device } from '../devices';
import type { Market, Price, Prices } from '../market';
import type { Counters } from './counters';
import type { Agreement, OrderDesk } from './order-desk';
import type { Quotes } from './quotes';

export interface SwapDesk {
  readonly desk: OrderDesk;
  readonly market: Market;
  readonly counters: Counters;
  readonly quotes: Quotes;
}

export interface SwapTarget {
  readonly chainName: string;
  readonly address: string;
  readonly assetType: string;
}

export type SwapAgreement = (target: SwapTarget, now: number) => Agreement;

type Kind = 'limited' | 'normal';

/** Returns the current prices, in coins for a dollar, and stores them for the device's next swap. */
export function quotePrices(
  { market, quotes }: SwapDesk,
  device: Device,
  kind: Kind,
  coins: readonly string[],
): Prices {
  const prices = market.prices(coins);
  quotes.remember(device, kind, prices);
  return prices;
}

/** The price that the device got last, or else the market's. */
export function quotedPrice({ market, quotes }: SwapDesk, device: Device, kind: Kind, coin: string): Price {
  const price = quotes.latest<Prices>(device, kind)?.[coin];
  return price ? toFraction(price.numerator, price.denominator) : market.price(coin);
}

export function ratioText(ratio: Price): string {
  return trimZeros(toFixedText(ratio, 6, 'floor'));
}
