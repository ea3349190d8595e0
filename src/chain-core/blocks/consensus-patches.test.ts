/*
 * Moves a chain's height through a patch installer, and checks which version and genesis
 * parameters the config then shows. Each test builds its own module store, resolves the patches it
 * names there, and then resolves the installer. Heights go back as well as forward, since a patch
 * must be undone when the chain falls below its height. The expected heights and values repeat the
 * constants of the patches, so both must be changed together.
 */
import { describe, expect, it, vi } from 'vitest';
import type { ChainConfig } from '#chain-core/model/config/chain-config';
import type { GenerationName } from '#chain-core/model/generation';
import { Injectable, Resolve } from '#toolkit/module-store';
import { CaltrisV2Patch, ConsensusPatch } from './consensus-patches';
import { PatchInstaller } from './patch-installer';
import { sampleModules } from './testing/sample-chain';

function chainOf(generation: GenerationName, genesis: object = {}, currentHeight?: number) {
  const modules = sampleModules(generation, { genesis });
  // A height of 0 is treated like a missing one; the patch's constructor has 0 as its default.
  if (currentHeight) modules.set('CURRENT_HEIGHT', currentHeight);
  return { modules, config: modules.get<ChainConfig>('config')! };
}

describe('the minimum balance for votes on Caltris', () => {
  it('rises at its height, and falls again if the chain goes back', async () => {
    const { modules, config } = chainOf('general', { voteMinChainAsset: '5' });
    Resolve(CaltrisV2Patch, modules);
    const installer = Resolve(PatchInstaller, modules);
    const applied = vi.spyOn(config, 'setHookGenesisBlock');
    const seen: unknown[] = [];
    // The hook is set at the first 273714, kept at 300000, rolled back at 273713 and set again at
    // the last step. That makes two calls, because repeated heights on the same side do nothing.
    for (const height of [273713, 273713, 273714, 273714, 300000, 273713, 273714]) {
      await installer.changeHeight(height);
      seen.push([config.version, config.voteMinChainAsset]);
    }
    const [before, after] = [
      [1, '5'],
      [2, '100000000000'],
    ];
    expect(seen).toEqual([before, before, after, after, after, before, after]);
    expect(applied).toHaveBeenCalledTimes(2);
    // No patch has version 3, so its answer is the height of version 2, the last one there is.
    const heights = [1, 2, 3].map((version) => installer.getPatchEffectiveAfterHeightByVersion(version));
    expect(await Promise.all(heights)).toEqual([0, 273714, 273714]);
    expect([installer.lastConsensusVersion, installer.lastPatchEffectiveHeight]).toEqual([2, 273714]);
  });

  it('is the new one from the start if the chain has already passed the height', async () => {
    const { modules, config } = chainOf('general', {}, 300000);
    Resolve(CaltrisV2Patch, modules);
    await Resolve(PatchInstaller, modules).changeHeight(300000);
    expect(config.version).toBe(2);
  });
});

it('changes nothing on chains without patches', async () => {
  const installer = Resolve(PatchInstaller, chainOf('homeChain').modules);
  expect(await installer.getPatchEffectiveAfterHeightByVersion(2)).toBe(0);
  expect(installer.lastConsensusVersion).toBe(1);
});

it.each([
  // Chain, network, height, version, registerChainMinChainAsset, numerator of maxMultipleOfAssetAndMainAsset
  ['orvane', 'b', 144485, 1, '7', undefined],
  ['orvane', 'b', 144486, 2, '7', '100000'],
  ['orvane', 'b', 236300, 3, '0', '100000'],
  ['orvane', 'b', 345990, 4, '0', '100000'],
  ['orvane', 'b', 357162, 5, '0', '100000'],
  ['orvane', 'c', 1, 5, '7', '100000'],
  ['velto', 'b', 1, 5, '7', undefined],
])(
  'on Dunmore chain %s %s, height %i has the rules of version %i',
  async (...[name, bnid, height, ...rules]) => {
    const ratio = { numerator: '', denominator: '' };
    const genesis = {
      chainName: name,
      bnid,
      registerChainMinChainAsset: '7',
      maxMultipleOfAssetAndMainAsset: ratio,
    };
    const { modules, config } = chainOf('dunmore', genesis);
    const installer = Resolve(PatchInstaller, modules);
    const now = () => {
      const { numerator } = config.hookedGenesisBlock.asset.genesisAsset.maxMultipleOfAssetAndMainAsset;
      return [config.version, config.registerChainMinChainAsset, numerator || undefined];
    };
    await installer.changeHeight(height);
    expect(now()).toEqual(rules);
    // At 400000 all four patches apply, so going back must undo those that begin above the row's
    // height. For 236300 that rolls back versions 4 and 5 and leaves 3; patches that begin at 0
    // have nothing to undo.
    await installer.changeHeight(400000);
    await installer.changeHeight(height);
    expect(now()).toEqual(rules);
  },
);

it('reports a patch that fails, and installs no later one', async () => {
  const { modules, config } = chainOf('general');
  @Injectable('broken')
  class Broken extends ConsensusPatch {
    readonly name = 'broken';
    readonly consensusVersion = 9;
    readonly patchEffectiveAfterHeight = 0;
    upgradeHandler(): never {
      throw new Error('no space');
    }
  }
  Resolve(Broken, modules);
  Resolve(CaltrisV2Patch, modules);
  const heard = vi.fn();
  const log = vi.spyOn(console, 'error').mockReturnValue();
  const installer = Resolve(PatchInstaller, modules);
  installer.on('error', heard);
  await installer.changeHeight(273714);
  expect(heard).toHaveBeenCalledWith(new Error('no space'));
  expect(log).toHaveBeenCalledTimes(1);
  // At 273714 the Caltris patch would have made this 2, so 1 shows that it was not installed after
  // the failure.
  expect(config.version).toBe(1);
});
