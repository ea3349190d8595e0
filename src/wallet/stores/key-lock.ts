import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import { Subject } from 'rxjs';
import { PromiseOut } from '#toolkit/deferred';
import { toText, type CryptoService } from '#wallet/crypto/crypto-service';
import { randomBytes, sha, toBytes } from '#wallet/crypto/digests';
import { NewerDataError } from './database';
import type { DataKey } from './protected-records';
import type { FingerprintPrompt, SecureKeyStore } from './secure-key-store';

/** The data key as it is stored while a password locks it. */
export interface LockedKey {
  /** The key's SHA-256, by which the key is recognised. */
  readonly digest: string;
  /** The key as hex text, encrypted with each password that opens it: several until a change of password ends. */
  readonly locks: readonly string[];
  /**
   * The unencrypted key, if an earlier release was killed during a change of language. The next sign-in by password
   * deletes it.
   */
  readonly handover?: string;
  /** The number of this format; the first format has none. A release that changes the format raises the number. */
  readonly version?: number;
}

/**
 * The key's 32 bytes, or the locked key. The application lock can be on while the key is not locked: see
 * `admitFingerprint` in `wallet-lock.ts`.
 */
export type StoredKey = Uint8Array | LockedKey;

/**
 * A data key that the wallet's password can lock. Once this window has read the key, it stays in memory until the app
 * locks. If a locked key is not in memory, `read` waits for the owner to sign in.
 */
export class KeyLock implements DataKey {
  /** Emits when a caller has to wait for the owner to sign in. */
  readonly awaited$ = new Subject<void>();
  /**
   * The unlocked key. Keep no other lasting reference to this array: the keys that `RecordProtection` derives from it
   * are forgotten only together with the array.
   */
  private held?: Uint8Array;
  private opening = new PromiseOut();

  constructor(
    private readonly store: SecureKeyStore,
    private readonly alias: string,
    private readonly crypto: CryptoService,
  ) {}

  /** Forgets the key when the app locks. If the stored key is locked, only the owner can bring it back. */
  forget(): void {
    this.held = undefined;
  }

  async read(): Promise<Uint8Array | undefined> {
    for (;;) {
      const stored = await this.stored();
      if (!isLocked(stored)) return this.hold(stored);
      const { held, opening } = this;
      if (held && (await isKeyOf(stored, held))) return held;
      this.awaited$.next();
      await opening.promise;
    }
  }

  create(): Promise<Uint8Array> {
    return this.store.create(this.alias);
  }

  /** Replaces any stored key by a new one, which this window can use at once. Locks it if a password is given. */
  async renew(password?: string): Promise<void> {
    const key = randomBytes(32);
    await this.replace(password === undefined ? key : await this.lockWith(password, key));
    this.hold(key);
    this.wake();
  }

  /** Whether the stored key is locked. False, too, if it can't be read. */
  async isLocked(): Promise<boolean> {
    return isLocked(await this.stored().catch(() => undefined));
  }

  async isClosed(): Promise<boolean> {
    const { held } = this;
    const stored = await this.stored().catch(() => undefined);
    return isLocked(stored) && !(held && (await isKeyOf(stored, held)));
  }

  /**
   * Opens the key with the password, and returns whether that worked. Returns undefined if the key is not locked.
   * @param isCurrent whether the wallet's record has this password; any other password may open only the newest lock
   */
  async open(password: string, isCurrent: Promise<boolean>): Promise<boolean | undefined> {
    const stored = await this.stored();
    if (!isLocked(stored)) return undefined;
    for (const lock of stored.locks) {
      const text = await this.crypto.decrypt(password, lock);
      const isAllowed = lock === stored.locks.at(-1) || (await isCurrent);
      if (isAllowed && (await this.accept(stored, text))) return true;
    }
    return false;
  }

  /**
   * Opens the key that the phone keeps for a fingerprint. Throws the phone's error if the fingerprint doesn't match.
   */
  async openByFingerprint(prompt: FingerprintPrompt): Promise<void> {
    const stored = await this.stored();
    const key = await this.store.readByFingerprint(this.alias, prompt);
    if (isLocked(stored) && !(await this.accept(stored, key)))
      throw new Error('The key is of another wallet');
  }

  private async accept(stored: LockedKey, text: string): Promise<boolean> {
    if (!/^[\da-f]{64}$/.test(text)) return false; // a wrong password decrypts to another text
    const key = hexToBytes(text);
    if (!(await isKeyOf(stored, key))) return false;
    this.hold(key);
    this.wake();
    return true;
  }

  /** Keeps the array if the key is the same, because caches depend on the array. */
  private hold(key: Uint8Array | undefined): Uint8Array | undefined {
    if (String(key) !== String(this.held)) this.held = key;
    return this.held;
  }

  /**
   * The stored form of this key. Undefined if it is no longer stored, for example because another window has created a
   * new wallet.
   */
  async storedFormOf(key: Uint8Array): Promise<StoredKey | undefined> {
    const stored = await this.stored();
    if (!isLocked(stored)) return String(stored) === String(key) ? key : undefined;
    return (await isKeyOf(stored, key)) ? stored : undefined;
  }

  async lockWith(password: string, key: Uint8Array): Promise<LockedKey> {
    return { digest: await digestOf(key), locks: [await this.crypto.encrypt(password, bytesToHex(key))] };
  }

  async replace(form: StoredKey): Promise<void> {
    await this.store.write(this.alias, isLocked(form) ? toBytes(JSON.stringify(form)) : form);
    if (!isLocked(form)) this.wake();
  }

  /**
   * Fails all calls that wait for the key, now or later, until somebody signs in or a new key is stored: the wallet is
   * about to be deleted.
   */
  abandon(reason: Error): void {
    this.opening.promise.catch(() => undefined);
    this.opening.reject(reason);
  }

  /** Opens the key with the text from `WalletLock.handOver`. Any other text has no effect. */
  async takeOver(text: string): Promise<void> {
    const stored = await this.stored().catch(() => undefined);
    if (isLocked(stored)) await this.accept(stored, text);
  }

  /** Stores a copy that the phone returns only for a fingerprint or face. False if the phone can't do that. */
  keepForFingerprint(key: Uint8Array): Promise<boolean> {
    return this.store.writeForFingerprint(this.alias, bytesToHex(key));
  }

  isKeptForFingerprint(): Promise<boolean> {
    return this.store.isKeptForFingerprint(this.alias);
  }

  dropForFingerprint(): Promise<void> {
    return this.store.dropForFingerprint(this.alias);
  }

  /** Whether a fingerprint or face is set up, even if the phone's check counts as weak. */
  hasBiometry(): Promise<boolean> {
    return this.store.hasBiometry();
  }

  private async stored(): Promise<StoredKey | undefined> {
    const bytes = await this.store.read(this.alias);
    if (bytes && !isBare(bytes)) return parse(bytes);
    this.wake(); // another window may have taken the lock away
    return bytes;
  }

  private wake(): void {
    const { opening } = this;
    this.opening = new PromiseOut();
    opening.resolve();
  }
}

export const isLocked = (stored: StoredKey | undefined): stored is LockedKey =>
  stored !== undefined && 'locks' in stored;

const isBare = (bytes: Uint8Array): boolean => bytes.length === 32;

function parse(bytes: Uint8Array): LockedKey {
  const form = JSON.parse(toText(bytes)) as LockedKey;
  if ((form.version ?? 1) > 1) throw new NewerDataError();
  return form;
}

const digestOf = async (key: Uint8Array): Promise<string> => bytesToHex(await sha('SHA-256', key));
const isKeyOf = async (stored: LockedKey, key: Uint8Array) => (await digestOf(key)) === stored.digest;
