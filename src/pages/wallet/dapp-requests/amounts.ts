import { isLocalLogo } from '#chains/asset-logos';
import { fromBaseUnits } from '#toolkit/exact-numbers';
import { numberFormat } from '#ui-kit/pipes/display-texts';

export interface Asset {
  readonly symbol: string;
  readonly decimals: number;
}

/** An amount of an asset, in smallest units. A holding, which has only a name, has no `units`. */
export interface Amount extends Asset {
  readonly units?: bigint;
}

export interface PricedItem {
  readonly item: Amount;
  readonly price: Amount;
}

/** One line for each asset, with the sum of its amounts. */
export function listText(amounts: readonly Amount[], chain: string): string {
  const sums = new Map<string, Amount>();
  for (const amount of amounts) {
    const { symbol, units } = amount;
    const sum = units === undefined ? units : units + (sums.get(symbol)?.units ?? 0n);
    sums.set(symbol, { ...amount, units: sum });
  }
  return [...sums.values()].sort(knownFirst(chain)).map(textOf).join('\n');
}

/** One line for each item. Prices are never added up, because others choose which items they take. */
export function priceText(offers: readonly PricedItem[], chain: string): string {
  const compare = knownFirst(chain);
  return offers
    .toSorted((one, other) => compare(one.item, other.item))
    .map(({ item, price }) => $localize`:@@dapp.price:${textOf(price)}:price: for ${textOf(item)}:item:`)
    .join('\n');
}

/** Assets with an icon of the app come first. Otherwise, an app could hide them among many worthless ones. */
const knownFirst = (chain: string) => (one: Asset, other: Asset) =>
  Number(isLocalLogo(other.symbol, chain)) - Number(isLocalLogo(one.symbol, chain));

const textOf = ({ symbol, decimals, units }: Amount): string =>
  units === undefined ? symbol : `${numberFormat(fromBaseUnits(units, decimals))} ${symbol}`;
