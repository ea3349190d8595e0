import { inject, Injectable } from '@angular/core';
import { explorers } from '#shell/framework/build-settings';
import { Environment } from '#shell/framework/environment';
import type { AddressCoin } from '#wallet/keys/coin-table';
import type { ChainConfig } from './chain-contract';
import { isInternalChain, type CHAIN_NAME, type InternalChain } from './vocabulary/chain-names';
import { chainTable, type ChainNetwork } from './vocabulary/chain-table';
import {
  genesisDocumentPath,
  genesisIdentities,
  type GenesisIdentity,
} from './vocabulary/genesis-identities';

/** Outside chains with accounts and tokens. */
export type OutsideChain = Exclude<CHAIN_NAME, InternalChain | 'Bitcoin'>;

/** One of an internal chain's three networks. */
export interface ChainNetworkConfig extends ChainConfig, Omit<GenesisIdentity, 'chainName'> {
  readonly chainName: InternalChain;
  /** The path of the whole genesis document, from which the chain core is made. */
  readonly genesisDocument: string;
}

/** One of an outside chain's three networks. */
export interface OutsideNetworkConfig extends ChainConfig {
  readonly network: ChainNetwork;
  /** EVM chains only: the chain id, which is part of every signed transaction. */
  chainId?: number;
  /** The coin whose parameters are used to derive keys. */
  readonly coinId: AddressCoin;
}

export type ConfigOf<Chain extends CHAIN_NAME> = Chain extends InternalChain
  ? ChainNetworkConfig
  : OutsideNetworkConfig;

/** The settings of each chain, on the network that it uses. A change of the network may need a restart. */
@Injectable({ providedIn: 'root' })
export class ChainConfigs {
  private readonly environment = inject(Environment);
  private readonly chosen = new Map<CHAIN_NAME, ChainConfig>();

  /** The chain's settings. All callers share one record, because the chain id of an EVM chain may change in it. */
  get<Chain extends CHAIN_NAME>(chain: Chain): ConfigOf<Chain>;
  get(chain: CHAIN_NAME): ChainConfig {
    let config = this.chosen.get(chain);
    if (!config) {
      config = isInternalChain(chain) ? this.internalConfig(chain) : this.outsideConfig(chain);
      this.chosen.set(chain, config);
    }
    return config;
  }

  private internalConfig(chain: InternalChain): ChainNetworkConfig {
    const { settingsKey, serverWord, decimals } = chainTable[chain];
    const network = this.networkOf(settingsKey, 'self');
    const identity = genesisIdentities[chain][network];
    return {
      ...identity,
      chainName: chain,
      symbol: identity.assetType,
      decimals,
      scan: `${explorers[network]}/${serverWord}/#/`,
      genesisDocument: genesisDocumentPath(identity),
    };
  }

  private outsideConfig(chain: OutsideChain | 'Bitcoin'): OutsideNetworkConfig {
    const { symbol, decimals, forgeInterval, coinId, networks, settingsKey } = chainTable[chain];
    const network = this.networkOf(settingsKey, 'dev');
    return { symbol, decimals, forgeInterval, coinId, network, ...networks[network] };
  }

  private networkOf(settingsKey: string, forDevelopment: ChainNetwork): ChainNetwork {
    const setting = globalThis.localStorage?.getItem(settingsKey);
    if (setting === 'pub' || setting === 'dev' || setting === 'self') return setting;
    const { test, development } = this.environment;
    return test ? 'dev' : development ? forDevelopment : 'pub';
  }
}
