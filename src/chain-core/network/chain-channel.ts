/*
 * Sends requests and broadcasts to one peer and checks what comes back, while the server class
 * beneath it handles the other direction. Most requests go through `ask`, which refuses locally
 * what the peer can't serve, encodes the question, and compares the answer with it. Broadcasts are
 * encoded by the `init…` methods, so that a group can reuse the bytes for many peers. Blob
 * descriptors are remembered from opening until a successful close, and reads and closes depend on
 * that record. Transactions that were queried or downloaded bring their blobs along, fetched over
 * this same channel.
 */
import type { BlobDownload, BlobReference } from '#chain-core/host/host-modules';
import type { BlockModel } from '#chain-core/model/blocks/block-models';
import { ensure, moduleExceptions, refusal } from '#chain-core/model/errors/refusals';
import { ChannelCommand } from '#chain-core/model/peers/channel-command';
import { ExceptionModel } from '#chain-core/model/peers/exception-model';
import { Transaction, type TransactionJson } from '#chain-core/model/transactions/transaction';
import type { TransactionInBlock } from '#chain-core/model/transactions/transaction-in-block';
import { TransactionCore } from '#chain-core/transactions/transaction-core';
import { sleep } from '#toolkit/deferred';
import { Inject, Injectable, ModuleStroge, Resolve, type Class } from '#toolkit/module-store';
import { isAskedFor, mostTransactions } from './asked-for';
import { downloadAll, downloadBlob, type BlobSource } from './blob-download';
import type { BlockQuery } from './chain-channel-base';
import { ChainChannelHelper } from './chain-channel-helper';
import type { ChainChannelEndpoint, Decoder, RequestOptions } from './channel-engine';
import { ChannelServer } from './channel-server';
import { commandRow, commands, type AnswerOf, type Capabilities, type CommandName } from './commands';
import { isSuccess } from './message-checks';
import { ChannelResponseStatus } from './messages';

const { log, Exception } = moduleExceptions('CHANNEL');

export interface BroadcastOptions extends RequestOptions {
  /** The gift's secret, if the transaction is a grab. Is sent to the peer's host. */
  readonly grabSecret?: string;
}

export interface TransactionSort {
  readonly tIndex?: 1 | -1;
}

/** The arguments of `_requestWithBinaryData`. For a broadcast, a group encodes them once. */
export type RequestArguments<Name extends CommandName> = [
  cmd: ChannelCommand,
  binary: Uint8Array,
  decoder: Decoder<AnswerOf<Name>>,
  options?: RequestOptions,
];

/** The channel to one peer, for requests in both directions. */
@Injectable('chainChannel', { dependencies: ['endpoint', 'refuseTime'] })
export class ChainChannel extends ChannelServer implements Capabilities, BlobSource {
  /** Makes a channel. Services that all channels share are made only once, in `modules`. */
  static create<Channel extends ChainChannel>(
    this: Class<Channel>,
    modules: ModuleStroge,
    endpoint: ChainChannelEndpoint,
    refuseTime = 1000,
  ): Channel {
    for (const shared of [ChainChannelHelper, TransactionCore]) Resolve<object>(shared, modules);
    // These two values belong to one channel and so get a store of their own. Whatever is missing
    // there is taken from `modules`.
    const own = new ModuleStroge(Object.entries({ endpoint, refuseTime }), modules);
    return Resolve(this, own);
  }

  @Inject(TransactionCore) readonly transactionCore!: TransactionCore;

  // The peer's abilities. Set by the host or by a subclass.
  canQueryTransactions = false;
  canIndexTransactions = false;
  canDownloadTransactions = true;
  canQueryBlock = true;
  canBroadcastTransaction = true;
  canBroadcastBlock = true;
  canQueryTindex = false;
  canGetTransactionInBlock = false;
  /**
   * While this list is empty, `openBlob` refuses every blob without asking the peer.
   */
  blobSupportAlgorithms: readonly string[] = [];
  /** The most entries that the peer sends in one answer. */
  limitQueryTransactions = 100;
  limitIndexTransactions = 100;
  limitDownloadTransactions = 100;
  /** How far the peer's clock is ahead, in milliseconds. 0 unless the host sets it. */
  diffTime = 0;

  /** Descriptors that the peer has given to this node, until the node closes them. */
  private readonly _openedBlobs = new Set<number>();

  constructor(
    endpoint: ChainChannelEndpoint,
    readonly refuseTime: number,
  ) {
    super(endpoint);
  }

  // Requests

  /** Also downloads the blobs of the transactions before it returns. */
  async queryTransactions(query: object, sort: TransactionSort = {}, options?: RequestOptions) {
    const answer = await this.ask('QUERY_TRANSACTION', { query, sort }, options);
    await this._downloadBlobFromTibs(answer.transactions);
    return answer;
  }

  async indexTransactions(query: object, sort: TransactionSort = {}, options?: RequestOptions) {
    return this.ask('INDEX_TRANSACTION', { query, sort }, options);
  }

  async downloadTransactions(tIndexes: readonly object[], options?: RequestOptions) {
    // Leaves request and checks to `downloadRecords` and only adds the blobs, so both methods
    // accept the same answers.
    const answer = await this.downloadRecords(tIndexes, options);
    await this._downloadBlobFromTibs(answer.transactions);
    return answer;
  }

  /** Doesn't download blobs, for callers that must first check whether these are the right transactions. */
  async downloadRecords(tIndexes: readonly object[], options?: RequestOptions) {
    return this.ask('DOWNLOAD_TRANSACTION', { tIndexes }, options);
  }

  async queryTindexes(query: object, sort: TransactionSort = {}, options?: RequestOptions) {
    return this.ask('QUERY_TINDEX', { query, sort }, options);
  }

  async queryTransactionInBlocks(
    query: { readonly tIndexRanges: readonly number[] },
    options?: RequestOptions,
  ) {
    return this.ask('GET_TRANSACTIONINBLOCK', { query }, options);
  }

  async queryBlock(query: BlockQuery, options?: RequestOptions) {
    return this.ask('QUERY_BLOCK', { query }, options);
  }

  async findBlock(query: BlockQuery, options?: RequestOptions): Promise<BlockModel | undefined> {
    const answer = await this.queryBlock(query, options);
    return answer.someBlock?.block;
  }

  async getPeerInfo(options?: RequestOptions) {
    return this.ask('GET_PEER_INFO', {}, options);
  }

  /**
   * Takes a request from question to checked answer. The ability comes first, so that nothing is
   * encoded or sent in vain. The number of allowed transactions is then derived from the encoded
   * question and given to the decoder, and the decoded answer is finally compared with that
   * question.
   */
  private async ask<Name extends CommandName>(
    name: Name,
    argument: object,
    options?: RequestOptions,
  ): Promise<AnswerOf<Name>> {
    const row = commandRow(ChannelCommand[name])!;
    // The refusal is returned and not thrown, so callers see it just like an error status that the
    // peer itself has sent. They have to check the status in both cases.
    if (row.can && !this[row.can]) return this.refuse(name);
    const message = this.message(row.argument, argument);
    // If two transactions are asked for, the decoder gets 2 as its limit and can reject a third
    // before any signature is checked. Commands without an entry have no such limit.
    const most = (mostTransactions[name] as ((argument: object) => number) | undefined)?.(message);
    const decode = this.decoder(name, most);
    const answer = await this._request(ChannelCommand[name], message, decode, options);
    const isFitting = isAskedFor[name] as ((argument: object, answer: object) => boolean) | undefined;
    // Only successful answers are compared, since an error answer has no content that could fit. A
    // block of height 6 in answer to a query for height 7 fails here, although the block itself
    // may be valid.
    ensure(!isSuccess(answer) || !isFitting || isFitting(message, answer), 'NOT_MATCH', {
      to_compare_prop: `${name} answer`,
      to_target: `peer ${this.address}`,
      be_compare_prop: 'question',
      be_target: 'request',
    });
    return answer;
  }

  /** Makes the answer to a request that isn't sent, because the peer can't serve it. */
  private refuse<Name extends CommandName>(name: Name): AnswerOf<Name> {
    const { answer, refusal: reason } = commandRow(ChannelCommand[name])!;
    // The command table gives the reason either as a code that `refusal` knows or as an object
    // with a text of its own.
    const failure = typeof reason === 'string' ? refusal(reason) : new Exception(reason?.text);
    const error = ExceptionModel.fromException(failure);
    return this.message(answer, { status: ChannelResponseStatus.error, error }) as AnswerOf<Name>;
  }

  /**
   * The engine passes only bytes to a decoder, so the limit has to be bound to it here. Broadcasts
   * give no limit, because their answers aren't lists of transactions.
   */
  private decoder<Name extends CommandName>(name: Name, most?: number): Decoder<AnswerOf<Name>> {
    const box = this.chainChannelHelper[`box${commands[name].answer}`];
    return (bytes) => box(bytes, most) as AnswerOf<Name> | Promise<AnswerOf<Name>>;
  }

  // Broadcasts

  async broadcastTransaction(transaction: Transaction | TransactionJson, options?: BroadcastOptions) {
    if (!this.canBroadcastTransaction) return this.refuse('NEW_TRANSACTION');
    // Encoding comes before the wait below, so a transaction that can't be rebuilt fails at once
    // and not after a delay.
    const request = await this.initBroadcastTransactionArg(transaction, options);
    // Positive if the transaction is dated after the peer's present time. With a transaction time
    // of 5000, a local time of 3000 and a `diffTime` of 500, the difference is -1500 and the wait
    // 1500 ms.
    const wait = -this.calcDiffTimeToTargetTime(this.timeHelper.getTimeByTimestamp(transaction.timestamp));
    if (wait > 0) {
      log('chainChannel(%s) seems in feature. need wait %dms then broadcast.', this.address, wait);
      await sleep(wait);
    }
    const answer = await this._requestWithBinaryData(...request);
    const { transactionHelper } = this.transactionCore;
    log('broadcasted Transaction(%s)', transactionHelper.getTypeName(transaction.type), transaction.asset);
    return answer;
  }

  async broadcastBlock(block: BlockModel, options?: RequestOptions) {
    if (!this.canBroadcastBlock) return this.refuse('NEW_BLOCK');
    const answer = await this._requestWithBinaryData(...this.initBroadcastBlockArg(block, options));
    log('broadcasted block:', block.height);
    return answer;
  }

  /**
   * Doesn't wait for an answer. Returns 0 without sending if the peer takes no transactions, or has recently answered
   * such a message with "busy".
   */
  async fastBroadcastTransaction(transaction: Transaction | TransactionJson): Promise<0 | 1> {
    // Comes before the encoding, so a peer in its pause costs no work.
    if (this.isRefusePushNewTransaction) return 0;
    const [cmd, binary] = await this.initBroadcastTransactionArg(transaction);
    // Decoder and options are left out of the arguments, because no answer is awaited. A returned
    // 1 means that the message was sent, not that the peer has accepted it.
    await this._sendWithBinaryData(cmd, binary);
    return 1;
  }

  get isRefusePushNewTransaction(): boolean {
    // With a `refuseTime` of 1000 and a "busy" at 5000, the peer is spared while the time is below
    // 6000. At exactly 6000 it gets transactions again.
    return (
      !this.canBroadcastTransaction || this._busyNewTransaction > this.timeHelper.now() - this.refuseTime
    );
  }

  async initBroadcastTransactionArg(
    given: Transaction | TransactionJson,
    options?: BroadcastOptions,
  ): Promise<RequestArguments<'NEW_TRANSACTION'>> {
    // Plain JSON is first rebuilt into a transaction model, whereas an existing model is used as
    // it is.
    const transaction =
      given instanceof Transaction ? given : await this.transactionCore.recombineTransaction(given);
    const argument = this.message('NewTransactionArg', { transaction, grabSecret: options?.grabSecret });
    return [ChannelCommand.NEW_TRANSACTION, argument.getBytes(), this.decoder('NEW_TRANSACTION'), options];
  }

  /**
   * Announces a block by nine of its fields. Its transactions aren't among them, so a peer that
   * wants them has to ask.
   */
  initBroadcastBlockArg(block: BlockModel, options?: RequestOptions): RequestArguments<'NEW_BLOCK'> {
    const { generatorPublicKey, height, signature, previousBlockSignature, timestamp, version } = block;
    const { totalFee, numberOfTransactions, blockParticipation } = block;
    const argument = this.message('NewBlockArg', {
      height,
      signature,
      previousBlockSignature,
      timestamp,
      totalFee,
      numberOfTransactions,
      generatorPublicKey,
      blockParticipation,
      version,
    });
    return [ChannelCommand.NEW_BLOCK, argument.getBytes(), this.decoder('NEW_BLOCK'), options];
  }

  /** Milliseconds by which the peer's clock is past the given time. */
  calcDiffTimeToTargetTime(time: number): number {
    // The result is negative if the time is still ahead for the peer. `broadcastTransaction`
    // relies on this sign to find out how long to wait.
    return this.timeHelper.now() + this.diffTime - time;
  }

  // Blobs of the peer

  async openBlob(blob: BlobReference, options?: RequestOptions) {
    if (!this.blobSupportAlgorithms.includes(blob.algorithm)) return this.refuse('OPEN_BLOB');
    const answer = await this.ask('OPEN_BLOB', blob, options);
    // Only a descriptor other than 0 is recorded. Without this entry, `readBlob` and `closeBlob`
    // refuse to use the descriptor.
    if (answer.descriptor) this._openedBlobs.add(answer.descriptor);
    return answer;
  }

  async readBlob(
    range: { readonly descriptor: number; readonly start: number; readonly end: number },
    options?: RequestOptions,
  ) {
    // A descriptor that wasn't opened through this channel, or is already closed, is refused here
    // without a message to the peer.
    if (!this._openedBlobs.has(range.descriptor)) return this.refuse('READ_BLOB');
    return this.ask('READ_BLOB', range, options);
  }

  async closeBlob({ descriptor }: { readonly descriptor: number }, options?: RequestOptions) {
    if (!this._openedBlobs.has(descriptor)) return this.refuse('CLOSE_BLOB');
    const answer = await this.ask('CLOSE_BLOB', { descriptor }, options);
    // If closing fails, the descriptor stays recorded, so that the caller can try again.
    if (isSuccess(answer)) this._openedBlobs.delete(descriptor);
    return answer;
  }

  async downloadBlob(blob: BlobDownload): Promise<void> {
    // Checks the size before anything is requested, so an invalid one rejects without opening a
    // blob at the peer.
    this.chainChannelHelper.verifyDownloadBlobArgs(blob);
    // This calls the imported function, not the method itself. It gets the channel as its source,
    // so its requests pass the same checks as those of other callers.
    await downloadBlob(blob, this, this.blobHelper);
  }

  async downloadBlobFromTrs(transaction: Transaction): Promise<void> {
    // Wraps the transaction in a record without height or index, as only the transaction is needed
    // to find its blobs.
    await this._downloadBlobFromTibs([{ transaction }]);
  }

  async _downloadBlobFromTibs(records: readonly Pick<TransactionInBlock, 'transaction'>[]): Promise<void> {
    const { transactionHelper } = this.transactionCore;
    // Collects the blobs of all records in one list before the download starts. A transaction
    // without blobs adds nothing to it.
    const blobs = records.flatMap(({ transaction }) => [...transactionHelper.blobsOf(transaction)]);
    await downloadAll(blobs, (blob) => this.downloadBlob(blob));
  }
}
