import type { ExternalChainName } from '#chains/vocabulary/chain-names';

/** An asset of an outside chain; the main asset has no contract. */
export interface OutsideAsset {
  readonly symbol: string;
  readonly name: string;
  readonly decimals: number;
  readonly contract: string;
  /** How much the faucet gives to an address, in whole coins. */
  readonly gift: number;
}

/**
 * Stands for accounts with code on EVM chains, such as wallets with several owners: a transfer of coins to them needs
 * more gas.
 */
export const ACCOUNT_WITH_CODE = '0xa61635424e3fCc1e788d9E2c3cde18d28840Ad60';

/** The operator's tag of an outside chain. */
export type OutsideChainName = `${ExternalChainName}`;

/** The assets of each chain, its main asset first. On Tron, contract addresses are in hex form. */
export const outsideAssets: Readonly<Record<OutsideChainName, readonly OutsideAsset[]>> = {
  ETH: [
    { symbol: 'ETH', name: 'Ether', decimals: 18, contract: '', gift: 10 },
    {
      symbol: 'USDT',
      name: 'Tether USD',
      decimals: 6,
      contract: '0xCC1f3B86887F761f9db9d286B5B1de2e3AA5f494',
      gift: 10_000,
    },
    {
      symbol: 'USDC',
      name: 'USD Coin',
      decimals: 6,
      contract: '0x8D4b3066bD16898c354C386861C067E1c07aacD9',
      gift: 10_000,
    },
  ],
  BSC: [
    { symbol: 'BNB', name: 'BNB', decimals: 18, contract: '', gift: 10 },
    {
      symbol: 'USDT',
      name: 'Tether USD',
      decimals: 18,
      contract: '0x7FA4af74233b86454A3A0aA08D6DB518Ee55FECe',
      gift: 10_000,
    },
    {
      symbol: 'USDC',
      name: 'USD Coin',
      decimals: 18,
      contract: '0x31660A26A0C4Bb7D71251981446506aA9fD1CE32',
      gift: 10_000,
    },
  ],
  TRON: [
    { symbol: 'TRX', name: 'Tronix', decimals: 6, contract: '', gift: 10_000 },
    {
      symbol: 'USDT',
      name: 'Tether USD',
      decimals: 6,
      contract: '41ef945fdd72d81a534086d2a112aed067ed64a762',
      gift: 10_000,
    },
  ],
};
