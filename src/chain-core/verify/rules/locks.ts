import { PARENT_ASSET_TYPE } from '#chain-core/model/transactions/asset-models';

interface Claimed {
  readonly parentAssetType: PARENT_ASSET_TYPE;
  readonly assetType: string;
  readonly taxInformation?: { readonly taxCollector: string };
}

/**
 * Locks on a DApp id, location name or entity, and on the account that gets its tax. Returns none for amounts and
 * certificates.
 */
export function claimed({ parentAssetType, assetType, taxInformation }: Claimed): (string | undefined)[] {
  const { DAPP, LOCATION_NAME, ENTITY } = PARENT_ASSET_TYPE;
  const isClaimed = [DAPP, LOCATION_NAME, ENTITY].includes(parentAssetType);
  return isClaimed ? [assetType, taxInformation?.taxCollector] : [];
}
