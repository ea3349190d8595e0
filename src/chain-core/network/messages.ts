import { blockModels } from '#chain-core/model/blocks/block-models';
import { GENERATIONS, type Generation, type GenerationName } from '#chain-core/model/generation';
import { ExceptionModel } from '#chain-core/model/peers/exception-model';
import { OpenBlobReturnModel, peerModels } from '#chain-core/model/peers/peer-models';
import { transactionModels } from '#chain-core/model/transactions/transaction-models';
import { bytes, int32, list, message, optional, text, uint32, when } from '#chain-core/model/wire/fields';
import { defineModel, type ModelClass } from '#chain-core/model/wire/message-model';

/** Begins at 1, because an empty message reads as 0. */
export enum ChannelResponseStatus {
  success = 1,
  /** The peer sent no data, but may do so later. */
  busy,
  error,
  /** The request contradicts something that the peer has already done. */
  idempotentError,
}

/** The envelope of every message between two nodes: a request, or the answer to the request with the same id. */
export class ChainChannelMessage extends defineModel('ChainChannelMessage', {
  version: uint32(1),
  /** The number of the request, or 0 if its sender waits for no answer. */
  req_id: uint32(2),
  cmd: uint32(3),
  binary: bytes(4),
  /** In an answer: when the peer may send another request of this kind. See `ResponseLimitConfig`. */
  lockTimespan: uint32(5),
  refuseTimespan: uint32(6),
  messageVersion: uint32(7),
}) {}

/** The first fields of all answers, so that a failure can be read as the answer to any request. */
const outcome = {
  status: uint32(1),
  error: optional(message(2, ExceptionModel)),
};

export class ChannelErrorReturn extends defineModel('ChannelErrorReturn', outcome) {}

/** `tIndex` 1 begins with the first transaction, -1 with the last. */
export class QueryTransactionSortModel extends defineModel('QueryTransactionSortModel', {
  tIndex: optional(int32(1), 'set'),
}) {}

class QueryBlockArgModel extends defineModel('QueryBlockArgModel', {
  height: uint32(1),
  signature: text(2),
}) {}

class GetTransactionInBlockArgModel extends defineModel('GetTransactionInBlockArgModel', {
  /** The first and the last index of each range, one after another. */
  tIndexRanges: list(uint32(1)),
}) {}

function makeMessages(generation: Generation) {
  const { QueryTransactionArgModel, NewBlockModel, PeerInfoModel } = peerModels(generation.name);
  const { TransactionInBlock, TypedTransactionHolder } = transactionModels(generation.name);
  const { TypedBlockHolder } = blockModels(generation.name);
  const { place, blobHash } = generation;

  const QueryTransactionArg = defineModel('QueryTransactionArg', {
    query: message(1, QueryTransactionArgModel),
    sort: message(2, QueryTransactionSortModel),
  });
  /** Consecutive transactions in one block. `tIndex` or `index` is that of the first record. */
  const TindexModel = defineModel('TindexModel', {
    height: uint32(1),
    ...when(place === 'tIndex', { tIndex: uint32(2) }),
    ...when(place === 'index', { index: uint32(2) }),
    length: uint32(3),
  });
  const transactionsReturn = (modelName: string) =>
    defineModel(modelName, { ...outcome, transactions: list(message(3, TransactionInBlock)) });

  return {
    QueryTransactionArg,
    QueryTransactionReturn: transactionsReturn('QueryTransactionReturn'),
    IndexTransactionArg: QueryTransactionArg,
    IndexTransactionReturn: defineModel('IndexTransactionReturn', {
      ...outcome,
      tIndexes: list(message(3, TindexModel)),
    }),
    DownloadTransactionArg: defineModel('DownloadTransactionArg', {
      tIndexes: list(message(1, TindexModel)),
    }),
    DownloadTransactionReturn: transactionsReturn('DownloadTransactionReturn'),
    NewTransactionArg: defineModel(
      'NewTransactionArg',
      { ...TypedTransactionHolder.fields, grabSecret: optional(text(3)) },
      TypedTransactionHolder,
    ),
    NewTransactionReturn: defineModel('NewTransactionReturn', {
      ...outcome,
      minFee: text(3),
      newTrsStatus: uint32(4),
      refuseReason: text(5),
      errorCode: text(6),
    }),
    QueryBlockArg: defineModel('QueryBlockArg', { query: message(1, QueryBlockArgModel) }),
    QueryBlockReturn: defineModel('QueryBlockReturn', {
      ...outcome,
      someBlock: optional(message(3, TypedBlockHolder)),
    }),
    NewBlockArg: NewBlockModel,
    NewBlockReturn: defineModel('NewBlockReturn', outcome),
    GetPeerInfoArg: defineModel('GetPeerInfoArg', {}),
    GetPeerInfoReturn: defineModel('GetPeerInfoReturn', {
      ...outcome,
      peerInfo: optional(message(3, PeerInfoModel)),
    }),
    OpenBlobArg: defineModel('OpenBlobArg', {
      algorithm: text(1),
      hash: (blobHash === 'bytes' ? bytes(2) : text(2)) as ReturnType<typeof text>,
    }),
    OpenBlobReturn: (blobHash === 'bytes'
      ? OpenBlobReturnModel
      : defineModel('OpenBlobReturn', {
          ...outcome,
          descriptor: uint32(3),
          contentType: text(4),
        })) as ModelClass<OpenBlobReturnModel>,
    ReadBlobArg: defineModel('ReadBlobArg', { descriptor: uint32(1), start: uint32(2), end: uint32(3) }),
    ReadBlobReturn: defineModel('ReadBlobReturn', { ...outcome, chunkBuffer: bytes(3) }),
    CloseBlobArg: defineModel('CloseBlobArg', { descriptor: uint32(1) }),
    CloseBlobReturn: defineModel('CloseBlobReturn', outcome),
    QueryTindexArg: QueryTransactionArg,
    QueryTindexReturn: defineModel('QueryTindexReturn', { ...outcome, tIndexes: list(uint32(3)) }),
    GetTransactionInBlockArg: defineModel('GetTransactionInBlockArg', {
      query: message(1, GetTransactionInBlockArgModel),
    }),
    GetTransactionInBlockReturn: defineModel('GetTransactionInBlockReturn', {
      ...outcome,
      transactionInBlocks: list(message(3, TransactionInBlock)),
    }),
  };
}

export type ChannelMessages = ReturnType<typeof makeMessages>;
export type MessageName = keyof ChannelMessages;
export type ChannelMessage<Name extends MessageName> = InstanceType<ChannelMessages[Name]>;

const registries: Partial<Record<GenerationName, ChannelMessages>> = {};

/** The requests and answers of a generation's nodes. */
export function channelMessages(generation: GenerationName): ChannelMessages {
  return (registries[generation] ??= makeMessages(GENERATIONS[generation]));
}
