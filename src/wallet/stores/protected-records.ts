import { concatBytes } from '@noble/hashes/utils.js';
import { tellsSecret } from '#shell/framework/form-validators';
import { toText, type CryptoService } from '#wallet/crypto/crypto-service';
import { toBytes } from '#wallet/crypto/digests';
import type { Table } from './database';
import type { SecureKeyStore } from './secure-key-store';

/** The stored form of a secret text: AES-256-CTR under the data key of its store, and a tag over both fields. */
export interface ProtectedSecret {
  readonly counter: Uint8Array;
  readonly data: Uint8Array;
  readonly tag: Uint8Array;
}

/** The key under which a store's secrets lie. */
export interface DataKey {
  /** Nothing when there is none; fails when there is one that cannot be read now. */
  read(): Promise<Uint8Array | undefined>;
  /** Only for stores that hold no secrets. */
  create(): Promise<Uint8Array>;
  /** Whether `read` would wait for the wallet's owner. */
  isClosed(): Promise<boolean>;
}

/** A key that no password locks. */
export const openKey = (keyStore: SecureKeyStore, alias: string): DataKey => ({
  read: () => keyStore.read(alias),
  create: () => keyStore.create(alias),
  isClosed: async () => false,
});

/** Stored secrets cannot be read any more: only the mnemonic brings the wallets back, after signing out. */
export class SecretsLostError extends Error {
  override readonly name = 'SecretsLostError';

  /** @param cause without the key, no secret can be read; beside a damaged record, others still can */
  constructor(override readonly cause: 'lost key' | 'damaged record') {
    super(`Stored secrets cannot be read any more: ${cause}`);
  }
}

/** Puts the secrets of records, or of lists of them, into their stored form and back. They are known by their names. */
export class RecordProtection {
  /** Made once, and forgotten together with the data key. */
  private readonly keys = new WeakMap<Uint8Array, Promise<Keys>>();

  /**
   * @param secrets names of the fields that hold secret texts; a `password` is always stored as its hash
   * @param holdsSecrets tells whether anything is stored under an earlier data key, which is then never replaced
   */
  constructor(
    private readonly crypto: CryptoService,
    private readonly key: DataKey,
    private readonly secrets: readonly string[],
    private readonly holdsSecrets: () => Promise<boolean>,
  ) {}

  /** A copy in stored form. What is in it already, as a hash taken over from another wallet, stays as it is. */
  async protect<T>(record: T): Promise<T> {
    const copy = structuredClone(record);
    const passwords = fieldsOf(copy, ['password']).filter(isText);
    const secrets = fieldsOf(copy, this.secrets).filter(isSecretText);
    const keys = secrets.length ? await this.keysOf(await this.keyForWriting()) : undefined;
    for (const { owner, value } of passwords) {
      // Earlier releases took such hints, and the lock page shows them to everybody.
      if (owner.passwordTips && tellsSecret(owner.passwordTips, value)) owner.passwordTips = '';
    }
    await Promise.all([
      ...passwords.map(async (field) => field.replace(await this.crypto.hashPassword(field.value))),
      ...secrets.map(async (field) => field.replace(await this.encrypt(field.value, keys!))),
    ]);
    return copy;
  }

  /** Gives the record back, its secrets as texts. */
  async reveal<T>(record: T): Promise<T> {
    const copy = copyOf(record);
    const secrets = fieldsOf(copy, this.secrets).filter(isProtected);
    if (!secrets.length) return record;
    const keys = await this.keysForReading();
    await Promise.all(secrets.map(async (field) => field.replace(await this.decrypt(field.value, keys))));
    return copy;
  }

  /** Gives the record back without its secrets. Where the key is at hand, it fails if they could not be read. */
  async conceal<T>(record: T): Promise<T> {
    const stored = fieldsOf(record, this.secrets).filter(isProtected);
    if (stored.length && !(await this.key.isClosed())) {
      const keys = await this.keysForReading();
      await Promise.all(stored.map(({ value }) => ensureGenuine(value, keys)));
    }
    return this.strip(record);
  }

  /** Gives the record back without its secrets, whether or not they could be read. */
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

  /** Converts what an earlier release wrote: its secrets and passwords are plain texts. */
  async protectPlainRecords(table: Table<unknown>): Promise<void> {
    if (!(await table.values()).some((record) => this.isPlain(record))) return;
    for (const key of await table.keys()) {
      const record = await table.get(key);
      if (!this.isPlain(record)) continue;
      const changed = await this.protect(record);
      // Another tab may have done it meanwhile, and changed the record since.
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
    // A lock that was left behind by a deleted wallet: nobody will open it.
    const isLeft = (await this.key.isClosed()) && !(await this.holdsSecrets());
    const key = isLeft ? undefined : await this.key.read().catch(() => undefined);
    if (key) return key;
    if (!(await this.holdsSecrets())) return this.key.create();
    // Another writer may have made the key meanwhile, and stored the secrets under it.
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

/** The tags have a key of their own, made from the data key. */
async function makeKeys(data: Uint8Array): Promise<Keys> {
  const base = await crypto.subtle.importKey('raw', toBytes(data), 'HKDF', false, ['deriveKey']);
  const rule = { name: 'HKDF', hash: 'SHA-256', salt: new Uint8Array(), info: toBytes('tag') };
  const hmac = { name: 'HMAC', hash: 'SHA-256' };
  return { data, tag: await crypto.subtle.deriveKey(rule, base, hmac, false, ['sign', 'verify']) };
}

const tagged = (counter: Uint8Array, data: Uint8Array) => toBytes(concatBytes(counter, data));

interface Field<Value = unknown> {
  /** The record with the field. */
  readonly owner: { passwordTips?: string };
  readonly value: Value;
  replace(value: unknown): void;
}

/**
 * Records have secrets at their top and in their copy of the active wallet. Elsewhere, only a thief can have put one, to
 * have it opened and sent away.
 */
function fieldsOf(record: unknown, names: readonly string[]): Field[] {
  if (Array.isArray(record)) return record.flatMap((each) => fieldsOf(each, names));
  if (typeof record !== 'object' || record === null) return [];
  return Object.entries(record).flatMap(([name, value]) => {
    if (!names.includes(name)) return name === 'lastWalletActivate' ? fieldsOf(value, names) : [];
    return [{ owner: record, value, replace: (next) => void Object.assign(record, { [name]: next }) }];
  });
}

/** A copy of the parts that have secrets. Whatever else refers to the originals sees them closed. */
function copyOf<T>(record: T): T {
  if (Array.isArray(record)) return record.map(copyOf) as T;
  if (typeof record !== 'object' || record === null) return record;
  const copy = { ...record } as T & { lastWalletActivate?: unknown };
  if (copy.lastWalletActivate) copy.lastWalletActivate = copyOf(copy.lastWalletActivate);
  return copy;
}

const isText = (field: Field): field is Field<string> => typeof field.value === 'string';

/** An empty text keeps no secret and is stored as it is. */
const isSecretText = (field: Field): field is Field<string> => isText(field) && field.value !== '';

const isProtected = (field: Field): field is Field<ProtectedSecret> =>
  typeof field.value === 'object' && field.value !== null && 'tag' in field.value;
