import { clamp } from '#toolkit/clamp';
import { isEvmChain, rowOf, type CHAIN_NAME } from './chain-names';
import { chainTable, type ChainNetwork } from './chain-table';

export interface KnownToken {
  readonly chain: CHAIN_NAME;
  readonly symbol: string;
  readonly decimals: number;
  /** The contract's address in the form that users see. */
  readonly contract: string;
}

const token = (chain: CHAIN_NAME, symbol: string, decimals: number, contract: string): KnownToken => ({
  chain,
  symbol,
  decimals,
  contract,
});

const publicTokens: readonly KnownToken[] = [
  token('Ethereum', 'USDT', 6, '0xdAC17F958D2ee523a2206206994597C13D831ec7'),
  token('Ethereum', 'USDC', 6, '0xA0b86991c6218b36c1d19D4a2e9Eb0cE3606eB48'),
  token('Ethereum', 'DAI', 18, '0x6B175474E89094C44Da98b954EedeAC495271d0F'),
  token('Ethereum', 'WBTC', 8, '0x2260FAC5E5542a773Aa44fBCfeDf7C193bc2C599'),
  token('Ethereum', 'WETH', 18, '0xC02aaA39b223FE8D0A0e5C4F27eAD9083C756Cc2'),
  token('Binance', 'USDT', 18, '0x55d398326f99059fF775485246999027B3197955'),
  token('Binance', 'USDC', 18, '0x8AC76a51cc950d9822D68b83fE1Ad97B32Cd580d'),
  token('Binance', 'BUSD', 18, '0xe9e7CEA3DedcA5984780Bafc599bD69ADd087D56'),
  token('Binance', 'LINK', 18, '0xF8A0BF9cF54Bb92F17374d9e9A321E6a111a51bD'),
  token('Binance', 'FIL', 18, '0x0D8Ce2A99Bb6e3B7Db580eD848240e4a0F9aE153'),
  token('Binance', 'BTCB', 18, '0x7130d2A12B9BCbFAe4f2634d864A1Ee1Ce3Ead9c'),
  token('Binance', 'ETH', 18, '0x2170Ed0880ac9A755fd29B2688956BD959F933F8'),
  token('Tron', 'USDT', 6, 'TR7NHqjeKQxGTCi8q8ZY4pL8otSzgjLj6t'),
  token('Tron', 'USDC', 6, 'TEkxiTehnzSmSe2XqrBj4w32RUN966rdz8'),
];

const testTokens: readonly KnownToken[] = [
  token('Ethereum', 'USDT', 6, '0xCC1f3B86887F761f9db9d286B5B1de2e3AA5f494'),
  token('Ethereum', 'USDC', 6, '0x8D4b3066bD16898c354C386861C067E1c07aacD9'),
  token('Binance', 'USDT', 18, '0x7FA4af74233b86454A3A0aA08D6DB518Ee55FECe'),
  token('Binance', 'USDC', 18, '0x31660A26A0C4Bb7D71251981446506aA9fD1CE32'),
  token('Tron', 'USDT', 6, 'TXozF9PxX77LTSYCu4GmPzDB2QJ9RuUs92'),
];

/** Tokens that the app knows by their contracts, with their true symbols and decimals. */
const knownTokens = [...publicTokens, ...testTokens];

export function knownTokensOf(chain: string, network: ChainNetwork): readonly KnownToken[] {
  return (network === 'pub' ? publicTokens : testTokens).filter((token) => token.chain === chain);
}

/** @param contract in the form that users see; on EVM chains, upper and lower case don't matter */
export function knownToken(chain: string, contract: string): KnownToken | undefined {
  return knownTokens.find(
    (token) => token.chain === chain && isSameContract(chain, token.contract, contract),
  );
}

/** Whether two contracts are the same; both in the form that users see. */
export function isSameContract(chain: string, one = '', other = ''): boolean {
  return isEvmChain(chain) ? one.toLowerCase() === other.toLowerCase() : one === other;
}

/** The known contracts on Tron or, for an EVM chain, those on all EVM chains. Nobody has keys for them. */
export const knownContracts = (chain: string): string[] =>
  knownTokens
    .filter((token) => isEvmChain(token.chain) === isEvmChain(chain))
    .map(({ contract }) => contract);

/** Whether a known token, or the main asset of a public network, has this name. */
export const isKnownSymbol = (symbol: string | undefined): boolean =>
  [...Object.values(chainTable), ...knownTokens].some((entry) => entry.symbol === symbol);

/** Whether this is a known token that is called by its own name, in upper or lower case. */
export const isNamedTruly = (chain: string, contract: string, name: string): boolean =>
  knownToken(chain, contract)?.symbol === name.toUpperCase();

/**
 * Returns the name of the asset for which users could mistake an unknown token: its chain's main asset or a known token
 * there. Otherwise, returns the token's normalised name if it has characters beyond ASCII, and letters of the Latin
 * alphabet or of a similar one, such as Cyrillic.
 */
export function namesakeOf(chain: string, contract: string, name: string): string | undefined {
  if (knownToken(chain, contract)) return undefined;
  const named = [rowOf(chain), ...knownTokens.filter((token) => token.chain === chain)];
  const namesake = named.find((entry) => entry && looksOf(entry.symbol) === looksOf(name))?.symbol;
  const shown = name.normalize('NFKC').trim();
  return namesake ?? (LATIN_LOOK.test(shown) && /[^ -~]/.test(shown) ? shown : undefined);
}

/**
 * Letters of alphabets with upper and lower case, such as Greek and Cyrillic, and of Lisu, which look like capitals. Also
 * letters in dark circles and squares.
 */
const LATIN_LOOK = /[\p{Uppercase}\p{Lowercase}\p{Script=Lisu}]/u;

/** The letters and digits of a name, with one sign for some that look alike, such as 0 and O. */
const looksOf = (name: string): string =>
  name
    .normalize('NFKD')
    .toUpperCase()
    .replace(/[^\p{L}\p{N}]/gu, '')
    .replace(/0/g, 'O')
    .replace(/[1L]/g, 'I')
    .replace(/5/g, 'S')
    .replace(/8/g, 'B');

const MOST_DECIMALS = 36;

/** Whether the value is a valid number of decimals. Some servers send it as a text. */
export function isTokenDecimals(value: unknown): boolean {
  return /^\d{1,2}$/.test(String(value)) && Number(value) <= MOST_DECIMALS;
}

/**
 * Whether a number is short enough to be stored. One with millions of digits would block every later start of the app,
 * and no chain has such balances.
 */
export const isPossibleFigure = (value: unknown): boolean => String(value).length <= 80;

/** Limits decimals from servers, and stored ones, which may be unchecked: a huge number would freeze the app. */
export function clampDecimals(decimals: unknown): number {
  return clamp(Math.trunc(Number(decimals)) || 0, 0, MOST_DECIMALS);
}
