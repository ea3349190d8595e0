/** Bytes as WebCrypto takes them. */
export type Bytes = Uint8Array<ArrayBuffer>;

/** A text as its UTF-8 bytes; bytes unchanged. */
export function toBytes(data: string | Uint8Array): Bytes {
  return typeof data === 'string' ? new TextEncoder().encode(data) : (data as Bytes);
}

export async function sha(algorithm: string, data: string | Uint8Array): Promise<Bytes> {
  return new Uint8Array(await crypto.subtle.digest(algorithm, toBytes(data)));
}

/** PBKDF2 with HMAC over the named hash. */
export async function pbkdf2(
  hash: string,
  password: string | Uint8Array,
  salt: string | Uint8Array,
  iterations: number,
  length: number,
): Promise<Bytes> {
  const key = await crypto.subtle.importKey('raw', toBytes(password), 'PBKDF2', false, ['deriveBits']);
  const rule = { name: 'PBKDF2', hash, salt: toBytes(salt), iterations };
  return new Uint8Array(await crypto.subtle.deriveBits(rule, key, length * 8));
}

export function randomBytes(count: number): Bytes {
  return crypto.getRandomValues(new Uint8Array(count));
}
