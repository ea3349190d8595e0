import { Component, inject, input } from '@angular/core';
import { ReactiveFormsModule, type FormControl } from '@angular/forms';
import { ComponentBase } from '#shell/framework/bases';
import { UserAgreementService } from './user-agreement-service';

/** The consent to the user agreement, with the way to its text. */
@Component({
  selector: 'w-agreement-box',
  imports: [ReactiveFormsModule],
  template: `
    <label class="text-text flex items-center gap-2 py-1 text-sm">
      <input type="checkbox" class="accent-primary size-5" [formControl]="control()" />
      <span i18n="@@walletForm.agreement"
        >I have read and agree to the
        <a class="text-title font-medium underline underline-offset-2" (click)="toUserAgreement($event)"
          >User Agreement</a
        ></span
      >
    </label>
  `,
})
export class AgreementBoxComponent extends ComponentBase {
  readonly control = input.required<FormControl<boolean>>();

  constructor() {
    super();
    inject(UserAgreementService);
  }

  protected toUserAgreement(tap: Event): void {
    tap.preventDefault(); // the box around the link keeps its tick
    void this.nav.routeTo('wallet/mnemonic/user-agreement');
  }
}
