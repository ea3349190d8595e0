import type { BlockGetterHelper } from '#chain-core/host/host-modules';
import type { ChainConfig, PartialGenesisBlock } from '#chain-core/model/config/chain-config';
import { EventEmitter } from '#toolkit/emitters';
import { Inject, Injectable, type Class } from '#toolkit/module-store';
import { beginOfVersion, type DunmoreVersion } from './dunmore-versions';

interface HeightChange {
  readonly oldHeight: number;
  readonly newHeight: number;
}

/** Changes a rule from a certain height on. If the chain goes back below that height, the old rule applies again. */
@Injectable('consensusPatch', {
  group: true,
  dependencies: [{ key: 'CURRENT_HEIGHT', optional: true }],
})
export abstract class ConsensusPatch {
  /** Patches with the same name are versions of the same change. */
  abstract readonly name: string;
  readonly version: number = 1;
  /** The chain's version after the change. */
  abstract readonly consensusVersion: number;
  abstract readonly patchEffectiveAfterHeight: number;

  @Inject('config') protected readonly config!: ChainConfig;
  @Inject('blockGetterHelper', { optional: true, dynamics: true })
  protected readonly blockGetterHelper?: BlockGetterHelper;
  private readonly emitter = new EventEmitter<{ heightChanged: [change: HeightChange] }>();

  constructor(public currentHeight = 0) {}

  /** Called once, when `PatchInstaller` installs the patch. */
  abstract upgradeHandler(installedVersion: number, latestVersion: number): unknown;

  changeHeight(newHeight: number): void {
    const oldHeight = this.currentHeight;
    this.currentHeight = newHeight;
    this.emitter.emit('heightChanged', { oldHeight, newHeight });
  }

  onHeightChanged(listener: (change: HeightChange) => void): void {
    this.emitter.on('heightChanged', listener);
  }

  /**
   * Calls `onReach` or `onFall` each time the chain crosses the height. Calls `onReach` at once if the chain has
   * already reached the height.
   */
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

/** Voters on Caltris need a balance of a thousand coins. */
@Injectable('patch-caltris-v2')
export class CaltrisV2Patch extends ParameterPatch {
  readonly name = 'patch-caltris-v2';
  readonly consensusVersion = 2;
  readonly patchEffectiveAfterHeight = 273714;
  protected readonly changes = { voteMinChainAsset: '100000000000' };
}

/** Patches of single chains, by the chain's name. Hosts must install them. */
export const chainPatches: Readonly<Record<string, readonly Class<ConsensusPatch>[]>> = {
  caltris: [CaltrisV2Patch],
  caltristest: [CaltrisV2Patch],
};

type DunmoreChanges = (chain: Pick<ChainConfig, 'chainName' | 'bnid'>) => GenesisChanges;

/**
 * Dunmore's versions, and the parameters that they change. Where a version changes a rule, the rule's own code calls
 * `hasRulesOf`.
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
