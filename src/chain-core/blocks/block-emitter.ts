import type {
  AssetPrealnumModel,
  TransactionInBlock,
} from '#chain-core/model/transactions/transaction-in-block';
import type { JsonOf } from '#chain-core/model/wire/message-model';
import type { QueneEventEmitter } from '#toolkit/emitters';

/**
 * Values from the host for a block that is being made. At a replay, the transactions' indexes and `assetPrealnum` must
 * be the same as in the block.
 */
export interface BlockEmitterHooks {
  /** The name under which the block's statistics are kept. */
  readonly taskname?: string;
  /**
   * The reward. Called only on the home chain, which needs it for new blocks. Except in the genesis block, other nodes
   * accept only `basicRewards`.
   */
  blockRewardsGetter?(height: number): string;
  /** The host's own limit for the size of the block's blobs, if it is lower than the chain's. */
  customMaxBlobSizeGetter?(): number;
  /** The transaction's index in the chain; on Dunmore, in its block. */
  tIndexGetter?(record: TransactionInBlock): number;
  /** The next transaction's index, for a block without transactions. */
  startTindexGetter?(): number;
  /** The sender's amounts of the main asset after the transaction: the remaining and the frozen one. */
  assetPrealnumGetter?(record: TransactionInBlock): JsonOf<AssetPrealnumModel>;
}

/**
 * Tells the host what happens to a block and its transactions, and waits for the host's listeners, except for
 * "blockError" at a replay. A transaction's own events come between "beginDealTransaction" and "endDealTransaction". If
 * a transaction fails in a new block, "error" follows: the host undoes the transaction's changes, and returns
 * `continue: true` to leave it out.
 */
export type BlockEmitter = Pick<QueneEventEmitter, 'emit' | 'has'> & BlockEmitterHooks;

type Stage = 'beforeGenerateBlock' | 'beforeSignatureBlock' | 'generatedBlock';

/**
 * Announces a stage of a block. If a listener fails, the host gets "blockError", and the block goes on. If the
 * listener for "blockError" fails, too, a new block stops, but a replay may go on.
 */
export async function announce(
  emitter: BlockEmitter | undefined,
  stage: Stage,
  block: object,
  work: 'generateBlock' | 'replayBlock',
): Promise<void> {
  try {
    await emitter?.emit(stage, block);
  } catch (error) {
    const handled = emitter?.emit('blockError', { type: `${work}/${stage}`, error, blockBody: block });
    if (work === 'generateBlock') await handled;
    else void Promise.resolve(handled).catch((failure) => console.error(failure));
  }
}
