/*
 * Replaces the password and hint of a wallet, either for a user who types the present password or
 * for one who enters the wallet's phrase or private key. The query picks the wallet, and the
 * shared base class uses the same choice for reading and for writing. Async validators compare the
 * typed text with the stored wallet while the form is filled in. On submit the new password and
 * hint go to the store, then a message appears and the page goes back.
 */
import { Component, Directive, inject } from '@angular/core';
import {
  FormControl,
  FormGroup,
  Validators,
  type AsyncValidatorFn,
  type ValidationErrors,
} from '@angular/forms';
import { map, switchMap, timer } from 'rxjs';
import { ChainService } from '#chains/chain-service';
import { ActionButtonComponent } from '#pages/shared/action-button';
import { showFailure } from '#pages/shared/failures';
import { FormFieldComponent } from '#pages/shared/wallet-form/form-field';
import { PasswordInputComponent } from '#pages/shared/wallet-form/password-input';
import { phraseError, SecretFieldComponent } from '#pages/shared/wallet-form/secret-field';
import { walletControls } from '#pages/shared/wallet-form/wallet-controls';
import { WalletFormComponent } from '#pages/shared/wallet-form/wallet-form';
import { ToastPlugin } from '#shell/device/feedback';
import { PageBase } from '#shell/framework/bases';
import { singleFlight } from '#shell/framework/pacing';
import { PAGE_KIT } from '#ui-kit/page/page-kit';
import { isSameText, readPhrase } from '#wallet/keys/read-phrase';
import { WalletDataStorageService } from '#wallet/stores/store-services';
import type { NotMainWallet, Walleter, WalletImportType } from '#wallet/stores/wallet-records';

/**
 * Merges the parameters of both routes into the shared interface. They are optional because the
 * identity wallet is opened without an address or key. Changing a password needs neither chain nor
 * import type, since the check there is the same for both kinds of wallet.
 */
declare module '#shell/framework/navigation' {
  interface PageQueries {
    'wallet/mnemonic/change-password': { address?: string; notMainWalletKey?: string };
    'wallet/mnemonic/reset-password': {
      address?: string;
      notMainWalletKey?: string;
      chain?: string;
      importType?: WalletImportType;
    };
  }
}

/** Changes the password and hint of the identity wallet, or of an imported one. */
@Directive()
abstract class NewPasswordPage extends PageBase {
  /**
   * Looks up an imported wallet together with the key. When resetting with a private key, it is
   * also the address that the key must lead to.
   */
  @PageBase.QueryParam('address') protected address = '';
  /** Empty for the identity wallet. */
  @PageBase.QueryParam('notMainWalletKey') protected notMainWalletKey = '';

  protected readonly walletStore = inject(WalletDataStorageService);

  /**
   * Takes three controls from the shared set, so that both forms apply the same rules to a new
   * password. `cpwd` counts towards the validity of the form, but `save` doesn't read it.
   */
  protected newPasswordControls() {
    const { pwd, cpwd, tip } = walletControls(this);
    return { pwd, cpwd, tip };
  }

  /**
   * Asks the store at each call instead of keeping a copy, so a check sees the wallet as it is at
   * that moment. A missing wallet throws, so callers never have to handle an empty result.
   */
  protected async readWallet(): Promise<Walleter | NotMainWallet> {
    const { notMainWalletKey: key, address } = this;
    const wallet = key
      ? await this.walletStore.getNotMainWallet(key, address)
      : await this.walletStore.getWalleterInfo();
    if (!wallet) throw new Error(key ? `not find wallet:${address}-${key}` : 'not find mainWalleter');
    return wallet;
  }

  /**
   * Writes password and hint in one change, so an empty hint is passed on as well. If the store
   * rejects, the error goes to the caller's `catch`, with no success message and no step back.
   */
  protected async save(
    { pwd: password, tip: passwordTips }: { readonly pwd: string; readonly tip: string },
    message: string,
  ): Promise<void> {
    const { notMainWalletKey: key, address } = this;
    const change = { password, passwordTips };
    // Must branch on the key just as `readWallet` does, or the wallet that was checked would not
    // be the one that is changed.
    if (key) await this.walletStore.changeNotMainWallet(key, address, change);
    else await this.walletStore.updateWalleterInfo(change);
    void ToastPlugin.show(message);
    // The user may have left while the store was writing. Going back then would close a different
    // page.
    if (!this.isDestroyed) this.nav.back();
  }
}

/** Milliseconds without typing before a password is checked, because each check keeps the phone busy. */
const TYPING_MS = 400;

/**
 * Asks for the present password before setting a new one. Both password fields are checked against
 * the stored wallet, not against each other, so editing one doesn't require checking the other
 * again.
 */
@Component({
  selector: 'w-change-password-page',
  imports: [ActionButtonComponent, FormFieldComponent, PAGE_KIT, PasswordInputComponent, WalletFormComponent],
  template: `
    <common-page contentSafeArea>
      <w-wallet-form class="mt-3" passwordNotice [fields]="form.controls">
        <w-form-field
          first
          label="Current password"
          i18n-label="@@manage.currentPassword"
          [controls]="form.controls.currentPassword"
        >
          <w-password-input
            autocomplete="current-password"
            placeholder="Enter the current password"
            i18n-placeholder="@@manage.enterCurrentPassword"
            [control]="form.controls.currentPassword"
          />
        </w-form-field>
      </w-wallet-form>
      <button
        footer
        wAction
        [submits]="form"
        [waitFor]="onSubmit.running"
        i18n="@@manage.savePassword"
        (click)="onSubmit()"
      >
        Save New Password
      </button>
    </common-page>
  `,
})
export class ChangePasswordPage extends NewPasswordPage {
  /**
   * Can be built in an initializer because `walletStore` belongs to the base class, whose fields
   * are set first.
   */
  @PageBase.State() protected readonly form = this.makeForm();

  private makeForm() {
    // Angular starts async validators after the synchronous ones pass, so an empty field gives the
    // `required` error without a password check.
    const currentPassword = new FormControl('', {
      nonNullable: true,
      validators: Validators.required,
      asyncValidators: this.errorsUnless(true, {
        password: $localize`:@@permission.wrongPassword:password input error`,
      }),
    });
    const controls = this.newPasswordControls();
    const pwdErr = $localize`:@@manage.samePassword:password cannot be the same`;
    // Adds to the validators that the control already has instead of replacing them. With `false`
    // the result is turned around: if the new password matches the stored one, `true === false`
    // fails and `pwdErr` is set.
    controls.pwd.addAsyncValidators(this.errorsUnless(false, { pwdErr }));
    return new FormGroup({ currentPassword, ...controls });
  }

  /** Checks that the text is the wallet's current password, or that it is not. */
  private errorsUnless(isPassword: boolean, errors: ValidationErrors): AsyncValidatorFn {
    // Angular drops the previous run when the value changes, which restarts the timer. Keys
    // pressed at 0, 100 and 200 ms therefore lead to one check, at 600 ms. A check that has
    // already begun still runs to its end, but its result is ignored.
    return ({ value }) =>
      timer(TYPING_MS).pipe(
        switchMap(async () =>
          this.walletStore.verifyWalletPassword(await this.readWallet(), value as string),
        ),
        map((matches) => (matches === isPassword ? null : errors)),
      );
  }

  protected readonly onSubmit = singleFlight(async () => {
    try {
      const message = $localize`:@@manage.passwordChanged:change password success`;
      // The raw value also holds `currentPassword` and `cpwd`, which `save` leaves aside.
      await this.save(this.form.getRawValue(), message);
    } catch (error) {
      showFailure(error);
    }
  });
}

/**
 * Sets a new password for a user who forgot the old one. The phrase or private key proves that the wallet is theirs.
 */
@Component({
  selector: 'w-reset-password-page',
  imports: [ActionButtonComponent, PAGE_KIT, SecretFieldComponent, WalletFormComponent],
  template: `
    <common-page contentSafeArea>
      <w-wallet-form class="mt-3" passwordNotice [fields]="form.controls">
        <w-secret-field
          first
          [label]="texts.label"
          [placeholder]="texts.placeholder"
          [control]="form.controls.importValue"
        />
      </w-wallet-form>
      <button
        footer
        wAction
        [submits]="form"
        [waitFor]="onSubmit.running"
        i18n="@@manage.savePassword"
        (click)="onSubmit()"
      >
        Save New Password
      </button>
    </common-page>
  `,
})
export class ResetPasswordPage extends NewPasswordPage {
  /**
   * Needed for a private key, whose address is derived for this chain. The proof by phrase doesn't
   * use it.
   */
  @PageBase.QueryParam('chain') protected chain = '';
  /**
   * Selects the texts and the kind of proof together. A value other than `privateKey` is handled
   * as a phrase.
   */
  @PageBase.QueryParam('importType') protected importType: WalletImportType = 'mnemonic';

  private readonly chains = inject(ChainService);

  protected get texts() {
    return this.importType === 'privateKey' ? KEY_TEXTS : MNEMONIC_TEXTS;
  }

  /**
   * Must stay above `form`, whose initializer reads it: fields are set in order, so further down
   * it would still be undefined there. An error during the proof, such as a missing wallet, counts
   * as no proof and shows up at the field.
   */
  private readonly prove: AsyncValidatorFn = async ({ value }) => {
    const isProof = await this.isProof((value as string).trim()).catch(() => false);
    return isProof ? null : this.texts.errorOf(value as string);
  };

  /**
   * Rejects when the wallet can't be read or the derivation fails. `prove` turns that into a field
   * error, while `onSubmit` reports it as a failure.
   */
  private async isProof(text: string): Promise<boolean> {
    if (this.importType === 'privateKey') {
      // Compares the addresses exactly, including upper and lower case, and doesn't need the
      // wallet's record.
      return (await this.chains.getChainAddressByPrivateKey(text, this.chain)) === this.address;
    }
    const wallet = await this.readWallet();
    // An imported wallet keeps its secret in `importPhrase`, the identity wallet in `mnemonic`.
    const secret = 'importPhrase' in wallet ? wallet.importPhrase : wallet.mnemonic;
    // Tries the text as typed first. If it differs, the phrase that `readPhrase` makes of it gets
    // a second chance, and no phrase means no proof.
    if (isSameText(text, secret)) return true;
    const { phrase } = await readPhrase(text);
    return !!phrase && isSameText(phrase, secret);
  }

  @PageBase.State() protected readonly form = new FormGroup({
    importValue: new FormControl('', {
      nonNullable: true,
      validators: Validators.required,
      asyncValidators: this.prove,
    }),
    ...this.newPasswordControls(),
  });

  protected readonly onSubmit = singleFlight(async () => {
    // Splits off the secret, so that it isn't handed to `save` with the new password.
    const { importValue, ...password } = this.form.getRawValue();
    try {
      // The wallet may have changed since the field was checked.
      if (!(await this.isProof(importValue.trim()))) {
        const phrase = $localize`:@@manage.illegalMnemonic:This is an illegal mnemonic, please check it`;
        // Keeps the form invalid until the field is validated again, for instance at the next
        // edit. Nothing has been saved at this point.
        return this.form.controls.importValue.setErrors({ phrase });
      }
      await this.save(password, $localize`:@@manage.passwordReset:reset password success`);
    } catch (error) {
      showFailure(error);
    }
  });
}

/**
 * These texts are translated when the module is loaded, so the translations must be in place
 * before that.
 */
const MNEMONIC_TEXTS = {
  label: $localize`:@@walletForm.mnemonic:Mnemonic`,
  placeholder: $localize`:@@walletForm.enterMnemonic:Enter the mnemonic, separated by spaces`,
  errorOf: phraseError,
};
const KEY_TEXTS = {
  label: $localize`:@@addWallet.privateKey:Private Key`,
  placeholder: $localize`:@@addWallet.enterKey:Enter plaintext private Key`,
  // Ignores the typed text and uses the same error key, `phrase`, that `onSubmit` sets.
  errorOf: () => ({ phrase: $localize`:@@addWallet.wrongKey:PrivateKey input error` }),
};
