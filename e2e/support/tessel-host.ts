import { createServer, request as httpRequest, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { setTimeout as sleep } from 'node:timers/promises';
import { WebSocketServer, type WebSocket } from 'ws';
import { withPolicy } from '../../tools/content-policy';
import { SITE_PORT } from '../../playwright.config';

/** A request that the app made to one of the platform's modules. */
export interface ModuleCall {
  readonly method?: string;
  readonly path: string;
  readonly query: Readonly<Record<string, string>>;
  readonly body: Buffer;
}

export interface HostOptions {
  /** The answers of modules by their paths, and what the platform knows about apps by their ids. */
  readonly answers?: Readonly<Record<string, unknown>>;
  /** Reads the code in a picture of the camera. */
  readonly readPicture?: (picture: Buffer) => Promise<string | undefined>;
}

/**
 * A small Tessel platform as the app sees it: the site at "www…", the modules at "api…", other apps at "external…". It
 * implements the protocol itself, without the app's classes.
 */
export class TesselHost {
  readonly calls: ModuleCall[] = [];
  readonly windowState: Record<string, string> = { topBarBackgroundColor: '#123456' };
  /** The current connection. Each start of the app opens a new one. */
  private connection?: ExternalConnection;

  private constructor(
    private readonly options: HostOptions,
    private readonly server = createServer((request, response) => this.answer(request, response)),
  ) {
    const sockets = new WebSocketServer({ server, maxPayload: 2 ** 28 });
    sockets.on('connection', (socket, request) => this.accept(socket, request));
  }

  static async start(options: HostOptions = {}): Promise<TesselHost> {
    const host = new TesselHost(options);
    await new Promise<void>((resolve) => host.server.listen(0, resolve));
    return host;
  }

  stop(): void {
    this.server.close();
    this.server.closeAllConnections();
  }

  /** The app's address, as the platform opens it. */
  get page(): string {
    const { port } = this.server.address() as AddressInfo;
    return `http://www-test.ravelin.localhost:${port}/?X-Ondrel-External-Url=wallet-1`;
  }

  /** Sends a request to the app from another app, and returns the "data" of the answer. */
  async ask(
    path: string,
    query: Record<string, string> = {},
    from = 'shop.example.tessel',
  ): Promise<unknown> {
    const connection = await this.connected();
    const url = `http://ravelin.tessel${path}?${new URLSearchParams(query)}`;
    const { statusCode, body } = await connection.request(url, { 'X-External-Tessel-Host': from });
    if (statusCode !== 200) throw new Error(`status ${statusCode}`);
    return (JSON.parse(body) as { data: unknown }).data;
  }

  /** Waits for the connection. Through it, tests can also send messages that no real app would send. */
  async connected(): Promise<ExternalConnection> {
    while (!this.connection?.isOpen) await sleep(50);
    return this.connection;
  }

  private async answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    if (request.headers.host?.startsWith('www')) return passToSite(request, response);
    const { pathname: path, searchParams } = new URL(request.url!, 'http://api');
    const headers = { 'access-control-allow-origin': '*', 'access-control-allow-headers': '*' };
    if (request.method === 'OPTIONS') {
      response.writeHead(204, headers).end();
      return;
    }
    const chunks: Buffer[] = [];
    for await (const chunk of request) chunks.push(chunk as Buffer);
    const query = Object.fromEntries(searchParams);
    this.calls.push({ method: request.method, path, query, body: Buffer.concat(chunks) });
    if (path === '/window.sys.tessel/setStyle') Object.assign(this.windowState, query);
    const known: Record<string, unknown> = {
      '/internal/window-info': { wid: 'window-1' },
      '/window.sys.tessel/getState': this.windowState,
      ...this.options.answers,
    };
    const answer = known[path] ?? (path === '/dns.std.tessel/query' ? known[query['mmid']!] : true);
    if (answer === undefined) response.writeHead(404, headers).end('no such app');
    else response.writeHead(200, headers).end(JSON.stringify(answer));
  }

  private accept(socket: WebSocket, { headers, url = '' }: IncomingMessage): void {
    if (headers.host?.startsWith('external')) {
      if (url === '/wallet-1') this.connection = new ExternalConnection(socket);
      else socket.terminate();
      return;
    }
    if (url.startsWith('/barcode-scanning.sys.tessel/process')) {
      let last: Promise<unknown> = Promise.resolve();
      socket.on('message', (data: Buffer) => {
        if (data.length === 4) return; // four bytes are the rotation of the pictures
        last = last.then(async () => {
          const text = await this.options.readPicture?.(data);
          socket.send(JSON.stringify(text === undefined ? [] : [{ data: text }]));
        });
      });
    }
  }
}

/** The app's site, told that it runs on the platform. */
function passToSite(request: IncomingMessage, response: ServerResponse): void {
  const { method, url: path, headers } = request;
  const isPage = /^\/(\?|$)|index\.html/.test(path!);
  const forwarded = { ...headers, ...(isPage && { 'accept-encoding': 'identity' }) };
  const options = { port: SITE_PORT, method, path, headers: forwarded };
  const passed = httpRequest(options, async (reply) => {
    if (!isPage) {
      response.writeHead(reply.statusCode!, reply.headers);
      reply.pipe(response);
      return;
    }
    let page = '';
    for await (const part of reply) page += part;
    const { 'content-length': _length, ...kept } = reply.headers;
    response.writeHead(reply.statusCode!, kept);
    const channel = 'tessel';
    const onPlatform = page.replace(/APP_CHANNEL = '\w+'/, `APP_CHANNEL = '${channel}'`);
    response.end(withPolicy([onPlatform], { kind: 'test', channel })[0]);
  });
  passed.on('error', () => response.destroy());
  request.pipe(passed);
}

interface Answer {
  readonly statusCode: number;
  readonly body: string;
}

/** The socket between the platform and the app: frames of text, each with its length in front. */
export class ExternalConnection {
  private received = Buffer.alloc(0);
  private requests = 0;
  private readonly waiting = new Map<number, (answer: Answer) => void>();
  /** How many answers each request got. */
  readonly answerCounts = new Map<number, number>();

  constructor(private readonly socket: WebSocket) {
    socket.on('message', (data: Buffer) => {
      this.received = Buffer.concat([this.received, data]);
      while (this.received.length >= 4 && this.received.length >= 4 + this.received.readUInt32LE()) {
        const end = 4 + this.received.readUInt32LE();
        this.take(this.received.toString('utf8', 4, end));
        this.received = this.received.subarray(end);
      }
    });
  }

  get isOpen(): boolean {
    return this.socket.readyState === this.socket.OPEN;
  }

  request(url: string, headers: Record<string, string>): Promise<Answer> {
    const req_id = this.requests++;
    const metaBody = { type: 3, senderUid: 1, data: '', metaId: `other-${req_id}` };
    this.send(JSON.stringify({ type: 0, req_id, method: 'GET', url, headers, metaBody }));
    return new Promise((resolve) => this.waiting.set(req_id, resolve));
  }

  send(text: string): void {
    const payload = Buffer.from(text);
    const length = Buffer.alloc(4);
    length.writeUInt32LE(payload.length);
    // Split the frame within its length: the app must not expect a whole frame in each message.
    this.socket.send(length.subarray(0, 3));
    this.socket.send(Buffer.concat([length.subarray(3), payload]));
  }

  private take(text: string): void {
    if (!text.startsWith('{')) return; // "pong" and "close"
    const { type, req_id, statusCode, metaBody } = JSON.parse(text) as {
      type: number;
      req_id: number;
      statusCode: number;
      metaBody: { type: number; data: string };
    };
    if (type !== 1) return;
    this.answerCounts.set(req_id, (this.answerCounts.get(req_id) ?? 0) + 1);
    const body = metaBody.type === 5 ? Buffer.from(metaBody.data, 'base64').toString() : metaBody.data;
    this.waiting.get(req_id)?.({ statusCode, body });
  }
}
