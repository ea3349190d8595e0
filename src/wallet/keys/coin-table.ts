import json from './published-coins.json';

/** How a network marks its keys and addresses. `pubKeyHash` and `scriptHash` fill two bytes if they are above 255. */
export interface CoinNetwork {
  /** Stands before a message that is signed in the coin's own way. */
  readonly messagePrefix: string;
  /** Human-readable part of segregated-witness addresses. Most coins have an empty one here. */
  readonly bech32: string;
  readonly bip32: { readonly public: number; readonly private: number };
  readonly pubKeyHash: number;
  readonly scriptHash: number;
  readonly wif: number;
  /** Only for Litecoin: the parameters of its two kinds of segregated-witness accounts. */
  readonly p2wpkh?: SegwitNetwork;
  readonly p2wpkhInP2sh?: SegwitNetwork;
}

interface SegwitNetwork extends Pick<CoinNetwork, 'bech32' | 'bip32'> {
  readonly baseNetwork: string;
}

export interface CoinRecord {
  readonly symbol: string;
  readonly network: CoinNetwork;
  /** The coin type in derivation paths. For most coins, it is that of the SLIP-0044 registry. */
  readonly hdCoin: number;
  readonly derivationPath: string;
  readonly segwitAvailable?: false;
  readonly bip49available?: false;
  /** The prefixes of the coin's extended keys. */
  readonly prefixs?: readonly string[];
  /** The forms of the coin's addresses. */
  readonly derived_addresses?: readonly string[];
}

/** The coins' published parameters. Accounts have keys for every coin, but addresses only for the families below. */
const published = json as unknown as {
  /** The fields of `CoinNetwork`, in their order. */
  readonly networks: Readonly<
    Record<string, readonly [string, string, number, number, number, number, number]>
  >;
  readonly coins: Readonly<Record<string, readonly [network: string, hdCoin: number]>>;
};

const litecoinSegwit = {
  p2wpkh: {
    baseNetwork: 'litecoin',
    bech32: 'ltc',
    bip32: { public: 78792518, private: 78791436 },
  },
  p2wpkhInP2sh: {
    baseNetwork: 'litecoin',
    bech32: 'ltc',
    bip32: { public: 28471030, private: 28469138 },
  },
};

export const networks: Readonly<Record<string, CoinNetwork>> = table(
  Object.fromEntries(
    Object.entries(published.networks).map(
      ([name, [messagePrefix, bech32, publicKey, privateKey, pubKeyHash, scriptHash, wif]]) => {
        const bip32 = { public: publicKey, private: privateKey };
        const network = { messagePrefix, bech32, bip32, pubKeyHash, scriptHash, wif };
        return [name, name === 'litecoin' ? { ...network, ...litecoinSegwit } : network];
      },
    ),
  ),
);

/** The coins of each family, which write their keys and addresses in the same way. */
const families = {
  btc: ['BTC - Bitcoin', 'BTC - Bitcoin RegTest', 'BTC - Bitcoin Testnet'],
  etc: [
    'ETH - Ethereum',
    'ETC - Ethereum Classic',
    'EWT - EnergyWeb',
    'PIRL - Pirl',
    'MIX - MIX',
    'MOAC - MOAC',
    'MUSIC - Musicoin',
    'POA - Poa',
    'EXP - Expanse',
    'CLO - Callisto',
    'DXN - DEXON',
    'ELLA - Ellaism',
    'ESN - Ethersocial Network',
    'VET - VeChain',
    'ERE - EtherCore',
    'BSC - Binance Smart Chain',
  ],
  rsk: ['R-BTC - RSK', 'tR-BTC - RSK Testnet'],
  tron: ['TRX - Tron'],
} as const;

/** A coin for which the wallet makes addresses. */
export type AddressCoin = (typeof families)[keyof typeof families][number];

/** Further properties of some coins, by their tickers. */
const remarks: readonly (readonly [Partial<CoinRecord>, ...tickers: string[]])[] = [
  [
    { segwitAvailable: false },
    ...['CLO', 'ELLA', 'ERE', 'ESN', 'ETC', 'EXP', 'LKR', 'MIX', 'MOAC', 'MUSIC', 'PIRL', 'POA', 'XUEZ'],
  ],
  [{ bip49available: false }, 'KMD', 'KOBO'],
  [{ prefixs: ['Ltpv / Ltub', 'xprv / xpub'] }, 'LTC', 'LTCt'],
  [{ derived_addresses: ['CashAddr', 'BitPay-style', 'legacy'] }, 'BCH', 'SLP'],
];

/** The record of each coin, by a key such as "TRX - Tron". */
export const coins: Readonly<Record<string, CoinRecord>> = table(
  Object.fromEntries(
    Object.entries(published.coins).map(([key, [network, hdCoin]]) => {
      const derivationPath = `m/44'/${hdCoin}'/0'/0`;
      const symbol = key.split('-')[0].trim();
      const [remark] = remarks.find(([, ...tickers]) => tickers.includes(symbol)) ?? [];
      return [key, { symbol, network: networks[network], hdCoin, derivationPath, ...remark }];
    }),
  ),
);

export function getCoin(key: string): CoinRecord {
  const coin = coins[key] as CoinRecord | undefined;
  if (!coin) throw new Error(`coin: ${key} is not define.`);
  return coin;
}

export const btc = { isBitcoin: (key: string) => includes(families.btc, key) };
export const etc = { isEthereum: (key: string) => includes(families.etc, key) };
export const rsk = { isRsk: (key: string) => includes(families.rsk, key) };
export const tron = { isTron: (key: string) => includes(families.tron, key) };

const includes = (family: readonly string[], key: string): boolean => family.includes(key);

/** An object without built-in properties, so that a lookup of "toString" finds nothing. */
function table<T>(rows: Record<string, T>): Record<string, T> {
  return Object.assign(Object.create(null) as Record<string, T>, rows);
}
