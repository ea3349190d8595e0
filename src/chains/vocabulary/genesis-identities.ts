import type { GenerationName } from '#chain-core/model/generation';
import { CHAIN_NAME } from './chain-names';

/** The public network, the operator's test network and a self-hosted one. */
export type ChainNetwork = 'pub' | 'dev' | 'self';

/** What a page needs to know of a chain before its genesis document is loaded. */
export interface GenesisIdentity {
  /** The chain's own name, which stands in capitals in the types of its transactions. */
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
  /** The genesis account. Those of the public networks come with the chains' documents. */
  readonly generatorPublicKey?: string;
}

export type InternalChain = keyof typeof genesisIdentities;

/** The genesis account of the self-hosted networks. */
const SELF = '4bda2c5366b10e709c560e846e4041d355446c910dd6238e418092af5736c227';
/** The genesis account of the "dev" networks, whose documents `tools/genesis/` makes. */
const DEVELOPMENT = '6b6da04274eb37a8296bb545d03a85c9ea236688ee74691e3c251167ec3529a6';
const DEV_EPOCH = 1735689600000;
const DEV_INTERVAL = 5;

export const genesisIdentities = {
  [CHAIN_NAME.OrvaneV2]: chain('general', 64, {
    pub: ['orvanev2', 'OVT', '5JNVC', 1694858400000],
    dev: ['orvanev2', 'OVT', 'OVDEE', DEV_EPOCH],
    self: ['orvanev2', 'OVT', '8B226', 1694505600000],
  }),
  [CHAIN_NAME.Caltris]: chain('general', 64, {
    pub: ['caltris', 'CLQ', 'W2RHN', 1674223800000],
    dev: ['caltristest', 'CLQTEST', 'E599K', 1667311800000],
    self: ['caltristest', 'CLQTEST', 'IFYIH', 1684246200000],
  }),
  [CHAIN_NAME.Dunmore]: chain('general', 64, {
    pub: ['dunmore', 'DNM', 'I1QQW', 1705381800000],
    dev: ['dunmore', 'DNM', 'DNMD3', DEV_EPOCH],
    self: ['dunmore', 'DNM', '2X4XQ', 1705381800000],
  }),
  [CHAIN_NAME.Virelle]: chain('general', 64, {
    pub: ['virelle', 'VRLX', 'BPZBE', 1690279680000],
    dev: ['virelle', 'VRLX', 'VRDEH', DEV_EPOCH],
    self: ['virelle', 'VRLX', 'FGB14', 1690106880000],
  }),
  [CHAIN_NAME.Ravelin]: chain('homeChain', 15, {
    pub: ['ravelin', 'RVLN', 'RRJJO', 1697781600000],
    dev: ['ravelin', 'RVLN', 'RVDEH', DEV_EPOCH],
    self: ['ravelin', 'RVLN', '8W681', 1710345600000],
  }),
  [CHAIN_NAME.Tamsin]: chain('homeChain', 15, {
    pub: ['tamsin', 'TMS', 'JWWWB', 1715565600000],
    dev: ['tamsin', 'TMS', 'TMDEA', DEV_EPOCH],
    self: ['tamsin', 'TMS', 'RPDRO', 1715565600000],
  }),
  [CHAIN_NAME.Pellor]: chain('homeChain', 15, {
    pub: ['pellorchain', 'PWZ', 'HXR13', 1715565600000],
    dev: ['pellorchain', 'PWZ', 'PWDEG', DEV_EPOCH],
    self: ['pellorchain', 'PWZ', 'XXVXQ', 1685196000000],
  }),
};

/** Where a chain's whole genesis document lies on the app's site. */
export function genesisDocumentPath({ chainName, magic }: GenesisIdentity): string {
  return `/assets/genesis/${chainName}-${magic}.json`;
}

interface Chain extends Readonly<Record<ChainNetwork, GenesisIdentity>> {
  readonly generation: GenerationName;
}

type Row = readonly [chainName: string, assetType: string, magic: string, beginEpochTime: number];

function chain(generation: GenerationName, interval: number, rows: Record<ChainNetwork, Row>): Chain {
  const identity = (network: ChainNetwork, generatorPublicKey?: string): GenesisIdentity => {
    const [chainName, assetType, magic, beginEpochTime] = rows[network];
    return {
      chainName,
      assetType,
      magic,
      bnid: network === 'pub' ? 'b' : 'c',
      beginEpochTime,
      forgeInterval: network === 'dev' ? DEV_INTERVAL : interval,
      generatorPublicKey,
    };
  };
  return {
    generation,
    pub: identity('pub'),
    dev: identity('dev', DEVELOPMENT),
    self: identity('self', SELF),
  };
}
