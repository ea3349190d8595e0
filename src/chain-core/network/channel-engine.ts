/*
 * Exchanges numbered messages with one peer and matches its answers to the requests that wait for
 * them. An outgoing request gets an id and an entry in pending, passes a queue if there are limits
 * for its code, and settles by an answer, a refusal, a timeout or the end of the connection.
 * Incoming bytes are decoded in receive and passed on by their code as refusal, answer or request;
 * a request is judged against the limits, served by the subclass and answered under the same id.
 * Once end has run, nothing more is posted.
 */
import { ErrorCodeTable } from '#chain-core/model/errors/error-codes';
import { moduleExceptions, refusal } from '#chain-core/model/errors/refusals';
import { ChannelCommand } from '#chain-core/model/peers/channel-command';
import { ExceptionModel } from '#chain-core/model/peers/exception-model';
import type { MessageModel } from '#chain-core/model/wire/message-model';
import { PromiseOut } from '#toolkit/deferred';
import type { Exception } from '#toolkit/exceptions';
import type { AborterOptions } from './aborter-options';
import { isRequest } from './commands';
import { ChainChannelMessage, ChannelErrorReturn, ChannelResponseStatus } from './messages';
import { KnownPeer } from './known-peer';
import { PostQueue } from './post-queue';
import { RequestLimits, RequestLimitStrategy, type ResponseLimitConfig } from './request-limits';

const { log, ArgumentIllegalException, TimeOutException } = moduleExceptions('CHANNEL');

/** The host's connection to one peer. It delivers whole messages, in their order. */
export interface ChainChannelEndpoint {
  postMessage(bytes: Uint8Array): unknown;
  onMessage(handler: (bytes: Uint8Array) => unknown): unknown;
  /** Calls the handler when the connection ends. Returns a function that unsubscribes. */
  onClose(handler: (reason: unknown) => void): () => void;
  close(reason: string): void;
}

/** The peer of a request, for options that depend on it. */
export interface ChannelContext {
  readonly chainChannel: ChannelEngine;
}

export type RequestOptions = AborterOptions<ChannelContext>;
export type Decoder<Answer> = (bytes: Uint8Array) => Answer | Promise<Answer>;

const MESSAGE_VERSION = 2;
/**
 * Besides ending the range of ids, it caps the refuseTimespan that is sent, so Infinity goes out
 * as 4294967295.
 */
const LAST_ID = 0xffff_ffff;
/** The most requests of one peer that are worked on at once. */
const MOST_REQUESTS = 256;
/** Bytes that a request may have besides the largest transaction. */
const ROOM = 64 * 1024;

interface PendingRequest extends PromiseOut<Uint8Array> {
  readonly cmd: ChannelCommand;
}

/** Sends requests to one peer and assigns the answers to them. Receives the peer's own requests. */
export abstract class ChannelEngine extends KnownPeer {
  readonly MESSAGE_VERSION = MESSAGE_VERSION;
  protected _closed = false;
  protected readonly reqresLimitInfoEM = new RequestLimits(() => this.timeHelper.now());
  private readonly _msgPostQuene = new Map<ChannelCommand, PostQueue>();
  private queueTimes?: Map<ChannelCommand, number>;

  private lastId = 0;
  /**
   * Keyed by request id. An answer, a refusal or the end of the connection must remove the entry
   * before settling the request; otherwise expectAnswer would count it as given up.
   */
  private readonly pending = new Map<number, PendingRequest>();
  /** How many requests were given up and not answered since. That many late answers are no fault of the peer. */
  private givenUp = 0;
  private served = 0;

  constructor(readonly endpoint: ChainChannelEndpoint) {
    super();
    endpoint.onMessage((bytes) => this.receive(bytes));
    endpoint.onClose(() => this.end());
  }

  /** Serves a request of the peer. If it returns undefined, no answer is sent. */
  protected abstract serve(
    cmd: ChannelCommand,
    binary: Uint8Array,
    served: boolean,
  ): Promise<MessageModel | Uint8Array | undefined>;

  /** Receives the answer to a request that was sent without waiting for one. */
  protected abstract takeUnawaitedAnswer(cmd: ChannelCommand, binary: Uint8Array): void;

  get isClosed(): boolean {
    return this._closed;
  }

  /** Makes a request fail if the peer doesn't answer in time. */
  get defaultReqOptions(): RequestOptions | undefined {
    return { timeout: ({ chainChannel }) => this.chainChannelHelper.getChainChannelTimeout(chainChannel) };
  }

  // Requests

  async _request<Answer>(
    cmd: ChannelCommand,
    argument: MessageModel,
    decoder: Decoder<Answer>,
    options?: RequestOptions,
  ): Promise<Answer> {
    return this._requestWithBinaryData(cmd, this._requestDataToBinary(argument), decoder, options);
  }

  _requestDataToBinary(argument: MessageModel): Uint8Array {
    return argument.getBytes();
  }

  async _requestWithBinaryData<Answer>(
    cmd: ChannelCommand,
    binary: Uint8Array,
    decoder: Decoder<Answer>,
    options = this.defaultReqOptions,
  ): Promise<Answer> {
    const [req_id, request] = this.expectAnswer(cmd);
    try {
      // A queued request ends as soon as the connection ends or the caller gives up, not only when its turn comes.
      const { disabledAborterOptions, aborter, rejected } = options ?? {};
      // Leaves out the timeout, because the clock must not start while the request is still
      // queued. It is added by limited after the post.
      const ends = { disabledAborterOptions, aborter, rejected };
      this.chainChannelHelper.wrapOutAborterOptions(request, ends, { chainChannel: this });
      await Promise.race([this.postChainChannelMessage(req_id, cmd, binary), request.promise]);
    } catch (error) {
      // Turns a failed post into a failed request, so the caller gets the error from the await
      // below.
      request.reject(error);
    }
    const answer = await decoder(await this.limited(request, options).promise);
    await this.emit('afterRequestWithBinaryData', { cmd, query: binary, res: answer });
    return answer;
  }

  /** Sends a request without waiting for an answer. */
  async _sendWithBinaryData(cmd: ChannelCommand, binary: Uint8Array): Promise<void> {
    // Id 0 marks a message whose sender waits for nothing. An answer to it goes to
    // takeUnawaitedAnswer.
    await this.postChainChannelMessage(0, cmd, binary);
  }

  private expectAnswer(cmd: ChannelCommand): [number, PendingRequest] {
    // Counts up and starts over at 1 after 4294967295. Zero is skipped, since it stands for
    // messages without a waiting request.
    const req_id = (this.lastId = this.lastId === LAST_ID ? 1 : this.lastId + 1);
    // After a full round an old request may still hold this id. It has to fail, because its entry
    // is about to be replaced and no answer could reach it.
    this.pending.get(req_id)?.reject(refusal('REQID_REUSE'));
    const request: PendingRequest = Object.assign(new PromiseOut<Uint8Array>(), { cmd });
    this.pending.set(req_id, request);
    request.onFinished(() => {
      // Requests that were answered, refused or closed have left the map by now. One that is still
      // there was aborted, timed out or failed in sending, so a late answer to it may still come.
      if (this.pending.get(req_id) !== request) return;
      this.pending.delete(req_id);
      this.givenUp++;
    });
    if (this._closed) request.reject(refusal('CHAINCHANNEL_CLOSED'));
    return [req_id, request];
  }

  private limited(request: PendingRequest, options: RequestOptions | undefined): PromiseOut<Uint8Array> {
    if (!options || request.is_finished) return request;
    const cmd = ChannelCommand[request.cmd];
    // A missing or zero timeout becomes 1000. A caller that passes only an aborter therefore gets
    // this fixed limit, not the one that defaultReqOptions works out for the peer.
    const whole: RequestOptions = {
      ...options,
      timeout: options.timeout || 1000,
      timeoutException:
        options.timeoutException ??
        (() => new TimeOutException(ErrorCodeTable.CHAINCHANNEL_TIMEOUT, { cmd })),
    };
    return this.chainChannelHelper.wrapOutAborterOptions(request, whole, { chainChannel: this });
  }

  // Sending

  async postChainChannelMessage(req_id: number, cmd: ChannelCommand, binary: Uint8Array): Promise<void> {
    if (this._closed) return;
    const post = (limit?: ResponseLimitConfig) => this.post(req_id, cmd, binary, limit);
    if (isRequest(cmd) && this.reqresLimitInfoEM.has(cmd)) {
      await this.queueOf(cmd).add({ cmd, post: () => post(), request: this.pending.get(req_id) });
    } else if (isAnswer(cmd) && this.has('onGetResponseLimitConfig')) {
      // A listener may choose the limits that go out with this answer. They are announced before
      // the post, so they are in place when the peer reacts to it.
      const limits = this.reqresLimitInfoEM;
      const limit = await this.emit('onGetResponseLimitConfig', {
        cmd,
        requestLimitInfo: limits.announced(cmd),
      });
      if (limit) limits.announce(cmd, limit as ResponseLimitConfig);
      await post(limit as ResponseLimitConfig | undefined);
    } else {
      await post();
    }
  }

  private async post(
    req_id: number,
    cmd: ChannelCommand,
    binary: Uint8Array,
    { lockTimespan, refuseTimespan }: ResponseLimitConfig = { lockTimespan: 0, refuseTimespan: 0 },
  ): Promise<void> {
    // Checked again, because the connection may have ended while the message waited in the queue
    // or for the listener.
    if (this._closed) return;
    const envelope = new ChainChannelMessage({
      version: this.config.version,
      req_id,
      cmd,
      binary,
      lockTimespan,
      refuseTimespan: Math.min(refuseTimespan, LAST_ID),
      messageVersion: MESSAGE_VERSION,
    });
    await this.endpoint.postMessage(envelope.getBytes());
  }

  private queueOf(cmd: ChannelCommand): PostQueue {
    let queue = this._msgPostQuene.get(cmd);
    if (!queue) {
      // After the connection has closed the wait is 0, so that the remaining entries run through
      // and post drops them.
      const waitFor = () => {
        const wait = this._closed ? 0 : this.reqresLimitInfoEM.lockLeft(cmd);
        if (wait > 0) log('req chainChannel(%s) cmd:%d need wait %dms', this.address, cmd, wait);
        return wait;
      };
      queue = new PostQueue(waitFor, () => this._msgPostQuene.delete(cmd));
      this._msgPostQuene.set(cmd, queue);
    }
    return queue;
  }

  /**
   * Estimates the milliseconds until another request could be sent, by the code of its answer. Cached for calls of the
   * same moment.
   */
  getApiMaybeQueueTime(answer: ChannelCommand): number {
    // An answer's code is one above its request's. With 3 queued requests, a lock of 200 ms and 50
    // ms left of the current lock, the result is 3 * 200 + 50 = 650.
    if (!isAnswer(answer)) return 0;
    if (!this.queueTimes) {
      this.queueTimes = new Map();
      // Drops the cache as soon as the running synchronous code is done, so that a later call
      // computes the times anew.
      queueMicrotask(() => (this.queueTimes = undefined));
    }
    let time = this.queueTimes.get(answer);
    if (time === undefined) {
      const cmd = answer - 1;
      const waiting = this._msgPostQuene.get(cmd)?.taskList.length ?? 0;
      const lock = this.reqresLimitInfoEM.get(cmd)?.preResponseLimitConfig.lockTimespan ?? 0;
      time = waiting * lock + Math.max(0, this.reqresLimitInfoEM.lockLeft(cmd));
      this.queueTimes.set(answer, time);
    }
    return time;
  }

  // Receiving

  private async receive(bytes: Uint8Array): Promise<void> {
    try {
      const { cmd, req_id, binary, messageVersion, ...limit } = readEnvelope(bytes);
      if (messageVersion < MESSAGE_VERSION || this._closed) return;
      if (cmd === ChannelCommand.REFUSE) this.takeRefusal(req_id);
      else if (isAnswer(cmd)) {
        this.takeAnswer(req_id, cmd, binary, limit);
      } else {
        await this.takeRequest(req_id, cmd, binary);
      }
    } catch (error) {
      this.report(error);
    }
  }

  /** Emits invalid messages and failures for the host. If its listener fails, this is only logged. */
  protected report(error: unknown): void {
    const tell = async () => this.emit('handleMessageError', { handleName: 'onMessage', error });
    tell().catch((failure: unknown) => log('handleMessageError failed: %o', failure));
  }

  private async takeRequest(req_id: number, cmd: ChannelCommand, binary: Uint8Array): Promise<void> {
    // With 256 requests in work the next one is refused. If it has id 0 it is dropped silently, as
    // its sender waits for no reply.
    if (this.served >= MOST_REQUESTS) {
      if (req_id) await this.postChainChannelMessage(req_id, ChannelCommand.REFUSE, new Uint8Array(0));
      return;
    }
    // Counted before the first await, so that requests arriving in the meantime see it. The
    // finally gives the place back after refusals and failures, too.
    this.served++;
    try {
      const strategy = await this.judge(cmd);
      if (strategy === RequestLimitStrategy.Refuse) {
        await this.postChainChannelMessage(req_id, ChannelCommand.REFUSE, new Uint8Array(0));
        return;
      }
      // A request with code n is answered with n + 1. A code that is no request gets the general
      // RESPONSE, which then carries the error thrown below.
      const answerCode = isRequest(cmd) ? cmd + 1 : ChannelCommand.RESPONSE;
      let answer: MessageModel | Uint8Array | undefined;
      // Failures in this block are sent to the peer as an error answer, so that it needn't wait
      // for its timeout. A failure of judge above ends in receive instead: it is reported, but not
      // answered.
      try {
        if (!isRequest(cmd)) throw refusal('INVALID_MESSAGE_CMD', { cmd });
        // Reading millions of conditions or places would block the node.
        if (binary.length > this.config.maxTransactionSize + ROOM)
          throw new ArgumentIllegalException(`A request of ${binary.length} bytes is too large`);
        answer = await this.serve(cmd, binary, strategy === RequestLimitStrategy.Serve);
      } catch (error) {
        const status = ChannelResponseStatus.error;
        answer = new ChannelErrorReturn({ status, error: ExceptionModel.fromException(error as Exception) });
        this.report(error);
      }
      if (!answer) return;
      const body = answer instanceof Uint8Array ? answer : answer.getBytes();
      await this.postChainChannelMessage(req_id, answerCode, body);
    } finally {
      this.served--;
    }
  }

  /**
   * Limits for the peer's requests are looked up by the answer's code, cmd + 1, while those for
   * requests to the peer go by the request's code, so the two directions don't mix. A listener can
   * replace the strategy; if it names none, the computed one stands.
   */
  private async judge(cmd: ChannelCommand): Promise<RequestLimitStrategy> {
    const limits = this.reqresLimitInfoEM;
    let strategy = limits.judge(cmd + 1);
    const info = limits.get(cmd + 1);
    if (this.has('onBreakRequestLimit')) {
      const event = { cmd, requestLimitStrategy: strategy, requestLimitInfo: info };
      const decision = (await this.emit('onBreakRequestLimit', event)) as Partial<typeof event> | undefined;
      strategy = decision?.requestLimitStrategy ?? strategy;
    }
    if (strategy === RequestLimitStrategy.Refuse && info) info.preRefuseTime = this.timeHelper.now();
    return strategy;
  }

  /** Only the peer that was asked can answer a request: each peer has its own list of pending ones. */
  private takeAnswer(
    req_id: number,
    cmd: ChannelCommand,
    binary: Uint8Array,
    limit: ResponseLimitConfig,
  ): void {
    // Done before the answer is matched, so that the limits in a late answer count as well.
    if (isRequest(cmd - 1)) this.reqresLimitInfoEM.hear(cmd - 1, limit);
    const request = this.pending.get(req_id);
    // For a request with code 10 this accepts 11 or the general RESPONSE. An answer with another
    // code leaves the request pending.
    if (request && (cmd === request.cmd + 1 || cmd === ChannelCommand.RESPONSE)) {
      this.pending.delete(req_id);
      request.resolve(binary);
    } else if (req_id === 0) {
      this.takeUnawaitedAnswer(cmd, binary);
    } else {
      const error = refusal('ONMESSAGE_GET_INVALID_REQ_ID', { req_id });
      log('%s', error.message);
      // A late answer uses up one of the requests given up and is just logged. After two timeouts,
      // two such answers pass and a third is reported.
      if (!request && this.givenUp > 0) this.givenUp--;
      else this.report(error);
    }
  }

  private takeRefusal(req_id: number): void {
    const request = this.pending.get(req_id);
    if (!request) {
      this.close('chain channel refuse accpet data.');
      return;
    }
    this.pending.delete(req_id);
    request.reject(refusal('REQUEST_LIMIT'));
  }

  // Closing

  close(reason: string): void {
    // Asks the endpoint to close. The state changes in end, when the endpoint reports that the
    // connection has ended.
    this.endpoint.close(reason);
  }

  /**
   * With once, the handler is unsubscribed before it runs. The endpoint must not call it while
   * still subscribing, since unsubscribe has no value until then.
   */
  onClose(handler: (reason: unknown) => void, once = false): () => void {
    const unsubscribe = this.endpoint.onClose((reason) => {
      if (once) unsubscribe();
      handler(reason);
    });
    return unsubscribe;
  }

  protected end(): void {
    this._closed = true;
    // Copied because the map is emptied before the requests are rejected.
    const requests = [...this.pending.values()];
    this.pending.clear();
    for (const request of requests) request.reject(refusal('CHAINCHANNEL_CLOSED'));
  }
}

/** Every odd code is an answer. */
function isAnswer(cmd: ChannelCommand): boolean {
  return (cmd & ChannelCommand.RESPONSE) !== 0;
}

function readEnvelope(bytes: Uint8Array) {
  try {
    const { cmd, req_id, binary, messageVersion, lockTimespan, refuseTimespan } =
      ChainChannelMessage.decode(bytes);
    return { cmd: cmd as ChannelCommand, req_id, binary, messageVersion, lockTimespan, refuseTimespan };
  } catch {
    throw refusal('MESSAGE_TYPE_ERROR');
  }
}
