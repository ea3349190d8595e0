import { clamp } from '#toolkit/clamp';
import { isEvmChain, type CHAIN_NAME } from './chain-names';
import { chainTable, type ChainNetwork } from './chain-table';

export interface KnownToken {
  readonly chain: CHAIN_NAME;
  readonly symbol: string;
  readonly decimals: number;
  /** As people see it. */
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
  token('Binance', 'USDT', 18, '0x55d398326f99059fF775485246999027B3197955'),
  token('Binance', 'USDC', 18, '0x8AC76a51cc950d9822D68b83fE1Ad97B32Cd580d'),
  token('Binance', 'BUSD', 18, '0xe9e7CEA3DedcA5984780Bafc599bD69ADd087D56'),
  token('Binance', 'LINK', 18, '0xF8A0BF9cF54Bb92F17374d9e9A321E6a111a51bD'),
  token('Binance', 'FIL', 18, '0x0D8Ce2A99Bb6e3B7Db580eD848240e4a0F9aE153'),
  token('Tron', 'USDT', 6, 'TR7NHqjeKQxGTCi8q8ZY4pL8otSzgjLj6t'),
  token('Tron', 'USDC', 6, 'TEkxiTehnzSmSe2XqrBj4w32RUN966rdz8'),
];

/** On the operator's test networks. */
const testTokens: readonly KnownToken[] = [
  token('Ethereum', 'USDT', 6, '0xCC1f3B86887F761f9db9d286B5B1de2e3AA5f494'),
  token('Ethereum', 'USDC', 6, '0x8D4b3066bD16898c354C386861C067E1c07aacD9'),
  token('Binance', 'USDT', 18, '0x7FA4af74233b86454A3A0aA08D6DB518Ee55FECe'),
  token('Binance', 'USDC', 18, '0x31660A26A0C4Bb7D71251981446506aA9fD1CE32'),
  token('Tron', 'USDT', 6, 'TXozF9PxX77LTSYCu4GmPzDB2QJ9RuUs92'),
];

/** Tokens that the app knows by their contracts: whatever a server says, these are their symbols and decimals. */
const knownTokens = [...publicTokens, ...testTokens];

/** Those that an address on the chain may hold. */
export function knownTokensOf(chain: string, network: ChainNetwork): readonly KnownToken[] {
  return (network === 'pub' ? publicTokens : testTokens).filter((token) => token.chain === chain);
}

/** @param contract as people see it; on Ethereum's family in any case of its letters */
export function knownToken(chain: string, contract: string): KnownToken | undefined {
  return knownTokens.find(
    (token) => token.chain === chain && isSameContract(chain, token.contract, contract),
  );
}

/** For contracts as people see them. */
export function isSameContract(chain: string, one = '', other = ''): boolean {
  return isEvmChain(chain) ? one.toLowerCase() === other.toLowerCase() : one === other;
}

/** The contracts of a chain's family: nobody has a key of their addresses on any of its chains. */
export const knownContracts = (chain: string): string[] =>
  knownTokens
    .filter((token) => isEvmChain(token.chain) === isEvmChain(chain))
    .map(({ contract }) => contract);

/** Whether a chain's main asset or a known token is called so. */
export const isKnownSymbol = (symbol: string | undefined): boolean =>
  [...Object.values(chainTable), ...knownTokens].some((entry) => entry.symbol === symbol);

/**
 * Whether the token of a contract may be called so: a known one has its own name, and no other bears it, or a name that
 * only looks like it.
 */
export function isNamedTruly(chain: string, contract: string, name: string): boolean {
  const symbol = name.toUpperCase();
  const known = knownToken(chain, contract);
  return known ? known.symbol === symbol : !isKnownSymbol(symbol) && /^[\w.$-]+$/.test(symbol);
}

const MOST_DECIMALS = 36;

/** Texts are taken as well: some servers answer so. */
export function isTokenDecimals(value: unknown): boolean {
  return /^\d{1,2}$/.test(String(value)) && Number(value) <= MOST_DECIMALS;
}

/** Stored, a figure of millions of digits would hold up every later start. No chain can count so far. */
export const isPossibleFigure = (value: unknown): boolean => String(value).length <= 80;

/** For stored decimals, which an earlier release took unseen: a figure out of all proportion would freeze the app. */
export function clampDecimals(decimals: unknown): number {
  return clamp(Math.trunc(Number(decimals)) || 0, 0, MOST_DECIMALS);
}
