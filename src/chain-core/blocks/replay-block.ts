/*
 * Runs a finished block's transactions again and compares the outcome with what the block states.
 * `replayBlock` first checks the version and the place in the chain, then lets
 * `TransactionPassage` process the transactions, and checks reward, sizes and signature last. The
 * passage returns the encoded records and their figures, which `comparePayload` holds against the
 * block. A mismatch ends the replay with an error, so the later events reach the emitter only if
 * the earlier checks passed.
 */
import { equalBytes } from '@noble/curves/utils.js';
import { bytesToHex } from '@noble/hashes/utils.js';
import type {
  AccountGetterHelper,
  BlockGetterHelper,
  TransactionGetterHelper,
} from '#chain-core/host/host-modules';
import { HostHelpers } from '#chain-core/host/host-helpers';
import type { BlockModel } from '#chain-core/model/blocks/block-models';
import type { ChainConfig } from '#chain-core/model/config/chain-config';
import { ensure } from '#chain-core/model/errors/refusals';
import { tIndexOf } from '#chain-core/model/transactions/transaction-in-block';
import { encodeOnce } from '#chain-core/model/wire/embedded';
import { MessageModel } from '#chain-core/model/wire/message-model';
import { Injectable } from '#toolkit/module-store';
import { CommonBlockVerify } from './block-checks';
import { announce, type BlockEmitter } from './block-emitter';
import { BlockHelper } from './block-helper';
import { ChainComparer, compareField, ensureSame } from './chain-comparer';
import { logStep } from './log';
import { payloadSection, type PayloadInfo } from './payload';
import { TransactionPassage, type TransactionSequence } from './transaction-passage';
import { mismatch, replayWording } from './wordings';

export interface ReplayOptions {
  /**
   * Off unless set.
   */
  readonly verifySignature?: boolean;
  /** Tells the host about a block that doesn't continue the chain. */
  readonly recordForkBlock?: boolean;
  /** Also compares what the block says about the chain's state. */
  readonly verifyAsset?: boolean;
  readonly blockGetterHelper?: BlockGetterHelper;
  readonly transactionGetterHelper?: TransactionGetterHelper;
  readonly accountGetterHelper?: AccountGetterHelper;
}

/** Applies a finished block, and refuses it if the results differ from the figures in the block. */
@Injectable('replayBlockCore', {
  dependencies: ['config', BlockHelper, ChainComparer, CommonBlockVerify, TransactionPassage, HostHelpers],
})
export class ReplayBlockCore {
  /**
   * Reads `config` in a field initializer, so it needs parameter properties to be assigned before
   * the fields, which depends on the compiler's class field settings.
   */
  private readonly wording = replayWording(this.config.generation);

  constructor(
    private readonly config: ChainConfig,
    private readonly blockHelper: BlockHelper,
    private readonly comparer: ChainComparer,
    private readonly commonBlockVerify: CommonBlockVerify,
    private readonly passage: TransactionPassage,
    private readonly hosts: HostHelpers,
  ) {}

  /**
   * Returns the same block object that it was given. The `config` argument affects only the
   * version check; the other steps use the injected one.
   */
  async replayBlock(
    block: BlockModel,
    transactions: TransactionSequence,
    emitter?: BlockEmitter,
    options: ReplayOptions = {},
    config: ChainConfig = this.config,
  ): Promise<BlockModel> {
    logStep('begin replayBlock');
    ensure(transactions, 'PARAM_LOST', { param: 'transactions' });
    logStep('before replayBlock');
    await announce(emitter, 'beforeGenerateBlock', block, 'replayBlock');
    this.blockHelper.verifyBlockVersion(block, config);
    // The genesis block has no predecessor to compare with.
    if (block.height > 1) await this.verifyPlace(block, options);
    const records = await this.insertTransactionsForReplay(block, transactions, emitter, options);
    this.commonBlockVerify.verifyBlockReward(block);
    logStep('before signatureBlock');
    await announce(emitter, 'beforeSignatureBlock', block, 'replayBlock');
    // Needs the encoded records, so it can't run before the replay.
    this.commonBlockVerify.verifyBlockSize(block, records);
    this.commonBlockVerify.verifyBlockBlobSize(block);
    if (options.verifySignature) await this.commonBlockVerify.verifySignature(block);
    logStep('before generatedBlock');
    await announce(emitter, 'generatedBlock', block, 'replayBlock');
    logStep('finish replayBlock');
    return block;
  }

  private async verifyPlace(block: BlockModel, options: ReplayOptions): Promise<void> {
    const previous = await this.blockHelper.forceGetBlockByHeight(block.height - 1);
    // Stays undefined unless forks are to be recorded, so that `comparePrevious` gets no host to
    // tell.
    const fork = options.recordForkBlock
      ? this.hosts.get('blockGetterHelper', options.blockGetterHelper)
      : undefined;
    await this.comparer.comparePrevious(block, previous, this.wording, fork);

    const record = block.roundOfflineGeneratersHashMap ?? {};
    const name = 'roundOfflineGeneratersHashMap';
    // The block holds each window's addresses as one text: `['a', 'b']` must appear as "a,b". A
    // missing window counts as an empty list.
    const compareWindow = (window: number, offline: readonly string[]) =>
      ensureSame((record[window] ?? '') === offline.join(','), mismatch(name, name));
    const slot = await this.comparer.compareGenerator(block, previous, this.wording, compareWindow);
    const offline = slot.roundOfflineGeneratersReadonlyMap;
    if (!offline) return;
    for (const [window, addresses] of offline) compareWindow(window, addresses);
    // The loop sees only the computed windows. If the block lists windows 3 and 4 but only 3 was
    // computed, the sizes 2 and 1 reveal the extra one.
    compareField(`${name} size`, Object.keys(record).length, offline.size);
  }

  /** Returns the records, encoded as the block carries them. */
  async insertTransactionsForReplay(
    block: BlockModel,
    transactions: TransactionSequence,
    emitter?: BlockEmitter,
    { transactionGetterHelper }: ReplayOptions = {},
  ): Promise<Uint8Array[]> {
    const { records, ...info } = await this.passage.run(transactions, {
      block,
      emitter,
      transactionGetter: transactionGetterHelper,
      taskname: emitter?.taskname ?? `core-replay-${block.signature}`,
      prepare(record) {
        compareField('height', record.height, block.height);
        if (emitter?.tIndexGetter) compareField('tIndex', tIndexOf(record), emitter.tIndexGetter(record));
      },
      async finish(record) {
        if (emitter?.assetPrealnumGetter) {
          const expected = emitter.assetPrealnumGetter(record);
          // Compared as JSON, because two separate objects with the same content would never be
          // `===`. The order of the keys matters, too.
          compareField('assetPrealnum', JSON.stringify(record.assetPrealnum), JSON.stringify(expected));
        }
        return encodeOnce(record);
      },
      // The emitter's start index takes precedence over the block's. `??` keeps a 0 from the
      // emitter, where `||` would drop it.
      nextPlace: () => emitter?.startTindexGetter?.() ?? block.startTindex,
    });
    this.comparePayload(block, info, records);
    return records;
  }

  /**
   * Refuses a block whose figures about its transactions differ from the replay's, or that contains other transactions.
   * The block's signature covers these figures, but not the transactions themselves.
   */
  private comparePayload(block: BlockModel, info: PayloadInfo, records: readonly Uint8Array[]): void {
    const section = payloadSection(block);
    // A block may come without its transactions, but not with different ones.
    const held = block.transactionBufferList;
    // The same array needs no comparison of bytes. The lengths of the lists are compared before
    // this runs, so `records[i]` exists.
    const isSame = (record: Uint8Array, i: number) => record === records[i] || equalBytes(record, records[i]);
    const isHeld = held.length === 0 || (held.length === records.length && held.every(isSame));
    ensureSame(isHeld, mismatch('transactions', 'transactions', 'block', 'replay'));
    for (const [name, computed] of Object.entries(info)) {
      // Skips figures that this generation's blocks don't have.
      if (name in section) compareField(name, shown(section[name as keyof PayloadInfo]), shown(computed));
    }
    // `PayloadInfo` has no participation, so it is compared separately, and only in generations
    // with delegates.
    if (!this.config.generation.delegates) return;
    const participation = this.blockHelper.calcParticipationOfBlock(block);
    compareField('blockParticipation', block.blockParticipation, participation);
  }
}

/** The value as text, so that equal contents compare equal. */
function shown(value: unknown): string {
  // Messages are compared by their encoding. Other values become text, so that a number 120 equals
  // a bigint 120n.
  if (value instanceof MessageModel) return bytesToHex(value.getBytes());
  return value instanceof Uint8Array ? bytesToHex(value) : String(value);
}
