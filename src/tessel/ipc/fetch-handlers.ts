import { IpcBody } from './bodies';
import type { Ipc } from './endpoint';
import { IpcHeaders } from './messages';
import type { IpcRequest } from './requests';
import { IpcResponse, normalizeBodyData } from './requests';

/** A request on its way through the handlers. */
export class IpcFetchEvent {
  private built?: Request;
  readonly req_id = this.ipcRequest.req_id;
  readonly method = this.ipcRequest.method;
  readonly headers = this.ipcRequest.headers;

  constructor(
    readonly ipcRequest: IpcRequest,
    readonly ipc: Ipc,
  ) {}

  get url(): URL {
    return this.ipcRequest.parsed_url;
  }
  get href(): string {
    return this.url.href;
  }
  get pathname(): string {
    return this.url.pathname;
  }
  get search(): string {
    return this.url.search;
  }
  get searchParams(): URLSearchParams {
    return this.url.searchParams;
  }

  /** The request in the browser's own form. */
  get request(): Request {
    return (this.built ??= this.ipcRequest.toRequest());
  }
  get body(): Request['body'] {
    return this.request.body;
  }
  get bodyUsed(): boolean {
    return this.request.bodyUsed;
  }
  arrayBuffer = () => this.request.arrayBuffer();
  typedArray = async () => new Uint8Array(await this.arrayBuffer());
  blob = () => this.request.blob();
  formData = () => this.request.formData();
  json = () => this.request.json();
  text = () => this.request.text();
}

/** An error with a status, which refuses a request. */
export class IpcFetchError extends Error {
  readonly code: number;

  constructor(message: string, { status = 500 } = {}) {
    super(message);
    this.code = status;
  }
}

/** The possible results of a handler. Undefined leaves the answer as it is. */
export type FetchResult =
  | IpcResponse
  | Response
  | { readonly status?: number; readonly headers?: HeadersInit; readonly body?: unknown }
  | void;
export type FetchHandler = (event: IpcFetchEvent) => FetchResult | Promise<FetchResult>;
type Middleware = (response: IpcResponse, event: IpcFetchEvent) => ReturnType<FetchHandler>;
type EndHandler = (event: IpcFetchEvent, response?: IpcResponse) => ReturnType<FetchHandler>;

/** Answers requests like a small web server. Handlers of `mid` and `end` can change the answer of those before them. */
export class FetchHandlerChain {
  private readonly steps: EndHandler[] = [];
  /** Stops answering requests. */
  stop: () => void = () => undefined;

  constructor(handlers: readonly FetchHandler[] = []) {
    for (const handler of handlers) this.onFetch(handler);
  }

  /** Adds a handler that runs while there is no answer. */
  onFetch(handler: FetchHandler): this {
    return this.end((event, response) => (response ? undefined : handler(event)));
  }

  /** The same as `onFetch`: the handler itself has to recognise requests that open a WebSocket. */
  onWebSocket(handler: FetchHandler): this {
    return this.onFetch(handler);
  }

  /** Adds a handler that runs if an earlier handler has answered. */
  mid(handler: Middleware): this {
    return this.end((event, response) => (response ? handler(response, event) : undefined));
  }

  /** Adds a handler that always runs. */
  end(handler: EndHandler): this {
    this.steps.push(handler);
    return this;
  }

  cors({ origin = '*', headers = '*', methods = '*' } = {}): this {
    this.steps.unshift(({ method }) => (method === 'OPTIONS' ? { body: '' } : undefined));
    return this.mid((response) => {
      response.headers
        .init('Access-Control-Allow-Origin', origin)
        .init('Access-Control-Allow-Headers', headers)
        .init('Access-Control-Allow-Methods', methods);
    });
  }

  /** Refuses requests that no earlier handler has answered. */
  otherwise(message: string, status: number): this {
    return this.onFetch(() => {
      throw new IpcFetchError(message, { status });
    });
  }

  noFound = () => this.otherwise('No Found', 404);
  forbidden = () => this.otherwise('Forbidden', 403);
  badRequest = () => this.otherwise('Bad Request', 400);
  internalServerError = (message = 'Internal Server Error') => this.otherwise(message, 500);

  async run(request: IpcRequest, ipc: Ipc): Promise<void> {
    const event = new IpcFetchEvent(request, ipc);
    let response: IpcResponse | undefined;
    for (const step of this.steps) {
      try {
        response = (await answerOf(await step(event, response), event)) ?? response;
      } catch (error) {
        response = error instanceof Response ? await answerOf(error, event) : refusal(error, event);
      }
    }
    if (response) ipc.postMessage(response);
  }
}

async function answerOf(
  result: FetchResult,
  { req_id, ipc }: IpcFetchEvent,
): Promise<IpcResponse | undefined> {
  if (!result || result instanceof IpcResponse) return result || undefined;
  if (result instanceof Response) return IpcResponse.fromResponse(req_id, result, ipc);
  const { status = 200, body } = result;
  const headers = new IpcHeaders(result.headers);
  if (body instanceof IpcBody) return new IpcResponse(req_id, status, headers, body, ipc);
  const data = await normalizeBodyData(body, (value) => {
    const type = 'application/javascript';
    const isScript = headers.get('Content-Type')?.startsWith(type) ?? true;
    if (isScript) headers.init('Content-Type', `${type};charset=utf8`);
    return isScript ? JSON.stringify(value) : String(value);
  });
  return IpcResponse.from(req_id, ipc, data, { status, headers });
}

/** The refusal for another app. It contains the error's message, but no stack trace. */
function refusal(error: unknown, { req_id, headers: asked, ipc }: IpcFetchEvent): IpcResponse {
  const status = error instanceof IpcFetchError ? error.code : 500;
  const message = error instanceof Error ? error.message : String(error);
  const wantsJson = asked.get('Accept') === 'application/json';
  const [type, body] = wantsJson
    ? ['application/json', JSON.stringify({ message, detail: '' })]
    : ['text/html;charset=utf8', `<h1>${escaped(message)}</h1>`];
  const headers = new IpcHeaders({ 'Content-Type': type });
  return IpcResponse.from(req_id, ipc, body, { status, headers });
}

const escaped = (text: string): string => text.replace(/[&<>"']/g, (sign) => `&#${sign.charCodeAt(0)};`);
