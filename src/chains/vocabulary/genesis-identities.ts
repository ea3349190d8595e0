import type { GenerationName } from '#chain-core/model/generation';
import { internalChains, type InternalChain } from './chain-names';
import { chainTable, type ChainNetwork, type InternalChainRow } from './chain-table';

export type { ChainNetwork, InternalChain };

/** The parts of a chain's genesis document that the app knows without loading the document. */
export interface GenesisIdentity {
  /** The chain's own name, which appears in capitals in the types of its transactions. */
  readonly chainName: string;
  /** The main asset's symbol. */
  readonly assetType: string;
  readonly magic: string;
  /** The first character of every address: "b" on a public network, "c" on the others. */
  readonly bnid: 'b' | 'c';
  /** Milliseconds since 1970 at which chain time begins. */
  readonly beginEpochTime: number;
  /** Seconds from block to block. */
  readonly forgeInterval: number;
  /** The public key of the genesis account. Missing on public networks. */
  readonly generatorPublicKey?: string;
}

interface ChainIdentities extends Readonly<Record<ChainNetwork, GenesisIdentity>> {
  readonly generation: GenerationName;
}

/** Seconds between blocks on "dev" networks, which are faster than the others. */
const DEV_INTERVAL = 5;
const GENERATORS: Readonly<Record<ChainNetwork, string | undefined>> = {
  pub: undefined,
  dev: '6b6da04274eb37a8296bb545d03a85c9ea236688ee74691e3c251167ec3529a6',
  self: '4bda2c5366b10e709c560e846e4041d355446c910dd6238e418092af5736c227',
};

export const genesisIdentities = Object.fromEntries(
  internalChains.map((chain): [InternalChain, ChainIdentities] => {
    const row: InternalChainRow = chainTable[chain];
    const { generation } = row;
    return [
      chain,
      {
        generation,
        pub: identityOf(row, 'pub'),
        dev: identityOf(row, 'dev'),
        self: identityOf(row, 'self'),
      },
    ];
  }),
) as Readonly<Record<InternalChain, ChainIdentities>>;

/** The path of a chain's genesis document on the app's site. */
export function genesisDocumentPath({ chainName, magic }: GenesisIdentity): string {
  return `/assets/genesis/${chainName}-${magic}.json`;
}

function identityOf({ symbol, forgeInterval, networks }: InternalChainRow, network: ChainNetwork) {
  const { chainName, assetType = symbol, magic, beginEpochTime } = networks[network];
  const identity: GenesisIdentity = {
    chainName,
    assetType,
    magic,
    bnid: network === 'pub' ? 'b' : 'c',
    beginEpochTime,
    forgeInterval: network === 'dev' ? DEV_INTERVAL : forgeInterval,
    generatorPublicKey: GENERATORS[network],
  };
  return identity;
}
