import { decode as decodeCbor, encodeInto } from 'cborg';
import { encodedLength } from 'cborg/length';
import { bytesToText, textToBytes, type Bytes } from './bytes';
import { IpcBodyReceiver } from './bodies';
import { Ipc, type IpcRemote } from './endpoint';
import type { IpcMessage } from './messages';
import {
  IPC_MESSAGE_TYPE,
  IpcEvent,
  IpcHeaders,
  IpcStreamAbort,
  IpcStreamData,
  IpcStreamEnd,
  IpcStreamPaused,
  IpcStreamPulling,
  type IPC_ROLE,
} from './messages';
import type { MetaBodyFields } from './meta-body';
import { IpcRequest, IpcResponse } from './requests';
import { ByteReader, PushReadableStream } from './streams';

/**
 * The most bytes of a frame: enough for a body of 24 MB in base64. Longer frames are refused without being kept.
 */
const LONGEST_FRAME = 2 ** 25;

const encoder = new TextEncoder();

type Control = 'ping' | 'pong' | 'close';
const controls: readonly unknown[] = ['ping', 'pong', 'close'] satisfies Control[];

/** An endpoint over two streams of bytes. Each frame begins with its length. */
export class StreamIpc extends Ipc {
  private readonly outgoing = new PushReadableStream<Bytes>();
  /** The outgoing stream, with a frame in each chunk. */
  readonly stream = this.outgoing.stream;
  readonly support_cbor: boolean;
  private isBound = false;

  constructor(
    remote: IpcRemote,
    readonly role: IPC_ROLE,
    { cbor } = { cbor: true },
  ) {
    super(remote);
    this.support_cbor = cbor && remote.ipc_support_protocols.cbor;
  }

  /** Reads until the connection ends, which closes the endpoint. */
  async bindIncomeStream(income: ReadableStream<Bytes>): Promise<void> {
    if (this.isBound) throw new Error('in come stream alreay binded.');
    this.isBound = true;
    const reader = new ByteReader(income);
    this.onClose(() => void reader.cancel('output stream closed'));
    try {
      while ((await reader.available()) > 0) {
        const length = await reader.readInt();
        if (length > LONGEST_FRAME) await this.refuseFrame(reader, length);
        else this.take(await reader.readBinary(length));
      }
    } catch (error) {
      // Closing the endpoint may cut a frame, which is no error.
      if (!this.isClosed) throw error;
    } finally {
      this.close();
    }
  }

  private take(payload: Bytes): void {
    let content: unknown;
    try {
      content = this.decode(payload);
      if (content === 'ping') this.outgoing.enqueue(this.frame('pong'));
      else if (content === 'close') this.close();
      else if (content !== 'pong') this.emitMessage(this.messageOf(content as WireMessage));
    } catch (error) {
      // Messages of other apps arrive here as well. An invalid one must not end the connection for all of them.
      console.warn('unkonwn message', error);
      const { type, req_id } = (content ?? {}) as Partial<WireMessage>;
      if (type === IPC_MESSAGE_TYPE.REQUEST && req_id !== undefined) this.refuse(req_id, 400);
    }
  }

  /**
   * Skips a frame that is too long. In JSON, the number of its request stands near the beginning, so that whoever waits
   * for the answer gets an error.
   */
  private async refuseFrame(reader: ByteReader, length: number): Promise<void> {
    const head = bytesToText(await reader.readBinary(64));
    await reader.skip(length - 64);
    console.warn(`a frame of ${length} bytes was refused`);
    const [, type, id] = /^\{"type":([01]),"req_id":(\d+)/.exec(head) ?? [];
    if (Number(type) === IPC_MESSAGE_TYPE.REQUEST) this.refuse(Number(id), 413);
    // Replaces an answer that is too long by an error, so that nobody waits for it.
    if (Number(type) === IPC_MESSAGE_TYPE.RESPONSE)
      this.emitMessage(IpcResponse.from(Number(id), this, '', { status: 413 }));
  }

  private refuse(req_id: number, status: number): void {
    this.postMessage(IpcResponse.from(req_id, this, '', { status }));
  }

  drained(): Promise<void> {
    return this.outgoing.drained();
  }

  protected _doPostMessage(message: IpcMessage): void {
    this.outgoing.enqueue(this.frame(message));
  }

  protected _doClose(): void {
    this.outgoing.enqueue(this.frame('close'));
    this.outgoing.close();
  }

  private frame(content: IpcMessage | Control): Bytes {
    if (this.support_cbor) {
      const record = recordOf(content);
      // Encoded in place, because copying the long pieces of a stream costs more than all other work.
      const length = encodedLength(record, IN_GIVEN_ORDER);
      const frame = emptyFrame(length);
      encodeInto(record, frame.subarray(4), IN_GIVEN_ORDER);
      return frame;
    }
    const text = typeof content === 'string' ? content : jsonOf(content);
    // Long frames are usually ASCII, and can be written in place, in a quarter of the time.
    const plain = emptyFrame(text.length);
    if (encoder.encodeInto(text, plain.subarray(4)).read === text.length) return plain;
    const payload = textToBytes(text);
    const frame = emptyFrame(payload.length);
    frame.set(payload, 4);
    return frame;
  }

  private decode(payload: Bytes): unknown {
    if (this.support_cbor)
      return decodeCbor(new Uncopied(payload.buffer, payload.byteOffset, payload.length));
    const text = bytesToText(payload);
    return controls.includes(text) ? text : parse(text);
  }

  private messageOf(fields: WireMessage): IpcMessage {
    const { req_id, stream_id } = fields;
    const headers = () => new IpcHeaders(fields.headers);
    const body = () => IpcBodyReceiver.from(fields.metaBody, this);
    switch (fields.type) {
      case IPC_MESSAGE_TYPE.REQUEST:
        return new IpcRequest(req_id, fields.url, fields.method, headers(), body(), this);
      case IPC_MESSAGE_TYPE.RESPONSE:
        return new IpcResponse(req_id, fields.statusCode, headers(), body(), this);
      case IPC_MESSAGE_TYPE.STREAM_DATA:
        return new IpcStreamData(stream_id, fields.data, fields.encoding);
      case IPC_MESSAGE_TYPE.STREAM_PULLING:
        return new IpcStreamPulling(stream_id, fields.bandwidth);
      case IPC_MESSAGE_TYPE.STREAM_PAUSED:
        return new IpcStreamPaused(stream_id, fields.fuse);
      case IPC_MESSAGE_TYPE.STREAM_END:
        return new IpcStreamEnd(stream_id);
      case IPC_MESSAGE_TYPE.STREAM_ABORT:
        return new IpcStreamAbort(stream_id);
      case IPC_MESSAGE_TYPE.EVENT:
        return new IpcEvent(fields.name, fields.data, fields.encoding, fields.orderBy);
      default:
        throw new Error(`no message has the type ${fields.type}`);
    }
  }
}

/** Bytes that the CBOR decoder does not copy. The pieces of a stream are long, and nobody changes them. */
class Uncopied extends Uint8Array<ArrayBuffer> {
  override slice(start?: number, end?: number): Bytes {
    return new Uint8Array(this.buffer, this.byteOffset, this.length).subarray(start, end);
  }
}

const IN_GIVEN_ORDER = { mapSorter: undefined };

function emptyFrame(length: number): Bytes {
  const frame = new Uint8Array(4 + length);
  new DataView(frame.buffer).setUint32(0, length, true);
  return frame;
}

function recordOf(content: IpcMessage | Control): unknown {
  if (typeof content === 'string') return content;
  const isExchange = content instanceof IpcRequest || content instanceof IpcResponse;
  return isExchange ? content.toJSON() : { ...content };
}

// Stream data is usually base64, which JSON does not escape. Such data is copied into the JSON text and out of it
// unchanged: `JSON.stringify` and `JSON.parse` would take longer than all other work.

const STREAM_DATA = `{"type":${IPC_MESSAGE_TYPE.STREAM_DATA},`;
const DATA = '"data":"';

function jsonOf(message: IpcMessage): string {
  if (!(message instanceof IpcStreamData)) return JSON.stringify(message);
  const record = IpcStreamData.fromBinary(message.stream_id, new Uint8Array());
  return JSON.stringify(record).replace(DATA, () => DATA + bytesToText(message.binary, 'base64'));
}

function parse(text: string): unknown {
  const begin = text.indexOf(DATA) + DATA.length;
  const isPlain = begin >= DATA.length && !text.includes('\\');
  if (!text.startsWith(STREAM_DATA) || !isPlain) return JSON.parse(text);
  const end = text.indexOf('"', begin);
  const data = text.slice(begin, end);
  return { ...(JSON.parse(text.slice(0, begin) + text.slice(end)) as object), data };
}

/** The fields of all messages; each has those of its type. */
interface WireMessage
  extends
    Pick<IpcRequest, 'req_id' | 'url' | 'method'>,
    Pick<IpcResponse, 'statusCode'>,
    Pick<IpcEvent, 'name' | 'data' | 'encoding'>,
    Pick<IpcStreamPulling, 'stream_id' | 'bandwidth'>,
    Pick<IpcStreamPaused, 'fuse'> {
  readonly type: IPC_MESSAGE_TYPE;
  readonly headers: Record<string, string>;
  readonly metaBody: MetaBodyFields;
  readonly orderBy?: number;
}
