import { PromiseOut } from '#toolkit/deferred';
import './host/kit';
import type { MicroModuleManifest } from './ipc/micro-module';
import { getTesselBrowserVersion } from './host/browser-version';
import { UpdateControllerPlugin } from './host/plugins';
import {
  canOpenUrl,
  ConfigPlugin,
  ServiceWorkerListener,
  ServiceWorkerPlugin,
  type ServiceWorkerFetchEvent,
} from './host/service-worker';
import { WindowPlugin } from './host/window';
import { WALLET_AUTHORIZE_PATH } from './request-paths';

/** The app that sent a request, as far as the platform knows it. */
export interface CallerApp {
  /** The app's id, which the platform guarantees. All other fields come from the app itself. */
  readonly id?: string;
  readonly manifest?: MicroModuleManifest;
}

export type AppRequestHandler = (eventId: string, url: URL, caller?: string) => void;

/** This app's connection to the Tessel platform, and through it to other apps. */
export class TesselAppBridge {
  private readonly platform = new ServiceWorkerListener();
  /** Requests that the handler has received and not yet answered. */
  private readonly pending = new Map<string, ServiceWorkerFetchEvent>();
  private requests = 0;
  private isListening = false;

  /** Sets the handler of requests, and passes it those that are waiting. */
  initAppOndrelEventListener(handler: AppRequestHandler): void {
    if (this.isListening) throw new Error('Ondrel already exists for listening!');
    this.isListening = true;
    this.platform.onFetch((event) => {
      const eventId = `eventId:${Date.now()}-${this.requests++}`;
      this.pending.set(eventId, event);
      if (URL.canParse(event.address, document.baseURI)) handler(eventId, event.url, event.caller);
      else this.removeEventId(eventId);
    });
  }

  /** Returns the app that sent a request, or undefined once the request is answered. */
  async getCallerAppInfo(eventId: string): Promise<CallerApp | undefined> {
    const event = this.pending.get(eventId);
    if (!event) return undefined;
    const manifest = await event.getRemoteManifest().catch((error: unknown) => void console.warn(error));
    return { id: event.caller, manifest: manifest ?? undefined };
  }

  /** Answers a request. Returns false if it was answered before. */
  respondWith(eventId: string, data: unknown): boolean {
    const event = this.pending.get(eventId);
    this.pending.delete(eventId);
    event?.respondWith({ data });
    return event !== undefined;
  }

  /** Refuses a request that has no answer yet. */
  removeEventId(eventId: string): boolean {
    return this.respondWith(eventId, null);
  }

  /** Sends a request to another app. */
  getExternalAppData(mmid: string, path: string, params?: object) {
    const url = new URL(path, document.baseURI);
    const query =
      path === WALLET_AUTHORIZE_PATH.signature ? { signaturedata: JSON.stringify(params) } : params;
    for (const [name, value] of Object.entries(query ?? {})) url.searchParams.set(name, String(value));
    const data = new PromiseOut<unknown>();
    const request = new AbortController();
    const answer = this.platform
      .externalFetch(mmid, url, { signal: request.signal })
      .then((response) => response.json());
    answer.then((content: { data: unknown }) => data.resolve(content.data), data.reject);
    return {
      getData: () => data.promise,
      abort: () => {
        data.reject(new Error('request abort'));
        request.abort();
      },
    };
  }

  /** Opens another app, by sending it a request with this app's address. */
  openApp(mmid: string): void {
    this.platform.externalFetch(mmid, new URL('/', document.baseURI)).catch((error) => console.warn(error));
  }

  canOpenUrl = canOpenUrl;
  getTesselBrowserVersion = getTesselBrowserVersion;
  appMaximize = WindowPlugin.maximize;
  /** Asks the platform to install the app or version at that address. Returns whether it accepts. */
  appVersionUpdate = UpdateControllerPlugin.download;
  /** Asks the platform to change the app's language. The change takes effect after a restart. */
  setLang = (lang: string, reload = false): Promise<boolean> => ConfigPlugin.setLang(lang, reload);
  restart = async (): Promise<void> => void (await ServiceWorkerPlugin.restart());
}
