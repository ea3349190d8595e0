import { PromiseOut } from '#toolkit/deferred';
import { messageHandler } from './haptics';

/** Gives watchers their ids, and tells them to close. The host's web view may supply this object. */
interface CloseWatcherKit {
  registryToken(token: string): void;
  tryClose(id: string): void;
  _watchers: Map<string, EventTarget>;
  _tasks: Map<string, (id: string) => void>;
}

/** The page's global objects. The host looks for the kit there, to give watchers their ids and to report steps back. */
const page = globalThis as {
  __native_close_watcher_kit__?: Partial<CloseWatcherKit>;
  CloseWatcher?: typeof TesselCloseWatcher;
};

/** Reports when the user goes back, so that a dialog can close. For browsers without a `CloseWatcher` of their own. */
class TesselCloseWatcher extends EventTarget {
  private listener: ((event: Event) => void) | null = null;
  private readonly id = new PromiseOut<string>();
  private isClosed = false;

  constructor() {
    super();
    const token = URL.createObjectURL(new Blob(['create-close-watcher'], { type: 'text/html' }));
    kit._tasks.set(token, this.id.resolve);
    void this.id.promise.then((id) => {
      kit._tasks.delete(token);
      kit._watchers.set(id, this);
      this.addEventListener('close', (event) => this.end(id, event), { once: true });
    });
    kit.registryToken(token);
  }

  get onclose() {
    return this.listener;
  }
  /** A value that is no function removes the listener. */
  set onclose(listener) {
    this.listener = typeof listener === 'function' ? listener : null;
  }

  private end(id: string, event: Event): void {
    this.isClosed = true;
    kit._watchers.delete(id);
    this.listener?.(event);
  }

  async close(): Promise<void> {
    if (!this.isClosed) kit.tryClose(await this.id.promise);
  }
}

/** Gives watchers their ids. Those made without a tap share the top one's id: a step back then closes the newest. */
class PageCloseWatcherKit implements CloseWatcherKit {
  readonly _watchers = new Map<string, EventTarget>();
  readonly _tasks = new Map<string, (id: string) => void>();
  private readonly stack: string[] = [];
  private count = 0;

  constructor() {
    addEventListener('keydown', ({ key }) => key === 'Escape' && this.tryClose(this.stack.at(-1)));
    const { navigation } = globalThis as { navigation?: EventTarget };
    navigation?.addEventListener('navigate', (event) => {
      // A step back closes the top watcher, and must not leave the page below.
      const isBack = (event as NavigateEvent).navigationType === 'traverse';
      if (isBack && this.stack.length) event.preventDefault();
      this.tryClose(this.stack.at(-1));
    });
  }

  registryToken(token: string): void {
    if (navigator.userActivation?.isActive || !this.stack.length) this.stack.push(`#cw-${this.count++}`);
    this._tasks.get(token)?.(this.stack.at(-1)!);
  }

  tryClose(id?: string): void {
    const place = id === undefined ? -1 : this.stack.indexOf(id);
    if (place < 0) return;
    this.stack.splice(place, 1);
    this._watchers.get(id!)?.dispatchEvent(new Event('close'));
  }
}

function findKit(): CloseWatcherKit {
  const given = page.__native_close_watcher_kit__;
  const maps = { _watchers: new Map(), _tasks: new Map() };
  if (given) return Object.assign(given, { ...maps, ...given }) as CloseWatcherKit;
  const handler = messageHandler('closeWatcher');
  if (!handler) return new PageCloseWatcherKit();
  return {
    ...maps,
    registryToken: (token) => handler.postMessage({ token }),
    tryClose: (id) => handler.postMessage({ id }),
  };
}

const kit = (page.__native_close_watcher_kit__ = findKit());

export const CloseWatcher = (page.CloseWatcher ??= TesselCloseWatcher);
