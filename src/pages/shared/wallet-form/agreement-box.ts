/*
 * Binds a checkbox to the parent's control and turns the label red while that control has errors
 * to show. The link inside the label leads to the agreement's page through the app's own
 * navigation.
 */
import { Component, computed, inject, input } from '@angular/core';
import { toObservable, toSignal } from '@angular/core/rxjs-interop';
import { ReactiveFormsModule, type FormControl } from '@angular/forms';
import { switchMap } from 'rxjs';
import { ComponentBase } from '#shell/framework/bases';
import { controlErrors$ } from '#ui-kit/pipes/control-errors';
import { UserAgreementService } from './user-agreement-service';

/** The checkbox for the user agreement, with a link to its text. */
@Component({
  selector: 'w-agreement-box',
  imports: [ReactiveFormsModule],
  template: `
    <label
      class="flex min-h-11 items-center gap-2 text-sm"
      [class]="isMissing() ? 'text-error' : 'text-text'"
    >
      <input
        type="checkbox"
        class="accent-title size-5 shrink-0"
        [formControl]="control()"
        [attr.aria-invalid]="isMissing()"
      />
      <span i18n="@@walletForm.agreement"
        >I have read and agree to the
        <a
          class="text-title py-1.5 font-medium underline underline-offset-2"
          href="/wallet/mnemonic/user-agreement"
          (click)="toUserAgreement($event)"
          >User Agreement</a
        ></span
      >
    </label>
  `,
})
export class AgreementBoxComponent extends ComponentBase {
  readonly control = input.required<FormControl<boolean>>();

  /**
   * `switchMap` lets go of the old control's errors if the input gets another control. The signal
   * is undefined until the first value arrives, which `isMissing` takes as no error.
   */
  private readonly errors = toSignal(toObservable(this.control).pipe(switchMap(controlErrors$)));
  protected readonly isMissing = computed(() => !!this.errors());

  constructor() {
    super();
    // Nothing here calls the service, so the result is not kept: injecting it makes sure that it
    // exists as soon as the box does.
    inject(UserAgreementService);
  }

  protected toUserAgreement(tap: Event): void {
    tap.preventDefault(); // the browser itself would restart the app at the link's address
    void this.nav.routeTo('wallet/mnemonic/user-agreement');
  }
}
