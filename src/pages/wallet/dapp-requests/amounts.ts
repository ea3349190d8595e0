import { fromBaseUnits, trimZeros } from '#toolkit/exact-numbers';

export interface Asset {
  readonly symbol: string;
  readonly decimals: number;
}

/** Some of an asset, in smallest units; without them, a thing that has a name alone. */
export interface Amount extends Asset {
  readonly units?: bigint;
}

/** A line for each asset, with the sum of its amounts. */
export function listText(amounts: readonly Amount[]): string {
  const sums = new Map<string, Amount>();
  for (const amount of amounts) {
    const { symbol, units } = amount;
    const key = `${symbol} ${typeof units}`; // a thing may have the name of an asset
    sums.set(key, units === undefined ? amount : { ...amount, units: units + (sums.get(key)?.units ?? 0n) });
  }
  return Array.from(sums.values(), ({ symbol, decimals, units }) =>
    units === undefined ? symbol : `${trimZeros(fromBaseUnits(units, decimals))} ${symbol}`,
  ).join('\n');
}
