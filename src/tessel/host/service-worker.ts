import { CachedSignal } from '../ipc/signals';
import { remoteOf } from '../ipc/endpoint';
import type { MicroModuleManifest } from '../ipc/micro-module';
import { IpcHeaders } from '../ipc/messages';
import { IpcResponse, type IpcRequest, type IpcRequestInit } from '../ipc/requests';
import type { StreamIpc } from '../ipc/stream-ipc';
import { connectIpc } from '../ipc/web-socket';
import { defineElement } from './elements';
import { asks, external_url, pluginOf, read, socketUrl } from './module-client';

const CALLER_HEADER = 'X-External-Tessel-Host';
const EXTERNAL_URL = 'X-Ondrel-External-Url';
/** Requests, and shortcuts, that wait for the app to listen: a dialog about a new version may keep it from that for long. */
const MOST_WAITING = 12;
/** In ms: a user waits for it, to learn who asks. */
const LONGEST_QUERY = 5_000;

export const ServiceWorkerPlugin = pluginOf('dns.std.tessel', {
  close: asks('/close', read.boolean),
  restart: asks('/restart', read.object),
  /** What the platform knows of an app. */
  query: (plugin) => async (mmid: string) =>
    plugin
      .fetchApi('/query', { search: { mmid }, signal: AbortSignal.timeout(LONGEST_QUERY) })
      .object<MicroModuleManifest>(),
});

/** Whether the platform has the app. */
export async function canOpenUrl(mmid: string): Promise<{ success: boolean; message: unknown }> {
  try {
    const response = await ServiceWorkerPlugin.fetchApi('/query', { search: { mmid } });
    const success = response.ok && Boolean(await response.json());
    return { success, message: String(success) };
  } catch (message) {
    return { success: false, message };
  }
}

/** A request of another app. Whoever takes it answers it, once. */
export class ServiceWorkerFetchEvent {
  private isAnswered = false;

  constructor(private readonly request: IpcRequest) {}

  /** As the other app wrote it: it need not be one. */
  get address(): string {
    return this.request.url;
  }

  get url(): URL {
    return this.request.parsed_url;
  }

  /** The platform names the app, which cannot name itself. */
  get caller(): string | undefined {
    return this.request.headers.get(CALLER_HEADER) ?? undefined;
  }

  /** What the platform knows of the app. */
  async getRemoteManifest(): Promise<MicroModuleManifest | undefined> {
    return this.caller ? ServiceWorkerPlugin.query(this.caller) : undefined;
  }

  /** Answers in JSON. */
  respondWith(content: unknown): void {
    if (this.isAnswered) throw new Error('The request was answered already.');
    this.isAnswered = true;
    const { req_id, ipc, body } = this.request;
    body.letGo();
    const headers = new IpcHeaders({ 'Content-Type': 'application/json' });
    ipc.postMessage(IpcResponse.from(req_id, ipc, JSON.stringify(content), { headers }));
  }
}

/** The connection over which apps reach each other, open from the start of the kit. */
export class ServiceWorkerListener {
  private readonly ipc: Promise<StreamIpc>;
  private readonly requests = new CachedSignal<[ServiceWorkerFetchEvent]>(MOST_WAITING);
  private readonly shortcuts = new CachedSignal<[data: string]>(MOST_WAITING);
  /** What comes before somebody listens waits for it, each for its own. */
  readonly onFetch = this.requests.listen;
  readonly onShortcut = this.shortcuts.listen;

  constructor() {
    this.ipc = connectToHost();
    this.ipc.then(
      (ipc) => {
        ipc.onRequest((request) => {
          const event = new ServiceWorkerFetchEvent(request);
          if (!this.requests.emit(event)) event.respondWith({ data: null });
        });
        ipc.onEvent(({ name, text }) => name === 'shortcut' && this.shortcuts.emit(text));
      },
      (error: unknown) => console.error(error),
    );
  }

  /** Asks another app. */
  async externalFetch(mmid: string, url: URL, init: IpcRequestInit = {}): Promise<Response> {
    const headers = new IpcHeaders(init.headers).init('mmid', mmid);
    const ipc = await this.ipc;
    return (await ipc.request(url, { ...init, headers })).toResponse(url.href, init.signal);
  }
}

/**
 * The host names the socket in the page's query, at the first start at least. Anybody can make a link to the page: no
 * name may lead to another path, and one that leads nowhere is not remembered.
 */
async function connectToHost(): Promise<StreamIpc> {
  const setting = `url:${EXTERNAL_URL}`;
  const given = new URLSearchParams(location.search).get(EXTERNAL_URL);
  const names = [given, localStorage.getItem(setting)].filter((name) => name && /^\w[\w.~-]*$/.test(name));
  let failure = new Error(`unconfig url: ${EXTERNAL_URL}`);
  for (const name of names) {
    try {
      const ipc = await connectIpc(`${socketUrl(external_url)}/${name}`, host);
      localStorage.setItem(setting, name!);
      return ipc;
    } catch (error) {
      failure = error as Error;
    }
  }
  throw failure;
}

const mmid = location.host.slice(9);
const host = remoteOf(mmid, mmid);

export const ConfigPlugin = pluginOf('config.sys.tessel', {
  /** The app has the language after a restart. */
  setLang:
    (plugin) =>
    async (lang: string, reload = true): Promise<boolean> => {
      const isTaken = await plugin.fetchApi('/setLang', { search: { lang } }).boolean();
      if (isTaken && reload) ServiceWorkerPlugin.restart().catch((error: unknown) => console.warn(error));
      return isTaken;
    },
  /** This one is asked of the page's own address. */
  getLang: (plugin) => async () => plugin.fetchApi('/getLang', { base: location.href }).text(),
});

defineElement('tessel-config', () => ({ setLang: ConfigPlugin.setLang, getLang: ConfigPlugin.getLang }));
