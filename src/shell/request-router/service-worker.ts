import {
  folderOf,
  isDeployed,
  readMetadata,
  resolveLocale,
  savedLanguage,
  withBase,
  type LocaleId,
} from './locale-choice';
import { isRequest, SW_RESULT_CODE, type RouterReply } from './messages';

declare const self: ServiceWorkerGlobalScope;
declare const UNTOUCHED_PREFIXES: readonly string[];

/** Serves the app in the user's language. */
class LocaleServiceWorker {
  private current: LocaleId = resolveLocale(self.navigator.language);
  private firstChoice?: Promise<unknown>;

  constructor() {
    void this.ready().catch((error: unknown) => console.error('request router: no locale yet', error));
    self.addEventListener('install', () => {
      console.info('request router: install');
      void self.skipWaiting();
    });
    // Open pages without a router don't get this one. The loader reloads its own page, and the app then runs under it.
    self.addEventListener('activate', () => {
      console.info('request router: activate');
      void self.skipWaiting();
    });
    self.addEventListener('fetch', (event) => this.onFetch(event));
    self.addEventListener('message', (event) => void this.onMessage(event));
  }

  private onFetch(event: FetchEvent): void {
    const { origin, pathname } = new URL(event.request.url);
    if (origin !== self.location.origin || UNTOUCHED_PREFIXES.some((prefix) => pathname.startsWith(prefix))) {
      return;
    }
    // The app's pages have no files of their own: the entry page shows them all.
    const isPage = pathname === '/' || event.request.mode === 'navigate';
    event.respondWith(
      isPage ? this.serveEntryPage() : this.serveFile(pathname, event.request.integrity || undefined),
    );
  }

  private async serveEntryPage(): Promise<Response> {
    // Fetch the page at once, without waiting for the metadata: they nearly always confirm the wanted language.
    const wanted = resolveLocale(await wantedLanguage());
    const [page] = await Promise.all([fetchEntryPage(wanted), this.ready()]);
    return this.current === wanted ? page : fetchEntryPage(this.current);
  }

  private async serveFile(path: string, integrity?: string): Promise<Response> {
    if (path.startsWith('/locales/')) return fetchWhole(path, integrity);
    // Any other path means a file of the user's language.
    await this.ready();
    const reply = await fetchWhole(folderOf(this.current) + path.slice(1), integrity);
    return uncached(reply.body, reply);
  }

  private async onMessage({ data, source }: ExtendableMessageEvent): Promise<void> {
    if (!isRequest(data)) return;
    const [id, cmd, ...args] = data;
    console.info('request router:', cmd);
    let reply: RouterReply;
    try {
      reply = [id, cmd, SW_RESULT_CODE.SUCCESS, await this.run(cmd, args)];
    } catch (error) {
      reply = [id, cmd, SW_RESULT_CODE.ERROR, error instanceof Error ? error.message : String(error)];
    }
    source?.postMessage(reply);
  }

  private run(cmd: string, args: readonly unknown[]): unknown {
    switch (cmd) {
      case 'set-lang':
        return this.setLanguage(String(args[0]));
      case 'get-lang':
        return this.current;
      case 'get-version':
        return readMetadata().then((metadata) => metadata.version);
      default:
        throw new Error(`unknown cmd: ${cmd}`);
    }
  }

  private async setLanguage(tag: string): Promise<LocaleId> {
    await this.ready();
    const locale = resolveLocale(tag);
    if (locale !== this.current) await this.choose(locale);
    await savedLanguage.write(tag);
    return this.current;
  }

  /** Waits for the choice of the locale. If it failed, the next request tries again. */
  private ready(): Promise<unknown> {
    return (this.firstChoice ??= this.chooseFirst().catch((error: unknown) => {
      this.firstChoice = undefined;
      throw error;
    }));
  }

  private async chooseFirst(): Promise<void> {
    const tag = await wantedLanguage();
    console.info('request router: language', self.navigator.languages, tag);
    await this.choose(resolveLocale(tag));
  }

  private async choose(locale: LocaleId): Promise<void> {
    if (isDeployed(await readMetadata(), locale)) this.current = locale;
  }
}

const wantedLanguage = async (): Promise<string> => (await savedLanguage.read()) || self.navigator.language;

/** Fetches the newest entry page: an old one from the cache could request files that no longer exist. */
async function fetchEntryPage(locale: LocaleId): Promise<Response> {
  const reply = await fetch(`${folderOf(locale)}index.html`, { cache: 'no-cache' });
  return uncached(withBase(await reply.text(), locale), reply);
}

/**
 * Loads a file. If that fails and the page has given the file's hash, loads it again without the browser's cache:
 * otherwise, a damaged file there could keep the app from starting.
 */
async function fetchWhole(address: string, integrity?: string): Promise<Response> {
  return fetch(address, { integrity }).catch((error: unknown) => {
    if (!integrity) throw error;
    return fetch(address, { integrity, cache: 'reload' });
  });
}

function uncached(body: BodyInit | null, { status, headers }: Response): Response {
  const reply = new Response(body, { status, headers });
  reply.headers.set('cache-control', 'no-cache');
  return reply;
}

new LocaleServiceWorker();
