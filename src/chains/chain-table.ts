import { inject, Injectable } from '@angular/core';
import { Environment } from '#shell/framework/environment';
import type { ChainConfig } from './chain-service';
import { CHAIN_NAME } from './vocabulary/chain-names';
import {
  genesisDocumentPath,
  genesisIdentities,
  type ChainNetwork,
  type GenesisIdentity,
  type InternalChain,
} from './vocabulary/genesis-identities';

export type OutsideChain = CHAIN_NAME.Tron | CHAIN_NAME.Ethereum | CHAIN_NAME.Binance;
export type ServedChain = InternalChain | OutsideChain;

/** One of an internal chain's three networks. */
export interface ChainNetworkConfig extends ChainConfig, Omit<GenesisIdentity, 'chainName'> {
  readonly chainName: InternalChain;
  /** Where the whole genesis document lies, from which the chain core is made. */
  readonly genesisDocument: string;
}

/** One of an outside chain's three networks. */
export interface OutsideNetworkConfig extends ChainConfig {
  /** The main asset. */
  readonly symbol: string;
  /** Ethereum's family signs it into every transaction. */
  chainId?: number;
}

/** From the explorer's address to its pages of an address and of a transaction. */
interface ExplorerPaths {
  readonly address: string;
  readonly transaction: string;
}

const LARKSPIRE_PATHS: ExplorerPaths = {
  address: 'info/address-detail?id=',
  transaction: 'info/event-detail/',
};

/** What the internal chains differ in; their networks are `genesisIdentities`. */
export const internalChains: Readonly<Record<InternalChain, InternalChainRow>> = {
  [CHAIN_NAME.OrvaneV2]: { serverWord: 'orvanev2', settingsKey: 'OrvaneV2', explorer: LARKSPIRE_PATHS },
  [CHAIN_NAME.Caltris]: {
    serverWord: 'clq',
    settingsKey: 'Orvane',
    explorer: { address: 'info/address-details?id=', transaction: 'info/event-details/' },
  },
  [CHAIN_NAME.Dunmore]: {
    serverWord: 'dunmore',
    settingsKey: 'Orvane',
    explorer: { ...LARKSPIRE_PATHS, address: 'info/address?id=' },
  },
  [CHAIN_NAME.Virelle]: { serverWord: 'virelle', settingsKey: 'Virelle', explorer: LARKSPIRE_PATHS },
  [CHAIN_NAME.Ravelin]: { serverWord: 'ravelin', settingsKey: 'Ravelin', explorer: LARKSPIRE_PATHS },
  [CHAIN_NAME.Tamsin]: { serverWord: 'tamsin', settingsKey: 'Tamsin', explorer: LARKSPIRE_PATHS },
  [CHAIN_NAME.Pellor]: { serverWord: 'pellor', settingsKey: 'Orvane', explorer: LARKSPIRE_PATHS },
};

interface InternalChainRow {
  /** The chain's paths at the wallet server begin with it. */
  readonly serverWord: string;
  /** The lasting setting that chooses the network; some chains share one. */
  readonly settingsKey: string;
  readonly explorer: ExplorerPaths;
}

/** Where the explorers of the internal chains answer. Set the real addresses here before a release is packed. */
const trackers: Readonly<Record<ChainNetwork, string>> = {
  pub: 'https://tracker.ravelin.example',
  dev: 'https://test-tracker.ravelin.example',
  self: 'http://localhost:4700',
};

const EVM_PATHS: ExplorerPaths = { address: 'address/', transaction: 'tx/' };

export const outsideChains: Readonly<Record<OutsideChain, OutsideChainRow>> = {
  [CHAIN_NAME.Tron]: {
    ...{ coinId: 'TRX - Tron', symbol: 'TRX', decimals: 6, forgeInterval: 3, settingsKey: 'torn' },
    explorer: { address: 'address/', transaction: 'transaction/' },
    networks: {
      pub: { scan: 'https://tronscan.org/#/' },
      dev: { scan: 'https://nile.tronscan.org/#/' },
      self: { scan: 'https://shasta.tronscan.org/#/' },
    },
  },
  [CHAIN_NAME.Ethereum]: {
    ...{ coinId: 'ETH - Ethereum', symbol: 'ETH', decimals: 18, forgeInterval: 15, settingsKey: 'ethereum' },
    explorer: EVM_PATHS,
    networks: {
      pub: { scan: 'https://etherscan.io/', chainId: 1 },
      dev: { scan: 'https://goerli.etherscan.io/', chainId: 5 },
      self: { scan: 'https://goerli.etherscan.io/', chainId: 5 },
    },
  },
  [CHAIN_NAME.Binance]: {
    ...{ coinId: 'BSC - Binance Smart Chain', symbol: 'BNB', decimals: 18, forgeInterval: 3 },
    settingsKey: 'Binance',
    explorer: EVM_PATHS,
    networks: {
      pub: { scan: 'https://bscscan.com/', chainId: 56 },
      dev: { scan: 'https://testnet.bscscan.com/', chainId: 97 },
      self: { scan: 'https://testnet.bscscan.com/', chainId: 97 },
    },
  },
};

interface OutsideChainRow extends Omit<OutsideNetworkConfig, 'scan' | 'chainId'> {
  /** The chain's key in the wallet's table of coins. */
  readonly coinId: string;
  readonly settingsKey: string;
  readonly explorer: ExplorerPaths;
  readonly networks: Readonly<Record<ChainNetwork, Pick<OutsideNetworkConfig, 'scan' | 'chainId'>>>;
}

/** Which network each chain runs on. A changed setting takes effect at the next start. */
@Injectable({ providedIn: 'root' })
export class ChainConfigs {
  private readonly environment = inject(Environment);
  private readonly chosen = new Map<ServedChain, ChainConfig>();

  /** One record for the app's whole run. */
  get(chain: InternalChain): ChainNetworkConfig;
  get(chain: OutsideChain): OutsideNetworkConfig;
  get(chain: ServedChain): ChainConfig;
  get(chain: ServedChain): ChainConfig {
    const known = this.chosen.get(chain);
    if (known) return known;
    const config = isInternalChain(chain) ? this.internalConfig(chain) : this.outsideConfig(chain);
    this.chosen.set(chain, config);
    return config;
  }

  private internalConfig(chain: InternalChain): ChainNetworkConfig {
    const { settingsKey, serverWord } = internalChains[chain];
    const network = this.networkOf(settingsKey, 'self');
    const identity = genesisIdentities[chain][network];
    return {
      ...identity,
      chainName: chain,
      decimals: 8,
      scan: `${trackers[network]}/${serverWord}/#/`,
      genesisDocument: genesisDocumentPath(identity),
    };
  }

  private outsideConfig(chain: OutsideChain): OutsideNetworkConfig {
    const { symbol, decimals, forgeInterval, networks, settingsKey } = outsideChains[chain];
    return { symbol, decimals, forgeInterval, ...networks[this.networkOf(settingsKey, 'dev')] };
  }

  private networkOf(settingsKey: string, forDevelopment: ChainNetwork): ChainNetwork {
    const setting = globalThis.localStorage?.getItem(settingsKey);
    if (setting === 'pub' || setting === 'dev' || setting === 'self') return setting;
    const { test, development } = this.environment;
    return test ? 'dev' : development ? forDevelopment : 'pub';
  }
}

export function isInternalChain(chain: string): chain is InternalChain {
  return Object.hasOwn(internalChains, chain);
}
