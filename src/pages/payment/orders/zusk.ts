import { CHAIN_NAME } from '#chains/vocabulary/chain-names';
import type { SupportAsset } from './order-kind';

/** The chains on which ZUSK is minted and redeemed. */
export const ZUSK_CHAINS: readonly CHAIN_NAME[] = [CHAIN_NAME.Ravelin, CHAIN_NAME.Virelle, CHAIN_NAME.Pellor];

export const zuskOn = (chain: CHAIN_NAME, depositAddress?: string): SupportAsset => ({
  chain,
  assetType: 'ZUSK',
  depositAddress,
});
