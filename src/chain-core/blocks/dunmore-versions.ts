import type { ChainConfig } from '#chain-core/model/config/chain-config';

/** The height from which each consensus version applies on the main net of the chain "orvane". */
const onMainNet = {
  2: 144486,
  3: 236300,
  4: 345990,
  5: 357162,
} as const;

export type DunmoreVersion = keyof typeof onMainNet;

type Chain = Pick<ChainConfig, 'chainName' | 'bnid' | 'generation'>;

/** Returns 0 for all chains except the main net of "orvane": they have had the rules from the start. */
export function beginOfVersion(version: DunmoreVersion, { chainName, bnid }: Chain): number {
  return chainName === 'orvane' && bnid === 'b' ? onMainNet[version] : 0;
}

/** Whether the version's rules apply at this height. Always true except on the main net of "orvane". */
export function hasRulesOf(version: DunmoreVersion, height: number, chain: Chain): boolean {
  return chain.generation.name !== 'dunmore' || height >= beginOfVersion(version, chain);
}
