import type { ErrorKey } from '#chain-core/model/errors/error-codes';
import { ChannelCommand } from '#chain-core/model/peers/channel-command';
import type { ChannelMessage, MessageName } from './messages';

/** A peer's abilities. */
export interface Capabilities {
  readonly canQueryTransactions: boolean;
  readonly canIndexTransactions: boolean;
  readonly canDownloadTransactions: boolean;
  readonly canQueryBlock: boolean;
  readonly canBroadcastTransaction: boolean;
  readonly canBroadcastBlock: boolean;
  readonly canQueryTindex: boolean;
  readonly canGetTransactionInBlock: boolean;
}

interface Command {
  readonly argument: MessageName;
  readonly answer: MessageName;
  /**
   * The ability that a peer needs for this request. Without it, methods such as `queryBlock` return `refusal` and send
   * nothing. For blobs, the peer must support the hash algorithm instead.
   */
  readonly can?: keyof Capabilities;
  readonly refusal?: ErrorKey | { readonly text: string };
  /** The event that the host answers. */
  readonly event: string;
  /**
   * The event that is emitted instead of `event` if the host listens to it. Its handler returns the whole encoded
   * answer. Only requests with such an event can be answered with "busy" for being too frequent.
   */
  readonly binaryEvent?: string;
  /** The fields of the host's result that go into the answer. If the first one is missing, the answer is "busy". */
  readonly gives: readonly string[];
  /** Reads and checks the request even if the host has no handler for it. */
  readonly readAlways?: boolean;
}

/** All requests between nodes. */
export const commands = {
  QUERY_TRANSACTION: {
    argument: 'QueryTransactionArg',
    answer: 'QueryTransactionReturn',
    can: 'canQueryTransactions',
    refusal: 'REFUSE_RESPONSE_QUERY_TRANSACTION',
    event: 'onQueryTransaction',
    binaryEvent: 'onQueryTransactionBinary',
    gives: ['transactions'],
  },
  INDEX_TRANSACTION: {
    argument: 'IndexTransactionArg',
    answer: 'IndexTransactionReturn',
    can: 'canIndexTransactions',
    refusal: 'REFUSE_RESPONSE_INDEX_TRANSACTION',
    event: 'onIndexTransaction',
    binaryEvent: 'onIndexTransactionBinary',
    gives: ['tIndexes'],
  },
  DOWNLOAD_TRANSACTION: {
    argument: 'DownloadTransactionArg',
    answer: 'DownloadTransactionReturn',
    can: 'canDownloadTransactions',
    refusal: 'REFUSE_RESPONSE_DOWNLOAD_TRANSACTION',
    event: 'onDownloadTransaction',
    binaryEvent: 'onDownloadTransactionBinary',
    gives: ['transactions'],
  },
  QUERY_BLOCK: {
    argument: 'QueryBlockArg',
    answer: 'QueryBlockReturn',
    can: 'canQueryBlock',
    refusal: 'REFUSE_RESPONSE_QUERY_BLOCK',
    event: 'onQueryBlock',
    binaryEvent: 'onQueryBlockBinary',
    gives: ['block'],
  },
  NEW_TRANSACTION: {
    argument: 'NewTransactionArg',
    answer: 'NewTransactionReturn',
    can: 'canBroadcastTransaction',
    refusal: 'REFUSE_RESPONSE_BROADCAST_TRANSACTION',
    event: 'onNewTransaction',
    gives: ['minFee', 'newTrsStatus', 'refuseReason', 'errorCode'],
  },
  NEW_BLOCK: {
    argument: 'NewBlockArg',
    answer: 'NewBlockReturn',
    can: 'canBroadcastBlock',
    refusal: 'REFUSE_RESPONSE_BROADCAST_BLOCK',
    event: 'onNewBlock',
    gives: [],
    readAlways: true,
  },
  GET_PEER_INFO: {
    argument: 'GetPeerInfoArg',
    answer: 'GetPeerInfoReturn',
    event: 'onGetPeerInfo',
    gives: ['peerInfo'],
  },
  OPEN_BLOB: {
    argument: 'OpenBlobArg',
    answer: 'OpenBlobReturn',
    refusal: 'REFUSE_RESPONSE_OPEN_BLOB',
    event: 'onOpenBlob',
    gives: ['descriptor', 'contentType', 'size', 'chunkSize', 'expriedTime'],
    readAlways: true,
  },
  READ_BLOB: {
    argument: 'ReadBlobArg',
    answer: 'ReadBlobReturn',
    refusal: 'REFUSE_RESPONSE_READ_BLOB',
    event: 'onReadBlob',
    gives: ['chunkBuffer'],
    readAlways: true,
  },
  CLOSE_BLOB: {
    argument: 'CloseBlobArg',
    answer: 'CloseBlobReturn',
    refusal: 'REFUSE_RESPONSE_CLOSE_BLOB',
    event: 'onCloseBlob',
    gives: [],
    readAlways: true,
  },
  QUERY_TINDEX: {
    argument: 'QueryTransactionArg',
    answer: 'QueryTindexReturn',
    can: 'canQueryTindex',
    refusal: { text: 'Refuse response query transaction index' },
    event: 'onQueryTindexes',
    gives: ['tIndexes'],
  },
  GET_TRANSACTIONINBLOCK: {
    argument: 'GetTransactionInBlockArg',
    answer: 'GetTransactionInBlockReturn',
    can: 'canGetTransactionInBlock',
    refusal: { text: 'Refuse response query transactionInBlock' },
    event: 'onGetTransactionInBlocks',
    gives: ['transactionInBlocks'],
  },
} as const satisfies Partial<Record<keyof typeof ChannelCommand, Command>>;

export type CommandName = keyof typeof commands;
export type ArgumentOf<Name extends CommandName> = ChannelMessage<(typeof commands)[Name]['argument']>;
export type AnswerOf<Name extends CommandName> = ChannelMessage<(typeof commands)[Name]['answer']>;

/** The events in `commands`. Their argument is the request. */
export type ServingEvents = {
  [Name in CommandName as (typeof commands)[Name]['event']]: ArgumentOf<Name>;
} & {
  [
    Name in CommandName as (typeof commands)[Name] extends { readonly binaryEvent: infer E extends string }
      ? E
      : never
  ]: ArgumentOf<Name>;
};

export function isRequest(cmd: ChannelCommand): boolean {
  return commandRow(cmd) !== undefined;
}

export function commandRow(cmd: ChannelCommand): Command | undefined {
  const name = ChannelCommand[cmd] as CommandName | undefined;
  return name && Object.hasOwn(commands, name) ? commands[name] : undefined;
}
