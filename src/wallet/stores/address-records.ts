import { clampDecimals } from '#chains/vocabulary/known-tokens';
import type { Table } from './database';
import type { RecordProtection } from './protected-records';
import type {
  AddressKey,
  ChainAddressAsset,
  ChainAddressInfo,
  PublicAddressInfo,
  SentPayment,
} from './wallet-records';

/** The addresses of a wallet store, with their keys and assets. */
export class AddressRecords<Info extends ChainAddressInfo> {
  constructor(
    private readonly table: Table<Info>,
    private readonly protection: RecordProtection,
    /** Resolves after the upgrade of the store's tables. Everything but a deletion waits for it. */
    private readonly upgraded = Promise.resolve(),
  ) {}

  /** Stores an address. Replaces an existing record, but never its private key. */
  readonly saveChainAddressInfo = async (addressKey: AddressKey, info: Info): Promise<true> => {
    const record = await this.protect(info);
    await this.table.update(addressKey, (stored) => ({
      ...record,
      privateKey: stored?.privateKey || record.privateKey,
    }));
    return true;
  };

  /**
   * Changes only these fields, in one step, so that other changes to the record are kept. An existing private key is
   * never overwritten.
   */
  readonly updateChainAddressInfo = async (addressKey: AddressKey, fields: Partial<Info>): Promise<true> => {
    const changed = await this.protect(fields);
    return this.change(addressKey, (stored) => ({
      ...stored,
      ...changed,
      privateKey: stored.privateKey || (changed.privateKey ?? ''),
    }));
  };

  /** Merges assets by their type. A stored asset only takes the new amount and logo; a new asset is appended. */
  readonly updateChainAddressAssetsInfo = (
    addressKey: AddressKey,
    assets: readonly ChainAddressAsset[],
    options: { delAssets?: readonly Pick<ChainAddressAsset, 'assetType'>[]; isCustomAssets?: boolean } = {},
  ): Promise<true> => {
    const { delAssets = [], isCustomAssets } = options;
    return this.change(addressKey, (stored) => {
      const merged = new Map(stored.assets.map((asset) => [asset.assetType, asset]));
      for (const asset of assets) {
        const { amount, logoUrl } = asset;
        const known = merged.get(asset.assetType);
        merged.set(asset.assetType, known ? { ...known, amount, logoUrl } : asset);
      }
      for (const { assetType } of delAssets) merged.delete(assetType);
      return {
        ...stored,
        assets: [...merged.values()],
        isCustomAssets: isCustomAssets || stored.isCustomAssets,
      };
    });
  };

  /** Changes the list of sent payments in one step: another window may pay at the same moment. */
  readonly updateSentPayments = (
    addressKey: AddressKey,
    change: (known: readonly SentPayment[]) => readonly SentPayment[],
  ): Promise<true> =>
    this.change(addressKey, (stored) => ({
      ...stored,
      sentPayments: change(stored.sentPayments ?? []),
    }));

  readonly deleteChainAddressInfo = (addressKey: AddressKey): Promise<true> => this.table.delete(addressKey);

  readonly getChainAddressInfo = async (addressKey: AddressKey): Promise<Info> =>
    withPossibleDecimals(await this.protection.reveal(await this.read(addressKey)));

  readonly getPublicAddressInfo = async (addressKey: AddressKey): Promise<PublicAddressInfo> => {
    const { mnemonic: _phrase, privateKey: _key, ...info } = await this.read(addressKey);
    return withPossibleDecimals(info);
  };

  readonly getAllChainAddressInfoList = async (): Promise<Info[]> => {
    await this.upgraded;
    return (await this.protection.reveal(await this.table.values())).map(withPossibleDecimals);
  };

  /** Addresses whose private key is lost, but whose phrase is stored. */
  readonly getKeylessAddressInfos = async (): Promise<Info[]> => {
    await this.upgraded;
    const keyless = (await this.table.values()).filter(({ mnemonic, privateKey }) => mnemonic && !privateKey);
    return this.protection.reveal(keyless);
  };

  private async read(addressKey: AddressKey): Promise<Info> {
    await this.upgraded;
    const info = await this.table.get(addressKey);
    if (!info) throw new Error(`addressKey:${addressKey} is not fond.`);
    return info;
  }

  private async protect<T>(record: T): Promise<T> {
    await this.upgraded;
    return this.protection.protect(record);
  }

  private async change(addressKey: AddressKey, change: (stored: Info) => Info): Promise<true> {
    await this.upgraded;
    await this.table.update(addressKey, (stored) => {
      if (!stored) throw new Error(`addressKey:${addressKey} is not fond.`);
      return change(stored);
    });
    return true;
  }
}

function withPossibleDecimals<Info extends PublicAddressInfo>(info: Info): Info {
  const assets = info.assets.map((asset) => ({ ...asset, decimals: clampDecimals(asset.decimals) }));
  return { ...info, assets };
}
