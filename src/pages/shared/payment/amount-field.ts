import { Component, input, output } from '@angular/core';
import { ReactiveFormsModule } from '@angular/forms';
import { FormFieldComponent } from '#pages/shared/wallet-form/form-field';
import { RippleButtonDirective } from '#ui-kit/directives/ripple-button';
import { RewriteDirective } from '#ui-kit/forms/rewrite';
import type { AmountControl } from './amount-rules';

/** Where an amount is typed, with a button for the most that can be paid. Its control is made by `amountField`. */
@Component({
  selector: 'w-amount-field',
  imports: [FormFieldComponent, ReactiveFormsModule, RewriteDirective, RippleButtonDirective],
  template: `
    <w-form-field label="Amount" i18n-label="@@transfer.amount" [controls]="control()">
      <div class="relative">
        <input
          class="tabular-nums"
          inputmode="decimal"
          autocomplete="off"
          placeholder="0"
          [class]="unit() ? 'pr-28' : 'pr-16'"
          [formControl]="control()"
          [wRewrite]="control().rewrite"
        />
        <span class="absolute inset-y-0 right-1 flex items-center">
          {{ unit() }}
          <button
            voRippleButton
            class="text-title min-h-11 px-3 font-medium disabled:opacity-40"
            i18n="@@transfer.all"
            [disabled]="!isKnown()"
            (click)="all.emit()"
          >
            All
          </button>
        </span>
      </div>
    </w-form-field>
  `,
  host: { class: 'block' },
})
export class AmountFieldComponent {
  readonly control = input.required<AmountControl>();
  /** Stands behind the amount. */
  readonly unit = input('');
  /** Whether anybody knows yet how much can be paid. */
  readonly isKnown = input(true);
  readonly all = output();
}
