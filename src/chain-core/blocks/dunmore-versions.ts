import type { ChainConfig } from '#chain-core/model/config/chain-config';

/** From which height on the rules of a consensus version hold on Dunmore's main net. */
const onMainNet = {
  2: 144486,
  3: 236300,
  4: 345990,
  5: 357162,
} as const;

export type DunmoreVersion = keyof typeof onMainNet;

type Chain = Pick<ChainConfig, 'chainName' | 'bnid' | 'generation'>;

/** The other chains of this generation have had all rules from their beginning. */
export function beginOfVersion(version: DunmoreVersion, { chainName, bnid }: Chain): number {
  return chainName === 'orvane' && bnid === 'b' ? onMainNet[version] : 0;
}

/** Whether the rules of the version hold at the height. Chains of the other generations never had older ones. */
export function hasRulesOf(version: DunmoreVersion, height: number, chain: Chain): boolean {
  return chain.generation.name !== 'dunmore' || height >= beginOfVersion(version, chain);
}
