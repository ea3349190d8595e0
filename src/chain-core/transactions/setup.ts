import { AccountBaseHelper } from '#chain-core/model/accounts/account-helpers';
import { BaseHelper } from '#chain-core/model/accounts/field-validators';
import { ed2curveHelper, keypairHelper } from '#chain-core/model/accounts/keypairs';
import { chainAssetInfoHelper } from '#chain-core/model/config/chain-asset-info';
import { ChainConfig, type GenesisBlock } from '#chain-core/model/config/chain-config';
import { jsbiHelper } from '#chain-core/model/config/fraction-rules';
import { TimeHelper } from '#chain-core/model/config/time-helper';
import type { GenerationName } from '#chain-core/model/generation';
import { ConfigMap } from '#toolkit/config-map';
import { PromiseOut } from '#toolkit/deferred';
import { EventEmitter } from '#toolkit/emitters';
import { Inject, Injectable, ModuleStroge, Resolve, type Class } from '#toolkit/module-store';
import { ExchangeTransactionCtrl } from './exchange-controller';
import { TransactionController } from './transaction-controller';
import { TransactionCore } from './transaction-core';
import { TransactionHelper } from './transaction-helper';

/** The JSON document of a chain's first block. */
export type GenesisDocument = GenesisBlock & { readonly magic: string };

export type Remark = Readonly<Record<string, string>>;

/** The modules that a host provides for the services of a chain. Only nodes provide getters, readers and writers. */
export interface CoreArguments {
  readonly config: ChainConfig;
  /** The host's hash functions, for the modules that the host adds. */
  readonly cryptoHelper?: object;
  readonly blockGetterHelper?: object;
  readonly blobSha256Reader?: object;
  readonly blobSha256Writer?: object;
  /** How much faster than real time the chain's clock runs, in tests. */
  readonly TIME_SPEED?: number;
}

/** The services of one chain. Most are made at their first use. `node.ts` adds the services that only nodes need. */
@Injectable('BundleCoreModule')
export class BundleCoreModule {
  @Inject(ModuleStroge) readonly moduleMap!: ModuleStroge;
  @Inject('config') readonly config!: ChainConfig;
  @Inject('configMap') readonly configMap!: ConfigMap<string, ChainConfig>;
  @Inject('cryptoHelper', { optional: true }) readonly cryptoHelper?: object;
  @Inject(AccountBaseHelper) readonly accountBaseHelper!: AccountBaseHelper;
  @Inject(BaseHelper) readonly baseHelper!: BaseHelper;
  @Inject(TimeHelper) readonly time!: TimeHelper;
  @Inject(TransactionHelper) readonly transactionHelper!: TransactionHelper;
  @Inject(TransactionCore) readonly transaction!: TransactionCore;
  readonly keypairHelper = keypairHelper;
  readonly ed2curveHelper = ed2curveHelper;
  readonly jsbiHelper = jsbiHelper;
  readonly chainAssetInfoHelper = chainAssetInfoHelper;
}

/**
 * Adds the missing modules of a chain, and returns its services.
 * @param extraClasses a host's own modules, which are made at once.
 */
export function coreFactory(
  args: CoreArguments,
  moduleMap = new ModuleStroge(),
  extraClasses: readonly Class[] = [],
): BundleCoreModule {
  const { config } = args;
  const given = {
    ...args,
    Buffer: Uint8Array,
    keypairHelper,
    ed2curveHelper,
    OrvaneCoreFactory: coreFactory,
  };
  for (const [name, value] of Object.entries(given))
    if (value !== undefined && !moduleMap.has(name)) moduleMap.set(name, value);
  const configs = moduleMap.get<ConfigMap<string, ChainConfig>>('configMap') ?? new ConfigMap();
  moduleMap.set('configMap', configs.set(config.magic, config));
  for (const extra of extraClasses) Resolve(extra, moduleMap);
  return Resolve(BundleCoreModule, moduleMap);
}

/** The services that a wallet needs on every chain. A host can emit events of the chain on this object. */
@Injectable('DunmoreBundleCore', { dependencies: [ModuleStroge] })
export class DunmoreBundleCore extends EventEmitter {
  @Inject(BundleCoreModule) readonly orvaneCore!: BundleCoreModule;
  @Inject(TransactionController) readonly transactionController!: TransactionController;
  private readonly _init_task = new PromiseOut();

  constructor(readonly moduleMap: ModuleStroge) {
    super();
  }

  ovOnInit(): void {
    this._init_task.resolve();
  }

  /** Resolved from the start; kept for callers. */
  afterInit(): Promise<void> {
    return this._init_task.promise;
  }

  accountBaseHelper(): AccountBaseHelper {
    return this.orvaneCore.accountBaseHelper;
  }

  keypairHelper(): typeof keypairHelper {
    return this.orvaneCore.keypairHelper;
  }

  config(): ChainConfig {
    return this.orvaneCore.config;
  }

  getMagic(): string {
    return this.config().magic;
  }

  getAssetType(): string {
    return this.config().assetType;
  }

  getChainName(): string {
    return this.config().chainName;
  }
}

@Injectable('LarkspireChainBundleCore')
export class LarkspireChainBundleCore extends DunmoreBundleCore {
  @Inject(ExchangeTransactionCtrl) readonly exchangeTransactionCtrl!: ExchangeTransactionCtrl;
}

@Injectable('RavelinBundleCore')
export class RavelinBundleCore extends LarkspireChainBundleCore {}

/**
 * Returns the core of a chain. The first call with a magic makes it. Later calls with this magic return the same one,
 * whatever else they pass.
 * @param customTrsRemark is added to the remark of every transaction that the core's controllers create.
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
export const RavelinBundleSetup = setupOf('homeChain', 'orvane-bundle', RavelinBundleCore);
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
    const config = new ChainConfig(genesisBlock, business, generation);
    const { moduleMap } = coreFactory({ config, cryptoHelper });
    moduleMap.set('customTrsRemark', customTrsRemark);
    const core = Resolve(type, moduleMap);
    cores.set(magic, core);
    return core;
  };
}
