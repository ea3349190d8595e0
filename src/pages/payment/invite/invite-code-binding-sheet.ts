/*
 * A sheet with one field that works in two modes, depending on the code it is given. With an empty
 * code the user can type, and the opener's bind function does the actual work. With a code, the
 * field is disabled and submitting does nothing. The sheet returns a value only after binding has
 * succeeded; a refusal stays in the sheet as an error of the field.
 */
import { DIALOG_DATA } from '@angular/cdk/dialog';
import { Component, inject } from '@angular/core';
import { FormControl, ReactiveFormsModule, Validators } from '@angular/forms';
import { ActionButtonComponent } from '#pages/shared/action-button';
import { FormFieldComponent } from '#pages/shared/wallet-form/form-field';
import { PageBase } from '#shell/framework/bases';
import { singleFlight } from '#shell/framework/pacing';
import { ReturnValueSubject } from '#shell/framework/page-results';
import { PAGE_KIT } from '#ui-kit/page/page-kit';
import { inviteFailureText } from './invite-failures';

export interface BindingInput {
  /** The code that is already bound; empty if there is none. */
  readonly superiorInviteCode: string;
  /**
   * Must reject if the code is refused: the sheet takes a resolved promise as success and closes
   * with the code.
   */
  bind(typed: string): Promise<void>;
}

/** Asks for the inviter's code, binds it and returns it. If a code is already bound, only shows that code. */
@Component({
  selector: 'ky-invite-code-binding',
  imports: [ActionButtonComponent, FormFieldComponent, PAGE_KIT, ReactiveFormsModule],
  template: `
    <common-page contentSafeArea headerTitle="Enter an invite code" i18n-headerTitle="@@invite.enter">
      <p class="text-title/75 text-sm" i18n="@@invite.enterHint">
        Who invited you? Enter their code to accept the invitation. You cannot change it later.
      </p>
      <form class="mt-5 grid gap-6 pb-4" [inert]="!!addSuperiorCode.running" (submit)="submit($event)">
        <w-form-field label="Invite code" i18n-label="@@invite.bindTitle" [controls]="code">
          <input
            autocomplete="off"
            autocapitalize="characters"
            autocorrect="off"
            spellcheck="false"
            enterkeyhint="done"
            [formControl]="code"
          />
        </w-form-field>
        <button
          wAction
          i18n="@@invite.accept"
          [disabled]="code.disabled || !code.value.trim()"
          [waitFor]="addSuperiorCode.running"
          (click)="submit($event)"
        >
          Accept
        </button>
      </form>
    </common-page>
  `,
})
export class InviteCodeBindingSheet extends PageBase {
  readonly returnValue$ = new ReturnValueSubject<string>();
  private readonly input = inject<BindingInput>(DIALOG_DATA);

  /**
   * The code that is passed in decides the mode for good, since nothing enables the control later.
   */
  @PageBase.State() protected readonly code = new FormControl(
    { value: this.input.superiorInviteCode, disabled: this.input.superiorInviteCode !== '' },
    { nonNullable: true, validators: Validators.required },
  );

  protected submit(event: Event): void {
    // Both the button and the form's own submit event end here. Without this, the browser would
    // send the form and reload the page.
    event.preventDefault();
    // Repeats the conditions of the button, because the form's event does not depend on them. A
    // value of spaces passes the required validator, but not this check.
    if (this.code.enabled && this.code.value.trim()) void this.addSuperiorCode();
  }

  protected readonly addSuperiorCode = singleFlight(async () => {
    // The trimmed code is both bound and returned: " AB1 " becomes "AB1".
    const typed = this.code.value.trim();
    try {
      await this.input.bind(typed);
      this.returnValue$.return(typed);
    } catch (error) {
      this.console.warn(error);
      // The error lasts until the next edit, when Angular runs the validators again and replaces
      // it. The user can then retry without reopening the sheet.
      this.code.setErrors({ refused: inviteFailureText(error) });
      this.code.markAsDirty();
    }
  });
}
