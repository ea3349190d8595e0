import { bytesToText, textToBytes, type Bytes } from './bytes';

/** The kinds of messages between two endpoints. Peers rely on each number and on the order of the fields. */
export enum IPC_MESSAGE_TYPE {
  REQUEST,
  RESPONSE,
  STREAM_DATA,
  STREAM_PULLING,
  STREAM_PAUSED,
  STREAM_END,
  STREAM_ABORT,
  EVENT,
}

/** The encoding of `data`. `META_BODY_TYPE` contains the same bits. */
export enum IPC_DATA_ENCODING {
  UTF8 = 2,
  BASE64 = 4,
  BINARY = 8,
}

export enum IPC_ROLE {
  SERVER = 'server',
  CLIENT = 'client',
}

const methods = ['GET', 'POST', 'PUT', 'DELETE', 'OPTIONS', 'TRACE', 'PATCH', 'PURGE', 'HEAD'] as const;
export type IPC_METHOD = (typeof methods)[number];

export function toIpcMethod(method = 'GET'): IPC_METHOD {
  const found = methods.find((known) => known === method.toUpperCase());
  if (!found) throw new Error(`invalid method: ${method}`);
  return found;
}

export class IpcHeaders extends Headers {
  /** Sets a header that is not there yet. */
  init(name: string, value: string): this {
    if (!this.has(name)) this.set(name, value);
    return this;
  }

  /** The headers with names like "Content-Type". */
  toJSON(): Record<string, string> {
    const named: Record<string, string> = {};
    this.forEach((value, name) => (named[name.replace(/\w+/g, capitalised)] = value));
    return named;
  }
}

const capitalised = (word: string): string => word[0]!.toUpperCase() + word.slice(1);

export abstract class IpcMessage {
  constructor(readonly type: IPC_MESSAGE_TYPE) {}
}

// Data, as text or as bytes

type Data = string | Uint8Array;

export function dataToBinary(data: Data, encoding: number): Bytes {
  if (encoding === IPC_DATA_ENCODING.BINARY) return data as Bytes;
  if (encoding === IPC_DATA_ENCODING.BASE64) return textToBytes(data as string, 'base64');
  if (encoding === IPC_DATA_ENCODING.UTF8) return textToBytes(data as string);
  throw new Error(`unknown encoding: ${encoding}`);
}

export function dataToText(data: Data, encoding: number): string {
  return encoding === IPC_DATA_ENCODING.UTF8 ? (data as string) : bytesToText(dataToBinary(data, encoding));
}

abstract class DataMessage extends IpcMessage {
  abstract readonly data: Data;
  abstract readonly encoding: IPC_DATA_ENCODING;

  get binary(): Bytes {
    return dataToBinary(this.data, this.encoding);
  }

  get text(): string {
    return dataToText(this.data, this.encoding);
  }

  /** Writes bytes in base64, because JSON cannot contain them. */
  toJSON(): object {
    if (this.encoding !== IPC_DATA_ENCODING.BINARY) return { ...this };
    return {
      ...this,
      data: bytesToText(this.data as Uint8Array, 'base64'),
      encoding: IPC_DATA_ENCODING.BASE64,
    };
  }
}

export class IpcStreamData extends DataMessage {
  constructor(
    readonly stream_id: string,
    readonly data: Data,
    readonly encoding: IPC_DATA_ENCODING,
  ) {
    super(IPC_MESSAGE_TYPE.STREAM_DATA);
  }

  static fromBinary(stream_id: string, bytes: Uint8Array): IpcStreamData {
    return new IpcStreamData(stream_id, bytes, IPC_DATA_ENCODING.BINARY);
  }

  static fromBase64(stream_id: string, bytes: Uint8Array): IpcStreamData {
    return new IpcStreamData(stream_id, bytesToText(bytes, 'base64'), IPC_DATA_ENCODING.BASE64);
  }

  static fromUtf8(stream_id: string, bytes: Uint8Array): IpcStreamData {
    return new IpcStreamData(stream_id, bytesToText(bytes), IPC_DATA_ENCODING.UTF8);
  }
}

export class IpcEvent extends DataMessage {
  /** @param orderBy the same for all events of one ordered sequence */
  constructor(
    readonly name: string,
    readonly data: Data,
    readonly encoding: IPC_DATA_ENCODING,
    readonly orderBy: number | null = null,
  ) {
    super(IPC_MESSAGE_TYPE.EVENT);
  }

  static fromText(name: string, text: string, orderBy?: number): IpcEvent {
    return new IpcEvent(name, text, IPC_DATA_ENCODING.UTF8, orderBy);
  }

  static fromBinary(name: string, bytes: Uint8Array, orderBy?: number): IpcEvent {
    return new IpcEvent(name, bytes, IPC_DATA_ENCODING.BINARY, orderBy);
  }

  static fromBase64(name: string, bytes: Uint8Array, orderBy?: number): IpcEvent {
    return new IpcEvent(name, bytesToText(bytes, 'base64'), IPC_DATA_ENCODING.BASE64, orderBy);
  }

  static fromUtf8(name: string, bytes: Uint8Array, orderBy?: number): IpcEvent {
    return new IpcEvent(name, bytesToText(bytes), IPC_DATA_ENCODING.UTF8, orderBy);
  }
}

// Messages that control a stream

/** Asks for the data of a stream, until another message stops it. */
export class IpcStreamPulling extends IpcMessage {
  constructor(
    readonly stream_id: string,
    readonly bandwidth = 0,
  ) {
    super(IPC_MESSAGE_TYPE.STREAM_PULLING);
  }
}

export class IpcStreamPaused extends IpcMessage {
  constructor(
    readonly stream_id: string,
    readonly fuse = 1,
  ) {
    super(IPC_MESSAGE_TYPE.STREAM_PAUSED);
  }
}

export class IpcStreamEnd extends IpcMessage {
  constructor(readonly stream_id: string) {
    super(IPC_MESSAGE_TYPE.STREAM_END);
  }
}

/** Ends a stream: its reader wants no more, or its sender has failed. */
export class IpcStreamAbort extends IpcMessage {
  constructor(readonly stream_id: string) {
    super(IPC_MESSAGE_TYPE.STREAM_ABORT);
  }
}

export type IpcStreamMessage =
  IpcStreamData | IpcStreamPulling | IpcStreamPaused | IpcStreamEnd | IpcStreamAbort;
