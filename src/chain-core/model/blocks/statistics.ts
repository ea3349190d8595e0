import { setEntry, TypedMap } from '#toolkit/collections';
import { cacheGetter } from '#toolkit/members';
import { STATISTIC_COUNTERS, STATISTIC_INFO, TYPE_STATISTIC } from '../field-numbers';
import type { PerGeneration } from '../generation';
import { map, message, text, uint32 } from '../wire/fields';
import { defineModel } from '../wire/message-model';

// A block's changes, counted per chain, asset and transaction type. Amounts are decimal texts.

export class StatisticCountersModel extends defineModel('StatisticCountersModel', {
  changeAmount: text(STATISTIC_COUNTERS.changeAmount),
  changeCount: uint32(STATISTIC_COUNTERS.changeCount),
  /** The part of `changeAmount` that counts as moved, such as fees and debits. */
  moveAmount: text(STATISTIC_COUNTERS.moveAmount),
  transactionCount: uint32(STATISTIC_COUNTERS.transactionCount),
}) {
  format(): this {
    return this;
  }
}

const perType = {
  typeStatisticHashMap: map(message(TYPE_STATISTIC.typeStatisticHashMap, StatisticCountersModel)),
  total: message(TYPE_STATISTIC.total, StatisticCountersModel),
};

/** The counts of one asset, by the codes of the transaction types. */
export class TypeStatisticModel extends defineModel('TypeStatisticModel', perType) {
  @cacheGetter
  get typeStatisticMap() {
    return new TypedMap(this.typeStatisticHashMap);
  }

  format(): this {
    return formatEntries(this, this.typeStatisticHashMap, this.typeStatisticMap);
  }

  override assign(record: Readonly<Record<string, unknown>>): void {
    super.assign(record);
    this.total ??= new StatisticCountersModel();
  }
}

/** The counts of one chain's assets, by asset type. */
export class AssetTypeTypeStatisticModel extends defineModel('AssetTypeTypeStatisticModel', {
  assetTypeTypeStatisticHashMap: map(message(1, TypeStatisticModel)),
}) {
  @cacheGetter
  get assetTypeTypeStatisticMap() {
    return new TypedMap(this.assetTypeTypeStatisticHashMap);
  }

  format(): this {
    return formatEntries(this, this.assetTypeTypeStatisticHashMap, this.assetTypeTypeStatisticMap);
  }
}

const totals = {
  totalFee: text(STATISTIC_INFO.totalFee),
  totalAsset: text(STATISTIC_INFO.totalAsset),
  totalChainAsset: text(STATISTIC_INFO.totalChainAsset),
  totalAccount: uint32(STATISTIC_INFO.totalAccount),
};

const perChain = {
  magicAssetTypeTypeStatisticHashMap: map(
    message(STATISTIC_INFO.magicAssetTypeTypeStatisticHashMap, AssetTypeTypeStatisticModel),
  ),
};

export class StatisticInfoModel extends defineModel('StatisticInfoModel', { ...totals, ...perChain }) {
  /** Has the statistics of each chain, by magic. */
  @cacheGetter
  get magicAssetTypeTypeStatisticMap() {
    return new TypedMap(this.magicAssetTypeTypeStatisticHashMap);
  }

  /** Copies the values of the map views, at any depth, into the fields that are written. */
  format(): this {
    return formatEntries(this, this.magicAssetTypeTypeStatisticHashMap, this.magicAssetTypeTypeStatisticMap);
  }
}

/** The home chain also has the number of transactions of each type, whatever their assets. */
export class HomeChainStatisticInfoModel extends defineModel(
  'StatisticInfoModel',
  {
    ...totals,
    ...perChain,
    numberOfTransactionsHashMap: map(uint32(STATISTIC_INFO.numberOfTransactionsHashMap)),
  },
  StatisticInfoModel,
) {
  @cacheGetter
  get numberOfTransactionsMap() {
    return new TypedMap(this.numberOfTransactionsHashMap);
  }

  get numberOfTransactions(): number {
    return Object.values(this.numberOfTransactionsHashMap).reduce((total, number) => total + number, 0);
  }
}

/** Dunmore numbers the assets of a block in the order in which they first appear. */
export class DunmoreTypeStatisticModel extends defineModel(
  'TypeStatisticModel',
  {
    magic: text(TYPE_STATISTIC.magic),
    assetType: text(TYPE_STATISTIC.assetType),
    index: uint32(TYPE_STATISTIC.index),
    ...perType,
  },
  TypeStatisticModel,
) {}

export class DunmoreStatisticInfoModel extends defineModel('StatisticInfoModel', {
  ...totals,
  assetStatisticHashMap: map(message(STATISTIC_INFO.assetStatisticHashMap, DunmoreTypeStatisticModel)),
}) {
  /** Has the statistics of each asset, by the asset's index. */
  @cacheGetter
  get assetStatisticMap() {
    return new TypedMap(this.assetStatisticHashMap);
  }
}

export const statisticInfoModels = {
  general: StatisticInfoModel,
  homeChain: HomeChainStatisticInfoModel,
  dunmore: DunmoreStatisticInfoModel,
} satisfies PerGeneration<unknown>;

function formatEntries<M, V extends { format(): V }>(
  model: M,
  record: Record<string, V>,
  view: Iterable<[string, V]>,
): M {
  for (const [key, value] of view) setEntry(record, key, value.format());
  return model;
}
