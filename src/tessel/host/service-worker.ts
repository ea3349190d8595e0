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
/** The most requests, and the most shortcuts, that are kept until the app listens. A version dialog may delay that. */
const MOST_WAITING = 12;
/** Milliseconds to wait for the name of the app that asks: meanwhile, the user waits, too. */
const LONGEST_QUERY = 5_000;

export const ServiceWorkerPlugin = pluginOf('dns.std.tessel', {
  close: asks('/close', read.boolean),
  restart: asks('/restart', read.object),
  /** Returns the platform's record of an app. */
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

/** A request of another app. Its handler answers it once. */
export class ServiceWorkerFetchEvent {
  private isAnswered = false;

  constructor(private readonly request: IpcRequest) {}

  /** The address as the other app wrote it. It may be invalid. */
  get address(): string {
    return this.request.url;
  }

  get url(): URL {
    return this.request.parsed_url;
  }

  /** The id of the app that asks, as the platform gives it: an app cannot pretend to be another one. */
  get caller(): string | undefined {
    return this.request.headers.get(CALLER_HEADER) ?? undefined;
  }

  /** Returns the platform's record of the app that asks. */
  async getRemoteManifest(): Promise<MicroModuleManifest | undefined> {
    return this.caller ? ServiceWorkerPlugin.query(this.caller) : undefined;
  }

  /** Answers the request with JSON. */
  respondWith(content: unknown): void {
    if (this.isAnswered) throw new Error('The request was answered already.');
    this.isAnswered = true;
    const { req_id, ipc, body } = this.request;
    body.letGo();
    const headers = new IpcHeaders({ 'Content-Type': 'application/json' });
    ipc.postMessage(IpcResponse.from(req_id, ipc, JSON.stringify(content), { headers }));
  }
}

/** The connection to other apps. The constructor opens it. */
export class ServiceWorkerListener {
  private readonly ipc: Promise<StreamIpc>;
  private readonly requests = new CachedSignal<[ServiceWorkerFetchEvent]>(MOST_WAITING);
  private readonly shortcuts = new CachedSignal<[data: string]>(MOST_WAITING);
  /** Adds a listener for requests. Up to `MOST_WAITING` earlier ones are kept for the first listener. */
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

  /** Sends a request to another app. */
  async externalFetch(mmid: string, url: URL, init: IpcRequestInit = {}): Promise<Response> {
    const headers = new IpcHeaders(init.headers).init('mmid', mmid);
    const ipc = await this.ipc;
    return (await ipc.request(url, { ...init, headers })).toResponse(url.href, init.signal);
  }
}

/**
 * Connects to the socket that the page's query names, or else to the remembered one. Anybody can make a link to this
 * page, so a name must not lead to another path, and is remembered only if the connection succeeds.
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

// The app's id is the page's host without its first nine characters, such as "www-test.".
const mmid = location.host.slice(9);
const host = remoteOf(mmid, mmid);

export const ConfigPlugin = pluginOf('config.sys.tessel', {
  /** Changes the app's language. The change takes effect after a restart. */
  setLang:
    (plugin) =>
    async (lang: string, reload = true): Promise<boolean> => {
      const isTaken = await plugin.fetchApi('/setLang', { search: { lang } }).boolean();
      if (isTaken && reload) ServiceWorkerPlugin.restart().catch((error: unknown) => console.warn(error));
      return isTaken;
    },
  /** The current language. This request goes to the page's own origin. */
  getLang: (plugin) => async () => plugin.fetchApi('/getLang', { base: location.href }).text(),
});

defineElement('tessel-config', () => ({ setLang: ConfigPlugin.setLang, getLang: ConfigPlugin.getLang }));
