/*
 * Keeps a module's state, its connections and its requests to others. Starts and stops queue up in
 * the promise `running`, where each waits for the one before. Connections collected in `ipcSet`
 * are pinged once the module runs and closed when it stops. Events of connections opened by others
 * go out through signals, whose listeners last until the stop. Requests pass first through the
 * adapters of one shared registry, then to the network.
 */
import type { Ipc, IpcRemote } from './endpoint';
import type { IpcEvent } from './messages';
import { readable, type Reply } from './replies';
import { resolveUrl } from './addresses';
import { CachedSignal } from './signals';

/** The fields of a module's manifest, in this order. Most are those of a web app's manifest. */
const MANIFEST_FIELDS = [
  'mmid',
  'name',
  'short_name',
  'ipc_support_protocols',
  'tessel_deeplinks',
  'categories',
  'dir',
  'lang',
  'description',
  'icons',
  'screenshots',
  'display',
  'orientation',
  'theme_color',
  'background_color',
  'shortcuts',
] as const;

export interface MicroModuleManifest extends IpcRemote {
  readonly short_name?: string;
  readonly [member: string]: unknown;
}

export interface MicroModuleContext {
  readonly dns: { connect(mmid: string): Promise<readonly [Ipc, ...unknown[]]> };
}

/**
 * Returns undefined to leave the request to the next adapter, and at last to `fetch`.
 */
type FetchAdapter = (
  module: MicroModule,
  url: URL,
  init: RequestInit,
) => Promise<Response | undefined> | Response | undefined;

/** Adapters that may answer a module's requests before the network does; the highest order is asked first. */
export class FetchAdapterRegistry {
  private readonly adapterOrderMap = new Map<FetchAdapter, number>();

  /**
   * Makes a new array each time, so adapters added or removed during a request do not disturb its
   * loop. Equal orders keep the order of adding: 0, 5, 0 gives the 5, then the two zeros as they
   * came.
   */
  get adapters(): readonly FetchAdapter[] {
    return [...this.adapterOrderMap].sort(([, a], [, b]) => b - a).map(([adapter]) => adapter);
  }

  append(adapter: FetchAdapter, order = 0): () => void {
    this.adapterOrderMap.set(adapter, order);
    return () => this.remove(adapter);
  }

  remove(adapter: FetchAdapter): void {
    this.adapterOrderMap.delete(adapter);
  }
}

export const nativeFetchAdapters = new FetchAdapterRegistry();

/** A unit of the platform with connections to others. Starts and stops run one after another. */
export abstract class MicroModule implements IpcRemote {
  abstract readonly mmid: string;
  abstract readonly name: string;
  abstract readonly ipc_support_protocols: IpcRemote['ipc_support_protocols'];
  abstract readonly tessel_deeplinks: readonly string[];
  abstract readonly categories: readonly string[];
  readonly short_name?: string;
  readonly dir?: string;
  readonly lang?: string;
  readonly description?: string;
  readonly icons?: readonly object[];
  readonly screenshots?: readonly object[];
  readonly display?: string;
  readonly orientation?: string;
  readonly theme_color?: string;
  readonly background_color?: string;
  readonly shortcuts?: readonly object[];

  private manifest?: MicroModuleManifest;
  protected context?: MicroModuleContext;
  private readonly ipcSet = new Set<Ipc>();
  /**
   * The state after the last step asked for. It never rejects, so it can be chained without a
   * handler.
   */
  private running = Promise.resolve(false);

  private readonly shutdowns = new CachedSignal();
  private readonly connects = new CachedSignal<[Ipc, unknown]>();
  private readonly activities = new CachedSignal<[IpcEvent, Ipc]>();
  private readonly renderers = new CachedSignal<[IpcEvent, Ipc]>();
  readonly onAfterShutdown = this.shutdowns.listen;
  readonly onConnect = this.connects.listen;
  readonly onActivity = this.activities.listen;
  readonly onRenderer = this.renderers.listen;

  protected abstract _bootstrap(context: MicroModuleContext): Promise<void>;
  protected abstract _shutdown(): Promise<void>;

  /**
   * The first manifest is kept, so a field that is set after the first call does not appear in it.
   */
  toManifest(): MicroModuleManifest {
    const fields = MANIFEST_FIELDS.map((field) => [field, this[field]]);
    return (this.manifest ??= Object.fromEntries(fields) as MicroModuleManifest);
  }

  isRunning(): Promise<boolean> {
    return this.running;
  }

  bootstrap(context: MicroModuleContext): Promise<void> {
    return this.change(true, 'alreay running', async () => {
      // Set before `_bootstrap`, so that `connect` already works inside it.
      this.context = context;
      await this._bootstrap(context);
    });
  }

  shutdown(): Promise<void> {
    return this.change(false, 'already shutdown', async () => {
      this.context = undefined;
      for (const ipc of this.ipcSet) ipc.close();
      await this._shutdown();
    });
  }

  /** Runs a start or a stop. After a failure, the step still counts as done, and the caller gets the error. */
  private change(isStart: boolean, refusal: string, step: () => Promise<void>): Promise<void> {
    // `running` is replaced below before this step begins, so calls in the same tick queue up: of
    // two calls to `bootstrap`, the second sees true and throws. A step must not await another
    // step or `isRunning`, because each would wait for the other.
    const before = this.running;
    const done = before.then(async (isRunning) => {
      if (isRunning === isStart) throw new Error(`module ${this.mmid} ${refusal}`);
      try {
        await step();
      } finally {
        // A connection added while the module was stopped got no ping then, so it gets one here,
        // even after a failed start.
        if (isStart) for (const ipc of this.ipcSet) ping(ipc);
        else this.forgetAll();
      }
    });
    // Both outcomes give `isStart`: a refused step finds the module in that very state, and a
    // failure must not pass to the next step in the queue.
    this.running = done.then(
      () => isStart,
      () => isStart,
    );
    return done;
  }

  private forgetAll(): void {
    // Emitted before the clearing, or no listener would hear of the stop. Listeners must be added
    // again for the next run.
    this.shutdowns.emit();
    for (const signal of [this.shutdowns, this.connects, this.activities, this.renderers]) signal.clear();
  }

  async connect(mmid: string): Promise<Ipc | undefined> {
    return (await this.context?.dns.connect(mmid))?.[0];
  }

  /** Keeps a connection, which is closed when the module stops. */
  addToIpcSet(ipc: Ipc): void {
    this.ipcSet.add(ipc);
    ipc.onClose(() => this.ipcSet.delete(ipc));
    void this.running.then((isRunning) => isRunning && ping(ipc));
  }

  /** Called when another module has opened a connection to this one. */
  beConnect(ipc: Ipc, reason: unknown): void {
    this.addToIpcSet(ipc);
    ipc.onEvent((event) => {
      if (event.name === 'activity') this.activities.emit(event, ipc);
      if (event.name === 'renderer') this.renderers.emit(event, ipc);
    });
    // Emitted last, so that listeners find the connection already kept and its events already
    // forwarded.
    this.connects.emit(ipc, reason);
  }

  nativeFetch(address: string | URL | Request, init: RequestInit = {}): Reply {
    const url = resolveUrl(address instanceof Request ? address.url : String(address));
    const options = address instanceof Request ? address : init;
    return readable(url.href, this.answer(url, options));
  }

  private async answer(url: URL, init: RequestInit): Promise<Response> {
    // Asks one adapter at a time. One that throws fails the request, and the rest are not asked.
    for (const adapter of nativeFetchAdapters.adapters) {
      const response = await adapter(this, url, init);
      if (response) return response;
    }
    return fetch(
      url,
      init.body instanceof ReadableStream ? ({ ...init, duplex: 'half' } as RequestInit) : init,
    );
  }
}

/** Pings another module, and ignores a missing answer. */
const ping = (ipc: Ipc): void => void ipc.ready().catch(() => undefined);
