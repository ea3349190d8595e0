import { Injectable } from '@angular/core';
import { sha256 } from '@noble/hashes/sha2.js';
import { bytesToHex, concatBytes } from '@noble/hashes/utils.js';
import { base64 } from '@scure/base';
import { pbkdf2, randomBytes, sha, toBytes, type Bytes } from './digests';

/** The stored form of a password. */
export interface PasswordHash {
  readonly salt: Uint8Array;
  readonly iterations: number;
  readonly hash: Uint8Array;
}

/** Rounds of PBKDF2. The number must never change: stored texts could not be decrypted any more. */
const ITERATIONS = 600_000;
const BLOCK = 16;

/**
 * Digests, AES-256-CTR and passwords. The cipher does not notice a wrong key, so stored secrets need a tag of their
 * own.
 */
@Injectable({ providedIn: 'root' })
export class CryptoService {
  /**
   * Imported keys. A key is forgotten together with the array from which it was made, and replaced if the array's
   * content has changed: callers may reuse the buffer.
   */
  private readonly keys = new WeakMap<Uint8Array, { digest: Bytes; key: Promise<CryptoKey> }>();

  sha256Binary(bytes: Uint8Array): Promise<Uint8Array> {
    return sha('SHA-256', bytes);
  }

  async sha256(text: string): Promise<string> {
    return bytesToHex(await sha('SHA-256', text));
  }

  async toBase64(bytes: Uint8Array): Promise<string> {
    return base64.encode(bytes);
  }

  async fromBase64(text: string): Promise<Uint8Array> {
    return base64.decode(text);
  }

  /** @param counter must be fresh for each content that is encrypted under one key */
  async encryptBinary(
    keyMaterial: Uint8Array,
    content: Uint8Array,
    counter: Uint8Array = randomBytes(BLOCK),
  ): Promise<{ encrypt: Uint8Array; counter: Uint8Array }> {
    return { encrypt: await aesCtr(await this.keyOf(keyMaterial), counter, content), counter };
  }

  async decryptBinary(
    keyMaterial: Uint8Array,
    encrypted: Uint8Array,
    counter: Uint8Array,
  ): Promise<{ content: Uint8Array; counter: Uint8Array }> {
    return { content: await aesCtr(await this.keyOf(keyMaterial), counter, encrypted), counter };
  }

  /** Returns salt, counter block and encrypted text as one Base64 text. */
  async encrypt(password: string, content: string): Promise<string> {
    const salt = randomBytes(BLOCK);
    const counter = randomBytes(BLOCK);
    const encrypted = await aesCtr(await passwordKey(password, salt), counter, toBytes(content));
    return base64.encode(concatBytes(salt, counter, encrypted));
  }

  async decrypt(password: string, encrypted: string): Promise<string> {
    const bytes = base64.decode(encrypted);
    if (bytes.length < 2 * BLOCK)
      throw new Error(`An encrypted text has 32 bytes at least, not ${bytes.length}`);
    const key = await passwordKey(password, bytes.subarray(0, BLOCK));
    return toText(await aesCtr(key, bytes.subarray(BLOCK, 2 * BLOCK), bytes.subarray(2 * BLOCK)));
  }

  async hashPassword(password: string): Promise<PasswordHash> {
    const salt = randomBytes(BLOCK);
    return { salt, iterations: ITERATIONS, hash: await pbkdf2('SHA-256', password, salt, ITERATIONS, 32) };
  }

  /** @param stored the hash, or the plain password if an earlier release's record could not be converted yet */
  async verifyPassword(password: string, stored: PasswordHash | string): Promise<boolean> {
    if (typeof stored === 'string') return password === stored;
    const { salt, iterations, hash } = stored;
    return isSame(await pbkdf2('SHA-256', password, salt, iterations, 32), hash);
  }

  private keyOf(material: Uint8Array): Promise<CryptoKey> {
    const digest = sha256(material) as Bytes;
    const known = this.keys.get(material);
    if (known && isSame(known.digest, digest)) return known.key;
    const key = aesKey(digest);
    this.keys.set(material, { digest, key });
    return key;
  }
}

/** Compares all bytes, so that the time does not reveal where they differ. */
const isSame = (one: Uint8Array, other: Uint8Array): boolean =>
  one.reduce((difference, byte, i) => difference | (byte ^ other[i]), 0) === 0;

export const toText = (bytes: Uint8Array): string =>
  new TextDecoder('utf-8', { ignoreBOM: true }).decode(bytes);

const passwordKey = async (password: string, salt: Uint8Array): Promise<CryptoKey> =>
  aesKey(await pbkdf2('SHA-256', password, salt, ITERATIONS, 32));

const aesKey = (bytes: Bytes): Promise<CryptoKey> =>
  crypto.subtle.importKey('raw', bytes, 'AES-CTR', false, ['encrypt', 'decrypt']);

/** Encrypts or decrypts: in this mode, both are the same operation. */
async function aesCtr(key: CryptoKey, counter: Uint8Array, content: Uint8Array): Promise<Uint8Array> {
  const cipher = { name: 'AES-CTR', counter: toBytes(counter), length: 8 * BLOCK };
  return new Uint8Array(await crypto.subtle.encrypt(cipher, key, toBytes(content)));
}
