/**
 * Identifies an asset of a chain. `getAssetInfo` returns the same object as long as somebody uses it, so it can be a
 * key in maps.
 */
export interface ChainAssetInfo {
  readonly magic: string;
  readonly assetType: string;
  /** Only the home chain identifies assets by the name of their chain, too. */
  readonly chainName?: string;
}

type AssetNames = [magic: string, assetType: string] | [chainName: string, magic: string, assetType: string];

/** Weak references, because strangers can name any number of assets: unused objects are garbage-collected. */
const infos = new Map<string, WeakRef<ChainAssetInfo>>();
const abandoned = new FinalizationRegistry<string>((key) => {
  if (!infos.get(key)?.deref()) infos.delete(key);
});

export const chainAssetInfoHelper = {
  getAssetInfo(...names: AssetNames): ChainAssetInfo {
    // JSON keeps the names apart, whatever characters they contain.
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
