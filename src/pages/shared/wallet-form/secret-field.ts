import { Component, DestroyRef, inject, input } from '@angular/core';
import { ReactiveFormsModule, type FormControl, type ValidationErrors } from '@angular/forms';
import { hideFromSwitcher } from '#shell/device/bars';
import { hasPhraseLength } from '#wallet/keys/read-phrase';
import { FormFieldComponent } from './form-field';

/** The error for a text that is no phrase. While the user is typing, `unfinished` hides it if words may be missing. */
export const phraseError = (typed: string, phrase = wrongPhraseText): ValidationErrors => ({
  phrase,
  unfinished: !hasPhraseLength(typed),
});

export const wrongPhraseText = $localize`:@@walletForm.wrongMnemonic:Mnemonic input error, please re-enter`;

/**
 * A field for a phrase or a key. In newer browsers, it grows with its text up to a few lines. The phone's app switcher
 * does not show it.
 */
@Component({
  selector: 'w-secret-field',
  imports: [FormFieldComponent, ReactiveFormsModule],
  template: `
    <w-form-field [label]="label()" [controls]="control()">
      <textarea
        rows="3"
        autocapitalize="off"
        autocomplete="off"
        autocorrect="off"
        spellcheck="false"
        [formControl]="control()"
        [placeholder]="placeholder()"
        (input)="control().markAsUntouched()"
      ></textarea>
    </w-form-field>
  `,
  styles: `
    textarea {
      height: auto;
      min-height: 84px;
      max-height: 150px;
      padding-block: 12px;
      line-height: 1.25;
      resize: none;
      field-sizing: content;
      overflow-wrap: anywhere;
    }
  `,
})
export class SecretFieldComponent {
  readonly label = input.required<string>();
  readonly placeholder = input.required<string>();
  readonly control = input.required<FormControl<string>>();

  constructor() {
    inject(DestroyRef).onDestroy(hideFromSwitcher());
  }
}
