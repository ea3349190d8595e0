import { bytesToText, type Bytes } from './bytes';
import { dataToBinary, IPC_DATA_ENCODING } from './messages';

const INLINE = 1;

/** The lowest bit says that `data` is the whole body; the others hold the encoding of `data`. */
export enum META_BODY_TYPE {
  STREAM_ID = 0,
  INLINE = 1,
  STREAM_WITH_TEXT = 2,
  STREAM_WITH_BASE64 = 4,
  STREAM_WITH_BINARY = 8,
  INLINE_TEXT = 3,
  INLINE_BASE64 = 5,
  INLINE_BINARY = 9,
}

/** The description of a body within a message: the body itself, or the id of the stream that brings it. */
export interface MetaBodyFields {
  readonly type: META_BODY_TYPE;
  /** The number of the endpoint that made the body. */
  readonly senderUid: number;
  /** The body, or the beginning of its stream. */
  readonly data: string | Uint8Array;
  readonly streamId?: string;
  /** The number of the endpoint that reads the stream. */
  readonly receiverUid?: number;
  readonly metaId?: string;
}

export class MetaBody implements MetaBodyFields {
  readonly type: META_BODY_TYPE;
  readonly senderUid: number;
  readonly data: string | Uint8Array;
  readonly streamId?: string;
  receiverUid?: number;
  readonly metaId: string;

  constructor({ type, senderUid, data, streamId, receiverUid, metaId }: MetaBodyFields) {
    this.type = type;
    this.senderUid = senderUid;
    this.data = data;
    if (streamId !== undefined) this.streamId = streamId;
    if (receiverUid !== undefined) this.receiverUid = receiverUid;
    this.metaId = metaId ?? bytesToText(crypto.getRandomValues(new Uint8Array(8)), 'base64');
  }

  static fromText(senderUid: number, data: string): MetaBody {
    return new MetaBody({ type: META_BODY_TYPE.INLINE_TEXT, senderUid, data });
  }

  static fromBinary(senderUid: number, data: Uint8Array): MetaBody {
    return new MetaBody({ type: META_BODY_TYPE.INLINE_BINARY, senderUid, data });
  }

  get type_encoding(): IPC_DATA_ENCODING {
    const encoding = this.type & ~INLINE;
    return encoding in IPC_DATA_ENCODING ? encoding : IPC_DATA_ENCODING.UTF8;
  }

  get type_isStream(): boolean {
    return !(this.type & INLINE);
  }

  get binary(): Bytes {
    return dataToBinary(this.data, this.type_encoding);
  }

  /** Writes bytes in base64, even for transports that could carry bytes. */
  toJSON(): MetaBodyFields {
    if (this.type_encoding !== IPC_DATA_ENCODING.BINARY) return { ...this };
    const type = this.type_isStream ? META_BODY_TYPE.STREAM_WITH_BASE64 : META_BODY_TYPE.INLINE_BASE64;
    return { ...this, type, data: bytesToText(this.data as Uint8Array, 'base64') };
  }
}
