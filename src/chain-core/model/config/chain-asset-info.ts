import { EasyMap } from '#toolkit/collections';

/** Names an asset of a chain. There is one record for each, so it can be a key in maps. */
export interface ChainAssetInfo {
  readonly magic: string;
  readonly assetType: string;
  /** Where the asset was asked for with the name of its chain, as the home-chain generation does. */
  readonly chainName?: string;
}

type AssetNames = [magic: string, assetType: string] | [chainName: string, magic: string, assetType: string];

export const chainAssetInfoHelper = {
  getAssetInfo: (...names: AssetNames): ChainAssetInfo => infos.forceGet(names),
};

/** Keyed by JSON, because a name from outside may hold any character that could separate two names. */
const infos = new EasyMap<string, ChainAssetInfo, AssetNames>(
  (names) => {
    const [assetType, magic, chainName] = names.toReversed();
    return Object.freeze(chainName === undefined ? { magic, assetType } : { chainName, magic, assetType });
  },
  [],
  JSON.stringify,
);
