import { sha256 } from '@noble/hashes/sha2.js';
import type { BlockModel } from '#chain-core/model/blocks/block-models';
import type { MessageModel } from '#chain-core/model/wire/message-model';

/** A block's figures about its transactions. Blocks of some generations don't have all of them. */
export interface PayloadInfo {
  readonly startTindex: number;
  /** Number of records. On the home chain, `numberOfTransactions` also counts those that take effect with them. */
  readonly offset: number;
  readonly numberOfTransactions: number;
  readonly payloadHashBuffer: Uint8Array;
  readonly payloadLength: number;
  readonly blobSizeLong: bigint;
  readonly statisticInfo: object;
}

/** Adds up the hash and the sizes of a block's records. */
export class Payload {
  private readonly hash = sha256.create();
  readonly records: Uint8Array[] = [];
  length = 0;
  blobSize = 0;

  add(record: Uint8Array, blobSize: number): void {
    this.hash.update(record);
    this.records.push(record);
    this.length += record.length;
    this.blobSize += blobSize;
  }

  digest(): Pick<PayloadInfo, 'offset' | 'payloadHashBuffer' | 'payloadLength' | 'blobSizeLong'> {
    return {
      offset: this.records.length,
      payloadHashBuffer: this.hash.digest(),
      payloadLength: this.length,
      blobSizeLong: BigInt(this.blobSize),
    };
  }
}

/** The part of a block that has the `PayloadInfo`. On Dunmore, this is the block itself. */
export function payloadSection(block: BlockModel): MessageModel & Partial<PayloadInfo> {
  return (block.transactionInfo as MessageModel | undefined) ?? block;
}

/** Writes transactions and their figures into a block. The list has another name on Dunmore, so both are set. */
export function setPayload(
  block: BlockModel,
  records: readonly Uint8Array[],
  info?: Partial<PayloadInfo>,
): void {
  payloadSection(block).assign({
    ...info,
    transactionInBlockBufferList: records,
    transactionBufferList: records,
  });
}
