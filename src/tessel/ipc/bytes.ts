import { bytesToHex } from '@noble/hashes/utils.js';

/** Bytes in a buffer that can be sent, which a shared buffer cannot. */
export type Bytes = Uint8Array<ArrayBuffer>;

export type DataEncoding = 'utf8' | 'base64' | 'hex';

const encoder = new TextEncoder();
const decoder = new TextDecoder();

export function textToBytes(text: string, encoding: DataEncoding = 'utf8'): Bytes {
  if (encoding === 'base64') return fromBase64(text);
  if (encoding === 'utf8') return encoder.encode(text);
  return Uint8Array.from({ length: text.length >> 1 }, (_, i) => parseInt(text.slice(2 * i, 2 * i + 2), 16));
}

export function bytesToText(bytes: Uint8Array, encoding: DataEncoding = 'utf8'): string {
  if (encoding === 'base64') return toBase64.call(bytes);
  return encoding === 'utf8' ? decoder.decode(bytes) : bytesToHex(bytes);
}

// Newer web views have their own base64, many times as fast as a script's.
const { fromBase64 = readBase64 } = Uint8Array as { fromBase64?: (text: string) => Bytes };
const { toBase64 = writeBase64 } = Uint8Array.prototype as { toBase64?: (this: Uint8Array) => string };

function readBase64(text: string): Bytes {
  const characters = atob(text);
  const bytes = new Uint8Array(characters.length);
  for (let i = 0; i < bytes.length; i++) bytes[i] = characters.charCodeAt(i);
  return bytes;
}

function writeBase64(this: Uint8Array): string {
  let characters = '';
  // In parts, because a call takes a limited number of arguments.
  for (let i = 0; i < this.length; i += 8_192)
    characters += String.fromCharCode.apply(null, this.subarray(i, i + 8_192) as unknown as number[]);
  return btoa(characters);
}

export function isBinaryData(value: unknown): value is ArrayBuffer | ArrayBufferView<ArrayBuffer> {
  return value instanceof ArrayBuffer || ArrayBuffer.isView(value);
}

/** Views the same memory as bytes, without copying. */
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
