import { AccountBaseHelper } from '#chain-core/model/accounts/account-helpers';
import { BaseHelper } from '#chain-core/model/accounts/field-validators';
import { ChainConfig, type GenesisBlock } from '#chain-core/model/config/chain-config';
import { TimeHelper } from '#chain-core/model/config/time-helper';
import type { GenerationName } from '#chain-core/model/generation';
import { Inject, Injectable, ModuleStroge, Resolve } from '#toolkit/module-store';
import { TransactionController } from './transaction-controller';
import { TransactionCore } from './transaction-core';
import { TransactionHelper } from './transaction-helper';

/** A chain's first block, as its JSON document has it. */
export type GenesisDocument = GenesisBlock & { readonly magic: string };

export type Remark = Readonly<Record<string, string>>;

/**
 * Gives the core of a chain: made at the first call for its magic, and the same one ever after.
 * @param cryptoHelper the host's hashes, for the modules that a host adds.
 * @param customTrsRemark goes into the remark of every transaction that the core creates.
 */
export type Setup = (
  genesisBlock: GenesisDocument,
  cryptoHelper?: object,
  customTrsRemark?: Remark,
) => Promise<LarkspireChainBundleCore>;

export const LarkspireChainBundleSetup = setupOf('general', 'LarkspireChain-bundle');
export const RavelinBundleSetup = setupOf('homeChain', 'orvane-bundle');
export const DunmoreBundleSetup = setupOf('dunmore', 'orvane-bundle');

function setupOf(generation: GenerationName, business: string): Setup {
  const cores = new Map<string, LarkspireChainBundleCore>();
  return async (genesisBlock, cryptoHelper, customTrsRemark = {}) => {
    const { magic } = genesisBlock;
    const known = cores.get(magic);
    if (known) return known;
    const modules = new ModuleStroge([
      ['config', new ChainConfig(genesisBlock, business, generation)],
      ['cryptoHelper', cryptoHelper],
      ['customTrsRemark', customTrsRemark],
    ]);
    const core = Resolve(LarkspireChainBundleCore, modules);
    cores.set(magic, core);
    return core;
  };
}

/** The services of one chain. Each is made when it is first asked for. */
@Injectable('BundleCoreModule')
export class BundleCoreModule {
  @Inject(ModuleStroge) readonly moduleMap!: ModuleStroge;
  @Inject('config') readonly config!: ChainConfig;
  @Inject(AccountBaseHelper) readonly accountBaseHelper!: AccountBaseHelper;
  @Inject(BaseHelper) readonly baseHelper!: BaseHelper;
  @Inject(TimeHelper) readonly time!: TimeHelper;
  @Inject(TransactionHelper) readonly transactionHelper!: TransactionHelper;
  @Inject(TransactionCore) readonly transaction!: TransactionCore;
}

/** What a wallet needs of a chain. */
@Injectable('LarkspireChainBundleCore')
export class LarkspireChainBundleCore {
  @Inject(BundleCoreModule) readonly orvaneCore!: BundleCoreModule;
  @Inject(TransactionController) readonly transactionController!: TransactionController;

  getMagic(): string {
    return this.orvaneCore.config.magic;
  }

  getAssetType(): string {
    return this.orvaneCore.config.assetType;
  }

  getChainName(): string {
    return this.orvaneCore.config.chainName;
  }
}
