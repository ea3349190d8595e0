import { PARENT_ASSET_TYPE } from '#chain-core/model/transactions/asset-models';

interface Claimed {
  readonly parentAssetType: PARENT_ASSET_TYPE;
  readonly assetType: string;
  readonly taxInformation?: { readonly taxCollector: string };
}

/** What changes hands as a whole, and who is paid a tax for it. Amounts and certificates are claimed by nobody. */
export function claimed({ parentAssetType, assetType, taxInformation }: Claimed): (string | undefined)[] {
  const { DAPP, LOCATION_NAME, ENTITY } = PARENT_ASSET_TYPE;
  const isClaimed = [DAPP, LOCATION_NAME, ENTITY].includes(parentAssetType);
  return isClaimed ? [assetType, taxInformation?.taxCollector] : [];
}
