import { InjectionToken } from '@angular/core';
import { base64 } from '@scure/base';
import {
  BIOMETRY_CURRENT_SET,
  hasBiometry,
  NativeBiometric,
  type FingerprintPrompt,
  type PhoneSecrets,
} from '#shell/device/biometric';
import { onPhone } from '#shell/device/phone';
import { sleep } from '#toolkit/deferred';
import { UserFacingError } from '#toolkit/user-facing-error';
import { randomBytes, toBytes } from '#wallet/crypto/digests';
import { Database } from './database';

/** Keeps 256-bit keys, and values made from them. On phones, only this app can read them. */
export interface SecureKeyStore {
  /** Returns undefined if nothing is stored. Throws if there is a value that cannot be read now. */
  read(alias: string): Promise<Uint8Array | undefined>;
  /**
   * Creates a key, or returns the stored one if it can be read: another tab may have created it. Only for stores
   * without secrets.
   */
  create(alias: string): Promise<Uint8Array>;
  /** Replaces the stored value in one step. */
  write(alias: string, value: Uint8Array): Promise<void>;
  /**
   * Stores a text that the phone returns only for a fingerprint or, as with Face ID, for a face. Most phones no longer
   * return it once another fingerprint or face is added. Returns false if the phone can't do that.
   */
  writeForFingerprint(alias: string, text: string): Promise<boolean>;
  isKeptForFingerprint(alias: string): Promise<boolean>;
  readByFingerprint(alias: string, prompt: FingerprintPrompt): Promise<string>;
  dropForFingerprint(alias: string): Promise<void>;
  /** Whether a fingerprint or face is set up on the phone. Always false in a browser. */
  hasBiometry(): Promise<boolean>;
}

export type { FingerprintPrompt };

export const SECURE_KEY_STORE = new InjectionToken<SecureKeyStore>('secure-key-store', {
  providedIn: 'root',
  factory: () => (onPhone ? new PhoneKeyStore(NativeBiometric, DISK_MS) : new BrowserKeyStore()),
});

/**
 * Android reports a text as stored before it is on the disk. Nothing may be encrypted with a key before the key is
 * there, because the app may be killed in between.
 */
const DISK_MS = 500;

export class PhoneKeyStore implements SecureKeyStore {
  /** Stored values by alias, because phones decrypt them slowly. */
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
      // A locked phone gives out nothing for now. A value from the backup of another phone can never be read.
      if (await this.isSaved(alias))
        throw new UserFacingError($localize`:@@unreadable.title:The wallet cannot be read right now`, {
          cause,
        });
    });
    const value = stored ? base64.decode(stored.value) : undefined;
    // Remember the value only if nothing was written meanwhile: otherwise, an old one would count as the stored one
    // until the next start.
    if (value && writes === this.writes) this.known.set(alias, value);
    return value;
  }

  /**
   * Returns the stored key, or makes one. Calls run one after another: of two keys made at the same time, the second
   * would replace the first.
   */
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
    try {
      // Some phones only have a check that counts as weak, such as face recognition.
      await this.phone.setData({
        key: forFingerprint(alias),
        value,
        accessControl: BIOMETRY_CURRENT_SET,
      });
      return true;
    } catch {
      return false;
    }
  }

  isKeptForFingerprint(alias: string): Promise<boolean> {
    return this.isSaved(forFingerprint(alias));
  }

  async readByFingerprint(alias: string, prompt: FingerprintPrompt): Promise<string> {
    return (await this.phone.getSecureData({ key: forFingerprint(alias), ...prompt })).value;
  }

  /** Deletes the text. If that fails, the phone still returns it only for a fingerprint or face. */
  async dropForFingerprint(alias: string): Promise<void> {
    await this.phone.deleteData({ key: forFingerprint(alias) }).catch(() => undefined);
  }

  async hasBiometry(): Promise<boolean> {
    return (await this.phone.isAvailable()).isAvailable;
  }

  private async isSaved(key: string): Promise<boolean> {
    return (await this.phone.isDataSaved({ key })).isSaved;
  }

  private async makeMissing(alias: string): Promise<Uint8Array> {
    if (!(await this.read(alias).catch(() => undefined))) {
      await this.write(alias, randomBytes(32));
    }
    // Use the key only if it can be read again.
    const key = await this.read(alias);
    if (!key) throw new Error('This phone does not keep keys');
    return key;
  }
}

const forFingerprint = (alias: string): string => `${alias}-current-fingers`;

interface WrappedKey {
  readonly wrappingKey: CryptoKey;
  readonly iv: Uint8Array;
  readonly wrapped: Uint8Array;
}

/**
 * Encrypts each key with another key, which the browser keeps. Scripts can use that key but not read it. A copy of the
 * browser's profile contains it.
 */
export class BrowserKeyStore implements SecureKeyStore {
  private readonly keys = new Database('secure-keys', 1, ['keys']).table<WrappedKey>('keys');

  async read(alias: string): Promise<Uint8Array | undefined> {
    const stored = await this.keys.get(alias);
    return stored && unwrap(stored);
  }

  async create(alias: string): Promise<Uint8Array> {
    const fresh = await wrap(randomBytes(32));
    const known = await this.keys.get(alias);
    const isUsable = known && (await unwrap(known).catch(() => undefined));
    // Replace a damaged key, unless another tab has already done so.
    const damaged = isUsable ? undefined : String(known?.iv);
    const key = await this.keys.update(alias, (stored) =>
      stored && String(stored.iv) !== damaged ? stored : fresh,
    );
    return unwrap(key!);
  }

  async write(alias: string, value: Uint8Array): Promise<void> {
    await this.keys.put(alias, await wrap(value));
  }

  async writeForFingerprint(): Promise<boolean> {
    return false;
  }

  async isKeptForFingerprint(): Promise<boolean> {
    return false;
  }

  readByFingerprint(): Promise<string> {
    return Promise.reject(new Error('A browser keeps nothing for a finger'));
  }

  async dropForFingerprint(): Promise<void> {}

  hasBiometry(): Promise<boolean> {
    return hasBiometry();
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
