import { inject, Injectable } from '@angular/core';
import { Environment } from '#shell/framework/environment';
import type { ChainConfig } from './chain-contract';
import { CHAIN_NAME } from './vocabulary/chain-names';
import {
  genesisDocumentPath,
  genesisIdentities,
  type ChainNetwork,
  type GenesisIdentity,
  type InternalChain,
} from './vocabulary/genesis-identities';

interface ChainRow {
  /** The coin by which the wallet derives its keys; internal chains make them from the mnemonic's text. */
  readonly coinId: string;
  /** The lasting setting that chooses the network. Some chains share one. */
  readonly settingsKey: string;
  /** From the explorer's address to its pages. */
  readonly explorer: { readonly address: string; readonly transaction: string };
}

interface InternalRow extends ChainRow {
  /** The chain's paths at the wallet server begin with it. */
  readonly serverWord: string;
}

interface OutsideRow extends ChainRow, Omit<OutsideNetworkConfig, 'scan' | 'chainId'> {
  readonly networks: Readonly<Record<ChainNetwork, Pick<OutsideNetworkConfig, 'scan' | 'chainId'>>>;
}

const EVM_PAGES = { address: 'address/', transaction: 'tx/' };

/** Every chain. New wallets are made in this order. */
export const chainTable = {
  [CHAIN_NAME.Tron]: {
    coinId: 'TRX - Tron',
    settingsKey: 'torn',
    symbol: 'TRX',
    decimals: 6,
    forgeInterval: 3,
    explorer: { address: 'address/', transaction: 'transaction/' },
    networks: {
      pub: { scan: 'https://tronscan.org/#/' },
      dev: { scan: 'https://nile.tronscan.org/#/' },
      self: { scan: 'https://shasta.tronscan.org/#/' },
    },
  } satisfies OutsideRow,
  [CHAIN_NAME.Ethereum]: {
    coinId: 'ETH - Ethereum',
    settingsKey: 'ethereum',
    symbol: 'ETH',
    decimals: 18,
    forgeInterval: 15,
    explorer: EVM_PAGES,
    networks: {
      pub: { scan: 'https://etherscan.io/', chainId: 1 },
      dev: { scan: 'https://goerli.etherscan.io/', chainId: 5 },
      self: { scan: 'https://goerli.etherscan.io/', chainId: 5 },
    },
  } satisfies OutsideRow,
  [CHAIN_NAME.Binance]: {
    coinId: 'BSC - Binance Smart Chain',
    settingsKey: 'Binance',
    symbol: 'BNB',
    decimals: 18,
    forgeInterval: 3,
    explorer: EVM_PAGES,
    networks: {
      pub: { scan: 'https://bscscan.com/', chainId: 56 },
      dev: { scan: 'https://testnet.bscscan.com/', chainId: 97 },
      self: { scan: 'https://testnet.bscscan.com/', chainId: 97 },
    },
  } satisfies OutsideRow,
  [CHAIN_NAME.Dunmore]: internal('DNM - Dunmore', 'dunmore', 'Orvane', { address: 'info/address?id=' }),
  [CHAIN_NAME.Caltris]: internal('CLQ - Caltris', 'clq', 'Orvane', {
    address: 'info/address-details?id=',
    transaction: 'info/event-details/',
  }),
  [CHAIN_NAME.Pellor]: internal('PWZ - Pellor Chain', 'pellor', 'Orvane'),
  [CHAIN_NAME.Virelle]: internal('VRLX - Virelle', 'virelle', 'Virelle'),
  [CHAIN_NAME.OrvaneV2]: internal('OVT - OrvaneV2', 'orvanev2', 'OrvaneV2'),
  [CHAIN_NAME.Ravelin]: internal('RVLN - Ravelin', 'ravelin', 'Ravelin'),
  [CHAIN_NAME.Tamsin]: internal('TMS - Tamsin', 'tamsin', 'Tamsin'),
};

function internal(
  coinId: string,
  serverWord: string,
  settingsKey: string,
  pages: Partial<ChainRow['explorer']> = {},
): InternalRow {
  const explorer = { address: 'info/address-detail?id=', transaction: 'info/event-detail/', ...pages };
  return { coinId, serverWord, settingsKey, explorer };
}

export type ServedChain = keyof typeof chainTable;
export type OutsideChain = Exclude<ServedChain, InternalChain>;

export function isInternalChain(chain: string): chain is InternalChain {
  return Object.hasOwn(genesisIdentities, chain);
}

/** Where the explorers of the internal chains answer. Set the real addresses here before a release is packed. */
const trackers: Readonly<Record<ChainNetwork, string>> = {
  pub: 'https://tracker.ravelin.example',
  dev: 'https://test-tracker.ravelin.example',
  self: 'http://localhost:4700',
};

/** One of an internal chain's three networks. */
export interface ChainNetworkConfig extends ChainConfig, Omit<GenesisIdentity, 'chainName'> {
  readonly chainName: InternalChain;
  /** Where the whole genesis document lies, from which the chain core is made. */
  readonly genesisDocument: string;
}

/** One of an outside chain's three networks. */
export interface OutsideNetworkConfig extends ChainConfig {
  /** Ethereum's family signs it into every transaction. */
  chainId?: number;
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
    let config = this.chosen.get(chain);
    if (!config) {
      config = isInternalChain(chain) ? this.internalConfig(chain) : this.outsideConfig(chain);
      this.chosen.set(chain, config);
    }
    return config;
  }

  private internalConfig(chain: InternalChain): ChainNetworkConfig {
    const { settingsKey, serverWord } = chainTable[chain];
    const network = this.networkOf(settingsKey, 'self');
    const identity = genesisIdentities[chain][network];
    return {
      ...identity,
      chainName: chain,
      symbol: identity.assetType,
      decimals: 8,
      scan: `${trackers[network]}/${serverWord}/#/`,
      genesisDocument: genesisDocumentPath(identity),
    };
  }

  private outsideConfig(chain: OutsideChain): OutsideNetworkConfig {
    const { symbol, decimals, forgeInterval, networks, settingsKey } = chainTable[chain];
    return { symbol, decimals, forgeInterval, ...networks[this.networkOf(settingsKey, 'dev')] };
  }

  private networkOf(settingsKey: string, forDevelopment: ChainNetwork): ChainNetwork {
    const setting = globalThis.localStorage?.getItem(settingsKey);
    if (setting === 'pub' || setting === 'dev' || setting === 'self') return setting;
    const { test, development } = this.environment;
    return test ? 'dev' : development ? forDevelopment : 'pub';
  }
}
