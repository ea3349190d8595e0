import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import { Subject } from 'rxjs';
import { PromiseOut } from '#toolkit/deferred';
import { toText, type CryptoService } from '#wallet/crypto/crypto-service';
import { randomBytes, sha, toBytes } from '#wallet/crypto/digests';
import type { DataKey } from './protected-records';
import type { FingerprintPrompt, SecureKeyStore } from './secure-key-store';

/** How the data key lies in the key store while the lock is on. Without the lock, its 32 bytes lie there. */
interface LockedKey {
  /** The key's SHA-256, which tells it from another one. */
  readonly digest: string;
  /** The key as hex text, encrypted with each password that opens it: two while the password is being changed. */
  readonly locks: readonly string[];
  /** The key itself, across a restart after which nobody is asked for the password. */
  readonly handover?: string;
}

/**
 * A data key that the wallet's password can lock. Once this window has read it, it stays in memory. Whoever wants a locked
 * one waits until the owner has opened it.
 */
export class KeyLock implements DataKey {
  /** Somebody waits. */
  readonly awaited$ = new Subject<void>();
  private known?: Uint8Array;
  private opening = new PromiseOut();

  constructor(
    private readonly store: SecureKeyStore,
    private readonly alias: string,
    private readonly crypto: CryptoService,
  ) {}

  async read(): Promise<Uint8Array | undefined> {
    for (;;) {
      const stored = await this.stored();
      if (!isLocked(stored)) return (this.known = stored);
      const { known, opening } = this;
      if (known && (await isKeyOf(stored, known))) return known;
      this.awaited$.next();
      await opening.promise;
    }
  }

  async create(): Promise<Uint8Array> {
    // The lock of a wallet that is gone: nobody may know its password any more.
    if (await this.isLocked()) await this.store.write(this.alias, randomBytes(32));
    return this.store.create(this.alias);
  }

  /** A key that cannot be read at all is none of these. */
  async isLocked(): Promise<boolean> {
    return isLocked(await this.stored().catch(() => undefined));
  }

  async isClosed(): Promise<boolean> {
    const stored = await this.stored().catch(() => undefined);
    return isLocked(stored) && !(this.known && (await isKeyOf(stored, this.known)));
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
    this.known = key;
    this.wake();
    return true;
  }

  /** What `close` needs to lock the key with that password. */
  async lockFor(password: string): Promise<LockedKey | undefined> {
    const key = await this.read();
    if (!key) return undefined;
    return { digest: await digestOf(key), locks: [await this.crypto.encrypt(password, bytesToHex(key))] };
  }

  /** Locks the key. The passwords that opened it before still do so only if they are kept. */
  async close(lock: LockedKey | undefined, keepsOthers = false): Promise<void> {
    const stored = await this.stored();
    // Another window may have begun another wallet.
    if (!stored || !lock || (await digestIn(stored)) !== lock.digest) return;
    const others = keepsOthers && isLocked(stored) ? stored.locks : [];
    await this.put({ digest: lock.digest, locks: [...others, ...lock.locks] });
  }

  /** Whether exactly one password opens the key. */
  async isSettled(): Promise<boolean> {
    const stored = await this.stored();
    return isLocked(stored) && stored.locks.length === 1;
  }

  /** Takes the lock away. */
  async release(): Promise<void> {
    if (!(await this.isLocked())) return;
    await this.store.write(this.alias, (await this.read())!);
    this.wake();
  }

  /** Who waits for the key will not get it: the wallet is about to be deleted. */
  abandon(reason: Error): void {
    const { opening } = this;
    this.opening = new PromiseOut();
    opening.promise.catch(() => undefined);
    opening.reject(reason);
  }

  /** Before a restart that asks for no password. */
  async handOver(): Promise<void> {
    const stored = await this.stored();
    if (isLocked(stored)) await this.put({ ...stored, handover: bytesToHex((await this.read())!) });
  }

  /** At every start: what was handed over is of use to the next one alone. */
  async takeOver(isExpected: boolean): Promise<void> {
    const stored = await this.stored().catch(() => undefined);
    if (!isLocked(stored) || !stored.handover) return;
    await this.put({ digest: stored.digest, locks: stored.locks });
    if (isExpected) await this.accept(stored, stored.handover);
  }

  /** Whether the phone can keep a copy that it gives out for a finger alone. */
  async keepForFingerprint(): Promise<boolean> {
    const key = await this.read();
    return key !== undefined && this.store.writeForFingerprint(this.alias, bytesToHex(key));
  }

  dropForFingerprint(): Promise<void> {
    return this.store.dropForFingerprint(this.alias);
  }

  private async stored(): Promise<Uint8Array | LockedKey | undefined> {
    const bytes = await this.store.read(this.alias);
    if (bytes && bytes.length !== 32) return JSON.parse(toText(bytes)) as LockedKey;
    this.wake(); // another window may have taken the lock away
    return bytes;
  }

  private put(locked: LockedKey): Promise<void> {
    return this.store.write(this.alias, toBytes(JSON.stringify(locked)));
  }

  private wake(): void {
    const { opening } = this;
    this.opening = new PromiseOut();
    opening.resolve();
  }
}

const isLocked = (stored: Uint8Array | LockedKey | undefined): stored is LockedKey =>
  stored !== undefined && 'locks' in stored;

const digestOf = async (key: Uint8Array): Promise<string> => bytesToHex(await sha('SHA-256', key));
const digestIn = (stored: Uint8Array | LockedKey) => (isLocked(stored) ? stored.digest : digestOf(stored));
const isKeyOf = async (stored: LockedKey, key: Uint8Array) => (await digestOf(key)) === stored.digest;
