import { tellsSecret } from '#shell/framework/form-validators';
import type { CryptoService, PasswordHash } from '#wallet/crypto/crypto-service';
import type { Table } from './database';
import type { KeyLock } from './key-lock';
import type { FingerprintPrompt } from './secure-key-store';
import type { Walleter, WithTypedPassword } from './wallet-records';

/**
 * Keeps the data key in step with the identity wallet's record. They lie in two places, so every change goes in steps, after
 * each of which the app may be stopped: a key without its lock opens for whatever the record says, and a locked one for
 * the password that the record knows.
 */
export class WalletLock {
  /** Somebody wants a secret, and waits for the owner to sign in. */
  readonly awaited$ = this.key.awaited$;
  /** Of the password that was confirmed last: with it the lock can be switched on. */
  private confirmed?: { readonly password: PasswordHash; readonly lock: ReturnType<KeyLock['lockFor']> };

  constructor(
    private readonly key: KeyLock,
    private readonly crypto: CryptoService,
    private readonly walleter: { readonly table: Table<Walleter>; readonly key: string },
    private readonly logger: { error(...args: unknown[]): void },
  ) {}

  /** Writes a change of the record, and what it means for the key. */
  async change(fields: Partial<WithTypedPassword<Walleter>>, write: () => Promise<unknown>): Promise<void> {
    const { password, passwordLock, fingerprint } = fields;
    if (password === undefined && passwordLock === undefined && fingerprint === undefined) {
      await write();
      return;
    }
    // Here it waits for the owner of a locked wallet, not while other windows wait for their turn.
    await this.key.read().catch(() => undefined);
    await inTurn(() => this.changeInTurn(fields, write));
  }

  private async changeInTurn(
    { password, passwordLock, fingerprint }: Partial<WithTypedPassword<Walleter>>,
    write: () => Promise<unknown>,
  ): Promise<void> {
    if (passwordLock === false) await this.key.release();
    // Nobody knows the password of a hash that was taken over: the next sign-in locks the key again.
    if (password !== undefined && typeof password !== 'string') await this.key.release();
    const isRenewed = typeof password === 'string' && (await this.key.isLocked());
    const lock = isRenewed ? await this.key.lockFor(password) : undefined;
    await this.key.close(lock, true);
    if (fingerprint) await this.admitFingerprint();
    await write();
    await this.key.close(lock);
    if (passwordLock && this.confirmed) await this.closeFor(this.confirmed.password, this.confirmed.lock);
    if (fingerprint === false) await this.key.dropForFingerprint();
    if (password !== undefined || passwordLock) this.confirmed = undefined;
  }

  /** Locks the key for a password that was checked, unless another window has changed it since. */
  private async closeFor(password: PasswordHash, lock: ReturnType<KeyLock['lockFor']>): Promise<void> {
    const stored = await this.walleter.table.get(this.walleter.key);
    if (String(stored?.password.hash) === String(password.hash)) await this.key.close(await lock);
  }

  /** Where a phone cannot keep a key for a finger alone, the fingerprint opens an unlocked one. */
  private async admitFingerprint(): Promise<void> {
    if (!(await this.key.keepForFingerprint())) await this.key.release();
  }

  /**
   * Whether the typed text is the password. It is also when there is no wallet any more. A hint that tells it, as earlier
   * releases took one, is deleted: the lock page shows it to everybody.
   */
  async signIn(typed: string): Promise<boolean> {
    const walleter = await this.walleter.table.get(this.walleter.key);
    if (!walleter) return true;
    const verified = this.crypto.verifyPassword(typed, walleter.password);
    const [opened, isPassword] = await Promise.all([this.key.open(typed, verified), verified]);
    if (!(opened ?? isPassword)) return false;
    try {
      await inTurn(async () => {
        // Another window may have changed the lock meanwhile.
        const current = await this.walleter.table.get(this.walleter.key);
        if (!current) return;
        // The key opened for a new password whose change was cut off: it goes through now.
        const password = isPassword ? walleter.password : await this.renewPassword(typed);
        if (current.passwordLock) await this.settle(typed, { ...current, password });
        else {
          await this.key.release();
          this.confirmed = { password, lock: this.key.lockFor(typed).catch(() => undefined) };
        }
        if (tellsSecret(current.passwordTips ?? '', typed)) await this.update({ passwordTips: '' });
      });
    } catch (error) {
      this.logger.error(error); // the owner is in, and the next time does it
    }
    return true;
  }

  private async renewPassword(typed: string): Promise<PasswordHash> {
    const password = await this.crypto.hashPassword(typed);
    await this.update({ password });
    return password;
  }

  private async update(fields: Partial<Walleter>): Promise<void> {
    await this.walleter.table.update(this.walleter.key, (stored) => stored && { ...stored, ...fields });
  }

  /** Also locks the key of a wallet whose lock is older than the lock of keys. */
  private async settle(typed: string, { fingerprint, password }: Walleter): Promise<void> {
    if (fingerprint && !(await this.key.keepForFingerprint())) await this.key.release();
    else if (!(await this.key.isSettled())) await this.closeFor(password, this.key.lockFor(typed));
  }

  /** For who signs in with a finger: the phone's own check is enough unless it keeps the key. */
  signInByFingerprint(prompt: FingerprintPrompt): Promise<void> {
    return this.key.openByFingerprint(prompt);
  }

  /** Whether nobody has signed in yet, so that no secret can be read. */
  isClosed(): Promise<boolean> {
    return this.key.isClosed();
  }

  /** Before the wallet is deleted: nobody waits for its secrets any more. */
  abandon(): void {
    this.key.abandon(new Error('The wallet is being deleted'));
  }

  /** Before a restart that asks for no password. */
  handOver(): Promise<void> {
    return this.key.handOver();
  }

  /** At every start, with the answer whether it is such a restart. */
  takeOver(isExpected: boolean): Promise<void> {
    return this.key.takeOver(isExpected);
  }
}

/** What changes the lock waits for other windows that do. Phones have one window, and some no such locks. */
const inTurn = <T>(change: () => Promise<T>): Promise<T> =>
  navigator.locks?.request('wallet-lock', change) ?? change();
