import type { BaseHelper } from '#chain-core/model/accounts/field-validators';
import { ensure } from '#chain-core/model/errors/refusals';

type Check = 'isNaturalNumber' | 'isValidAssetNumber' | 'isPositiveBigFloatNotContainZero';

/** The parameters that Dunmore's genesis blocks have gained, by the version of the block that brought them. */
const gained: readonly (readonly [version: number, prop: string, check: Check])[] = [
  [2, 'maxMultipleOfAssetAndMainAsset', 'isPositiveBigFloatNotContainZero'],
  [4, 'maxVotesPerBlock', 'isNaturalNumber'],
  [4, 'voteMinChainAsset', 'isValidAssetNumber'],
  [4, 'issueEntityFactoryMinChainAsset', 'isValidAssetNumber'],
  [4, 'maxMultipleOfEntityAndMainAsset', 'isPositiveBigFloatNotContainZero'],
];

export function checkGenesisAsset(baseHelper: BaseHelper, version: number, asset: object): void {
  const target = 'genesisAsset';
  const genesis = (asset as { genesisAsset?: Readonly<Record<string, unknown>> }).genesisAsset ?? {};
  for (const [from, prop, check] of gained) {
    if (version < from) continue;
    const value = genesis[prop];
    // A number may be missing as little, but then it is an invalid one.
    if (check !== 'isNaturalNumber') ensure(value, 'PROP_IS_REQUIRE', { prop, target });
    const shown = typeof value === 'object' ? JSON.stringify(value) : String(value);
    ensure(baseHelper[check](value), 'PROP_IS_INVALID', { prop: `${prop} ${shown}`, target });
  }
}
