import { tellsSecret } from '#shell/framework/form-validators';
import type { CryptoService, PasswordHash } from '#wallet/crypto/crypto-service';
import { isLocked, type KeyLock, type LockedKey, type StoredKey } from './key-lock';
import type { FingerprintPrompt } from './secure-key-store';
import type { Walleter, WithTypedPassword } from './wallet-records';

/** The identity wallet's record. */
interface WalleterRecord {
  read(): Promise<Walleter | undefined>;
  /** Changes these fields alone. A typed password is stored as its hash. */
  update(fields: Partial<WithTypedPassword<Walleter>>): Promise<unknown>;
}

/**
 * Keeps the data key in step with the identity wallet's record. They lie in two places, so every change goes in steps, after
 * each of which the app may be stopped: a key without its lock opens for whatever the record says, and a locked one for
 * the password that the record knows.
 */
export class WalletLock {
  /** Somebody wants a secret, and waits for the owner to sign in. */
  readonly awaited$ = this.key.awaited$;
  /** Of the password that was confirmed last: with it the key can be locked. */
  private confirmed?: { readonly password: PasswordHash; readonly lock: Promise<LockedKey> };

  constructor(
    private readonly key: KeyLock,
    private readonly crypto: CryptoService,
    private readonly record: WalleterRecord,
    private readonly logger: { error(...args: unknown[]): void },
  ) {}

  /** Writes a change of the record, and what it means for the key. */
  async change(fields: Partial<WithTypedPassword<Walleter>>, write: () => Promise<unknown>): Promise<void> {
    const { password, passwordLock, fingerprint } = fields;
    if (password === undefined && passwordLock === undefined && fingerprint === undefined) {
      await write();
      return;
    }
    // Here it waits for the owner of a locked wallet, not while other windows wait for their turn. Where the key cannot be
    // read now, the record must not get a password that would not open it.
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
    // Until the record knows the new password, the old one opens the key, too.
    const between = wanted && fields.password !== undefined ? openForBoth(stored, wanted) : wanted;
    if (between && between !== stored) await this.key.replace(between);
    await write();
    if (wanted && wanted !== between) await this.key.replace(wanted);
    if (fields.fingerprint === false) await this.key.dropForFingerprint();
    // What the old password opens does not stay in memory.
    if (fields.password !== undefined) this.confirmed = undefined;
  }

  /** How the key is to lie once the record has these fields. */
  private async formFor(
    key: Uint8Array,
    stored: StoredKey,
    fields: Partial<WithTypedPassword<Walleter>>,
  ): Promise<StoredKey> {
    const current = await this.record.read();
    const { passwordLock, fingerprint } = { ...current, ...fields };
    const { password } = fields;
    if (!passwordLock) return key;
    if (fingerprint && (await this.admitFinger(key, stored, fields.fingerprint)) === 'unlocked key')
      return key;
    if (typeof password === 'string') return this.key.lockWith(password, key);
    // Nobody knows the password of a hash that was taken over: the next sign-in locks the key again.
    if (password !== undefined) return key;
    // Another window may have changed the password since it was confirmed.
    const { confirmed } = this;
    const canLock = !isSettled(stored) && confirmed && isSameHash(confirmed.password, current?.password);
    return canLock ? confirmed.lock : stored;
  }

  /**
   * How a finger gets at the key. The phone keeps a copy for the fingers that it knows at the moment when the owner
   * switches them on. Where it can keep none, the finger opens a key that lies open. Nothing when no finger opens it.
   */
  private async admitFinger(
    key: Uint8Array,
    stored: StoredKey,
    isSwitchedOn?: boolean,
  ): Promise<'own copy' | 'unlocked key' | undefined> {
    if (!isSwitchedOn && (await this.key.isKeptForFingerprint())) return 'own copy';
    // The phone has thrown the copy away, since its fingers have changed.
    if (!isSwitchedOn && isLocked(stored)) return undefined;
    if (await this.key.keepForFingerprint(key)) return 'own copy';
    return (await this.key.hasBiometry()) ? 'unlocked key' : undefined;
  }

  /** Whether the typed text is the password. It is also when there is no wallet any more. */
  async signIn(typed: string): Promise<boolean> {
    const walleter = await this.record.read();
    if (!walleter) return true;
    const isPassword = this.crypto.verifyPassword(typed, walleter.password);
    if (!((await this.key.open(typed, isPassword)) ?? (await isPassword))) return false;
    try {
      const [key, known] = [await this.key.read(), (await isPassword) ? walleter.password : undefined];
      await inTurn(() => this.settle(key, typed, known));
    } catch (error) {
      this.logger.error(error); // the owner is in, and the next time does it
    }
    return true;
  }

  /**
   * Brings to an end what was cut off, and locks the key of a wallet whose lock is older than the lock of keys. A hint that
   * tells the password, as earlier releases took one, is deleted: the lock page shows it to everybody.
   * @param known the hash of the typed password, if it was in the record before this window's turn
   */
  private async settle(key: Uint8Array | undefined, typed: string, known?: PasswordHash): Promise<void> {
    const current = await this.record.read();
    if (!current) return;
    const stored = key && (await this.key.storedFormOf(key));
    const fields: Partial<WithTypedPassword<Walleter>> = {};
    if (!isSameHash(known, current.password)) {
      // Another window has set another password since, unless the key still opens for this one: its change was cut off.
      if (!(await this.key.open(typed, Promise.resolve(false)))) return;
      fields.password = typed;
    } else if (key && !isSettled(stored)) {
      this.confirmed = { password: current.password, lock: this.key.lockWith(typed, key) };
    }
    if (tellsSecret(current.passwordTips ?? '', typed)) fields.passwordTips = '';
    const { passwordLock, fingerprint } = current;
    if (stored && passwordLock && fingerprint && !(await this.admitFinger(key, stored)))
      fields.fingerprint = false;
    const hasChange = Object.keys(fields).length > 0;
    await this.changeInTurn(key, fields, async () => hasChange && this.record.update(fields));
  }

  /** For who signs in with a finger: the phone's own check is enough unless it keeps the key. */
  signInByFingerprint(prompt: FingerprintPrompt): Promise<void> {
    return this.key.openByFingerprint(prompt);
  }

  /** Once the phone has other fingers. The next password also takes the finger out of the settings. */
  dropFingerprint(): Promise<void> {
    return this.key.dropForFingerprint();
  }

  /** Whether nobody has signed in yet, so that no secret can be read. */
  isClosed(): Promise<boolean> {
    return this.key.isClosed();
  }

  /** Once the app is locked, nothing in its memory opens what is stored. */
  forget(): void {
    this.key.forget();
  }

  /** Before the wallet is deleted: nobody waits for its secrets any more. */
  abandon(): void {
    this.key.abandon(new Error('The wallet is being deleted'));
  }

  /** Before a restart that asks for no password. */
  async handOver(): Promise<void> {
    const key = await this.key.read(); // may wait for the owner
    if (key) await inTurn(() => this.key.handOver(key));
  }

  /** At every start, with the answer whether it is such a restart. */
  takeOver(isExpected: boolean): Promise<void> {
    return inTurn(() => this.key.takeOver(isExpected));
  }
}

/** Whether exactly one password opens the key. */
const isSettled = (stored: StoredKey | undefined) => isLocked(stored) && stored.locks.length === 1;

/** Two hashes of one password differ in their salt: the same hash is a copy. */
export const isSameHash = (a: PasswordHash | undefined, b: PasswordHash | undefined): boolean =>
  String(a?.hash ?? a) === String(b?.hash ?? b);

/** An open key stays open; else two locks hang on it. */
function openForBoth(old: StoredKey, next: StoredKey): StoredKey {
  if (!isLocked(old)) return old;
  return isLocked(next) ? { ...next, locks: [...old.locks, ...next.locks] } : next;
}

/**
 * Who makes, changes or deletes the identity wallet waits for other windows that do. Phones have one window, and some no
 * such locks. Nobody may wait for the wallet's owner meanwhile.
 */
export const inTurn = <T>(change: () => Promise<T>): Promise<T> =>
  navigator.locks?.request('wallet-lock', change) ?? change();
