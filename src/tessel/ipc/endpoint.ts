import { PromiseOut } from '#toolkit/deferred';
import { FetchHandlerChain, type FetchHandler } from './fetch-handlers';
import { IpcEvent, type IpcMessage, type IpcStreamMessage } from './messages';
import { MicroModule } from './micro-module';
import { IpcRequest, IpcResponse, type IpcRequestInit } from './requests';
import { CachedSignal } from './signals';

/** The description of the other side of a connection. */
export interface IpcRemote {
  readonly mmid: string;
  readonly name: string;
  readonly ipc_support_protocols: {
    readonly cbor: boolean;
    readonly protobuf: boolean;
    readonly raw: boolean;
  };
  readonly tessel_deeplinks: readonly string[];
  readonly categories: readonly string[];
}

/** Describes another side if only its id is known. Without CBOR, messages are JSON. */
export function remoteOf(mmid: string, name = '', cbor = false): IpcRemote {
  const ipc_support_protocols = { cbor, protobuf: false, raw: false };
  return { mmid, name, ipc_support_protocols, tessel_deeplinks: [], categories: [] };
}

/** Milliseconds after which pings are sent: the other side may not listen yet. */
const PING_TIMES = [0, 50, 200, 650, 2_000];

/** The most requests, and the most events, that are kept for their first listener. */
const MOST_UNHEARD = 1_000;

let uids = 0;

/** One end of a connection. A transport moves its messages. */
export abstract class Ipc {
  readonly uid = uids++;
  isClosed = false;

  private readonly messages = new CachedSignal<[IpcMessage, Ipc]>();
  private readonly requests = new CachedSignal<[IpcRequest, Ipc]>(MOST_UNHEARD);
  private readonly events = new CachedSignal<[IpcEvent, Ipc]>(MOST_UNHEARD);
  private readonly streams = new CachedSignal<[IpcStreamMessage, Ipc]>();
  private readonly closing = new CachedSignal();

  /** Adds a listener for all messages, answers included. */
  readonly onMessage = this.messages.listen;
  /** Adds a listener for requests. Up to `MOST_UNHEARD` earlier ones are kept for the first listener. */
  readonly onRequest = this.requests.listen;
  readonly onEvent = this.events.listen;
  readonly onStream = this.streams.listen;
  readonly onClose = this.closing.listen;

  private reqIds = 0;
  private readonly waiters = new Map<number, PromiseOut<IpcResponse>>();
  private pong?: PromiseOut<IpcEvent>;

  constructor(readonly remote: IpcRemote) {}

  protected abstract _doPostMessage(message: IpcMessage): void;
  protected abstract _doClose(): void;
  /** Resolves once the transport can take more messages. */
  abstract drained(): Promise<void>;

  /** Sends a message. After the connection was closed, it is dropped. */
  postMessage(message: IpcMessage): void {
    if (!this.isClosed) this._doPostMessage(message);
  }

  /** Called by transports when a message has arrived. */
  emitMessage(message: IpcMessage): void {
    this.messages.emit(message, this);
    if (message instanceof IpcRequest) this.requests.emit(message, this);
    else if (message instanceof IpcEvent) this.events.emit(message, this);
    else if (message instanceof IpcResponse) this.settle(message);
    else this.streams.emit(message as IpcStreamMessage, this);
  }

  private settle(response: IpcResponse): void {
    const waiter = this.waiters.get(response.req_id);
    this.waiters.delete(response.req_id);
    if (waiter) return waiter.resolve(response);
    console.warn(`no found response by req_id: ${response.req_id}`);
    response.body.letGo();
  }

  allocReqId(): number {
    return this.reqIds++;
  }

  /** Returns a promise of the answer to the request with that number, for callers that post the request themselves. */
  registerReqId(req_id = this.allocReqId()): PromiseOut<IpcResponse> {
    const waiter = this.waiters.get(req_id) ?? new PromiseOut<IpcResponse>();
    this.waiters.set(req_id, waiter);
    return waiter;
  }

  /** Makes a request without sending it, for callers that need the request itself, such as for its channel. */
  createRequest(address: string | URL, init?: IpcRequestInit): IpcRequest {
    return IpcRequest.fromRequest(this.allocReqId(), this, String(address), init);
  }

  async request(wanted: IpcRequest | string | URL, init?: IpcRequestInit): Promise<IpcResponse> {
    if (this.isClosed) throw closedError();
    const { signal } = init ?? {};
    signal?.throwIfAborted();
    const request = wanted instanceof IpcRequest ? wanted : this.createRequest(wanted, init);
    const waiter = this.registerReqId(request.req_id);
    signal?.addEventListener('abort', () => {
      this.waiters.delete(request.req_id);
      waiter.reject(signal.reason);
    });
    this.postMessage(request);
    return waiter.promise;
  }

  /** Answers requests with the first of these handlers that returns an answer, or refuses them if one throws before. */
  onFetch(...handlers: FetchHandler[]): FetchHandlerChain {
    const chain = new FetchHandlerChain(handlers);
    chain.stop = this.onRequest((request) => chain.run(request, this));
    return chain;
  }

  /** The other side's object, if it is a module within this process. */
  asRemoteInstance(): MicroModule | undefined {
    return this.remote instanceof MicroModule ? this.remote : undefined;
  }

  /** Sends pings and resolves when one is answered. Both sides have to do this. */
  ready(): Promise<IpcEvent> {
    if (this.pong) return this.pong.promise;
    const pong = (this.pong = new PromiseOut<IpcEvent>());
    this.onEvent((event) => {
      if (event.name === 'pong') pong.resolve(event);
      if (event.name === 'ping') this.postMessage(new IpcEvent('pong', event.data, event.encoding));
    });
    for (const time of PING_TIMES) {
      const timer = setTimeout(() => this.postMessage(IpcEvent.fromText('ping', '')), time);
      pong.onFinished(() => clearTimeout(timer));
    }
    this.onClose(() => pong.reject(closedError()));
    return pong.promise;
  }

  /** Closes the connection. Requests without an answer fail. */
  close(): void {
    if (this.isClosed) return;
    this.isClosed = true;
    this._doClose();
    this.closing.emit();
    for (const waiter of this.waiters.values()) waiter.reject(closedError());
    this.waiters.clear();
    const { messages, requests, events, streams, closing } = this;
    for (const signal of [messages, requests, events, streams, closing]) signal.clear();
  }
}

const closedError = () => new Error('The connection was closed.');
