/*
 * Joins a text input to the amount control that the page supplies. The control's own `rewrite`
 * goes to the directive on the input, so text is corrected by the rules the control was created
 * with. The buttons work out no amount: "All" only emits, and "Clear" calls the page's function,
 * then puts the focus back into the input. The input's right padding makes room for them: 4 rem,
 * plus 3 with a unit and 2.5 with a clear function, so 9.5 with both.
 */
import { Component, input, output } from '@angular/core';
import { toObservable, toSignal } from '@angular/core/rxjs-interop';
import { ReactiveFormsModule } from '@angular/forms';
import { map, startWith, switchMap } from 'rxjs';
import { ClearButtonComponent } from '#pages/shared/clear-button';
import { FormFieldComponent } from '#pages/shared/wallet-form/form-field';
import { RippleButtonDirective } from '#ui-kit/directives/ripple-button';
import { RewriteDirective } from '#ui-kit/forms/rewrite';
import type { AmountControl } from './amount-rules';

/** A field for an amount, with an "All" button. Its control is created by `amountField`. */
@Component({
  selector: 'w-amount-field',
  imports: [
    ClearButtonComponent,
    FormFieldComponent,
    ReactiveFormsModule,
    RewriteDirective,
    RippleButtonDirective,
  ],
  template: `
    <w-form-field label="Amount" i18n-label="@@transfer.amount" [controls]="control()">
      <div class="relative">
        <input
          #field
          class="tabular-nums"
          inputmode="decimal"
          autocomplete="off"
          placeholder="0"
          [style.padding-right.rem]="4 + (unit() ? 3 : 0) + (clearAmount() ? 2.5 : 0)"
          [formControl]="control()"
          [wRewrite]="control().rewrite"
        />
        <span class="absolute inset-y-0 right-1 flex items-center">
          @if (hasAmount() && clearAmount(); as clear) {
            <button wClear i18n="@@tokens.clear" (click)="clear(); field.focus()">Clear</button>
          }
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
  /** Shown after the amount. */
  readonly unit = input('');
  /** Whether the amount of "All" is known yet. */
  readonly isKnown = input(true);
  /**
   * Carries no amount. The page has to work it out and set it on the control.
   */
  readonly all = output();
  /** Empties the field. Without this function, the field has no "Clear" button. */
  readonly clearAmount = input<() => void>();

  /**
   * `valueChanges` reports later changes only, so `startWith` adds the value that the control has
   * already. `switchMap` drops the former control when the page passes another. An empty text and
   * "0" count as no amount, but "0." counts as one. Until the first value arrives the signal is
   * undefined, which hides "Clear" just as false does.
   */
  protected readonly hasAmount = toSignal(
    toObservable(this.control).pipe(
      switchMap(({ value, valueChanges }) => valueChanges.pipe(startWith(value))),
      map((amount) => amount !== '' && amount !== '0'),
    ),
  );
}
