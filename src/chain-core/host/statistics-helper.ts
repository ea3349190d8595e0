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

/** The events that count, in the order in which they are listened to. */
const movements: Readonly<Record<string, Movement>> = {
  fee: 'fee',
  feeFromUnfrozen: 'fee',
  asset: 'debit',
  frozenAsset: 'debit',
  unfrozenAsset: 'always',
  issueAsset: 'always',
};

const bound = new EasyWeakMap((_: object) => new Set<BlockStatisticsInfo>());

/** Keeps the statistics of the blocks that are being made or checked, by a key that each of them has. */
@Injectable('statisticsHelper', { dependencies: ['config'] })
export class StatisticsHelper {
  private readonly statistics = new Map<unknown, BlockStatisticsInfo>();

  constructor(private readonly config: ChainConfig) {}

  /**
   * @param reason keeps the statistics alive until `unref` is called with it.
   * @param source what they go on from; they write their result into it.
   * @param config in place of the chain's own, for these statistics alone.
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

  /** The chain's own, unless statistics that are kept now have another one. */
  getConfig(): ChainConfig {
    const configs = Array.from(this.statistics.values(), ({ config }) => config);
    return configs.find((config) => config !== this.config) ?? this.config;
  }

  /** From now on, the statistics count what is applied with the emitter. True when that is new. */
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
