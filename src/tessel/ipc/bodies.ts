import { PromiseOut } from '#toolkit/deferred';
import { bytesToText, concatBytes, textToBytes, type Bytes } from './bytes';
import type { Ipc } from './endpoint';
import {
  IPC_DATA_ENCODING,
  IpcStreamAbort,
  IpcStreamData,
  IpcStreamEnd,
  IpcStreamPaused,
  IpcStreamPulling,
  type IpcStreamMessage,
} from './messages';
import { META_BODY_TYPE, MetaBody, type MetaBodyFields } from './meta-body';

export type BodyData = string | Bytes | ReadableStream<Bytes>;

/** So much may wait unread before the sender is asked to pause. */
const LONGEST_QUEUE = 2 ** 22;

/** A sender that goes on all the same is cut off here. What was under way when it was asked to pause fits in. */
const MOST_UNREAD = 4 * LONGEST_QUEUE;

/** The body of a request or response. Each of its forms is made once; to make another one reads a stream up. */
export abstract class IpcBody {
  abstract readonly metaBody: MetaBody;
  private bytes?: Promise<Bytes>;

  constructor(readonly raw: BodyData) {}

  u8a(): Promise<Bytes> {
    return (this.bytes ??= collect(this.raw));
  }

  stream(): ReadableStream<Bytes> {
    return this.raw instanceof ReadableStream ? this.raw : new Blob([this.raw]).stream();
  }

  /** For whoever does not read it: the sender of a stream would wait as long as the connection lasts. */
  letGo(): void {
    if (this.raw instanceof ReadableStream) this.raw.cancel().catch(() => undefined); // it has failed already
  }

  async text(): Promise<string> {
    return typeof this.raw === 'string' ? this.raw : bytesToText(await this.u8a());
  }
}

async function collect(data: BodyData): Promise<Bytes> {
  if (typeof data === 'string') return textToBytes(data);
  if (!(data instanceof ReadableStream)) return data;
  const parts: Bytes[] = [];
  const reader = data.getReader();
  for (let step = await reader.read(); !step.done; step = await reader.read()) parts.push(step.value);
  return concatBytes(parts);
}

// Sending

/** One stream is one body, however often it is sent. */
const bodiesByStream = new WeakMap<object, IpcBodySender>();
/** Streams that are under way, by their descriptors: one that comes back is read right here. */
const sendersByMetaId = new Map<string, IpcBodySender>();

const contextId = crypto.randomUUID();
let streamCount = 0;

/** Text and bytes travel within the message. A stream is read while somebody pulls it. */
export class IpcBodySender extends IpcBody {
  readonly metaBody: MetaBody;
  /** Each endpoint that carries the descriptor. Who has not pulled when the first bytes go is left out. */
  private readonly readers = new Map<Ipc, 'waiting' | 'pulling' | 'paused'>();
  private readonly stops: (() => void)[] = [];
  private gate = new PromiseOut();
  private isOpened = false;
  private cancelSource?: () => Promise<void>;

  /** @param label ends the stream's name, where there is one */
  static from(data: BodyData, ipc: Ipc, label?: string): IpcBodySender {
    const known = data instanceof ReadableStream ? bodiesByStream.get(data) : undefined;
    return known ?? new IpcBodySender(data, ipc, label);
  }

  private constructor(data: BodyData, ipc: Ipc, label?: string) {
    super(data);
    if (typeof data === 'string') this.metaBody = MetaBody.fromText(ipc.uid, data);
    else if (!(data instanceof ReadableStream)) this.metaBody = MetaBody.fromBinary(ipc.uid, data);
    else {
      const streamId = `${contextId}-${streamCount++}${label === undefined ? '' : `[${label}]`}`;
      const type = META_BODY_TYPE.STREAM_ID;
      this.metaBody = new MetaBody({ type, senderUid: ipc.uid, data: '', streamId });
      bodiesByStream.set(data, this);
      sendersByMetaId.set(this.metaBody.metaId, this);
      this.cancelSource = () => data.cancel();
      void this.pump(data, streamId);
    }
  }

  /** Lets the other side of an endpoint pull the stream. */
  usableByIpc(ipc: Ipc): void {
    const { streamId } = this.metaBody;
    if (!this.cancelSource || this.isOpened || this.readers.has(ipc)) return;
    this.readers.set(ipc, 'waiting');
    this.stops.push(
      ipc.onStream((message) => {
        if (message.stream_id === streamId) this.obey(message, ipc);
      }),
      ipc.onClose(() => this.leave(ipc)),
    );
  }

  private obey(message: IpcStreamMessage, ipc: Ipc): void {
    if (!this.readers.has(ipc)) return;
    if (message instanceof IpcStreamAbort) this.leave(ipc);
    if (message instanceof IpcStreamPulling) {
      this.readers.set(ipc, 'pulling');
      this.gate.resolve();
    }
    if (message instanceof IpcStreamPaused) {
      this.readers.set(ipc, 'paused');
      const isWanted = [...this.readers.values()].includes('pulling');
      if (!isWanted && this.gate.is_finished) this.gate = new PromiseOut();
    }
  }

  /** The last one to leave ends the stream. */
  private leave(ipc: Ipc): void {
    this.readers.delete(ipc);
    if (!this.readers.size) this.close();
  }

  private close(): void {
    for (const stop of this.stops) stop();
    sendersByMetaId.delete(this.metaBody.metaId);
    this.cancelSource?.().catch(() => undefined); // it has failed already
    this.cancelSource = undefined;
    this.gate.resolve();
  }

  private async pump(source: ReadableStream<Bytes>, streamId: string): Promise<void> {
    await this.gate.promise;
    if (!this.cancelSource) return;
    const reader = source.getReader();
    this.cancelSource = () => reader.cancel();
    try {
      for (let step = await reader.read(); !step.done; step = await reader.read()) {
        if (step.value.length) await this.post(IpcStreamData.fromBinary(streamId, step.value));
        await this.gate.promise;
      }
      await this.post(new IpcStreamEnd(streamId));
    } catch (error) {
      console.error(error);
      void this.post(new IpcStreamAbort(streamId));
    }
    this.close();
  }

  /** Waits until it is on its way: the source is read no faster than the slowest connection takes it. */
  private async post(message: IpcStreamMessage): Promise<void> {
    this.isOpened = true;
    for (const [ipc, state] of this.readers) if (state === 'waiting') this.readers.delete(ipc);
    const readers = [...this.readers.keys()];
    for (const ipc of readers) ipc.postMessage(message);
    await Promise.all(readers.map((ipc) => ipc.drained()));
  }
}

// Receiving

/** Which endpoint brings a stream: the first that heard of it. */
const receiversByStream = new Map<string, Ipc>();

export class IpcBodyReceiver extends IpcBody {
  static from(fields: MetaBodyFields, ipc: Ipc): IpcBody {
    const metaBody = new MetaBody(fields);
    return sendersByMetaId.get(metaBody.metaId) ?? new IpcBodyReceiver(metaBody, ipc);
  }

  private constructor(
    readonly metaBody: MetaBody,
    ipc: Ipc,
  ) {
    super(metaBody.type_isStream ? receivedStream(metaBody, ipc) : inlineData(metaBody));
  }
}

function inlineData(metaBody: MetaBody): string | Bytes {
  const isText = metaBody.type_encoding === IPC_DATA_ENCODING.UTF8;
  return isText ? (metaBody.data as string) : metaBody.binary;
}

function receivedStream(metaBody: MetaBody, claimant: Ipc): ReadableStream<Bytes> {
  const { senderUid, streamId = '' } = metaBody;
  const key = `${senderUid}/${streamId}`;
  const ipc = receiversByStream.get(key) ?? claimant;
  if (!receiversByStream.has(key)) {
    receiversByStream.set(key, ipc);
    metaBody.receiverUid = ipc.uid;
  }

  let isPulling = false;
  let stops: (() => void)[] = [];
  const end = () => {
    for (const stop of stops) stop();
    receiversByStream.delete(key);
  };
  const start = (controller: ReadableStreamDefaultController<Bytes>) => {
    const fail = (reason: string) => {
      end();
      controller.error(new Error(reason));
    };
    const take = (message: IpcStreamMessage) => {
      if (message.stream_id !== streamId) return;
      if (message instanceof IpcStreamAbort) return fail('The sender could not go on.');
      if (message instanceof IpcStreamEnd) {
        end();
        return controller.close();
      }
      if (!(message instanceof IpcStreamData)) return;
      controller.enqueue(message.binary);
      const unread = -controller.desiredSize!;
      if (isPulling && unread > LONGEST_QUEUE) {
        isPulling = false;
        ipc.postMessage(new IpcStreamPaused(streamId));
      } else if (unread > MOST_UNREAD) {
        ipc.postMessage(new IpcStreamAbort(streamId));
        fail('The sender does not pause.');
      }
    };
    controller.enqueue(metaBody.binary);
    stops = [ipc.onStream(take), ipc.onClose(() => fail('The connection was closed.'))];
    if (ipc.isClosed) fail('The connection was closed.');
  };
  return new ReadableStream<Bytes>(
    {
      start,
      // Called when a reader waits and nothing is there.
      pull() {
        if (isPulling) return;
        isPulling = true;
        ipc.postMessage(new IpcStreamPulling(streamId));
      },
      cancel() {
        end();
        ipc.postMessage(new IpcStreamAbort(streamId));
      },
    },
    new ByteLengthQueuingStrategy({ highWaterMark: 0 }),
  );
}
