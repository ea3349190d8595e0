import { AccountBaseHelper } from '#chain-core/model/accounts/account-helpers';
import { BaseHelper } from '#chain-core/model/accounts/field-validators';
import { ChainConfig, type GenesisBlock } from '#chain-core/model/config/chain-config';
import { TimeHelper } from '#chain-core/model/config/time-helper';
import type { GenerationName } from '#chain-core/model/generation';
import { Inject, Injectable, ModuleStroge, Resolve, type Class } from '#toolkit/module-store';
import { ExchangeTransactionCtrl } from './exchange-controller';
import { TransactionController } from './transaction-controller';
import { TransactionCore } from './transaction-core';
import { TransactionHelper } from './transaction-helper';

/** A chain's first block, as its JSON document has it. */
export type GenesisDocument = GenesisBlock & { readonly magic: string };

export type Remark = Readonly<Record<string, string>>;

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

/** What a wallet needs of any chain. */
@Injectable('DunmoreBundleCore')
export class DunmoreBundleCore {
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

@Injectable('LarkspireChainBundleCore')
export class LarkspireChainBundleCore extends DunmoreBundleCore {
  @Inject(ExchangeTransactionCtrl) readonly exchangeTransactionCtrl!: ExchangeTransactionCtrl;
}

/**
 * Gives the core of a chain: made at the first call for its magic, and the same one ever after.
 * @param cryptoHelper the host's hashes, for the modules that a host adds.
 * @param customTrsRemark goes into the remark of every transaction that the core creates.
 */
export type Setup<Core> = (
  genesisBlock: GenesisDocument,
  cryptoHelper?: object,
  customTrsRemark?: Remark,
) => Promise<Core>;

export const LarkspireChainBundleSetup = setupOf(
  'general',
  'LarkspireChain-bundle',
  LarkspireChainBundleCore,
);
export const RavelinBundleSetup = setupOf('homeChain', 'orvane-bundle', LarkspireChainBundleCore);
export const DunmoreBundleSetup = setupOf('dunmore', 'orvane-bundle', DunmoreBundleCore);

function setupOf<Core extends object>(
  generation: GenerationName,
  business: string,
  type: Class<Core>,
): Setup<Core> {
  const cores = new Map<string, Core>();
  return async (genesisBlock, cryptoHelper, customTrsRemark = {}) => {
    const { magic } = genesisBlock;
    const known = cores.get(magic);
    if (known) return known;
    const modules = new ModuleStroge([
      ['config', new ChainConfig(genesisBlock, business, generation)],
      ['cryptoHelper', cryptoHelper],
      ['customTrsRemark', customTrsRemark],
    ]);
    const core = Resolve(type, modules);
    cores.set(magic, core);
    return core;
  };
}
