/*
 * Asks for a fingerprint or face as soon as the page is ready, and again when the button is
 * tapped. A match sends true through `returnValue$` and then closes the page. The other outcomes
 * send no value: some close the page, some leave it open for another tap.
 */
import { Component, inject, Output } from '@angular/core';
import { showFailure } from '#pages/shared/failures';
import { ToastPlugin } from '#shell/device/feedback';
import { PageBase } from '#shell/framework/bases';
import type { NoQuery } from '#shell/framework/navigation';
import { ReturnValueSubject } from '#shell/framework/page-results';
import { sleep } from '#toolkit/deferred';
import { IconComponent } from '#ui-kit/icons/icons';
import { PAGE_KIT } from '#ui-kit/page/page-kit';
import {
  askForFingerprint,
  BiometricCode,
  checkFingerprintTimestamp,
  FINGERPRINT_INTERVAL_SESSION_KEY,
  NativeBiometricAdaptor,
} from './fingerprint';

declare module '#shell/framework/navigation' {
  interface PageQueries {
    'wallet/mime/verify-fingerprint': NoQuery;
  }
}

/** Asks for a fingerprint or face. Returns true if it matches. */
@Component({
  selector: 'w-verify-fingerprint',
  imports: [IconComponent, PAGE_KIT],
  template: `
    <common-page
      headerTitle="Verify Fingerprint"
      i18n-headerTitle="@@fingerprint.title"
      contentClass="grid place-content-center justify-items-center gap-8"
    >
      <p i18n="@@fingerprint.please">Please verify the fingerprint</p>
      <button
        voRippleButton
        mode="icon"
        class="bg-env size-28 text-7xl"
        aria-label="Verify Fingerprint"
        i18n-aria-label="@@fingerprint.title"
        (click)="checkFingerprint()"
      >
        <ky-icon class="text-primary" name="al-touch-id" />
      </button>
    </common-page>
  `,
})
export class VerifyFingerprintPage extends PageBase {
  /**
   * Its type allows no false: whoever opened the page learns of a failure by getting no value.
   */
  @Output() readonly returnValue$ = new ReturnValueSubject<true>();
  private readonly biometrics = inject(NativeBiometricAdaptor);

  @PageBase.OnReady()
  protected async checkFingerprint(): Promise<void> {
    // If a prompt is not allowed at this time, the page closes without asking.
    if (!checkFingerprintTimestamp()) return void this.nav.back();
    try {
      const { success, code } = await askForFingerprint(this.biometrics);
      if (success) {
        void ToastPlugin.show($localize`:@@fingerprint.success:Validation succeeded`);
        // Sent before the pause and before going back, while the page still exists.
        this.returnValue$.next(true);
        sessionStorage.removeItem(FINGERPRINT_INTERVAL_SESSION_KEY);
        await sleep(500);
      } else if (code === BiometricCode.again) {
        const wantsAnotherTry = await this.confirm({
          bodyMessage: $localize`:@@fingerprint.failed:Fingerprint verification failed`,
          confirmText: $localize`:@@fingerprint.again:Try again`,
          cancelText: $localize`:@@fingerprint.later:Try later`,
          footerTheme: 'blank',
        });
        await sleep(500);
        // The new run checks again whether it may ask, and takes over closing the page. Without
        // the return, this run would go back as well, and so close one page too many.
        if (wantsAnotherTry) return await this.checkFingerprint();
      } else if (code === BiometricCode.off) {
        await this.alert({
          bodyMessage: $localize`:@@fingerprint.banned:The system fingerprint has been banned, please reset the system fingerprint first.`,
          buttonText: $localize`:@@fingerprint.confirm:Confirm`,
          footerTheme: 'blank',
        });
        // After this message the page closes too, since trying again would not help while the
        // system refuses fingerprints.
        await sleep(500);
      } else if (code !== BiometricCode.wait) {
        // Codes not handled above, or no code at all, leave the page open, so the button can start
        // another prompt. `BiometricCode.wait` goes on to the line below and closes the page
        // without a message.
        return;
      }
      // The user may have left during a dialog or a pause.
      if (!this.isDestroyed) this.nav.back();
    } catch (error) {
      showFailure(error);
    }
  }
}
