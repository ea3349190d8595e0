import published from './published-coins.json';

/** Version numbers that open a network's keys and addresses; above 255 they stand for two bytes. */
export interface CoinNetwork {
  /** Human-readable part of segregated-witness addresses, empty where there are none. */
  readonly bech32: string;
  readonly bip32: { readonly public: number; readonly private: number };
  readonly pubKeyHash: number;
  readonly scriptHash: number;
  readonly wif: number;
}

export interface CoinRecord {
  readonly symbol: string;
  readonly network: CoinNetwork;
  /** The coin type of the SLIP-0044 registry. */
  readonly hdCoin: number;
  readonly derivationPath: string;
}

const bitcoin: CoinNetwork = {
  bech32: 'bc',
  bip32: { public: 0x0488b21e, private: 0x0488ade4 },
  pubKeyHash: 0x00,
  scriptHash: 0x05,
  wif: 0x80,
};
const testnet: CoinNetwork = {
  bech32: 'tb',
  bip32: { public: 0x043587cf, private: 0x04358394 },
  pubKeyHash: 0x6f,
  scriptHash: 0xc4,
  wif: 0xef,
};

/** The coins of `published-coins.json` are never derived here; their values come from published coin registries. */
export const networks: Readonly<Record<string, CoinNetwork>> = table({
  ...published.networks,
  bitcoin,
  testnet,
  regtest: { ...testnet, bech32: 'bcrt' },
  rsk: bitcoin,
  rsktestnet: testnet,
  /** For coins without a Bitcoin-style network. */
  dummyNetwork: { bech32: '', bip32: { public: 0, private: 0 }, pubKeyHash: 0, scriptHash: 0, wif: 0 },
});

type CoinRow = readonly [network: string, hdCoin: number];

/** A family has one form of keys and addresses. */
const families = {
  btc: {
    'BTC - Bitcoin': ['bitcoin', 0],
    'BTC - Bitcoin RegTest': ['regtest', 1],
    'BTC - Bitcoin Testnet': ['testnet', 1],
  },
  etc: {
    'ETH - Ethereum': ['bitcoin', 60],
    'ETC - Ethereum Classic': ['bitcoin', 61],
    'EWT - EnergyWeb': ['bitcoin', 246],
    'PIRL - Pirl': ['bitcoin', 164],
    'MIX - MIX': ['bitcoin', 76],
    'MOAC - MOAC': ['bitcoin', 314],
    'MUSIC - Musicoin': ['bitcoin', 184],
    'POA - Poa': ['bitcoin', 178],
    'EXP - Expanse': ['bitcoin', 40],
    'CLO - Callisto': ['bitcoin', 820],
    'DXN - DEXON': ['bitcoin', 237],
    'ELLA - Ellaism': ['bitcoin', 163],
    'ESN - Ethersocial Network': ['bitcoin', 31102],
    'VET - VeChain': ['bitcoin', 818],
    'ERE - EtherCore': ['bitcoin', 466],
    'BSC - Binance Smart Chain': ['bitcoin', 60],
  },
  rsk: {
    'R-BTC - RSK': ['rsk', 137],
    'tR-BTC - RSK Testnet': ['rsktestnet', 37310],
  },
  tron: {
    'TRX - Tron': ['bitcoin', 195],
  },
} satisfies Record<string, Record<string, CoinRow>>;

const rows: Record<string, CoinRow> = {
  ...(published.coins as unknown as Record<string, CoinRow>),
  ...families.btc,
  ...families.etc,
  ...families.rsk,
  ...families.tron,
};

/** From a coin key, as "TRX - Tron", to its record. */
export const coins: Readonly<Record<string, CoinRecord>> = table(
  Object.fromEntries(
    Object.entries(rows).map(([key, [network, hdCoin]]) => {
      const derivationPath = `m/44'/${hdCoin}'/0'/0`;
      return [key, { symbol: key.split('-')[0].trim(), network: networks[network], hdCoin, derivationPath }];
    }),
  ),
);

export function getCoin(key: string): CoinRecord {
  const coin = coins[key] as CoinRecord | undefined;
  if (!coin) throw new Error(`coin: ${key} is not define.`);
  return coin;
}

export const btc = { isBitcoin: (key: string) => Object.hasOwn(families.btc, key) };
export const etc = { isEthereum: (key: string) => Object.hasOwn(families.etc, key) };
export const rsk = { isRsk: (key: string) => Object.hasOwn(families.rsk, key) };
export const tron = { isTron: (key: string) => Object.hasOwn(families.tron, key) };

/** A lookup finds rows only, never a built-in property such as "toString". */
function table<T>(rows: Record<string, T>): Record<string, T> {
  return Object.assign(Object.create(null) as Record<string, T>, rows);
}
