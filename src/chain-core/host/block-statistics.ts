/*
 * Adds up amounts, fees and transaction counts while the transactions of a block are applied.
 * `addAmount` takes one event, fetches the asset's total counters and those of the transaction's
 * base type, creating them if needed, and updates both in the same way. The subclasses decide
 * where an asset's statistic is kept and which signatures already count as seen. Counters change
 * directly inside the source model, but the three overall totals live in fields and reach the
 * model only through `toModel`. Users hold the object with `ref` and give it up with `unref`.
 */
import {
  AssetTypeTypeStatisticModel,
  DunmoreTypeStatisticModel,
  StatisticCountersModel,
  TypeStatisticModel,
  type DunmoreStatisticInfoModel,
  type HomeChainStatisticInfoModel,
  type StatisticInfoModel,
} from '#chain-core/model/blocks/statistics';
import type { ChainAssetInfo } from '#chain-core/model/config/chain-asset-info';
import type { ChainConfig } from '#chain-core/model/config/chain-config';
import { ensure } from '#chain-core/model/errors/refusals';
import { baseTypeOf } from '#chain-core/model/transactions/transaction';
import type { ApplyEvents, ApplyTransactionEvent } from '#chain-core/transactions/types/apply-events';
import { EasyWeakMap } from '#toolkit/collections';
import { EventEmitter } from '#toolkit/emitters';

type AmountInfo = ApplyEvents['asset'];

/**
 * Which amounts of an event count as moved: with "always" all, with "debit" only those that leave an account. "fee" is
 * like "always", and also adds to the total of the fees.
 */
export type Movement = 'fee' | 'debit' | 'always';

/** Adds up the changes of one block's transactions. It lives until the last `unref`. */
export abstract class BlockStatisticsInfo extends EventEmitter<{ destroy: [] }> {
  /**
   * Continues from the totals in the source; a missing one becomes 0, as `BigInt(undefined)` would
   * throw. The initialisers depend on the parameter property `source` being assigned before them.
   */
  totalFee = BigInt(this.source.totalFee || 0);
  totalAsset = BigInt(this.source.totalAsset || 0);
  totalChainAsset = BigInt(this.source.totalChainAsset || 0);
  /**
   * Stays fixed, because `addTotalAccount` recomputes the sum each time. With 5 accounts before,
   * the addresses a, b and a again give 6, 7 and 7.
   */
  private readonly accountsBefore = this.source.totalAccount;
  private readonly accounts = new Set<string>();
  private readonly reasons = new Set<unknown>();

  constructor(
    protected readonly source: Pick<
      StatisticInfoModel,
      'totalFee' | 'totalAsset' | 'totalChainAsset' | 'totalAccount'
    >,
    /** Determines the main asset. */
    readonly config: ChainConfig,
  ) {
    super();
  }

  ref(reason: unknown): void {
    this.reasons.add(reason);
  }

  unref(reason: unknown): void {
    // `delete` is false for an unknown reason, so giving up the same reason twice doesn't emit
    // "destroy" twice. Reasons form a set: two `ref` calls with an equal reason are undone by one
    // `unref`.
    if (this.reasons.delete(reason) && this.reasons.size === 0) this.emit('destroy');
  }

  get totalAccount(): number {
    return this.source.totalAccount;
  }

  addTotalAccount(address: string): void {
    this.accounts.add(address);
    this.source.totalAccount = this.accountsBefore + this.accounts.size;
  }

  // Counting

  addAmount({ transaction, applyInfo }: ApplyTransactionEvent, movement: Movement): void {
    // The cast isn't checked: callers must pass only events whose `applyInfo` has the shape of an
    // "asset" event.
    const { address, assetInfo, amount, sourceAmount } = applyInfo as AmountInfo;
    const { signature, type } = transaction;
    const change = BigInt(sourceAmount);
    // The direction comes from the sign of `amount`, the number added from `sourceAmount`. Take
    // "debit" with amounts "-10" and "10", both with a source amount of "10": `changeAmount` grows
    // by 20, `moveAmount` by 10.
    const isMoved = movement !== 'debit' || amount.startsWith('-');
    const { total } = this.initAssetStatistic(assetInfo);
    const counter = this.initTypeStatistic(assetInfo, baseTypeOf(type));
    for (const counters of [total, counter]) {
      counters.changeCount++;
      counters.changeAmount = add(counters.changeAmount, change);
      if (isMoved) counters.moveAmount = add(counters.moveAmount, change);
      const counted = this.countedIn(counters, counters === total);
      // One transaction can cause several events. The amounts above take in each of them, the
      // count below only the first with this signature. `continue` skips just this set of
      // counters, and the other one is still examined.
      if (counted.has(signature)) continue;
      counted.add(signature);
      counters.transactionCount++;
    }
    if (movement === 'fee') this.totalFee += change;
    if (isMoved) this.totalAsset += change;
    // A fee counts here whatever its asset, other movements only in the main asset. A fee of 5
    // thus raises `totalFee`, `totalAsset` and `totalChainAsset` by 5 each.
    if (isMoved && (movement === 'fee' || this.isMainAsset(assetInfo))) this.totalChainAsset += change;
    this.addTotalAccount(address);
  }

  /**
   * The asset type alone doesn't identify an asset; the magic of its chain has to match as well.
   */
  private isMainAsset({ magic, assetType }: ChainAssetInfo): boolean {
    return magic === this.config.magic && assetType === this.config.assetType;
  }

  /** The signatures of the transactions that these counters don't count again. */
  protected abstract countedIn(counters: StatisticCountersModel, isTotal: boolean): Set<string>;

  // Assets

  /** Returns the statistic of the asset, and creates it at the first call. */
  abstract initAssetStatistic(asset: ChainAssetInfo): TypeStatisticModel;

  initTypeStatistic(asset: ChainAssetInfo, baseType: string): StatisticCountersModel {
    const { typeStatisticMap } = this.initAssetStatistic(asset);
    let counters = typeStatisticMap.get(baseType);
    // Stored at once, so that what `addAmount` adds to the returned object ends up in the model.
    if (!counters) typeStatisticMap.set(baseType, (counters = newCounters()));
    return counters;
  }

  /**
   * Reading doesn't add counters for an unknown type: the zeros returned are detached from the
   * model, and changes to them are lost. The asset's statistic, however, is created if it is
   * missing, which uses up an index on Dunmore.
   */
  getTypeStatistic(asset: ChainAssetInfo, baseType: string): StatisticCountersModel {
    return this.initAssetStatistic(asset).typeStatisticMap.get(baseType) ?? newCounters();
  }

  setTypeStatistic(asset: ChainAssetInfo, baseType: string, counters: StatisticCountersModel): void {
    this.initAssetStatistic(asset).typeStatisticMap.set(baseType, counters);
  }

  // The result

  toModel(): object {
    // Totals of 0 are skipped, so a field that the source lacks stays absent. The others are
    // overwritten, not added, so a repeated call does no harm.
    for (const name of ['totalFee', 'totalAsset', 'totalChainAsset'] as const) {
      if (this[name]) this.source[name] = String(this[name]);
    }
    return this.source;
  }
}

/** Counts a transaction only once per block: under the asset of its fee, which every transaction moves first. */
export class ChainStatisticsInfo extends BlockStatisticsInfo {
  /**
   * Both sets span all assets of the block. If a transaction pays its fee in one asset and then
   * moves another, only the first asset's `transactionCount` rises, while the amounts of both do.
   */
  private readonly subIdMap = new Set<string>();
  private readonly typeSubIdMap = new Set<string>();

  constructor(
    protected override readonly source: StatisticInfoModel | HomeChainStatisticInfoModel,
    config: ChainConfig,
  ) {
    super(source, config);
  }

  protected countedIn(_counters: StatisticCountersModel, isTotal: boolean): Set<string> {
    // Two sets are needed because `addAmount` handles the total first. With a single one, the
    // signature would already be marked when the type's turn comes, and no type would count a
    // transaction.
    return isTotal ? this.subIdMap : this.typeSubIdMap;
  }

  /**
   * Creates the entry of an unknown chain even if the caller only wants to read.
   */
  getAssetTypeTypeStatisticMap(magic: string) {
    const { magicAssetTypeTypeStatisticMap: chains } = this.source;
    let chain = chains.get(magic);
    if (!chain) chains.set(magic, (chain = new AssetTypeTypeStatisticModel()));
    return chain.assetTypeTypeStatisticMap;
  }

  initAssetStatistic({ magic, assetType }: ChainAssetInfo): TypeStatisticModel {
    const assets = this.getAssetTypeTypeStatisticMap(magic);
    let statistic = assets.get(assetType);
    if (!statistic) assets.set(assetType, (statistic = new TypeStatisticModel({ total: newCounters() })));
    return statistic;
  }

  /**
   * Creates a missing statistic, unlike the Dunmore method of the same name, which returns
   * undefined.
   */
  getAssetStatistic(asset: ChainAssetInfo): TypeStatisticModel {
    return this.initAssetStatistic(asset);
  }

  setAssetStatistic({ magic, assetType }: ChainAssetInfo, statistic: TypeStatisticModel): void {
    this.getAssetTypeTypeStatisticMap(magic).set(assetType, statistic);
  }

  /** The number of transactions by type, only on the home chain. */
  get numberOfTransactions(): Record<string, number> {
    return (this.source as HomeChainStatisticInfoModel).numberOfTransactionsHashMap;
  }

  override toModel(): StatisticInfoModel {
    // Has to run before `format`, as it writes the totals into the source.
    super.toModel();
    return this.source.format();
  }
}

/** Dunmore numbers the assets of a block, and counts a transaction under each asset that it moves. */
export class DunmoreStatisticsInfo extends BlockStatisticsInfo {
  /**
   * Each counters object has its own set, and the total and each type of each asset are separate
   * objects. A transaction that moves two assets therefore counts once under both.
   */
  private readonly counted = new EasyWeakMap((_: StatisticCountersModel) => new Set<string>());
  /**
   * A second index, by name, over the statistics that the source keeps by number. Both maps hold
   * the same objects, so a new statistic must be entered in both.
   */
  private readonly assets = new Map<string, DunmoreTypeStatisticModel>();

  constructor(
    protected override readonly source: DunmoreStatisticInfoModel,
    config: ChainConfig,
  ) {
    super(source, config);
    // Registers the assets that the source already has, so they are found again and the default
    // index continues after them.
    for (const statistic of Object.values(source.assetStatisticHashMap)) {
      this.assets.set(nameOf(statistic), statistic);
    }
  }

  protected countedIn(counters: StatisticCountersModel): Set<string> {
    return this.counted.forceGet(counters);
  }

  get assetStatisticCount(): number {
    return this.assets.size;
  }

  /**
   * By default the assets are numbered 0, 1, 2 in the order of their first use. A known asset
   * keeps its index, and the one passed is ignored. Indexes given by hand must not leave gaps: if
   * the first asset takes 1, the next default is also 1 and is refused.
   */
  initAssetStatistic(asset: ChainAssetInfo, index = this.assetStatisticCount): DunmoreTypeStatisticModel {
    const known = this.getAssetStatistic(asset);
    if (known) return known;
    ensure(!this.getAssetStatisticByIndex(index), 'ASSETSTATISTIC_INDEX_ALREADY_IN_USE', { index });
    const { magic, assetType } = asset;
    const statistic = new DunmoreTypeStatisticModel({ magic, assetType, index, total: newCounters() });
    // The map's keys are strings, so the index is converted here just as in
    // `getAssetStatisticByIndex`; the number itself would be a different key.
    this.source.assetStatisticMap.set(String(index), statistic);
    this.assets.set(nameOf(asset), statistic);
    return statistic;
  }

  getAssetStatistic(asset: ChainAssetInfo): DunmoreTypeStatisticModel | undefined {
    return this.assets.get(nameOf(asset));
  }

  getAssetStatisticByIndex(index: number): DunmoreTypeStatisticModel | undefined {
    return this.source.assetStatisticMap.get(String(index));
  }

  override toModel(): DunmoreStatisticInfoModel {
    super.toModel();
    return this.source;
  }
}

function nameOf({ magic, assetType }: ChainAssetInfo): string {
  return `${magic}/${assetType}`;
}

function newCounters(): StatisticCountersModel {
  return new StatisticCountersModel({ changeAmount: '0', moveAmount: '0' });
}

/**
 * Amounts are kept as decimal strings and added as bigint, which stays exact at any size. An empty
 * sum counts as 0, so `add('', 3n)` gives "3".
 */
function add(sum: string, amount: bigint): string {
  return String(BigInt(sum || 0) + amount);
}
