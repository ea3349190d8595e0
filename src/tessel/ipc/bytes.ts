import { base64 } from '@scure/base';

/** Of a buffer that can be sent, which a shared one cannot. */
export type Bytes = Uint8Array<ArrayBuffer>;

export type DataEncoding = 'utf8' | 'base64';

const encoder = new TextEncoder();
const decoder = new TextDecoder();

export function textToBytes(text: string, encoding: DataEncoding = 'utf8'): Bytes {
  return encoding === 'base64' ? (base64.decode(text) as Bytes) : encoder.encode(text);
}

export function bytesToText(bytes: Uint8Array, encoding: DataEncoding = 'utf8'): string {
  return encoding === 'base64' ? base64.encode(bytes) : decoder.decode(bytes);
}

export function isBinaryData(value: unknown): value is ArrayBuffer | ArrayBufferView<ArrayBuffer> {
  return value instanceof ArrayBuffer || ArrayBuffer.isView(value);
}

/** The same memory, nothing copied. */
export function toByteArray(data: ArrayBuffer | ArrayBufferView<ArrayBuffer>): Bytes {
  if (data instanceof Uint8Array) return data as Bytes;
  if (data instanceof ArrayBuffer) return new Uint8Array(data);
  return new Uint8Array(data.buffer, data.byteOffset, data.byteLength);
}

export function concatBytes(parts: readonly Uint8Array[]): Bytes {
  const whole = new Uint8Array(parts.reduce((length, part) => length + part.length, 0));
  let offset = 0;
  for (const part of parts) {
    whole.set(part, offset);
    offset += part.length;
  }
  return whole;
}
