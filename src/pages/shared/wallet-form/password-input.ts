import { Component, input } from '@angular/core';
import { ReactiveFormsModule, type FormControl } from '@angular/forms';
import { ComponentBase } from '#shell/framework/bases';
import { InputHiddenIconSwapComponent } from './input-hidden-icon-swap';

/**
 * A password field with a button that shows the text. While the text is shown, `autocomplete="off"` keeps browsers from
 * storing it on the disk to restore the tab later.
 */
@Component({
  selector: 'w-password-input',
  imports: [InputHiddenIconSwapComponent, ReactiveFormsModule],
  template: `
    <input
      class="pr-[48px]"
      autocapitalize="off"
      autocorrect="off"
      spellcheck="false"
      [type]="showPwd ? 'text' : 'password'"
      [autocomplete]="showPwd ? 'off' : autocomplete()"
      [formControl]="control()"
      [placeholder]="placeholder()"
    />
    <w-input-hidden-icon-swap class="absolute top-0.5 right-1" [(show)]="showPwd" />
  `,
  host: { class: 'relative block' },
})
export class PasswordInputComponent extends ComponentBase {
  readonly control = input.required<FormControl<string>>();
  readonly placeholder = input('');
  readonly autocomplete = input<'new-password' | 'current-password'>('new-password');

  @ComponentBase.State() protected showPwd = false;
}
