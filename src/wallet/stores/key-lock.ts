import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import { Subject } from 'rxjs';
import { PromiseOut } from '#toolkit/deferred';
import { toText, type CryptoService } from '#wallet/crypto/crypto-service';
import { randomBytes, sha, toBytes } from '#wallet/crypto/digests';
import { NewerDataError } from './database';
import type { DataKey } from './protected-records';
import type { FingerprintPrompt, SecureKeyStore } from './secure-key-store';

/** How the data key lies in the key store while the lock is on. */
export interface LockedKey {
  /** The key's SHA-256, which tells it from another one. */
  readonly digest: string;
  /** The key as hex text, encrypted with each password that opens it: two while the password is being changed. */
  readonly locks: readonly string[];
  /** The key itself, across a restart after which nobody is asked for the password. */
  readonly handover?: string;
  /** Of this form; the first one has none. A release that changes the form gives it the next number. */
  readonly version?: number;
}

/** Without the lock, the key's 32 bytes lie in the key store. */
export type StoredKey = Uint8Array | LockedKey;

/**
 * A data key that the wallet's password can lock. Once this window has read it, it stays in memory until the app is
 * locked. Whoever wants a locked one waits until the owner has opened it.
 */
export class KeyLock implements DataKey {
  /** Somebody waits. */
  readonly awaited$ = new Subject<void>();
  /** The one place where the opened key is kept: what is made of it goes with these bytes. */
  private held?: Uint8Array;
  private opening = new PromiseOut();

  constructor(
    private readonly store: SecureKeyStore,
    private readonly alias: string,
    private readonly crypto: CryptoService,
  ) {}

  /** The app is locked: only its owner brings the key back. */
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

  async create(): Promise<Uint8Array> {
    // The lock of a wallet that is gone: nobody may know its password any more.
    const left = await this.store.read(this.alias).catch(() => undefined);
    if (left && !isBare(left)) await this.store.write(this.alias, randomBytes(32));
    return this.store.create(this.alias);
  }

  /** A key that cannot be read at all is not locked. */
  async isLocked(): Promise<boolean> {
    return isLocked(await this.stored().catch(() => undefined));
  }

  async isClosed(): Promise<boolean> {
    const { held } = this;
    const stored = await this.stored().catch(() => undefined);
    return isLocked(stored) && !(held && (await isKeyOf(stored, held)));
  }

  /**
   * Whether the password opens the key. Nothing when it is not locked.
   * @param isCurrent whether it is the wallet's password: else it opens the newest lock alone, and no old one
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

  /** Fails with the phone's code when the finger does not match. */
  async openByFingerprint(prompt: FingerprintPrompt): Promise<void> {
    const stored = await this.stored();
    const key = await this.store.readByFingerprint(this.alias, prompt);
    if (isLocked(stored) && !(await this.accept(stored, key)))
      throw new Error('The key is of another wallet');
  }

  private async accept(stored: LockedKey, text: string): Promise<boolean> {
    if (!/^[\da-f]{64}$/.test(text)) return false; // what a wrong password makes of it
    const key = hexToBytes(text);
    if (!(await isKeyOf(stored, key))) return false;
    this.hold(key);
    this.wake();
    return true;
  }

  /** The same bytes as long as the key is the same. */
  private hold(key: Uint8Array | undefined): Uint8Array | undefined {
    if (String(key) !== String(this.held)) this.held = key;
    return this.held;
  }

  /** As the key lies in the key store. Nothing when another one lies there: another window has begun another wallet. */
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

  /** Who waits for the key, or will, does not get it, unless its owner is back: the wallet is about to be deleted. */
  abandon(reason: Error): void {
    this.opening.promise.catch(() => undefined);
    this.opening.reject(reason);
  }

  /** Before a restart that asks for no password. */
  async handOver(key: Uint8Array): Promise<void> {
    const stored = await this.storedFormOf(key);
    if (isLocked(stored)) await this.replace({ ...stored, handover: bytesToHex(key) });
  }

  /** At every start: what was handed over is of use to the next one alone. */
  async takeOver(isExpected: boolean): Promise<void> {
    const stored = await this.stored().catch(() => undefined);
    if (!isLocked(stored) || !stored.handover) return;
    const { handover, ...locked } = stored;
    await this.replace(locked);
    if (isExpected) await this.accept(stored, handover);
  }

  /** Whether the phone can keep a copy that it gives out for a finger alone. */
  keepForFingerprint(key: Uint8Array): Promise<boolean> {
    return this.store.writeForFingerprint(this.alias, bytesToHex(key));
  }

  isKeptForFingerprint(): Promise<boolean> {
    return this.store.isKeptForFingerprint(this.alias);
  }

  dropForFingerprint(): Promise<void> {
    return this.store.dropForFingerprint(this.alias);
  }

  /** Whether the phone knows a finger or face now, be it for a weak check. */
  hasFinger(): Promise<boolean> {
    return this.store.hasFinger();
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
