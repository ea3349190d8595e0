import { InjectionToken } from '@angular/core';
import { randomBytes, toBytes } from '#wallet/crypto/digests';
import { Database } from './database';

/** Keeps 256-bit keys where only this app reaches them. */
export interface SecureKeyStore {
  read(alias: string): Promise<Uint8Array | undefined>;
  /** Makes a key, unless another tab was first: its key is given then. */
  create(alias: string): Promise<Uint8Array>;
}

/** The place for a key store of the phone's system. */
export const SECURE_KEY_STORE = new InjectionToken<SecureKeyStore>('secure-key-store', {
  providedIn: 'root',
  factory: () => new BrowserKeyStore(),
});

interface WrappedKey {
  readonly wrappingKey: CryptoKey;
  readonly iv: Uint8Array;
  readonly wrapped: Uint8Array;
}

/** Wraps each key with one that the browser keeps and that no script can read out. */
export class BrowserKeyStore implements SecureKeyStore {
  private readonly keys = new Database('secure-keys', 1, ['keys']).table<WrappedKey>('keys');

  async read(alias: string): Promise<Uint8Array | undefined> {
    const stored = await this.keys.get(alias);
    return stored && unwrap(stored);
  }

  async create(alias: string): Promise<Uint8Array> {
    const fresh = await wrap(randomBytes(32));
    return unwrap((await this.keys.update(alias, (stored) => stored ?? fresh))!);
  }
}

async function wrap(key: Uint8Array): Promise<WrappedKey> {
  const wrappingKey = await crypto.subtle.generateKey({ name: 'AES-GCM', length: 256 }, false, [
    'encrypt',
    'decrypt',
  ]);
  const iv = randomBytes(12);
  const wrapped = await crypto.subtle.encrypt({ name: 'AES-GCM', iv }, wrappingKey, toBytes(key));
  return { wrappingKey, iv, wrapped: new Uint8Array(wrapped) };
}

async function unwrap({ wrappingKey, iv, wrapped }: WrappedKey): Promise<Uint8Array> {
  const cipher = { name: 'AES-GCM', iv: toBytes(iv) };
  return new Uint8Array(await crypto.subtle.decrypt(cipher, wrappingKey, toBytes(wrapped)));
}
