import { bytesToHex } from '@noble/hashes/utils.js';
import { tellsSecret } from '#shell/framework/form-validators';
import type { CryptoService, PasswordHash } from '#wallet/crypto/crypto-service';
import { isLocked, type KeyLock, type LockedKey, type StoredKey } from './key-lock';
import type { FingerprintPrompt } from './secure-key-store';
import type { Walleter, WithTypedPassword } from './wallet-records';

/** The identity wallet's record. */
interface WalleterRecord {
  read(): Promise<Walleter | undefined>;
  /** Changes only these fields. A typed password is stored as its hash. */
  update(fields: Partial<WithTypedPassword<Walleter>>): Promise<unknown>;
}

/**
 * Keeps the data key in step with the identity wallet's record. A change can take several writes, and the app may be
 * killed after each of them: an unlocked key then still opens without a password, and a locked key still opens with the
 * record's password.
 */
export class WalletLock {
  /** Emits when somebody asks for a secret and has to wait for the owner to sign in. */
  readonly awaited$ = this.key.awaited$;
  /** The hash of a password that the owner has confirmed, and the data key locked with this password. */
  private confirmed?: { readonly password: PasswordHash; readonly lock: Promise<LockedKey> };

  constructor(
    private readonly key: KeyLock,
    private readonly crypto: CryptoService,
    private readonly record: WalleterRecord,
    private readonly logger: { error(...args: unknown[]): void },
  ) {}

  /** Writes a change of the record, and locks or unlocks the data key to match. */
  async change(fields: Partial<WithTypedPassword<Walleter>>, write: () => Promise<unknown>): Promise<void> {
    const { password, passwordLock, fingerprint } = fields;
    if (password === undefined && passwordLock === undefined && fingerprint === undefined) {
      await write();
      return;
    }
    // Reading a locked key may wait for the owner, so do it before other windows have to wait for this change. It
    // throws if the key can't be read now: the record must not get a password that doesn't open the key.
    const key = await this.key.read();
    await inTurn(() => this.changeInTurn(key, fields, write));
  }

  private async changeInTurn(
    key: Uint8Array | undefined,
    fields: Partial<WithTypedPassword<Walleter>>,
    write: () => Promise<unknown>,
  ): Promise<void> {
    const stored = key && (await this.key.storedFormOf(key));
    const wanted = stored && (await this.formFor(key, stored, fields));
    // Until the record has the new password, the old one must open the key, too.
    const between = wanted && fields.password !== undefined ? openForBoth(stored, wanted) : wanted;
    if (between && between !== stored) await this.key.replace(between);
    await write();
    if (wanted && wanted !== between) await this.key.replace(wanted);
    if (fields.fingerprint === false) await this.key.dropForFingerprint();
    // Forget the key that is locked with the old password.
    if (fields.password !== undefined) this.confirmed = undefined;
  }

  /** The form in which to store the key once the record has these fields. */
  private async formFor(
    key: Uint8Array,
    stored: StoredKey,
    fields: Partial<WithTypedPassword<Walleter>>,
  ): Promise<StoredKey> {
    const current = await this.record.read();
    const { passwordLock, fingerprint } = { ...current, ...fields };
    const { password } = fields;
    if (!passwordLock) return key;
    if (fingerprint && (await this.admitFingerprint(key, stored, fields.fingerprint)) === 'unlocked key')
      return key;
    if (typeof password === 'string') return this.key.lockWith(password, key);
    // A copied hash can't lock the key, because it doesn't tell the password: the next sign-in locks the key.
    if (password !== undefined) return key;
    // Another window may have changed the password since this one confirmed it.
    const { confirmed } = this;
    const canLock = !isSettled(stored) && confirmed && isSameHash(confirmed.password, current?.password);
    return canLock ? confirmed.lock : stored;
  }

  /**
   * Lets fingerprints open the key, and returns how. When the owner switches this on, the phone stores a copy that it
   * returns only for a fingerprint or face. If the phone can't do that, the key has to stay unlocked. Returns undefined
   * if neither can open the key.
   */
  private async admitFingerprint(
    key: Uint8Array,
    stored: StoredKey,
    isSwitchedOn?: boolean,
  ): Promise<'own copy' | 'unlocked key' | undefined> {
    if (!isSwitchedOn && (await this.key.isKeptForFingerprint())) return 'own copy';
    // The copy is missing, usually because the phone's fingerprints have changed.
    if (!isSwitchedOn && isLocked(stored)) return undefined;
    if (await this.key.keepForFingerprint(key)) return 'own copy';
    return (await this.key.hasBiometry()) ? 'unlocked key' : undefined;
  }

  /**
   * Opens the key with the password, and finishes interrupted changes. False if the password is wrong; true, too, if
   * there is no wallet any more.
   */
  async signIn(typed: string): Promise<boolean> {
    const walleter = await this.record.read();
    if (!walleter) return true;
    const isPassword = this.crypto.verifyPassword(typed, walleter.password);
    if (!((await this.key.open(typed, isPassword)) ?? (await isPassword))) return false;
    try {
      const [key, known] = [await this.key.read(), (await isPassword) ? walleter.password : undefined];
      await inTurn(() => this.settle(key, typed, known));
    } catch (error) {
      this.logger.error(error); // the owner is signed in, and the next sign-in tries again
    }
    return true;
  }

  /**
   * Brings key and record in step, for example after an interrupted change, or if an earlier release locked only the
   * app. Deletes a hint that tells the password: earlier releases accepted such hints, and the lock page shows them.
   * @param known the hash of the typed password, if the record had it before this window's turn
   */
  private async settle(key: Uint8Array | undefined, typed: string, known?: PasswordHash): Promise<void> {
    const current = await this.record.read();
    if (!current) return;
    const stored = key && (await this.key.storedFormOf(key));
    const fields: Partial<WithTypedPassword<Walleter>> = {};
    if (!isSameHash(known, current.password)) {
      // Another window may have changed the password since. But if the typed password opens the newest lock, a change
      // to the typed password was interrupted: finish it.
      if (!(await this.key.open(typed, Promise.resolve(false)))) return;
      fields.password = typed;
    } else if (key && !isSettled(stored)) {
      this.confirmed = { password: current.password, lock: this.key.lockWith(typed, key) };
    }
    if (tellsSecret(current.passwordTips ?? '', typed)) fields.passwordTips = '';
    const { passwordLock, fingerprint } = current;
    if (stored && passwordLock && fingerprint && !(await this.admitFingerprint(key, stored)))
      fields.fingerprint = false;
    const hasChange = Object.keys(fields).length > 0;
    await this.changeInTurn(key, fields, async () => hasChange && this.record.update(fields));
  }

  /** Opens the key that the phone keeps for a fingerprint. To be called only while `isClosed`. */
  signInByFingerprint(prompt: FingerprintPrompt): Promise<void> {
    return this.key.openByFingerprint(prompt);
  }

  /** To be called when the phone's fingerprints have changed. Usually, the next sign-in switches the setting off. */
  dropFingerprint(): Promise<void> {
    return this.key.dropForFingerprint();
  }

  /** Whether secrets can't be read until the owner signs in. */
  isClosed(): Promise<boolean> {
    return this.key.isClosed();
  }

  /**
   * To be called when the app locks: afterwards, it can't decrypt the stored secrets without the owner, unless the key
   * is stored unlocked.
   */
  forget(): void {
    this.key.forget();
  }

  /** To be called before the wallet is deleted: whoever waits for its secrets gets an error. */
  abandon(): void {
    this.key.abandon(new Error('The wallet is being deleted'));
  }

  /**
   * Returns the unencrypted data key, with which `takeOver` opens the wallet after a restart. Keep it only in memory:
   * on the disk, browsers may keep even deleted data for days.
   */
  async handOver(): Promise<string> {
    const key = await this.key.read(); // may wait for the owner
    return key ? bytesToHex(key) : '';
  }

  takeOver(text: string): Promise<void> {
    return this.key.takeOver(text);
  }
}

/** Whether the key is locked with exactly one password, and not stored unencrypted beside the lock. */
const isSettled = (stored: StoredKey | undefined) =>
  isLocked(stored) && stored.locks.length === 1 && !stored.handover;

/** Whether one hash is a copy of the other. Separate hashes of the same password differ in their salt. */
export const isSameHash = (a: PasswordHash | undefined, b: PasswordHash | undefined): boolean =>
  String(a?.hash ?? a) === String(b?.hash ?? b);

/** Returns a form of the key that both passwords open. */
function openForBoth(old: StoredKey, next: StoredKey): StoredKey {
  if (!isLocked(old)) return old;
  return isLocked(next) ? { ...next, locks: [...old.locks, ...next.locks] } : next;
}

/**
 * Runs changes of the identity wallet one after another, in all browser windows. In a browser without locks, they may
 * overlap. `change` must not wait for the owner, because all other windows would wait, too.
 */
export const inTurn = <T>(change: () => Promise<T>): Promise<T> =>
  navigator.locks?.request('wallet-lock', change) ?? change();
