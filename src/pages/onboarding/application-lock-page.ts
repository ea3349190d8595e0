/*
 * Switches the app's password lock and its fingerprint option. A click on the password switch
 * stores nothing yet: it opens the sign-in page, and the new value is stored when that page's
 * return is reported. Turning the fingerprint on works the same way through its verification page,
 * while turning it off is stored at once. These paths meet in one save method, which writes both
 * flags together and changes the displayed state last.
 */
import { Component, inject } from '@angular/core';
import { showFailure } from '#pages/shared/failures';
import { onPhone } from '#shell/device/phone';
import { PageBase } from '#shell/framework/bases';
import type { NoQuery } from '#shell/framework/navigation';
import { PageReturnController } from '#shell/framework/page-results';
import { ToggleComponent } from '#ui-kit/components/toggle';
import { IconComponent } from '#ui-kit/icons/icons';
import { PAGE_KIT } from '#ui-kit/page/page-kit';
import { WalletService } from '#wallet/services/wallet-service';
import { WalletDataStorageService } from '#wallet/stores/store-services';
import type { Walleter } from '#wallet/stores/wallet-records';
import { FINGERPRINT_PROHIBITION_OF_USE, NativeBiometricAdaptor } from './fingerprint';
import { VerifyFingerprintPage } from './verify-fingerprint-page';
import { WalletSignInPage } from './wallet-sign-in-page';

declare module '#shell/framework/navigation' {
  interface PageQueries {
    'wallet/mime/application-lock': NoQuery;
  }
}

/**
 * Required makes both flags definite, so a save names both of them and cannot leave an old value
 * of the other one in place by omission.
 */
type Lock = Required<Pick<Walleter, 'passwordLock' | 'fingerprint'>>;

/**
 * Switches the app's lock by password and by fingerprint on or off. The user has to confirm each change, except when
 * switching off the fingerprint.
 */
@Component({
  selector: 'w-application-lock',
  imports: [IconComponent, PAGE_KIT, ToggleComponent],
  template: `
    <common-page contentBackground="env-2" contentSafeArea>
      <div class="mt-3 rounded-2xl bg-white px-4">
        <button
          voRippleButton
          role="switch"
          class="flex min-h-14 w-full items-center gap-3 text-start"
          [attr.aria-checked]="lock.passwordLock"
          (click)="switchLock()"
        >
          <ky-icon class="text-2xl" name="al-wallet-password" />
          <span i18n="@@lock.password">Wallet password</span>
          <vo-toggle class="ml-auto" [checked]="lock.passwordLock" />
        </button>
        @if (lock.passwordLock && hasFingerprint) {
          <button
            voRippleButton
            role="switch"
            class="border-line flex min-h-14 w-full items-center gap-3 text-start border-t"
            [attr.aria-checked]="lock.fingerprint"
            (click)="switchFingerprint()"
          >
            <ky-icon class="text-2xl" name="al-touch-id" />
            <span i18n="@@lock.fingerprint">Fingerprint</span>
            <vo-toggle class="ml-auto" [checked]="lock.fingerprint" />
          </button>
        }
      </div>
      <p class="text-text mt-3 px-4 text-sm" i18n="@@lock.explanation">
        With the lock on, you have to unlock Ravelin each time it starts, and after a few minutes in the
        background.
      </p>
      @if (!onPhone) {
        <p class="text-text mt-3 px-4 text-sm" i18n="@@lock.browser">
          In a browser, the lock also encrypts your wallets with the password. With the lock off, anybody who
          can read this browser's files can steal everything in your wallets.
        </p>
      }
    </common-page>
  `,
})
export class ApplicationLockPage extends PageBase {
  /**
   * Both switches show "off" until showLock has read the stored setting.
   */
  @PageBase.State() protected lock: Lock = { passwordLock: false, fingerprint: false };
  @PageBase.State() protected hasFingerprint = false;
  protected readonly onPhone = onPhone;

  private readonly walletStore = inject(WalletDataStorageService);
  private readonly wallets = inject(WalletService);

  constructor() {
    super();
    new PageReturnController(this, WalletSignInPage).pageReturn$.subscribe(() => {
      // The new value is the opposite of the state at the time of return. Without the password
      // lock there is no fingerprint lock either: from on/on, this gives off/off. Switching the
      // password on again then gives on/off, so the fingerprint has to be verified anew.
      const passwordLock = !this.lock.passwordLock;
      void this.save({ passwordLock, fingerprint: passwordLock && this.lock.fingerprint });
    });
    new PageReturnController(this, VerifyFingerprintPage).pageReturn$.subscribe(() => {
      localStorage.removeItem(FINGERPRINT_PROHIBITION_OF_USE); // the phone has just shown that it works again
      void this.save({ ...this.lock, fingerprint: true });
    });
  }

  @PageBase.OnInit()
  protected async showLock(): Promise<void> {
    // Reads the stored setting, because another window may have changed the lock.
    const { passwordLock = false, fingerprint = false } = (await this.walletStore.getPublicWalleter())!;
    // Set before the phone is asked about its sensor, so the password switch is right even while
    // that answer is pending. A flag that is absent from the record counts as off.
    this.lock = { passwordLock, fingerprint };
    const { isAvailable } = await this.injectorForceGet(NativeBiometricAdaptor).isAvailable();
    this.hasFingerprint = isAvailable;
  }

  protected switchLock(): void {
    // While the lock is off, WalletSignInGuard would redirect to the tabs. The onlyPwd parameter
    // makes it open the password page all the same, which is needed to switch the lock on.
    void this.nav.routeTo('wallet/wallet-sign-in', { onlyPwd: true });
  }

  protected switchFingerprint(): void {
    // The fingerprint row is displayed only while the password lock is on, so the spread carries
    // passwordLock over as true.
    if (this.lock.fingerprint) void this.save({ ...this.lock, fingerprint: false });
    else void this.nav.routeTo('wallet/mime/verify-fingerprint');
  }

  private async save(lock: Lock): Promise<void> {
    try {
      await this.walletStore.updateWalleterInfo(lock);
      await this.wallets.upDateMainWalleter();
      // Comes after both awaits: if one of them rejects, the switches keep their former position
      // and the user sees the error.
      this.lock = lock;
    } catch (error) {
      showFailure(error);
    }
  }
}
