import { concatBytes } from '@noble/hashes/utils.js';
import { tellsSecret } from '#shell/framework/form-validators';
import { toText, type CryptoService } from '#wallet/crypto/crypto-service';
import { toBytes } from '#wallet/crypto/digests';
import type { Table } from './database';
import type { SecureKeyStore } from './secure-key-store';

/** A stored secret, encrypted with AES-256-CTR and the store's data key. The tag authenticates `counter` and `data`. */
export interface ProtectedSecret {
  readonly counter: Uint8Array;
  readonly data: Uint8Array;
  readonly tag: Uint8Array;
}

/** The key that encrypts a store's secrets. */
export interface DataKey {
  /** Returns undefined if there is no key. Throws if there is a key that can't be read now. */
  read(): Promise<Uint8Array | undefined>;
  /** Creates the key if none can be read. Only for stores without secrets, because a new key couldn't decrypt them. */
  create(): Promise<Uint8Array>;
  /** Whether `read` would wait for the wallet's owner. */
  isClosed(): Promise<boolean>;
}

/** A key that no password locks. */
export const unlockedKey = (keyStore: SecureKeyStore, alias: string): DataKey => ({
  read: () => keyStore.read(alias),
  create: () => keyStore.create(alias),
  isClosed: async () => false,
});

/** Stored secrets cannot be decrypted any more. Without a copy, only the mnemonic or private key restores a wallet. */
export class SecretsLostError extends Error {
  override readonly name = 'SecretsLostError';

  /**
   * @param cause after a "lost key", no secret can be read; after a "damaged record", those in others may be readable
   */
  constructor(override readonly cause: 'lost key' | 'damaged record') {
    super(`Stored secrets cannot be read any more: ${cause}`);
  }
}

/** Encrypts and decrypts the secrets in records and in lists of records. It finds them by the names of their fields. */
export class RecordProtection {
  /** Keys derived from each data key. They are forgotten together with the data key. */
  private readonly keys = new WeakMap<Uint8Array, Promise<Keys>>();

  /**
   * @param secrets names of the fields that hold secret texts; a `password` is always stored as its hash
   * @param holdsSecrets tells whether the data key must not be replaced, because stored secrets need it
   */
  constructor(
    private readonly crypto: CryptoService,
    private readonly key: DataKey,
    private readonly secrets: readonly string[],
    private readonly holdsSecrets: () => Promise<boolean>,
  ) {}

  /**
   * Returns a copy in stored form. Fields that already have this form, such as a copied password hash, stay as they
   * are.
   */
  async protect<T>(record: T): Promise<T> {
    const copy = structuredClone(record);
    const passwords = fieldsOf(copy, ['password']).filter(isText);
    const secrets = fieldsOf(copy, this.secrets).filter(isSecretText);
    const keys = secrets.length ? await this.keysOf(await this.keyForWriting()) : undefined;
    for (const { owner, value } of passwords) {
      // Drop a hint that tells the password: earlier releases accepted such hints, and the lock page shows them.
      if (owner.passwordTips && tellsSecret(owner.passwordTips, value)) owner.passwordTips = '';
    }
    await Promise.all([
      ...passwords.map(async (field) => field.replace(await this.crypto.hashPassword(field.value))),
      ...secrets.map(async (field) => field.replace(await this.encrypt(field.value, keys!))),
    ]);
    return copy;
  }

  /** Returns the record with its secrets decrypted. */
  async reveal<T>(record: T): Promise<T> {
    const copy = copyOf(record);
    const secrets = fieldsOf(copy, this.secrets).filter(isProtected);
    if (!secrets.length) return record;
    const keys = await this.keysForReading();
    await Promise.all(secrets.map(async (field) => field.replace(await this.decrypt(field.value, keys))));
    return copy;
  }

  /** Returns the record without its secrets. Throws if they are lost, unless the key waits for its owner. */
  async conceal<T>(record: T): Promise<T> {
    const stored = fieldsOf(record, this.secrets).filter(isProtected);
    if (stored.length && !(await this.key.isClosed())) {
      const keys = await this.keysForReading();
      await Promise.all(stored.map(({ value }) => ensureGenuine(value, keys)));
    }
    return this.strip(record);
  }

  /** Empties the record's secrets without checking them, and returns the record. */
  strip<T>(record: T): T {
    for (const secret of fieldsOf(record, this.secrets)) secret.replace('');
    return record;
  }

  private async keysForReading(): Promise<Keys> {
    const key = await this.key.read();
    if (!key) throw new SecretsLostError('lost key');
    return this.keysOf(key);
  }

  private keysOf(data: Uint8Array): Promise<Keys> {
    const keys = this.keys.get(data) ?? makeKeys(data);
    this.keys.set(data, keys);
    return keys;
  }

  /** Protects the records of earlier releases, which stored secrets and passwords as plain texts. */
  async protectPlainRecords(table: Table<unknown>): Promise<void> {
    if (!(await table.values()).some((record) => this.isPlain(record))) return;
    for (const key of await table.keys()) {
      const record = await table.get(key);
      if (!this.isPlain(record)) continue;
      const changed = await this.protect(record);
      // Another tab may have converted the record meanwhile, and changed it since.
      await table.update(key, (stored) => (this.isPlain(stored) ? changed : undefined));
    }
  }

  isProtected(record: unknown): boolean {
    return fieldsOf(record, this.secrets).some(isProtected);
  }

  private isPlain(record: unknown): boolean {
    return fieldsOf(record, ['password']).some(isText) || fieldsOf(record, this.secrets).some(isSecretText);
  }

  private async keyForWriting(): Promise<Uint8Array> {
    const key = await this.key.read().catch(() => undefined);
    if (key) return key;
    if (!(await this.holdsSecrets())) return this.key.create();
    // Another writer may have created the key meanwhile, and encrypted secrets with it.
    const made = await this.key.read();
    if (!made) throw new SecretsLostError('lost key');
    return made;
  }

  private async encrypt(text: string, keys: Keys): Promise<ProtectedSecret> {
    const { encrypt: data, counter } = await this.crypto.encryptBinary(keys.data, toBytes(text));
    const tag = await crypto.subtle.sign('HMAC', keys.tag, tagged(counter, data));
    return { counter, data, tag: new Uint8Array(tag) };
  }

  private async decrypt(secret: ProtectedSecret, keys: Keys): Promise<string> {
    await ensureGenuine(secret, keys);
    return toText((await this.crypto.decryptBinary(keys.data, secret.data, secret.counter)).content);
  }
}

async function ensureGenuine({ counter, data, tag }: ProtectedSecret, keys: Keys): Promise<void> {
  const isGenuine = await crypto.subtle.verify('HMAC', keys.tag, toBytes(tag), tagged(counter, data));
  if (!isGenuine) throw new SecretsLostError('damaged record');
}

interface Keys {
  readonly data: Uint8Array;
  readonly tag: CryptoKey;
}

/** Derives a separate key for the tags from the data key. */
async function makeKeys(data: Uint8Array): Promise<Keys> {
  const base = await crypto.subtle.importKey('raw', toBytes(data), 'HKDF', false, ['deriveKey']);
  const rule = { name: 'HKDF', hash: 'SHA-256', salt: new Uint8Array(), info: toBytes('tag') };
  const hmac = { name: 'HMAC', hash: 'SHA-256' };
  return { data, tag: await crypto.subtle.deriveKey(rule, base, hmac, false, ['sign', 'verify']) };
}

const tagged = (counter: Uint8Array, data: Uint8Array) => toBytes(concatBytes(counter, data));

interface Field<Value = unknown> {
  /** The record that has the field. */
  readonly owner: { passwordTips?: string };
  readonly value: Value;
  replace(value: unknown): void;
}

/**
 * Finds secrets only at the top of a record and in its copy of the active wallet. Anywhere else, only a thief can have
 * put one, to make the app decrypt it and send it away.
 */
function fieldsOf(record: unknown, names: readonly string[]): Field[] {
  if (Array.isArray(record)) return record.flatMap((each) => fieldsOf(each, names));
  if (typeof record !== 'object' || record === null) return [];
  return Object.entries(record).flatMap(([name, value]) => {
    if (!names.includes(name)) return name === 'lastWalletActivate' ? fieldsOf(value, names) : [];
    return [{ owner: record, value, replace: (next) => void Object.assign(record, { [name]: next }) }];
  });
}

/** Copies the parts of a record that have secrets, so that other references to the record keep them encrypted. */
function copyOf<T>(record: T): T {
  if (Array.isArray(record)) return record.map(copyOf) as T;
  if (typeof record !== 'object' || record === null) return record;
  const copy = { ...record } as T & { lastWalletActivate?: unknown };
  if (copy.lastWalletActivate) copy.lastWalletActivate = copyOf(copy.lastWalletActivate);
  return copy;
}

const isText = (field: Field): field is Field<string> => typeof field.value === 'string';

/** Whether the field has a text to encrypt. Empty texts are stored as they are. */
const isSecretText = (field: Field): field is Field<string> => isText(field) && field.value !== '';

const isProtected = (field: Field): field is Field<ProtectedSecret> =>
  typeof field.value === 'object' && field.value !== null && 'tag' in field.value;
