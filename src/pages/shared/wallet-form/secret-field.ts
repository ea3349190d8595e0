import { Component, DestroyRef, inject, input } from '@angular/core';
import { ReactiveFormsModule, type FormControl } from '@angular/forms';
import { hideFromSwitcher } from '#shell/device/bars';
import { FormFieldComponent } from './form-field';

/** Takes a phrase or a key, and grows with it up to a few lines. The phone's app switcher does not show it. */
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
