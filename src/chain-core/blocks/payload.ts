import { sha256 } from '@noble/hashes/sha2.js';
import type { BlockModel } from '#chain-core/model/blocks/block-models';
import type { MessageModel } from '#chain-core/model/wire/message-model';

/** What a block says of its transactions. The numbers that a generation's blocks do not have are left out there. */
export interface PayloadInfo {
  readonly startTindex: number;
  /** How many records there are; the transactions inside others count as well in `numberOfTransactions`. */
  readonly offset: number;
  readonly numberOfTransactions: number;
  readonly payloadHashBuffer: Uint8Array;
  readonly payloadLength: number;
  readonly blobSizeLong: bigint;
  readonly statisticInfo: object;
}

/** Gathers hash and sizes of the records while they go by. */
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

/** Where it stands in the block. Dunmore's blocks hold it themselves. */
export function payloadSection(block: BlockModel): MessageModel & Partial<PayloadInfo> {
  return (block.transactionInfo as MessageModel | undefined) ?? block;
}

/** Gives the block its transactions, whose list has another name on Dunmore, and what it says of them. */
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
