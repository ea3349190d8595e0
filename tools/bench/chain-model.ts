/*
 * Compares the app's own codec for transactions with protobufjs, on the same 256 transfers. Both
 * sides turn the plain objects into their own models once, before the measuring, so the rows time
 * only the encoding and decoding. With a limit of 1, our codec must be at least as fast.
 */
import { transactionMessage } from '#chain-core/model/testing/independent-reader';
import { transactionModels } from '#chain-core/model/transactions/transaction-models';
import type { BenchRow } from './bench-row';

/** Different transfers, as many as in a small block, so that caches of a codec don't help. */
const transfers = Array.from({ length: 256 }, (_, i) => {
  // Cuts each value to one byte: for transfer 3, byte 2 is 2 * 37 + 3 = 77, and for transfer 0,
  // byte 7 is 259 & 0xff = 3. As `i` stays below 256, two transfers differ in each byte of their
  // keys.
  const key = (length: number) => Uint8Array.from({ length }, (_, at) => (at * 37 + i) & 0xff);
  return {
    version: 1,
    type: 'CLQ-CALTRIS-AST-01',
    senderId: `b9gnPGgLWeBzcZTxUYXLuMrVTQrrXf${1000 + i}`,
    senderPublicKeyBuffer: key(32),
    recipientId: `b7hqPGgLWeBzcZTxUYXLuMrVTQrrXf${1000 + 7 * i}`,
    fee: String(1234 + i),
    timestamp: 12_345_678 + i,
    fromMagic: 'W2RHN',
    toMagic: 'W2RHN',
    applyBlockHeight: 123_456,
    effectiveBlockHeight: 123_556,
    signatureBuffer: key(64),
    storage: { key: 'assetType', value: 'CLQ' },
    asset: {
      transferAsset: {
        sourceChainName: 'caltris',
        sourceChainMagic: 'W2RHN',
        assetType: 'CLQ',
        amount: String(100_000_000 + 7919 * i),
      },
    },
  };
});

const Transfer = transactionModels('general').getModel('AST-01');
const TheirTransfer = transactionMessage('Transaction', ['transferAsset', 'TransferAssetModel']);
const ours = transfers.map((transfer) => Transfer.fromObject(transfer));
const theirs = transfers.map((transfer) => TheirTransfer.create(transfer));

export const rows: readonly BenchRow[] = [
  {
    name: '256 transfers to bytes / with protobufjs',
    ours: () => ours.map((transfer) => transfer.getBytes()),
    bare: () => theirs.map((transfer) => TheirTransfer.encode(transfer).finish()),
    atMost: 1,
  },
  {
    name: '256 transfers to bytes and back / with protobufjs',
    // Encodes again on each call, as the other side does, so this ratio covers both directions
    // together.
    ours: () => ours.map((transfer) => Transfer.decode(transfer.getBytes())),
    bare: () => theirs.map((transfer) => TheirTransfer.decode(TheirTransfer.encode(transfer).finish())),
    atMost: 1,
  },
];
