import type { BaseHelper } from '#chain-core/model/accounts/field-validators';
import { ensure } from '#chain-core/model/errors/refusals';
import { gainedParameters } from '#chain-core/model/genesis-fields';

type Parameter = keyof typeof gainedParameters;

/** The check of each parameter, in the order of the versions that brought the parameters. */
const checks = {
  maxMultipleOfAssetAndMainAsset: 'isPositiveBigFloatNotContainZero',
  maxVotesPerBlock: 'isNaturalNumber',
  voteMinChainAsset: 'isValidAssetNumber',
  issueEntityFactoryMinChainAsset: 'isValidAssetNumber',
  maxMultipleOfEntityAndMainAsset: 'isPositiveBigFloatNotContainZero',
} as const satisfies Record<Parameter, keyof BaseHelper>;

export function checkGenesisAsset(baseHelper: BaseHelper, version: number, asset: object): void {
  const target = 'genesisAsset';
  const genesis = (asset as { genesisAsset?: Readonly<Record<string, unknown>> }).genesisAsset ?? {};
  for (const [prop, check] of Object.entries(checks)) {
    if (version < gainedParameters[prop as Parameter]) continue;
    const value = genesis[prop];
    // `ensure` would refuse 0, which is a valid natural number. The check below also refuses a missing number.
    if (check !== 'isNaturalNumber') ensure(value, 'PROP_IS_REQUIRE', { prop, target });
    const shown = typeof value === 'object' ? JSON.stringify(value) : String(value);
    ensure(baseHelper[check](value), 'PROP_IS_INVALID', { prop: `${prop} ${shown}`, target });
  }
}
