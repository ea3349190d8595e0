import type { GenerationName } from '#chain-core/model/generation';

/** The public network, and two for tests. On internal chains, "dev" is the operator's and "self" a self-hosted one. */
export type ChainNetwork = 'pub' | 'dev' | 'self';

interface ChainColumns {
  /** The chain's name in code: its member of `CHAIN_NAME`, its colour and its log. */
  readonly id: string;
  /** The main asset on the public network. */
  readonly symbol: string;
  readonly decimals: number;
  /** The coin whose parameters are used to derive keys. Internal chains make their keys without it. */
  readonly coinId: string;
  /**
   * The operator's name for the chain in requests, replies and orders. Null if the operator offers no payment services
   * there.
   */
  readonly operatorTag: string | null;
  /** The chain's part of paths on the wallet server. Internal chains also have it in their explorer's address. */
  readonly serverWord: string;
  /** The key of the stored setting that chooses the network. Some chains share one. */
  readonly settingsKey: string;
  /** The name of the chain's token standard. On EVM chains and Tron, the server calls tokens by it, in lower case. */
  readonly tokenStandard: string;
  /** The explorer's paths for an address and for a transaction. */
  readonly explorer: { readonly address: string; readonly transaction: string };
  /** The colour of the chain's wallet cards, and the classes that give a card this colour and a readable text. */
  readonly color: { readonly value: string; readonly classes: string } | null;
  /** Whether the main asset has an icon of its own. */
  readonly hasIcon: boolean;
  /** How most of the app's names for new wallets begin, if not with the main asset's symbol. */
  readonly walletName: string | null;
  /**
   * The chain's rank in sorted lists: chains above 0 come before the others, but after `LEADING_CHAIN`. The wallet
   * store also puts higher numbers first.
   */
  readonly priority: number;
  /** The registries that offer the chain: both, or only `ChainV2Service`. */
  readonly registry: 'both' | 'second';
  /** Whether the home page shows the digital property of an address on this chain. */
  readonly showsProperty: boolean;
}

export interface InternalChainRow extends ChainColumns {
  readonly family: 'internal';
  readonly generation: GenerationName;
  /** Seconds from block to block, except on "dev" networks, which are faster. */
  readonly forgeInterval: number;
  /** How many entities a factory may issue for each coin that its sender destroys, or freezes with the account. */
  readonly entitiesPerCoin: number;
  readonly networks: Readonly<Record<ChainNetwork, InternalNetwork>>;
}

interface InternalNetwork {
  /** The chain's own name, which appears in capitals in the types of its transactions. */
  readonly chainName: string;
  /** The main asset, if it differs from that of the public network. */
  readonly assetType?: string;
  /** The chain's magic. `createMagic` makes new ones; the last character is a checksum. */
  readonly magic: string;
  /** Milliseconds since 1970 at which chain time begins. */
  readonly beginEpochTime: number;
}

export interface OutsideChainRow extends ChainColumns {
  readonly family: 'evm' | 'tron' | 'bitcoin';
  /** Seconds from block to block. Wrong for some chains, but nothing reads it. */
  readonly forgeInterval: number;
  readonly networks: Readonly<Record<ChainNetwork, OutsideNetwork>>;
}

interface OutsideNetwork {
  readonly scan: string;
  /** EVM chains only: the chain id, which is part of every signed transaction. */
  readonly chainId?: number;
  /** The coin for deriving keys, if it differs from that of the public network. */
  readonly coinId?: string;
}

const EVM_PAGES = { address: 'address/', transaction: 'tx/' };
const TRACKER_PAGES = { address: 'info/address-detail?id=', transaction: 'info/event-detail/' };
const DEV_EPOCH = 1735689600000;

/**
 * Every chain, by its name in stored keys, which can therefore never change. Nearly all other lists and names of chains
 * are derived from this table. New wallets are created in its order.
 */
export const chainTable = {
  Tron: {
    id: 'Tron',
    family: 'tron',
    symbol: 'TRX',
    decimals: 6,
    coinId: 'TRX - Tron',
    operatorTag: 'TRON',
    serverWord: 'tron',
    settingsKey: 'torn',
    tokenStandard: 'TRC20',
    explorer: { address: 'address/', transaction: 'transaction/' },
    color: { value: '#f2313e', classes: 'bg-tron text-white' },
    hasIcon: true,
    walletName: null,
    priority: 0,
    registry: 'both',
    showsProperty: false,
    forgeInterval: 3,
    networks: {
      pub: { scan: 'https://tronscan.org/#/' },
      dev: { scan: 'https://nile.tronscan.org/#/' },
      self: { scan: 'https://shasta.tronscan.org/#/' },
    },
  },
  Ethereum: {
    id: 'Ethereum',
    family: 'evm',
    symbol: 'ETH',
    decimals: 18,
    coinId: 'ETH - Ethereum',
    operatorTag: 'ETH',
    serverWord: 'eth',
    settingsKey: 'ethereum',
    tokenStandard: 'ERC20',
    explorer: EVM_PAGES,
    color: { value: '#4469f8', classes: 'bg-ethereum text-white' },
    hasIcon: true,
    walletName: null,
    priority: 0,
    registry: 'both',
    showsProperty: false,
    forgeInterval: 15,
    networks: {
      pub: { scan: 'https://etherscan.io/', chainId: 1 },
      dev: { scan: 'https://goerli.etherscan.io/', chainId: 5 },
      self: { scan: 'https://goerli.etherscan.io/', chainId: 5 },
    },
  },
  Binance: {
    id: 'Binance',
    family: 'evm',
    symbol: 'BNB',
    decimals: 18,
    coinId: 'BSC - Binance Smart Chain',
    operatorTag: 'BSC',
    serverWord: 'bsc',
    settingsKey: 'Binance',
    tokenStandard: 'BEP20',
    explorer: EVM_PAGES,
    color: { value: '#fac00a', classes: 'bg-binance text-title' },
    hasIcon: true,
    walletName: 'BSC',
    priority: 0,
    registry: 'both',
    showsProperty: false,
    forgeInterval: 3,
    networks: {
      pub: { scan: 'https://bscscan.com/', chainId: 56 },
      dev: { scan: 'https://testnet.bscscan.com/', chainId: 97 },
      self: { scan: 'https://testnet.bscscan.com/', chainId: 97 },
    },
  },
  Dunmore: {
    id: 'Dunmore',
    family: 'internal',
    generation: 'general',
    symbol: 'DNM',
    decimals: 8,
    coinId: 'DNM - Dunmore',
    operatorTag: 'DUNMORE',
    serverWord: 'dunmore',
    settingsKey: 'Orvane',
    tokenStandard: 'Dunmore',
    explorer: { address: 'info/address?id=', transaction: 'info/event-detail/' },
    color: { value: '#d655ff', classes: 'bg-dunmore text-title' },
    hasIcon: true,
    walletName: null,
    priority: 0,
    registry: 'both',
    showsProperty: true,
    forgeInterval: 64,
    entitiesPerCoin: 50,
    networks: {
      pub: { chainName: 'dunmore', magic: 'I1QQW', beginEpochTime: 1705381800000 },
      dev: { chainName: 'dunmore', magic: 'DNMD3', beginEpochTime: DEV_EPOCH },
      self: { chainName: 'dunmore', magic: '2X4XQ', beginEpochTime: 1705381800000 },
    },
  },
  Caltris: {
    id: 'Caltris',
    family: 'internal',
    generation: 'general',
    symbol: 'CLQ',
    decimals: 8,
    coinId: 'CLQ - Caltris',
    operatorTag: 'CLQCHAIN',
    serverWord: 'clq',
    settingsKey: 'Orvane',
    tokenStandard: 'Caltris',
    explorer: { address: 'info/address-details?id=', transaction: 'info/event-details/' },
    color: { value: '#7c64f8', classes: 'bg-caltris text-white' },
    hasIcon: true,
    walletName: null,
    priority: 1,
    registry: 'both',
    showsProperty: true,
    forgeInterval: 64,
    entitiesPerCoin: 1000,
    networks: {
      pub: { chainName: 'caltris', magic: 'W2RHN', beginEpochTime: 1674223800000 },
      dev: {
        chainName: 'caltristest',
        assetType: 'CLQTEST',
        magic: 'E599K',
        beginEpochTime: 1667311800000,
      },
      self: {
        chainName: 'caltristest',
        assetType: 'CLQTEST',
        magic: 'IFYIH',
        beginEpochTime: 1684246200000,
      },
    },
  },
  'Pellor Chain': {
    id: 'Pellor',
    family: 'internal',
    generation: 'homeChain',
    symbol: 'PWZ',
    decimals: 8,
    coinId: 'PWZ - Pellor Chain',
    operatorTag: 'PELLOR',
    serverWord: 'pellor',
    settingsKey: 'Orvane',
    tokenStandard: 'Pellor Chain',
    explorer: TRACKER_PAGES,
    color: { value: '#8265f9', classes: 'bg-pellor text-white' },
    hasIcon: true,
    walletName: null,
    priority: 2,
    registry: 'both',
    showsProperty: false,
    forgeInterval: 15,
    entitiesPerCoin: 1000,
    networks: {
      pub: { chainName: 'pellorchain', magic: 'HXR13', beginEpochTime: 1715565600000 },
      dev: { chainName: 'pellorchain', magic: 'PWDEG', beginEpochTime: DEV_EPOCH },
      self: { chainName: 'pellorchain', magic: 'XXVXQ', beginEpochTime: 1685196000000 },
    },
  },
  Virelle: {
    id: 'Virelle',
    family: 'internal',
    generation: 'general',
    symbol: 'VRLX',
    decimals: 8,
    coinId: 'VRLX - Virelle',
    operatorTag: 'VIRELLE',
    serverWord: 'virelle',
    settingsKey: 'Virelle',
    tokenStandard: 'Virelle',
    explorer: TRACKER_PAGES,
    color: { value: '#1829f5', classes: 'bg-virelle text-white' },
    hasIcon: true,
    walletName: null,
    priority: 0,
    registry: 'both',
    showsProperty: true,
    forgeInterval: 64,
    entitiesPerCoin: 100,
    networks: {
      pub: { chainName: 'virelle', magic: 'BPZBE', beginEpochTime: 1690279680000 },
      dev: { chainName: 'virelle', magic: 'VRDEH', beginEpochTime: DEV_EPOCH },
      self: { chainName: 'virelle', magic: 'FGB14', beginEpochTime: 1690106880000 },
    },
  },
  OrvaneV2: {
    id: 'OrvaneV2',
    family: 'internal',
    generation: 'general',
    symbol: 'OVT',
    decimals: 8,
    coinId: 'OVT - OrvaneV2',
    operatorTag: 'ORVANEV2',
    serverWord: 'orvanev2',
    settingsKey: 'OrvaneV2',
    tokenStandard: 'OrvaneV2',
    explorer: TRACKER_PAGES,
    color: { value: '#a484ee', classes: 'bg-orvanev2 text-title' },
    hasIcon: true,
    walletName: null,
    priority: 0,
    registry: 'both',
    showsProperty: true,
    forgeInterval: 64,
    entitiesPerCoin: 1000,
    networks: {
      pub: { chainName: 'orvanev2', magic: '5JNVC', beginEpochTime: 1694858400000 },
      dev: { chainName: 'orvanev2', magic: 'OVDEE', beginEpochTime: DEV_EPOCH },
      self: { chainName: 'orvanev2', magic: '8B226', beginEpochTime: 1694505600000 },
    },
  },
  Ravelin: {
    id: 'Ravelin',
    family: 'internal',
    generation: 'homeChain',
    symbol: 'RVLN',
    decimals: 8,
    coinId: 'RVLN - Ravelin',
    operatorTag: 'RAVELIN',
    serverWord: 'ravelin',
    settingsKey: 'Ravelin',
    tokenStandard: 'Ravelin',
    explorer: TRACKER_PAGES,
    color: { value: '#33d383', classes: 'bg-ravelin text-title' },
    hasIcon: true,
    walletName: null,
    priority: 0,
    registry: 'both',
    showsProperty: true,
    forgeInterval: 15,
    entitiesPerCoin: 1000,
    networks: {
      pub: { chainName: 'ravelin', magic: 'RRJJO', beginEpochTime: 1697781600000 },
      dev: { chainName: 'ravelin', magic: 'RVDEH', beginEpochTime: DEV_EPOCH },
      self: { chainName: 'ravelin', magic: '8W681', beginEpochTime: 1710345600000 },
    },
  },
  Bitcoin: {
    id: 'Bitcoin',
    family: 'bitcoin',
    symbol: 'BTC',
    decimals: 8,
    coinId: 'BTC - Bitcoin',
    operatorTag: null,
    serverWord: 'btc',
    settingsKey: 'bitcoin',
    tokenStandard: 'Bitcoin',
    explorer: EVM_PAGES,
    color: null,
    hasIcon: true,
    walletName: null,
    priority: 0,
    registry: 'second',
    showsProperty: false,
    forgeInterval: 60_000, // nothing depends on this value; Bitcoin's blocks take about 600 seconds
    networks: {
      pub: { scan: 'https://mempool.space/' },
      dev: { scan: 'https://mempool.space/testnet/', coinId: 'BTC - Bitcoin Testnet' },
      self: { scan: 'https://mempool.space/testnet/', coinId: 'BTC - Bitcoin Testnet' },
    },
  },
  Tamsin: {
    id: 'Tamsin',
    family: 'internal',
    generation: 'homeChain',
    symbol: 'TMS',
    decimals: 8,
    coinId: 'TMS - Tamsin',
    operatorTag: null,
    serverWord: 'tamsin',
    settingsKey: 'Tamsin',
    tokenStandard: 'Tamsin',
    explorer: TRACKER_PAGES,
    color: null,
    hasIcon: false,
    walletName: null,
    priority: 0,
    registry: 'second',
    showsProperty: false,
    forgeInterval: 15,
    entitiesPerCoin: 1000,
    networks: {
      pub: { chainName: 'tamsin', magic: 'JWWWB', beginEpochTime: 1715565600000 },
      dev: { chainName: 'tamsin', magic: 'TMDEA', beginEpochTime: DEV_EPOCH },
      self: { chainName: 'tamsin', magic: 'RPDRO', beginEpochTime: 1715565600000 },
    },
  },
} as const satisfies Readonly<Record<string, InternalChainRow | OutsideChainRow>>;
