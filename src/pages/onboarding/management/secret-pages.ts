/*
 * Shows a warning and then a secret, in one pair of pages for a private key and another for an
 * address password. The secret comes in with the query of the warning page, which passes it on
 * unchanged when the user taps Next. The second page displays it and offers it for copying. No
 * wallet is read here, so what appears is exactly the text that the caller supplied.
 */
import { Component } from '@angular/core';
import { ActionButtonComponent } from '#pages/shared/action-button';
import { SecretPage } from '#pages/shared/secret-page';
import { SecretWarningComponent } from '#pages/shared/secret-views';
import { PageBase } from '#shell/framework/bases';
import { QrcodeComponent } from '#ui-kit/components/qrcode';
import { IconComponent } from '#ui-kit/icons/icons';
import { PAGE_KIT } from '#ui-kit/page/page-kit';

/**
 * The names here must match the strings given to `QueryParam` in the classes below. `importPhrase`
 * carries the private key and `mnemonicString` the address password, on the warning page as well
 * as on the one after it. They are required because the pages have no other source for the secret.
 */
declare module '#shell/framework/navigation' {
  interface PageQueries {
    'wallet/mnemonic/export-private-key-tips': { importPhrase: string };
    'wallet/mnemonic/export-private-key': { importPhrase: string };
    'wallet/mnemonic/address-password-tips': { mnemonicString: string };
    'wallet/mnemonic/address-password-backup': { mnemonicString: string };
  }
}

// Each page with a secret replaces the warning before it in the history, so that going back leads to the wallet's page.

@Component({
  selector: 'w-export-private-key-tips-page',
  imports: [ActionButtonComponent, PAGE_KIT, SecretWarningComponent],
  template: `
    <common-page contentSafeArea>
      <w-secret-warning
        picture="/assets/images/icon_key.svg"
        heading="Backup Private Key"
        i18n-heading="@@privateKey.title"
        text="Obtaining the private key is equivalent to owning the wallet asset"
        i18n-text="@@privateKey.meaning"
        [hints]="hints"
      />
      <button footer wAction i18n="@@secret.next" (click)="goToBackup()">Next</button>
    </common-page>
  `,
})
export class ExportPrivateKeyTipsPage extends SecretPage {
  /**
   * Has no initial value: the `!` tells TypeScript that the query fills it in. This page doesn't
   * display it, but holds it for the next one.
   */
  @PageBase.QueryParam('importPhrase') private readonly importPhrase!: string;
  protected readonly hints = [
    $localize`:@@privateKey.keep:Be sure to keep the private key in a safe place.`,
    $localize`:@@privateKey.loss:If the private key is lost,it cannot be retrieved`,
  ];

  protected goToBackup(): void {
    // The last argument, `true`, asks for the replacement in the history. Without it, going back
    // from the key would lead to this warning again. The promise isn't awaited because nothing
    // here depends on the end of the navigation.
    void this.nav.routeTo('wallet/mnemonic/export-private-key', { importPhrase: this.importPhrase }, true);
  }
}

/**
 * Works like the warning for the private key, with its own texts and target. Here the footer is a
 * group around the button, so the `footer` attribute sits on the group and not on the button.
 */
@Component({
  selector: 'w-address-password-tips-page',
  imports: [ActionButtonComponent, PAGE_KIT, SecretWarningComponent],
  template: `
    <common-page contentSafeArea>
      <w-secret-warning
        picture="/assets/images/icon_address.svg"
        heading="Backup Address Password"
        i18n-heading="@@addressPassword.title"
        text="Obtaining the address password is equivalent to owning the wallet asset"
        i18n-text="@@addressPassword.meaning"
        [hints]="hints"
      />
      <div footer role="group" aria-label="Page footer" i18n-aria-label="@@secret.footer">
        <button wAction i18n="@@secret.next" (click)="goToBackup()">Next</button>
      </div>
    </common-page>
  `,
})
export class AddressPasswordTipsPage extends SecretPage {
  /**
   * Called `password` in the class, but received and passed on as `mnemonicString`. Renaming the
   * parameter means changing the interface above, the callers and the next page together.
   */
  @PageBase.QueryParam('mnemonicString') private readonly password!: string;
  protected readonly hints = [
    $localize`:@@addressPassword.keep:Be sure to keep the address password in a safe place.`,
    $localize`:@@addressPassword.loss:If the address password is lost, it cannot be retrieved.`,
  ];

  protected goToBackup(): void {
    // Replaces this page in the history too, so the warning doesn't come up again on the way back.
    void this.nav.routeTo('wallet/mnemonic/address-password-backup', { mnemonicString: this.password }, true);
  }
}

/**
 * Shared by the two pages that display a secret. It isn't exported, so a page in another module
 * can't import it.
 */
@Component({
  selector: 'w-secrecy-notice',
  imports: [IconComponent],
  template: `
    <p class="bg-error/8 text-title mt-2 flex items-center gap-2.5 rounded-2xl px-4 py-3 text-sm">
      <ky-icon class="text-base [--color-1:var(--color-error)]" name="warn-grey" />
      <span i18n="@@secret.alone">Make sure no one else is around when backing up</span>
    </p>
  `,
})
class SecrecyNoticeComponent {}

/**
 * Shows the private key as a QR code and as text. The code is drawn from the start and merely
 * blurred by a style, so a tap has nothing to load: it removes the blur and the mask. The blur
 * covers the code alone, while the text and the copy button are usable at once. The button is
 * disabled after the tap, because there is nothing left to reveal.
 */
@Component({
  selector: 'w-export-private-key-page',
  imports: [ActionButtonComponent, PAGE_KIT, QrcodeComponent, SecrecyNoticeComponent],
  template: `
    <common-page contentSafeArea>
      <w-secrecy-notice />
      @if (privateKey) {
        <button class="code" [disabled]="!QRCodeFlag" (click)="filterClick()">
          <vo-qrcode [class.blur-[10px]]="QRCodeFlag" [padding]="4" [size]="220" [text]="privateKey" />
          @if (QRCodeFlag) {
            <span class="mask" i18n="@@privateKey.showCode"
              >Click to show the QR code of the private key</span
            >
          }
        </button>
      }
      <h2 class="text-text low:mt-3 mt-6 text-sm" i18n="@@privateKey.label">Private Key</h2>
      <p class="text-title mt-1" [voBreakEvenly]="privateKey"></p>
      <button footer wAction isSecret [wClickToCopy]="privateKey" i18n="@@privateKey.copy">
        Copy The Private Key
      </button>
    </common-page>
  `,
  styles: `
    .code {
      position: relative;
      display: block;
      width: min(18rem, 100%, 36vh); /* The key must stay in view on low screens, too. */
      margin: min(24px, 2vh) auto 0;
      padding: min(2rem, 4vh);
      background: url('/assets/images/address_qr_bg.svg') no-repeat center / 100% 100%;
    }
    .mask {
      position: absolute;
      inset: 15%;
      display: grid;
      place-items: center;
      padding: 8px;
      border-radius: 16px;
      background: rgb(255 255 255 / 80%);
      font-size: min(1rem, 2.4vh);
      font-weight: 500;
    }
  `,
})
export class ExportPrivateKeyPage extends SecretPage {
  /**
   * Feeds the code, the text and the copy button alike. While it is empty, the template leaves out
   * the whole code block, so no QR code is made from an empty text.
   */
  @PageBase.QueryParam('importPhrase') protected privateKey = '';
  /** Whether the code is blurred. */
  @PageBase.State() protected QRCodeFlag = true;

  /**
   * Works in one direction: nothing on this page sets the flag again, so the code stays sharp
   * until the page is left. A newly created page starts blurred.
   */
  protected filterClick(): void {
    this.QRCodeFlag = false;
  }
}

/**
 * Shows the address password as text, without a QR code. Spaces and line breaks can be part of a
 * password, so the style keeps them: two spaces in a row appear as two. For the same reason the
 * text is bound through `textContent`, since an interpolation on a line of its own could add
 * whitespace from the template. Long passwords may break at any character to stay within the box.
 */
@Component({
  selector: 'w-address-password-backup-page',
  imports: [ActionButtonComponent, PAGE_KIT, SecrecyNoticeComponent],
  template: `
    <common-page contentSafeArea>
      <w-secrecy-notice />
      <section class="bg-env-2 mt-6 rounded-2xl p-5 text-center">
        <h2 class="text-text text-sm" i18n="@@addressPassword.label">Address Password</h2>
        <p
          class="text-title mt-3 text-lg font-medium wrap-anywhere whitespace-pre-wrap"
          [textContent]="addressPasswordContent"
        ></p>
      </section>
      <button footer wAction isSecret [wClickToCopy]="addressPasswordContent" i18n="@@addressPassword.copy">
        Copy Address Password
      </button>
    </common-page>
  `,
})
export class AddressPasswordBackupPage extends SecretPage {
  /**
   * Display and copy button use this same string, so the copied text keeps the whitespace that is
   * shown.
   */
  @PageBase.QueryParam('mnemonicString') protected addressPasswordContent = '';
}
