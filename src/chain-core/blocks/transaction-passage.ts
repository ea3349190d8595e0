import type { TransactionGetterHelper } from '#chain-core/host/host-modules';
import { StatisticsHelper } from '#chain-core/host/statistics-helper';
import type { BlockModel } from '#chain-core/model/blocks/block-models';
import type { ChainConfig } from '#chain-core/model/config/chain-config';
import { ensure, refusal } from '#chain-core/model/errors/refusals';
import type { Transaction } from '#chain-core/model/transactions/transaction';
import { tIndexOf, type TransactionInBlock } from '#chain-core/model/transactions/transaction-in-block';
import { TransactionCore } from '#chain-core/transactions/transaction-core';
import { TransactionLogicVerifierCore } from '#chain-core/verify/transaction-logic-verifier-core';
import type { ChainListener } from '#toolkit/emitters';
import { Injectable } from '#toolkit/module-store';
import { CommonBlockVerify } from './block-checks';
import type { BlockEmitter } from './block-emitter';
import { BlockUtils } from './applied-transactions';
import { Payload, type PayloadInfo } from './payload';

export type TransactionSequence = AsyncIterable<TransactionInBlock> | Iterable<TransactionInBlock>;

export interface Passage {
  readonly block: BlockModel;
  readonly emitter?: BlockEmitter;
  readonly transactionGetter?: TransactionGetterHelper;
  /** The name under which hosts can find the statistics while they grow. */
  readonly taskname: string;
  /** Called before the transaction is applied. */
  prepare(record: TransactionInBlock): void;
  /** Called after the transaction is applied. Returns the record's bytes. */
  finish(record: TransactionInBlock, payload: Payload): Promise<Uint8Array>;
  /** The next transaction's index, for a block without transactions. */
  nextPlace(): number;
  /** Returns true to leave the transaction out and go on. */
  skip?(error: unknown, record: TransactionInBlock): Promise<boolean>;
}

/** Checks and applies a block's transactions, in the same way for a new block and for a replay. */
@Injectable('transactionPassage', {
  dependencies: [
    'config',
    TransactionCore,
    TransactionLogicVerifierCore,
    CommonBlockVerify,
    BlockUtils,
    StatisticsHelper,
  ],
})
export class TransactionPassage {
  constructor(
    private readonly config: ChainConfig,
    private readonly transactionCore: TransactionCore,
    private readonly verifiers: TransactionLogicVerifierCore,
    private readonly commonBlockVerify: CommonBlockVerify,
    private readonly blockUtils: BlockUtils,
    private readonly statisticsHelper: StatisticsHelper,
  ) {}

  async run(
    transactions: TransactionSequence,
    passage: Passage,
  ): Promise<PayloadInfo & Pick<Payload, 'records'>> {
    const { block, taskname } = passage;
    const holder = block.generatorPublicKey;
    const statistics = this.statisticsHelper.forceGetStatisticsInfoByBlock(taskname, holder);
    const counter = new PassedEvents();
    this.statisticsHelper.bindApplyTransactionEventEmiter(counter, statistics);
    const payload = new Payload();
    const seen = new Set<string>();
    let startTindex: number | undefined;
    try {
      for await (const record of transactions) {
        try {
          const events = await this.pass(record, passage, payload, seen);
          for (const [event, argument] of events) counter.emit(event, argument);
          startTindex ??= tIndexOf(record);
        } catch (error) {
          if (!(await passage.skip?.(error, record))) throw error;
        }
      }
      const statisticInfo = statistics.toModel() as { readonly numberOfTransactions?: number };
      return {
        ...payload.digest(),
        startTindex: startTindex ?? passage.nextPlace(),
        // On the home chain, transactions that take effect with others count, too.
        numberOfTransactions: statisticInfo.numberOfTransactions ?? payload.records.length,
        statisticInfo,
        records: payload.records,
      };
    } finally {
      statistics.unref(holder);
    }
  }

  /**
   * Checks and applies one transaction. It counts in payload and statistics only after everything has succeeded: the
   * caller then adds the returned events.
   */
  private async pass(
    record: TransactionInBlock,
    { block, emitter, transactionGetter, prepare, finish }: Passage,
    payload: Payload,
    seen: Set<string>,
  ): Promise<[event: string, argument: object][]> {
    prepare(record);
    const { transaction } = record;
    const { signature } = transaction;
    ensure(!seen.has(signature), 'SHOULD_NOT_DUPLICATE', {
      prop: `transaction with signature ${signature}`,
      target: `block with height ${block.height}`,
    });
    await this.admit(transaction, block.height, block.timestamp);
    await this.checkWork(transaction, block.height);

    const events: [string, object][] = [];
    const recorder = {
      emit(event: string, argument: object) {
        events.push([event, argument]);
        return emitter?.emit(event, argument);
      },
    };
    const type = this.transactionCore.getTransactionFactoryFromType(transaction.type);
    if (emitter) await type.beginDealTransaction(transaction, emitter);
    await this.blockUtils.applyTransaction(recorder, transactionGetter, transaction);
    const bytes = await finish(record, payload);
    if (emitter) await type.endDealTransaction(record, emitter);
    payload.add(bytes, transaction.getBlobSize());
    seen.add(signature);
    return events;
  }

  /**
   * Checks a transaction for a block of this height, but not its proof of work. Nodes also run these checks before they
   * queue a transaction, because they judge later transactions on top of its changes.
   */
  async admit(transaction: Transaction, height: number, blockTime?: number): Promise<void> {
    const { type } = transaction;
    this.checkIsAllowed(type);
    await this.transactionCore.getTransactionFactoryFromType(type).verify(transaction);
    if (height > 1) await this.verifiers.judge(transaction, height, blockTime);
  }

  /**
   * On chains with delegates, all but very rich senders owe a proof of work for their second and later transactions in a
   * block, except in the chain's first blocks. So a transaction without one may pass in a later block.
   */
  async checkWork(transaction: Transaction, height: number): Promise<void> {
    const { verifiers, config } = this;
    if (!config.generation.delegates || height <= Math.max(1, config.tpowOfWorkExemptionBlocks)) return;
    const sender = await verifiers.host.accounts.getAccountInfo(transaction.senderId, height);
    const verifier = verifiers.getTransactionLogicVerifierFromType(transaction.type);
    await verifier.checkTransactionPowOfWork(transaction, height, sender?.equityInfo?.equity ?? 0);
  }

  /** Refuses types that the host doesn't allow. Some hosts only want a warning. */
  private checkIsAllowed(type: string): void {
    if (this.commonBlockVerify.canInsertTransaction(type)) return;
    const { transactionHelper } = this.transactionCore;
    const disabled = refusal('DISABLED_INSERT_TRANSACTION', {
      trsName: transactionHelper.keyOf(type) ?? type,
    });
    if (transactionHelper.abortForbiddenTransaction) throw disabled;
    console.warn(disabled.message);
  }
}

/** Passes a transaction's events on to the statistics, which have at most one listener for each event. */
class PassedEvents {
  private readonly listeners = new Map<string, ChainListener<unknown>>();

  on(event: string, listener: ChainListener<unknown>): void {
    this.listeners.set(event, listener);
  }

  emit(event: string, argument: object): void {
    this.listeners.get(event)?.(argument, nothing);
  }
}

function nothing(): void {}
