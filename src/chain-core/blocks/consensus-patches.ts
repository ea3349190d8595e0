import type { BlockGetterHelper } from '#chain-core/host/host-modules';
import type { ChainConfig, PartialGenesisBlock } from '#chain-core/model/config/chain-config';
import { EventEmitter } from '#toolkit/emitters';
import { Inject, Injectable, type Class } from '#toolkit/module-store';
import { beginOfVersion, type DunmoreVersion } from './dunmore-versions';

interface HeightChange {
  readonly oldHeight: number;
  readonly newHeight: number;
}

/** Follows the height of the chain, and changes a rule from one height on. A chain that falls back gets the old rule. */
@Injectable('consensusPatch', {
  group: true,
  dependencies: [{ key: 'CURRENT_HEIGHT', optional: true }],
})
export abstract class ConsensusPatch {
  /** Patches of one name are versions of one change. */
  abstract readonly name: string;
  readonly version: number = 1;
  /** What the version of the chain rises to. */
  abstract readonly consensusVersion: number;
  abstract readonly patchEffectiveAfterHeight: number;

  @Inject('config') protected readonly config!: ChainConfig;
  @Inject('blockGetterHelper', { optional: true, dynamics: true })
  protected readonly blockGetterHelper?: BlockGetterHelper;
  private readonly emitter = new EventEmitter<{ heightChanged: [change: HeightChange] }>();

  constructor(public currentHeight = 0) {}

  /** Called once, when the core starts. */
  abstract upgradeHandler(installedVersion: number, latestVersion: number): unknown;

  changeHeight(newHeight: number): void {
    const oldHeight = this.currentHeight;
    this.currentHeight = newHeight;
    this.emitter.emit('heightChanged', { oldHeight, newHeight });
  }

  onHeightChanged(listener: (change: HeightChange) => void): void {
    this.emitter.on('heightChanged', listener);
  }

  /** Each callback runs once whenever the chain crosses the height in its direction, the first at once if it has. */
  planAfterHeight(height: number, onReach: () => void, onFall: () => void): void {
    let isApplied = false;
    const follow = () => {
      const isReached = this.currentHeight >= height;
      if (isReached === isApplied) return;
      if (isReached) onReach();
      else onFall();
      isApplied = isReached;
    };
    this.onHeightChanged(follow);
    follow();
  }
}

type GenesisChanges = NonNullable<NonNullable<PartialGenesisBlock['asset']>['genesisAsset']>;

/** Changes parameters of the genesis block. */
export abstract class ParameterPatch extends ConsensusPatch {
  protected abstract readonly changes: GenesisChanges;

  upgradeHandler(installedVersion: number): void {
    if (installedVersion > 0) return;
    const { config, consensusVersion } = this;
    this.planAfterHeight(
      this.patchEffectiveAfterHeight,
      () => {
        const hook = config.getHookGenesisBlock(consensusVersion);
        const genesisAsset = { ...hook?.asset?.genesisAsset, ...this.changes };
        config.setHookGenesisBlock(consensusVersion, { ...hook, asset: { ...hook?.asset, genesisAsset } });
      },
      () => config.rollBackHookGenesisBlock(consensusVersion),
    );
  }
}

/** Voting on Caltris needs a thousand coins. */
@Injectable('patch-caltris-v2')
export class CaltrisV2Patch extends ParameterPatch {
  readonly name = 'patch-caltris-v2';
  readonly consensusVersion = 2;
  readonly patchEffectiveAfterHeight = 273714;
  protected readonly changes = { voteMinChainAsset: '100000000000' };
}

/** What a host installs for a single chain of a generation, by the chain's own name. */
export const chainPatches: Readonly<Record<string, readonly Class<ConsensusPatch>[]>> = {
  caltris: [CaltrisV2Patch],
  caltristest: [CaltrisV2Patch],
};

type DunmoreChanges = (chain: Pick<ChainConfig, 'chainName' | 'bnid'>) => GenesisChanges;

/**
 * Dunmore's versions, and what they change of the parameters. What they change of the rules is asked by height, where the
 * rule stands.
 */
const dunmoreVersions: readonly (readonly [
  name: string,
  version: DunmoreVersion,
  changes: DunmoreChanges,
])[] = [
  [
    'patch-v2',
    2,
    ({ chainName }) =>
      chainName === 'orvane'
        ? { maxMultipleOfAssetAndMainAsset: { numerator: '100000', denominator: '1' } }
        : {},
  ],
  [
    'patch-v3',
    3,
    ({ chainName, bnid }) =>
      chainName === 'orvane' && bnid === 'b' ? { registerChainMinChainAsset: '0' } : {},
  ],
  ['patch-v4', 4, () => ({})],
  ['patch-v5', 5, () => ({})],
];

export const dunmorePatches: readonly Class<ConsensusPatch>[] = dunmoreVersions.map(
  ([name, version, changes]) => {
    class DunmorePatch extends ParameterPatch {
      readonly name = name;
      readonly consensusVersion = version;
      readonly patchEffectiveAfterHeight = beginOfVersion(version, this.config);
      protected readonly changes = changes(this.config);
    }
    Injectable(name)(DunmorePatch);
    return DunmorePatch;
  },
);
