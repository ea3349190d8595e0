import { InjectionToken } from '@angular/core';
import { base64 } from '@scure/base';
import {
  BIOMETRY_ANY,
  NativeBiometric,
  type FingerprintPrompt,
  type PhoneSecrets,
} from '#shell/device/biometric';
import { onPhone } from '#shell/device/phone';
import { sleep } from '#toolkit/deferred';
import { randomBytes, toBytes } from '#wallet/crypto/digests';
import { Database } from './database';

/** Keeps 256-bit keys, and what is made of them, where only this app reaches them. */
export interface SecureKeyStore {
  /** Nothing when there is no key; fails when there is one that cannot be read now. */
  read(alias: string): Promise<Uint8Array | undefined>;
  /** Makes a key, unless there is one that can be read, as another tab's. Only for stores that hold no secrets. */
  create(alias: string): Promise<Uint8Array>;
  /** Replaces what is there in one step. */
  write(alias: string, value: Uint8Array): Promise<void>;
  /** Keeps a text beside the key that the phone gives out for a matching finger alone. False where it cannot. */
  writeForFingerprint(alias: string, text: string): Promise<boolean>;
  readByFingerprint(alias: string, prompt: FingerprintPrompt): Promise<string>;
  dropForFingerprint(alias: string): Promise<void>;
}

export type { FingerprintPrompt };

export const SECURE_KEY_STORE = new InjectionToken<SecureKeyStore>('secure-key-store', {
  providedIn: 'root',
  factory: () => (onPhone ? new PhoneKeyStore(NativeBiometric, DISK_MS) : new BrowserKeyStore()),
});

/**
 * Android says that it has stored a text before it is on the disk, a tenth of a second later at least. What is encrypted
 * with a key must not be there before the key is: the app may be killed in between.
 */
const DISK_MS = 500;

export class PhoneKeyStore implements SecureKeyStore {
  /** The phone takes its time to decrypt: each key is read once. */
  private readonly known = new Map<string, Uint8Array>();
  private writes = 0;
  private lastCreation: Promise<unknown> = Promise.resolve();

  constructor(
    private readonly phone: PhoneSecrets,
    private readonly diskMs = 0,
  ) {}

  async read(alias: string): Promise<Uint8Array | undefined> {
    const known = this.known.get(alias);
    if (known) return known;
    const { writes } = this;
    const stored = await this.phone.getData({ key: alias }).catch(async (cause: unknown) => {
      const { isSaved } = await this.phone.isDataSaved({ key: alias });
      // A locked phone gives nothing out. What came in a backup from another phone can never be read.
      if (isSaved) throw new Error('The phone does not give the key of the wallets now', { cause });
    });
    const value = stored ? base64.decode(stored.value) : undefined;
    // What has been replaced meanwhile would pass for the stored one until the next start.
    if (value && writes === this.writes) this.known.set(alias, value);
    return value;
  }

  /** One after another: of two keys made at the same time, the second would replace the first. */
  create(alias: string): Promise<Uint8Array> {
    const creation = this.lastCreation.then(() => this.makeMissing(alias));
    this.lastCreation = creation.catch(() => undefined);
    return creation;
  }

  async write(alias: string, value: Uint8Array): Promise<void> {
    try {
      await this.phone.setData({ key: alias, value: base64.encode(value) });
    } finally {
      this.writes++;
      this.known.delete(alias);
    }
    if (this.diskMs) await sleep(this.diskMs);
  }

  async writeForFingerprint(alias: string, value: string): Promise<boolean> {
    // Some phones only have what counts as a weak check, such as a look at the face.
    return this.phone.setData({ key: forFingerprint(alias), value, accessControl: BIOMETRY_ANY }).then(
      () => true,
      () => false,
    );
  }

  async readByFingerprint(alias: string, prompt: FingerprintPrompt): Promise<string> {
    return (await this.phone.getSecureData({ key: forFingerprint(alias), ...prompt })).value;
  }

  async dropForFingerprint(alias: string): Promise<void> {
    // What stays after a failure opens for the owner's finger alone.
    await this.phone.deleteData({ key: forFingerprint(alias) }).catch(() => undefined);
  }

  private async makeMissing(alias: string): Promise<Uint8Array> {
    if (!(await this.read(alias).catch(() => undefined))) {
      await this.write(alias, randomBytes(32));
    }
    // Only what can be read again may encrypt anything.
    const key = await this.read(alias);
    if (!key) throw new Error('This phone does not keep keys');
    return key;
  }
}

const forFingerprint = (alias: string): string => `${alias}-fingerprint`;

interface WrappedKey {
  readonly wrappingKey: CryptoKey;
  readonly iv: Uint8Array;
  readonly wrapped: Uint8Array;
}

/** Wraps each key with one that the browser keeps and that no script can read out. */
export class BrowserKeyStore implements SecureKeyStore {
  private readonly keys = new Database('secure-keys', 1, ['keys']).table<WrappedKey>('keys');
  /** Each key is unwrapped once, until this window or another one writes it anew: no two have one `iv`. */
  private readonly unwrapped = new Map<string, { readonly iv: string; readonly key: Uint8Array }>();

  async read(alias: string): Promise<Uint8Array | undefined> {
    const stored = await this.keys.get(alias);
    if (!stored) return undefined;
    const iv = String(stored.iv);
    const known = this.unwrapped.get(alias);
    if (known?.iv === iv) return known.key;
    const key = await unwrap(stored);
    this.unwrapped.set(alias, { iv, key });
    return key;
  }

  async create(alias: string): Promise<Uint8Array> {
    const fresh = await wrap(randomBytes(32));
    return unwrap((await this.keys.update(alias, (stored) => stored ?? fresh))!);
  }

  async write(alias: string, value: Uint8Array): Promise<void> {
    await this.keys.put(alias, await wrap(value));
  }

  async writeForFingerprint(): Promise<boolean> {
    return false;
  }

  readByFingerprint(): Promise<string> {
    return Promise.reject(new Error('A browser keeps nothing for a finger'));
  }

  async dropForFingerprint(): Promise<void> {}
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
