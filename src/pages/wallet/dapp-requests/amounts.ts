import { fromBaseUnits, trimZeros } from '#toolkit/exact-numbers';

export interface Asset {
  readonly symbol: string;
  readonly decimals: number;
}

/** An amount of an asset, in smallest units. A holding, which has only a name, has no `units`. */
export interface Amount extends Asset {
  readonly units?: bigint;
}

/** One line for each asset, with the sum of its amounts. */
export function listText(amounts: readonly Amount[]): string {
  const sums = new Map<string, Amount>();
  for (const amount of amounts) {
    const { symbol, units } = amount;
    const key = `${symbol} ${typeof units}`; // a holding may have the same name as an asset
    sums.set(key, units === undefined ? amount : { ...amount, units: units + (sums.get(key)?.units ?? 0n) });
  }
  return Array.from(sums.values(), ({ symbol, decimals, units }) =>
    units === undefined ? symbol : `${trimZeros(fromBaseUnits(units, decimals))} ${symbol}`,
  ).join('\n');
}
