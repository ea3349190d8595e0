/*
 * Draws the shared part of a wallet form around controls that the parent form owns. What the user
 * types goes straight into those control objects, so the parent reads values and validity from its
 * own form, and nothing is submitted or checked here. Focus on the first password input drives the
 * notice below it, while the presence of a name control decides both the name field and the
 * wording of the password label.
 */
import { booleanAttribute, Component, input } from '@angular/core';
import { ReactiveFormsModule } from '@angular/forms';
import { ComponentBase } from '#shell/framework/bases';
import { IconComponent } from '#ui-kit/icons/icons';
import { FormFieldComponent } from './form-field';
import { PasswordInputComponent } from './password-input';
import type { WalletControls } from './wallet-controls';

/** The common fields of wallet forms. Each form adds its own as content: below them, or above if marked "first". */
@Component({
  selector: 'w-wallet-form',
  imports: [FormFieldComponent, IconComponent, PasswordInputComponent, ReactiveFormsModule],
  template: `
    <ng-content select="[first]" />
    @if (fields().name; as name) {
      <w-form-field label="Wallet name" i18n-label="@@walletForm.name" [controls]="{ name }">
        <input
          autocomplete="off"
          placeholder="1 to 12 characters"
          i18n-placeholder="@@walletForm.nameRule"
          [formControl]="name"
        />
      </w-form-field>
    }
    <w-form-field [label]="passwordLabel" [controls]="{ pwd: fields().pwd, cpwd: fields().cpwd }">
      <w-password-input
        placeholder="8 to 30 characters, no spaces"
        i18n-placeholder="@@walletForm.passwordRule"
        [control]="fields().pwd"
        (focusin)="showPwdTip = true"
        (focusout)="showPwdTip = false"
      />
      <div class="notice" [class.shown]="showPwdTip && passwordNotice()">
        <p class="text-text flex gap-2 overflow-hidden text-xs">
          <ky-icon class="mt-2 text-base [--color-1:var(--color-error)]" name="warn-grey" />
          <span class="pt-2" i18n="@@walletForm.passwordNotice"
            >This password is only used for the security protection of the wallet. Ravelin will not save your
            password, nor will it be able to help you retrieve it. Please remember and keep your
            password!</span
          >
        </p>
      </div>
      <w-password-input
        class="mt-3"
        placeholder="Repeat the password"
        i18n-placeholder="@@walletForm.repeat"
        [control]="fields().cpwd"
      />
    </w-form-field>
    <w-form-field label="Password hint" i18n-label="@@walletForm.hint" [controls]="{ tip: fields().tip }">
      <input
        autocomplete="off"
        placeholder="Optional"
        i18n-placeholder="@@walletForm.optional"
        [formControl]="fields().tip"
      />
    </w-form-field>
    <ng-content />
  `,
  styles: `
    /* The notice grows slowly, so that the buttons below do not jump away under the finger. */
    .notice {
      display: grid;
      grid-template-rows: 0fr;
      opacity: 0;
      transition: 0.3s ease-in-out;
      transition-property: grid-template-rows, opacity;
    }
    .shown {
      grid-template-rows: 1fr;
      opacity: 1;
    }
  `,
  host: { class: 'grid gap-5' },
})
export class WalletFormComponent extends ComponentBase {
  /**
   * The password, its repetition and the hint should come from one `walletControls` call, because
   * the validators of the last two are bound to that call's `pwd`. The consent control is not part
   * of this type, so a form that needs it must draw it itself.
   */
  readonly fields = input.required<
    Pick<WalletControls, 'pwd' | 'cpwd' | 'tip'> & Pick<Partial<WalletControls>, 'name'>
  >();
  /** Whether to warn, while the user chooses a password, that nobody can restore it. */
  readonly passwordNotice = input(false, { transform: booleanAttribute });

  /** A form without a name belongs to an existing wallet, which has a password already. */
  protected get passwordLabel(): string {
    // Tests whether the control exists, not what it holds. A name control with the value '' is
    // still an object, so the label stays "Password" before the user has typed a name.
    return this.fields().name
      ? $localize`:@@walletForm.password:Password`
      : $localize`:@@walletForm.newPassword:New password`;
  }

  /**
   * Set by `focusin` and `focusout`, which bubble out of the inner input, unlike `focus` and
   * `blur`. The notice stays in the DOM and only its grid row changes from 0fr to 1fr, since an
   * element that was added or removed could not run this transition.
   */
  @ComponentBase.State() protected showPwdTip = false;
}
