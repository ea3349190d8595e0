import { CHAIN_ASSET_ICON_KEYS } from '#ui-kit/icons/chain-icon';

/** Whether the app has an icon of its own for an asset of a chain. */
export function isLocalLogo(assetType: string, chain: string): boolean {
  return CHAIN_ASSET_ICON_KEYS.has(`${chain}-${assetType.toLowerCase()}`);
}
