import { statisticInfoModels } from '#chain-core/model/blocks/statistics';
import type { ChainConfig } from '#chain-core/model/config/chain-config';
import { baseTypeOf } from '#chain-core/model/transactions/transaction';
import type { ApplyTransactionEvent } from '#chain-core/transactions/types/apply-events';
import { EasyWeakMap } from '#toolkit/collections';
import type { QueneEventEmitter } from '#toolkit/emitters';
import { Injectable } from '#toolkit/module-store';
import {
  ChainStatisticsInfo,
  DunmoreStatisticsInfo,
  type BlockStatisticsInfo,
  type Movement,
} from './block-statistics';

/** The events whose amounts the statistics add up, and which of these amounts count as moved. */
const movements: Readonly<Record<string, Movement>> = {
  fee: 'fee',
  feeFromUnfrozen: 'fee',
  asset: 'debit',
  frozenAsset: 'debit',
  unfrozenAsset: 'always',
  issueAsset: 'always',
};

const bound = new EasyWeakMap((_: object) => new Set<BlockStatisticsInfo>());

/** Keeps the statistics of the blocks that are being made or checked. Any value can be a block's key. */
@Injectable('statisticsHelper', { dependencies: ['config'] })
export class StatisticsHelper {
  private readonly statistics = new Map<unknown, BlockStatisticsInfo>();

  constructor(private readonly config: ChainConfig) {}

  /**
   * Returns the block's statistics, or creates them. `source` and `config` only have an effect if it creates them.
   * @param reason keeps the statistics alive until `unref` is called with it.
   * @param source statistics to continue, into which the result is written.
   * @param config replaces the chain's own configuration, only for these statistics.
   */
  forceGetStatisticsInfoByBlock(
    key: unknown,
    reason: unknown,
    source?: object,
    config: ChainConfig = this.config,
  ): BlockStatisticsInfo {
    let info = this.statistics.get(key);
    if (!info) {
      const model = source ?? new statisticInfoModels[this.config.generation.name]();
      const Info = this.config.generation.name === 'dunmore' ? DunmoreStatisticsInfo : ChainStatisticsInfo;
      info = new Info(model as never, config);
      this.statistics.set(key, info);
      info.on('destroy', () => this.statistics.delete(key));
    }
    info.ref(reason);
    return info;
  }

  getStatisticsInfoByBlock(key: unknown): BlockStatisticsInfo | undefined {
    return this.statistics.get(key);
  }

  /** Returns the configuration of the current statistics, if one differs from the chain's own. */
  getConfig(): ChainConfig {
    const configs = Array.from(this.statistics.values(), ({ config }) => config);
    return configs.find((config) => config !== this.config) ?? this.config;
  }

  /** Makes the statistics count the events of the emitter. Returns undefined if they already do. */
  bindApplyTransactionEventEmiter(
    emitter: Pick<QueneEventEmitter, 'on'>,
    info: BlockStatisticsInfo,
  ): true | undefined {
    const known = bound.forceGet(emitter);
    if (known.has(info)) return undefined;
    known.add(info);
    for (const [event, movement] of Object.entries(movements)) {
      const count = (payload: unknown, next: () => unknown): unknown => {
        info.addAmount(payload as ApplyTransactionEvent, movement);
        return next();
      };
      emitter.on(event, count, { taskname: `applyTransaction/blockStatistic/${event}` });
    }
    if (!this.config.generation.countsTypes) return true;
    emitter.on('count', (payload, next) => {
      const { numberOfTransactions } = info as ChainStatisticsInfo;
      const baseType = baseTypeOf((payload as ApplyTransactionEvent).transaction.type);
      numberOfTransactions[baseType] = (numberOfTransactions[baseType] ?? 0) + 1;
      return next();
    });
    return true;
  }
}
