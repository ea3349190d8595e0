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

/** Bytes that may wait unread before the sender is asked to pause. */
const LONGEST_QUEUE = 2 ** 22;

/**
 * A stream is aborted when more unread bytes than this have arrived, because its sender does not pause. The limit is
 * higher once somebody has read: much may already be on its way when the sender is asked to pause.
 */
const MOST_UNREAD = 4 * LONGEST_QUEUE;
const MOST_BEHIND_READER = 8 * MOST_UNREAD;

/**
 * The body of a request or response, in several forms. `u8a` and `text` read a stream to its end, so `stream` can't be
 * read after them.
 */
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

  /** Drops a body that nobody will read: otherwise, the sender of its stream would wait until the connection ends. */
  letGo(): void {
    // Fails if the stream is broken or being read.
    if (this.raw instanceof ReadableStream) this.raw.cancel().catch(() => undefined);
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

/** The body of each stream, so that a stream which is sent twice still has only one. */
const bodiesByStream = new WeakMap<object, IpcBodySender>();
/**
 * Streams that are being sent, by the ids of their descriptors. If the other side sends such a stream back, it is read
 * directly.
 */
const sendersByMetaId = new Map<string, IpcBodySender>();

const contextId = crypto.randomUUID();
let streamCount = 0;

/** A body to be sent. Text and bytes travel within the message; a stream is read while the other side asks for data. */
export class IpcBodySender extends IpcBody {
  readonly metaBody: MetaBody;
  /**
   * The endpoints to which the stream was sent. Endpoints that have not asked for data when the stream starts get none.
   */
  private readonly readers = new Map<Ipc, 'waiting' | 'pulling' | 'paused'>();
  private readonly stops: (() => void)[] = [];
  private gate = new PromiseOut();
  private isOpened = false;
  private cancelSource?: () => Promise<void>;

  /** @param label is added to the id of a stream */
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

  /** Lets the other side of an endpoint pull the stream, unless the stream has started already. */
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

  /** Removes an endpoint from the readers. After the last one, the stream is cancelled. */
  private leave(ipc: Ipc): void {
    this.readers.delete(ipc);
    if (!this.readers.size) this.close();
  }

  private close(): void {
    for (const stop of this.stops) stop();
    sendersByMetaId.delete(this.metaBody.metaId);
    this.cancelSource?.().catch(() => undefined); // fails if the source is broken or being read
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

  /**
   * Sends a message and waits until all connections can take more, so that the source is read no faster than the
   * slowest one allows.
   */
  private async post(message: IpcStreamMessage): Promise<void> {
    this.isOpened = true;
    for (const [ipc, state] of this.readers) if (state === 'waiting') this.readers.delete(ipc);
    const readers = [...this.readers.keys()];
    for (const ipc of readers) ipc.postMessage(message);
    await Promise.all(readers.map((ipc) => ipc.drained()));
  }
}

// Receiving

/** The endpoint that receives each stream: the first one to which its descriptor came. */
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
  let wasPulled = false;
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
      } else if (unread > (wasPulled ? MOST_BEHIND_READER : MOST_UNREAD)) {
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
      // Called when a reader waits and no data is there.
      pull() {
        if (isPulling) return;
        isPulling = wasPulled = true;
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
