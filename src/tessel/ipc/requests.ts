/*
 * Converts between the browser's requests and responses and the messages of an endpoint. On the
 * way out, data becomes text, bytes or a stream, gets headers that describe it, and is wrapped in
 * a body sender. On the way in, `toRequest` and `toResponse` rebuild the browser's objects from
 * the raw body, working around limits of their constructors. For the wire, `toJSON` replaces the
 * body by its meta body.
 */
import { resolveUrl } from './addresses';
import { isBinaryData, toByteArray, type Bytes } from './bytes';
import { IpcBodySender, type BodyData, type IpcBody } from './bodies';
import { IpcDuplexChannel } from './duplex-channel';
import type { Ipc } from './endpoint';
import { IPC_MESSAGE_TYPE, IpcHeaders, IpcMessage, toIpcMethod, type IPC_METHOD } from './messages';

/** The size in bytes from which a handler's `Blob` or `Response` travels as a stream, like one of unknown length. */
const INLINE_LIMIT = 16_777_216;

const UPGRADE_KEY = 'X-Tessel-Ipc-Upgrade-Key';
const NO_BODY = ['GET', 'HEAD', 'TRACE', 'OPTIONS'];

export interface IpcRequestInit {
  readonly method?: string;
  readonly headers?: HeadersInit;
  readonly body?: BodyInit | null;
  /** Stops waiting for the answer. */
  readonly signal?: AbortSignal;
}

/** The common part of requests and responses. */
abstract class IpcExchange extends IpcMessage {
  abstract readonly headers: IpcHeaders;

  constructor(
    type: IPC_MESSAGE_TYPE,
    readonly body: IpcBody,
    readonly ipc: Ipc,
  ) {
    super(type);
    // Only a body that this side sends is made usable by the connection; a received one came from
    // it.
    if (body instanceof IpcBodySender) body.usableByIpc(ipc);
  }
}

export class IpcRequest extends IpcExchange {
  private channel?: IpcDuplexChannel;

  constructor(
    readonly req_id: number,
    readonly url: string,
    readonly method: IPC_METHOD,
    readonly headers: IpcHeaders,
    body: IpcBody,
    ipc: Ipc,
  ) {
    super(IPC_MESSAGE_TYPE.REQUEST, body, ipc);
  }

  static fromRequest(req_id: number, ipc: Ipc, url: string, init: IpcRequestInit = {}): IpcRequest {
    const method = toIpcMethod(init.method);
    const headers = new IpcHeaders(init.headers);
    // A `Blob` is streamed here whatever its size. Of the rest, binary data becomes bytes, a
    // missing body becomes empty text, and other values are turned into text: `URLSearchParams`
    // gives `a=1&b=2`.
    const data = init.body instanceof Blob ? init.body.stream() : init.body;
    const body = isBinaryData(data)
      ? toByteArray(data)
      : data instanceof ReadableStream
        ? (data as ReadableStream<Bytes>)
        : String(data ?? '');
    describe(headers, body);
    return new IpcRequest(req_id, url, method, headers, IpcBodySender.from(body, ipc), ipc);
  }

  get parsed_url(): URL {
    return resolveUrl(this.url);
  }

  /** The id of the channel that the request opens, if any. */
  get channelId(): string | undefined {
    const key = this.headers.get(UPGRADE_KEY);
    // A key without this first character counts as none, and `getChannel` then throws.
    return key?.startsWith('§') ? key : undefined;
  }

  /** This side's end of the channel that the request opens. */
  getChannel(): IpcDuplexChannel {
    if (!this.channelId) throw new Error(`The request opens no channel: ${UPGRADE_KEY} is missing.`);
    // Repeated calls share one channel object, so that a request has a single end on this side.
    return (this.channel ??= new IpcDuplexChannel(this.ipc, this.channelId));
  }

  toRequest(): Request {
    // The spread passes on the method and the headers, and `body` must come after it to replace
    // the `IpcBody`.
    return buildRequest(this.parsed_url, { ...this, body: this.body.raw });
  }

  toJSON(): object {
    const { type, req_id, method, url, headers, body } = this;
    // `type` and `req_id` must stay first: `StreamIpc.refuseFrame` looks for them at the start of
    // a JSON frame that is too long, to tell which request has failed.
    return { type, req_id, method, url, headers: headers.toJSON(), metaBody: body.metaBody.toJSON() };
  }
}

export class IpcResponse extends IpcExchange {
  constructor(
    readonly req_id: number,
    readonly statusCode: number,
    readonly headers: IpcHeaders,
    body: IpcBody,
    ipc: Ipc,
  ) {
    super(IPC_MESSAGE_TYPE.RESPONSE, body, ipc);
  }

  static from(
    req_id: number,
    ipc: Ipc,
    data: BodyData,
    { status = 200, headers = new IpcHeaders(), label }: ResponseFrame = {},
  ): IpcResponse {
    // Changes the given headers in place. Bytes get their real length even if the headers hold
    // another, as after `fetch` has unpacked a compressed answer, whose header counts the packed
    // bytes.
    if (typeof data === 'string') headers.init('Content-Type', 'text/plain');
    else if (!(data instanceof ReadableStream)) headers.set('Content-Length', String(data.length));
    describe(headers, data);
    return new IpcResponse(req_id, status, headers, IpcBodySender.from(data, ipc, label), ipc);
  }

  static async fromResponse(req_id: number, response: Response, ipc: Ipc): Promise<IpcResponse> {
    if (response.bodyUsed) throw new Error('body used');
    const length = response.headers.get('content-length');
    // A length of 1000 is read at once. A missing header, or 16777216 and more, leads to a stream,
    // so that a large answer is not held in memory as a whole.
    const isShort = length !== null && Number(length) < INLINE_LIMIT;
    const data =
      isShort || !response.body
        ? new Uint8Array(await response.arrayBuffer())
        : (response.body as ReadableStream<Bytes>);
    const { status, headers, url } = response;
    return IpcResponse.from(req_id, ipc, data, { status, headers: new IpcHeaders(headers), label: url });
  }

  /** Converts the answer into a `Response`. Its constructor refuses some valid statuses, so they are set afterwards. */
  toResponse(url?: string, signal?: AbortSignal): Response {
    const { statusCode, headers } = this;
    const { raw } = this.body;
    // An abort must also end a body that is still arriving, so the stream is piped through with
    // the signal. Text and bytes are already here.
    const body =
      signal && raw instanceof ReadableStream ? raw.pipeThrough(new TransformStream(), { signal }) : raw;
    // The constructor takes 200 to 599. A 101 is built as 200, and its `status` is then covered by
    // an own property.
    const isUsual = statusCode >= 200 && statusCode <= 599;
    // With these statuses the constructor throws for any body but null, even for empty text.
    const isEmpty = [204, 205, 304].includes(statusCode);
    const response = new Response(isEmpty ? null : body, {
      headers,
      status: isUsual ? statusCode : 200,
    });
    if (!isUsual) Object.defineProperty(response, 'status', { value: statusCode });
    // `url` is a getter without a setter, so it needs an own property as well. `clone` does not
    // copy such properties.
    if (url) Object.defineProperty(response, 'url', { value: url });
    return response;
  }

  toJSON(): object {
    const { type, req_id, statusCode, headers, body } = this;
    // The order of the first two fields matters here as in `IpcRequest`: an answer that is too
    // long is replaced by a 413 with the same `req_id`.
    return { type, req_id, statusCode, headers: headers.toJSON(), metaBody: body.metaBody.toJSON() };
  }
}

export interface ResponseFrame {
  readonly status?: number;
  readonly headers?: IpcHeaders;
  /** Part of the stream's name. */
  readonly label?: string;
}

function describe(headers: IpcHeaders, data: BodyData): void {
  // The `length` of a string does not count bytes: 'é' has length 1 but takes two bytes in UTF-8.
  // So text gets no length.
  if (typeof data === 'string') return;
  headers.init('Content-Type', 'application/octet-stream');
  if (!(data instanceof ReadableStream)) headers.init('Content-Length', String(data.length));
}

/** Converts the answer of a handler into a body. Values that the browser cannot send go through the serializer. */
export async function normalizeBodyData(
  body: unknown,
  serializer?: (value: unknown) => string,
): Promise<BodyData> {
  // `Response` encodes the form, and the second call treats the result like any other `Blob`.
  if (body instanceof FormData || body instanceof URLSearchParams)
    return normalizeBodyData(await new Response(body).blob());
  if (body instanceof ReadableStream || typeof body === 'string') return body;
  if (body instanceof Blob)
    return body.size < INLINE_LIMIT ? new Uint8Array(await body.arrayBuffer()) : body.stream();
  if (isBinaryData(body)) return toByteArray(body);
  // Must come before the error below, which reads `constructor`. Values such as 0 and false are
  // not caught here and reach the serializer.
  if (body === undefined || body === null) return '';
  if (!serializer) throw new Error(`unsupport body type: ${body.constructor.name}`);
  return serializer(body);
}

/**
 * Makes the browser's `Request`. Its constructor refuses a GET with a body, but the request that opens a WebSocket is
 * one. So it is made as a POST, and its method is changed afterwards.
 */
export function buildRequest(
  url: string | URL,
  { method = 'GET', headers, body }: IpcRequestInit & { readonly body?: BodyData | null },
): Request {
  const opensSocket = method === 'GET' && new Headers(headers).get('upgrade')?.toLowerCase() === 'websocket';
  // For other requests with these methods, `body` is left out entirely, because the constructor
  // refuses even empty text with a GET. A stream as body needs `duplex`.
  const hasBody = opensSocket || !NO_BODY.includes(method);
  const request = new Request(url, {
    method: opensSocket ? 'POST' : method,
    headers,
    ...(hasBody && { body }),
    ...(hasBody && body instanceof ReadableStream && { duplex: 'half' }),
  });
  return opensSocket ? Object.defineProperty(request, 'method', { value: 'GET' }) : request;
}
