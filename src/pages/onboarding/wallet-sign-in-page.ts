/*
 * Signs the user in by password or fingerprint, and continues according to how the page was
 * opened. Both ways end in `submit`, which returns a value to the caller, uncovers the pages below
 * the lock, or opens the tabs. When the page opens, it reads the wallet's settings and starts the
 * fingerprint prompt if that is turned on, available and not prohibited. `pwdType` and
 * `showFingerprint` hold which way is shown and whether the user can switch.
 */
import { Component, inject, Output } from '@angular/core';
import { FormControl } from '@angular/forms';
import { ActionButtonComponent } from '#pages/shared/action-button';
import { showFailure } from '#pages/shared/failures';
import { FormFieldComponent } from '#pages/shared/wallet-form/form-field';
import { PasswordInputComponent } from '#pages/shared/wallet-form/password-input';
import { SplashScreenPlugin } from '#shell/device/bars';
import { ToastPlugin } from '#shell/device/feedback';
import { onPhone } from '#shell/device/phone';
import { BackButtonService } from '#shell/framework/back-button';
import { PageBase } from '#shell/framework/bases';
import { singleFlight } from '#shell/framework/pacing';
import { ReturnValueSubject } from '#shell/framework/page-results';
import { IconComponent } from '#ui-kit/icons/icons';
import { PAGE_KIT } from '#ui-kit/page/page-kit';
import { WalletService } from '#wallet/services/wallet-service';
import { WalletDataStorageService } from '#wallet/stores/store-services';
import {
  askForFingerprint,
  BiometricCode,
  checkFingerprintTimestamp,
  FINGERPRINT_INTERVAL_SESSION_KEY,
  FINGERPRINT_PROHIBITION_OF_USE,
  NativeBiometricAdaptor,
} from './fingerprint';

declare module '#shell/framework/navigation' {
  interface PageQueries {
    'wallet/wallet-sign-in': { onlyPwd?: boolean; backgroundVerification?: boolean };
  }
}

/** Lets the owner in by password, fingerprint or face. "Application lock" also has the password confirmed here. */
@Component({
  selector: 'w-wallet-sign-in-page',
  imports: [ActionButtonComponent, FormFieldComponent, IconComponent, PAGE_KIT, PasswordInputComponent],
  templateUrl: './wallet-sign-in-page.html',
})
export class WalletSignInPage extends PageBase {
  /**
   * Used when the page is opened with `onlyPwd`. The other ways of opening it end in navigation
   * instead.
   */
  @Output() readonly returnValue$ = new ReturnValueSubject<true>();

  /**
   * Query values are handled as text, so this is compared with "true". A plain truth test would
   * also accept the text "false".
   */
  @PageBase.QueryParam('onlyPwd') protected onlyPwd?: string;
  /** Whether the app was locked while it ran. After signing in, the user then continues where they were. */
  @PageBase.QueryParam('backgroundVerification') protected backgroundVerification?: string;

  @PageBase.State() protected readonly inputPassword = new FormControl('', { nonNullable: true });
  @PageBase.State() protected passwordTips = '';
  /**
   * Stays true while fingerprints are prohibited.
   */
  @PageBase.State() protected showFingerprint = false;
  /** Whether the page asks for the password, and not for the fingerprint. */
  @PageBase.State() protected pwdType = true;
  /**
   * If set, the page does not prompt by itself, and `switchType` explains why it does not switch.
   */
  private fingerprintProhibited = false;

  private readonly wallets = inject(WalletService);
  private readonly lock = inject(WalletDataStorageService).lock;
  private readonly biometrics = inject(NativeBiometricAdaptor);

  constructor() {
    super();
    inject(BackButtonService).registryInCompPrevent(this);
  }

  /** If the page locks the app, forgets the data key, which would otherwise stay in memory. */
  @PageBase.OnInit()
  protected forgetKey(): void {
    // With `onlyPwd`, the app stays unlocked behind this page and still needs the key.
    if (!this.isOnlyPwd) this.lock.forget();
  }

  protected get isOnlyPwd(): boolean {
    return this.onlyPwd === 'true';
  }

  @PageBase.OnInit()
  protected hideSplashScreen(): void {
    void SplashScreenPlugin.hide();
  }

  /** Lets users of a browser type at once. On phones, the keyboard would cover half of the page. */
  @PageBase.AfterViewInit()
  protected focusPassword(): void {
    if (!onPhone) this.hostElement.querySelector('input')?.focus();
  }

  @PageBase.OnInit()
  protected async getMainPasswordInfo(): Promise<void> {
    const { fingerprint, passwordTips } = await this.wallets.getMainWalletInfo();
    this.passwordTips = passwordTips;
    // The order matters: `canUseFingerprint` shows a message if it fails, so it is asked last.
    // Otherwise users who have not turned fingerprints on would see that message each time.
    if (this.isOnlyPwd || !fingerprint || !(await this.canUseFingerprint())) return;
    this.showFingerprint = true;
    // The mere presence of the entry counts, even if its value is empty.
    this.fingerprintProhibited = localStorage.getItem(FINGERPRINT_PROHIBITION_OF_USE) !== null;
    if (this.fingerprintProhibited) return;
    this.pwdType = false;
    // Passing true skips the check for a waiting time, which applies to retries.
    await this.checkFingerprint(true);
  }

  /**
   * An error and a negative answer have the same effect: the user is told to use the password, and
   * the page stays with it.
   */
  private async canUseFingerprint(): Promise<boolean> {
    try {
      if ((await this.biometrics.isAvailable()).isAvailable) return true;
    } catch (error) {
      this.console.error(error);
    }
    void ToastPlugin.show(usePasswordText);
    return false;
  }

  /**
   * `checkFingerprint` passes true after a match. Other callers must pass nothing: an event object
   * handed over by a click handler would count as true and skip the password check.
   */
  protected readonly submit = singleFlight(async (skipsPassword = false) => {
    try {
      if (!skipsPassword && !(await this.lock.signIn(this.inputPassword.value))) {
        return await ToastPlugin.show($localize`:@@signIn.wrongPassword: Password inout error`);
      }
      if (this.isOnlyPwd) {
        // The value must not be sent, nor a page closed, once this one is gone.
        if (this.isDestroyed) return; // the user has gone back meanwhile
        this.returnValue$.next(true);
        this.nav.back();
      } else if (this.backgroundVerification === 'true') {
        // The app was locked while it ran, so its pages are still there and are uncovered instead
        // of opened anew.
        await this.nav.unlock();
      } else {
        // Fails when the wallet's record is damaged. The guard of the tabs then opens the page that says so.
        await this.wallets.upDateMainWalleter().catch(() => undefined);
        sessionStorage.removeItem(FINGERPRINT_INTERVAL_SESSION_KEY);
        await this.nav.setPageRoot('wallet/tabs');
      }
    } catch (error) {
      showFailure(error);
    }
  });

  protected readonly restoreWallet = singleFlight(async () => {
    // Tells whether a lock has to be lifted from other pages. `removeAll` calls the function
    // passed below after the wallets are deleted, so cancelling leaves the app locked.
    const isOverPages = this.backgroundVerification === 'true';
    try {
      // Loaded on demand, since few sign-ins need it. By then `inject` can no longer be used, so
      // the service comes from the page's injector.
      const { WalletRemoval } = await import('./wallet-removal');
      const removal = this.injectorForceGet(WalletRemoval);
      await removal.removeAll('forgotten', async () => (isOverPages ? this.nav.unlock() : undefined));
    } catch (error) {
      showFailure(error);
    }
  });

  /**
   * Runs one prompt and acts on its result. Callers pass true if they have already checked the
   * waiting time, or if it does not apply.
   */
  protected async checkFingerprint(skipsLockOut = false): Promise<void> {
    if (!skipsLockOut && !checkFingerprintTimestamp()) return;
    try {
      // If the lock is closed, a match must also open the data key, so the method that does this
      // goes along with the prompt. It is bound because it is called apart from its object. If the
      // lock is open, the match alone is enough.
      const openKey = (await this.lock.isClosed())
        ? this.lock.signInByFingerprint.bind(this.lock)
        : undefined;
      const { success, code } = await askForFingerprint(this.biometrics, openKey);
      if (success) return await this.submit(true);
      // The retry passes no argument, so it is subject to the waiting time. If the user declines,
      // the code below switches to the password.
      if (code === BiometricCode.again && (await this.wantsAnotherTry()))
        return await this.checkFingerprint();
      // Done before the alert, so that it takes effect even if the user closes the app instead of
      // the message.
      if (code === BiometricCode.lost) await this.lock.dropFingerprint();
      // Finds no text for other codes, in which case no alert is shown.
      const reason = { [BiometricCode.off]: usePasswordText, [BiometricCode.lost]: fingersChangedText }[
        code!
      ];
      if (reason) await this.alert({ bodyMessage: reason }, { overLock: true });
      // A known code leads to the password view. An unknown or absent one leaves the page as it
      // is, and the user can tap again.
      if (Object.values<number | undefined>(BiometricCode).includes(code)) this.switchType();
      // Has to follow `switchType`, which does nothing while this is false: the user would be
      // stuck in the fingerprint view.
      if (code === BiometricCode.lost) this.showFingerprint = false;
    } catch (error) {
      showFailure(error);
    }
  }

  private wantsAnotherTry(): Promise<boolean> {
    const question = {
      bodyMessage: $localize`:@@fingerprint.failed:Fingerprint verification failed`,
      confirmText: $localize`:@@fingerprint.again:Try again`,
      cancelText: $localize`:@@signIn.withPassword:Login with password`,
      footerTheme: 'blank',
    };
    // `overLock` lets the question appear although the app is locked.
    return this.confirm(question, { overLock: true });
  }

  /**
   * Switches between the two views. The waiting time is checked on the way to the fingerprint, but
   * not on the way back, so the password stays within reach.
   */
  protected switchType(): void {
    if (this.fingerprintProhibited) {
      void ToastPlugin.show($localize`:@@signIn.prohibited:System fingerprinting has been disabled`);
      return;
    }
    if (!this.showFingerprint) return;
    if (this.pwdType) {
      // Clears the typed password before its field is left. This happens even if the next line
      // then refuses to switch.
      this.inputPassword.reset();
      if (!checkFingerprintTimestamp()) return;
    }
    this.pwdType = !this.pwdType;
    // The waiting time was checked above, so the prompt starts at once without a second check.
    if (!this.pwdType) void this.checkFingerprint(true);
  }
}

/**
 * Shown in two cases: as a toast when fingerprints are unavailable on opening, and as an alert
 * when the prompt reports `BiometricCode.off`.
 */
const usePasswordText = $localize`:@@signIn.usePassword:Fingerprint verification cannot be started, please use password verification`;
const fingersChangedText = $localize`:@@signIn.fingersChanged:The fingerprints on this phone have changed. Please use your password, then turn Fingerprint on again under Application lock.`;
