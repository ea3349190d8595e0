import type {
  AssetPrealnumModel,
  TransactionInBlock,
} from '#chain-core/model/transactions/transaction-in-block';
import type { JsonOf } from '#chain-core/model/wire/message-model';
import type { QueneEventEmitter } from '#toolkit/emitters';

/** What a host answers while a block is made. When the block is replayed, the answers must be those that it carries. */
export interface BlockEmitterHooks {
  /** The name under which the block's statistics are kept. */
  readonly taskname?: string;
  /** The reward, where it does not follow from the height alone. */
  blockRewardsGetter?(height: number): string;
  /** A lower limit for the block's blobs than the chain's. */
  customMaxBlobSizeGetter?(): number;
  /** The place of the transaction in the chain. */
  tIndexGetter?(record: TransactionInBlock): number;
  /** The place of the next transaction, for a block without any. */
  startTindexGetter?(): number;
  /** What the sender has left once the transaction is applied. */
  assetPrealnumGetter?(record: TransactionInBlock): JsonOf<AssetPrealnumModel>;
}

/**
 * Tells the host what happens to a block and to its transactions, and waits for him. Between "beginDealTransaction" and
 * "endDealTransaction" come a transaction's own events. If "error" comes in place of the end, the host takes back what
 * they changed, and answers with `continue` to leave the transaction out.
 */
export type BlockEmitter = Pick<QueneEventEmitter, 'emit' | 'has'> & BlockEmitterHooks;

type Stage = 'beforeGenerateBlock' | 'beforeSignatureBlock' | 'generatedBlock';

/** A listener to the stages of a block can not stop it: what goes wrong there comes back as "blockError". */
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
