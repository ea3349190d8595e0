/** Names an asset of a chain. There is one record for each, so it can be a key in maps. */
export interface ChainAssetInfo {
  readonly magic: string;
  readonly assetType: string;
  /** Only the home-chain generation asks for assets with the name of their chain. */
  readonly chainName?: string;
}

type AssetNames = [magic: string, assetType: string] | [chainName: string, magic: string, assetType: string];

/** Strangers name assets at will, so a record that nobody holds any more is let go. */
const infos = new Map<string, WeakRef<ChainAssetInfo>>();
const abandoned = new FinalizationRegistry<string>((key) => {
  if (!infos.get(key)?.deref()) infos.delete(key);
});

export const chainAssetInfoHelper = {
  getAssetInfo(...names: AssetNames): ChainAssetInfo {
    // A name from outside may hold any character that could separate two names.
    const key = JSON.stringify(names);
    const known = infos.get(key)?.deref();
    if (known) return known;
    const [assetType, magic, chainName] = names.toReversed();
    const info = Object.freeze(
      chainName === undefined ? { magic, assetType } : { chainName, magic, assetType },
    );
    infos.set(key, new WeakRef(info));
    abandoned.register(info, key);
    return info;
  },
};
