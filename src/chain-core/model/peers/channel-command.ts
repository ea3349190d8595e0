/**
 * The kind of a message between nodes. Requests have even numbers, and the response to a request has the next number.
 * `REFUSE` is a response, too.
 */
export enum ChannelCommand {
  /** Refuses a request, because the peer sends too many. */
  REFUSE = 0,
  /** Responds to an unknown request. */
  RESPONSE = 1,
  QUERY_TRANSACTION = 2,
  QUERY_TRANSACTION_RETURN,
  NEW_TRANSACTION = 4,
  NEW_TRANSACTION_RETURN,
  QUERY_BLOCK = 8,
  QUERY_BLOCK_RETURN,
  NEW_BLOCK = 16,
  NEW_BLOCK_RETURN,
  GET_PEER_INFO = 32,
  GET_PEER_INFO_RETURN,
  INDEX_TRANSACTION = 64,
  INDEX_TRANSACTION_RETURN,
  DOWNLOAD_TRANSACTION = 128,
  DOWNLOAD_TRANSACTION_RETURN,
  OPEN_BLOB = 256,
  OPEN_BLOB_RETURN,
  READ_BLOB = 512,
  READ_BLOB_RETURN,
  CLOSE_BLOB = 1024,
  CLOSE_BLOB_RETURN,
  QUERY_TINDEX = 2048,
  QUERY_TINDEX_RETURN,
  GET_TRANSACTIONINBLOCK = 4096,
  GET_TRANSACTIONINBLOCK_RETURN,
}
