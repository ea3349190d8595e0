import { JsonLinesTransform, PushReadableStream } from '../ipc/streams';
import { CachedSignal } from '../ipc/signals';
import { openSocket } from '../ipc/web-socket';
import { api_url, socketUrl, type BasePlugin } from './module-client';

export type StateView<State> = Pick<
  StateObserver<State>,
  'getState' | 'onChange' | 'observe' | 'stopObserve'
>;

/** The last known state of a module, which reports its changes over a socket. */
export class StateObserver<State> {
  private readonly changes = new CachedSignal<[State]>();
  readonly onChange = this.changes.listen;
  private current?: State;
  private socket?: WebSocket;

  /** @param adjust completes the address of the socket */
  constructor(
    private readonly plugin: BasePlugin,
    private readonly fetchState: () => Promise<State>,
    private readonly adjust: (address: URL) => Promise<void> = async () => undefined,
  ) {}

  get currentState(): State | undefined {
    return this.current;
  }

  /** The state of the module. Asks the host only when nothing is known yet, or when forced. */
  async getState(force = false): Promise<State> {
    if (force || this.current === undefined) this.take(await this.fetchState());
    return this.current!;
  }

  /** The same state in another form. */
  as<Form>(decode: (state: State) => Form): StateView<Form> {
    return {
      getState: async (force) => decode(await this.getState(force)),
      onChange: (listener) => this.onChange((state) => listener(decode(state))),
      observe: () => this.observe(),
      stopObserve: () => this.stopObserve(),
    };
  }

  private take(state: State): void {
    this.current = state;
    this.changes.emit(state);
  }

  /** Follows the changes until the socket closes. */
  async observe(): Promise<void> {
    const address = new URL(`${socketUrl(api_url)}/${this.plugin.mmid}/observe`);
    await this.adjust(address);
    const socket = await openSocket(address, 'arraybuffer');
    this.socket = socket;
    const income = new PushReadableStream<BufferSource>();
    socket.addEventListener('message', ({ data }: MessageEvent<ArrayBuffer>) => income.enqueue(data));
    socket.addEventListener('close', () => income.close());
    const states = income.stream
      .pipeThrough(new TextDecoderStream())
      .pipeThrough(new JsonLinesTransform<State>());
    await states.pipeTo(new WritableStream({ write: (state) => this.take(state) }));
  }

  stopObserve(): void {
    this.socket?.close();
  }
}
