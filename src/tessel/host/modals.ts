import { remoteOf } from '../ipc/endpoint';
import { CachedSignal } from '../ipc/signals';
import { connectIpc } from '../ipc/web-socket';
import { api_url, BasePlugin, type Query } from './module-client';
import { WindowPlugin } from './window';

export enum MODAL_STATE {
  INIT = 'init',
  OPENING = 'opening',
  OPEN = 'open',
  CLOSING = 'closing',
  CLOSE = 'close',
  DESTROYING = 'destroying',
  DESTROY = 'destroy',
}

interface ModalCallback {
  readonly type: 'open' | 'close' | 'close-alert';
  readonly confirm?: boolean;
}

interface ModalRecord {
  readonly modalId: string;
  /** The id of the place in which the page of a sheet is drawn. */
  readonly renderId: string;
}

const module = new BasePlugin(WindowPlugin.mmid);

/** An alert or sheet that the host draws over the window. */
export class WindowModal {
  state = MODAL_STATE.INIT;
  /** Whether the user confirmed an alert. */
  result = false;
  private readonly changes = new CachedSignal<[MODAL_STATE]>();
  readonly onStateChange = this.changes.listen;

  constructor(
    readonly modal: ModalRecord,
    callbacks: CachedSignal<[ModalCallback]>,
  ) {
    callbacks.listen(({ type, confirm = false }) => {
      if (type === 'close-alert') this.result = confirm;
      this.enter(type === 'open' ? MODAL_STATE.OPEN : MODAL_STATE.CLOSE);
    });
  }

  private enter(state: MODAL_STATE): void {
    if (state === this.state) return;
    this.state = state;
    this.changes.emit(state);
  }

  async awaitState(state: MODAL_STATE): Promise<void> {
    if (this.state === state) return;
    await new Promise<void>((resolve) => {
      const stop = this.onStateChange((entered) => {
        if (entered !== state) return;
        stop();
        resolve();
      });
    });
  }

  isState(...states: readonly MODAL_STATE[]): boolean {
    return states.includes(this.state);
  }

  get isDestroyed(): boolean {
    return this.isState(MODAL_STATE.DESTROYING, MODAL_STATE.DESTROY);
  }

  open = () => this.change('/openModal', MODAL_STATE.OPENING, MODAL_STATE.OPEN);
  close = () => this.change('/closeModal', MODAL_STATE.CLOSING, MODAL_STATE.CLOSE);

  /** Removes the modal. The host reports this only by its answer, not by an event. */
  async destroy(): Promise<void> {
    if (this.isDestroyed) return;
    this.enter(MODAL_STATE.DESTROYING);
    await this.ask('/removeModal');
    this.enter(MODAL_STATE.DESTROY);
  }

  private async change(path: string, underWay: MODAL_STATE, wanted: MODAL_STATE): Promise<void> {
    if (this.isDestroyed || this.isState(underWay, wanted)) return;
    this.enter(underWay);
    await this.ask(path);
    await this.awaitState(wanted);
  }

  private ask(path: string): Promise<void> {
    return module.fetchApi(path, { search: { modalId: this.modal.modalId } }).void();
  }
}

/** Creates a modal. The host reports the modal's events over a separate connection. */
async function createModal(type: string, args: object = {}): Promise<WindowModal> {
  const id = `${type}-${Math.random().toString(26).slice(2)}`;
  const callbackUrl = new URL(`/internal/callback?id=${id}`, api_url);
  // The host offers this socket without encryption only. From an encrypted page, the browser refuses to open it.
  const registry = new URL(`/internal/registry-callback?id=${id}`, api_url.replace(/^https?/, 'ws'));
  const ipc = await connectIpc(registry, remoteOf('localhost.tessel'));
  const callbacks = new CachedSignal<[ModalCallback]>(100);
  ipc.onFetch(async ({ ipcRequest }) => {
    callbacks.emit(JSON.parse(await ipcRequest.body.text()) as ModalCallback);
    return { body: '' };
  });
  // Without the connection, the host cannot report that the modal was closed.
  ipc.onClose(() => callbacks.emit({ type: 'close' }));
  const own = { callbackUrl: JSON.stringify(callbackUrl.href), open: true, once: true };
  const search: Query = { type, ...args, ...own };
  return new WindowModal(await module.fetchApi('/createModal', { search }).object<ModalRecord>(), callbacks);
}

/** Shows an alert. Returns whether the user confirmed it. */
export async function alert(args: object): Promise<boolean> {
  const modal = await createModal('alert', args);
  await modal.awaitState(MODAL_STATE.CLOSE);
  return modal.result;
}

/** Opens a sheet that shows a page. */
export async function createBottomSheets(url: string): Promise<WindowModal> {
  const sheet = await createModal('bottom-sheets');
  await new BasePlugin('webview.sys.tessel')
    .fetchApi('/open', { search: { url, rid: sheet.modal.renderId } })
    .void();
  return sheet;
}
