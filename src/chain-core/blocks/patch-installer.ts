import type { ChainConfig } from '#chain-core/model/config/chain-config';
import { PromiseOut } from '#toolkit/deferred';
import { WildcardEventEmitter } from '#toolkit/emitters';
import { Injectable, ModuleStroge, Resolve, type Class } from '#toolkit/module-store';
import { ConsensusPatch, dunmorePatches } from './consensus-patches';

/**
 * Installs the patches of a chain's rules: Dunmore's, and those that the host has built in the same module store. The
 * host must report each new height with `changeHeight`.
 */
@Injectable('patchInstaller', { dependencies: [ModuleStroge, 'config'] })
export class PatchInstaller extends WildcardEventEmitter<{ error: [failure: unknown] }> {
  private readonly _consensusVersionAndHeightMap = new Map<number, number>();
  private readonly _patchVersionMap = new Map<string, number>();
  private _lastConsensusVersion = 1;
  private _lastPatchEffectiveHeight = 1;
  /** Resolves when all patches are installed, or one has failed. `changeHeight` waits for this. */
  private readonly _isPatchReady = new PromiseOut();

  constructor(
    private readonly moduleMap: ModuleStroge,
    private readonly config: ChainConfig,
  ) {
    super();
  }

  /** The highest consensus version of all installed patches, whether the chain has reached it or not. */
  get lastConsensusVersion(): number {
    return this._lastConsensusVersion;
  }

  get lastPatchEffectiveHeight(): number {
    return this._lastPatchEffectiveHeight;
  }

  ovAfterInit(): void {
    this._isPatchReady.resolve(this.install());
  }

  /** To be called right after the installer is created, before any `await`: later patches have no effect. */
  installPatch<Patch extends ConsensusPatch>(patch: Class<Patch>): Patch {
    return Resolve(patch, this.moduleMap);
  }

  async changeHeight(height: number): Promise<void> {
    await this._isPatchReady.promise;
    for (const patch of this.patches()) patch.changeHeight(height);
  }

  /** The height from which the chain has this version. An unknown version gets the height of the last patch. */
  async getPatchEffectiveAfterHeightByVersion(version: number): Promise<number> {
    if (version <= 1) return 0;
    await this._isPatchReady.promise;
    const heights = this._consensusVersionAndHeightMap;
    return heights.get(version) ?? [...heights.values()].at(-1) ?? 0;
  }

  private async install(): Promise<void> {
    try {
      if (this.config.generation.name === 'dunmore')
        dunmorePatches.forEach((patch) => this.installPatch(patch));
      const patches = [...this.patches()].sort((a, b) => a.version - b.version);
      const latest = new Map(patches.map(({ name, version }) => [name, version]));
      for (const patch of patches) await this.upgrade(patch, latest.get(patch.name)!);
    } catch (failure) {
      // Logs the failure, too: the node may go on under the old rules, and without a listener nobody would know why it
      // forks.
      console.error('A change of the consensus rules could not be installed:', failure);
      this.emit('error', failure);
    }
  }

  private async upgrade(patch: ConsensusPatch, latestVersion: number): Promise<void> {
    const { name, version, consensusVersion, patchEffectiveAfterHeight: height } = patch;
    const installed = this._patchVersionMap.get(name) ?? 0;
    if (installed >= version) return;
    this._consensusVersionAndHeightMap.set(consensusVersion, height);
    await patch.upgradeHandler(installed, latestVersion);
    this._patchVersionMap.set(name, version);
    this._lastConsensusVersion = Math.max(this._lastConsensusVersion, consensusVersion);
    this._lastPatchEffectiveHeight = Math.max(this._lastPatchEffectiveHeight, height);
  }

  private patches(): Set<ConsensusPatch> {
    return this.moduleMap.groupGet(ConsensusPatch);
  }
}
