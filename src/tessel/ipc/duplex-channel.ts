import { PromiseOut } from '#toolkit/deferred';
import type { Bytes } from './bytes';
import type { Ipc } from './endpoint';
import { IPC_DATA_ENCODING, IpcEvent } from './messages';
import { PushReadableStream } from './streams';

/** A text or some bytes: what a WebSocket carries, too. */
export type DuplexFrame = string | Bytes;

/** The next channel's number. The events that a channel makes carry it, so that the platform keeps their order. */
let orders = 0;

/**
 * Sends and receives frames, as events under the key with which a request was upgraded. Frames wait until the other
 * side is there.
 */
export class IpcDuplexChannel {
  private readonly income = new PushReadableStream<DuplexFrame>(() => this.close());
  private readonly outgoing = new PushReadableStream<DuplexFrame>();
  readonly frames = this.income.stream;
  private readonly peer = new PromiseOut<IpcEvent>();
  private readonly order = orders++;
  private readonly stops: (() => void)[];

  constructor(
    private readonly ipc: Ipc,
    private readonly key: string,
  ) {
    this.stops = [ipc.onEvent((event) => this.take(event)), ipc.onClose(() => this.fail())];
    ipc.postMessage(IpcEvent.fromText(`${key}/start`, '', this.order));
    void this.pump();
  }

  send(frame: DuplexFrame): void {
    this.outgoing.enqueue(frame);
  }

  /** Closes the channel, after sending the frames that still wait. */
  close(): void {
    this.outgoing.close();
    this.income.close();
  }

  private take(event: IpcEvent): void {
    if (event.name === `${this.key}/start`) this.peer.resolve(event);
    if (event.name === `${this.key}/close`) this.close();
    if (event.name !== `${this.key}/data`) return;
    this.income.enqueue(event.encoding === IPC_DATA_ENCODING.UTF8 ? event.text : event.binary);
  }

  private fail(): void {
    const reason = new Error('The connection was closed.');
    this.income.error(reason);
    this.outgoing.error(reason);
    this.peer.reject(reason);
  }

  private async pump(): Promise<void> {
    const { ipc, key, order } = this;
    try {
      // The side that starts second may have missed the first one's start event, so each sends back what it receives.
      ipc.postMessage(await this.peer.promise);
      const reader = this.outgoing.stream.getReader();
      for (let step = await reader.read(); !step.done; step = await reader.read()) {
        const from = typeof step.value === 'string' ? IpcEvent.fromText : IpcEvent.fromBinary;
        ipc.postMessage(from(`${key}/data`, step.value as string & Bytes, order));
      }
      ipc.postMessage(IpcEvent.fromText(`${key}/close`, '', order));
    } catch {
      // The connection was closed. Readers learn that from `frames`.
    }
    for (const stop of this.stops) stop();
  }
}
