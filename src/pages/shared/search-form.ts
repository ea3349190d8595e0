/*
 * Draws a search bar around a form control that the parent owns. Typing writes straight into that
 * control, and `searched` tells the parent when to act on it: after a submit, and after the clear
 * button has reset the control. The event carries no text, so the parent reads the control it
 * passed in.
 */
import { booleanAttribute, Component, input, output } from '@angular/core';
import { ReactiveFormsModule, type FormControl } from '@angular/forms';
import { RippleButtonDirective } from '#ui-kit/directives/ripple-button';
import { IconComponent } from '#ui-kit/icons/icons';
import { ClearButtonComponent } from './clear-button';

/** A field for keywords, with a button that clears it and one that searches. */
@Component({
  selector: 'w-search-form',
  imports: [ClearButtonComponent, IconComponent, ReactiveFormsModule, RippleButtonDirective],
  template: `
    <form
      class="flex items-center gap-2"
      role="search"
      (submit)="$event.preventDefault(); disabled() || searched.emit()"
    >
      <label class="bg-env-2 flex min-h-11 min-w-0 flex-1 items-center gap-2 rounded-xl pl-3">
        <ky-icon class="text-text text-xl" name="search" />
        <input
          class="min-w-0 flex-1 bg-transparent text-ellipsis outline-none"
          enterkeyhint="search"
          autocapitalize="off"
          autocomplete="off"
          spellcheck="false"
          [formControl]="keywords()"
          [placeholder]="hint()"
          [attr.aria-label]="hint()"
        />
        @if (keywords().value) {
          <button wClear i18n="@@tokens.clear" (click)="keywords().reset(); searched.emit()">Clear</button>
        }
      </label>
      <button
        voRippleButton
        type="submit"
        class="text-title -mr-2 min-h-11 px-2 font-medium"
        i18n="@@tokens.search"
        [disabled]="disabled()"
      >
        Search
      </button>
    </form>
  `,
})
export class SearchFormComponent {
  /**
   * The clear button calls `reset()`, which brings back the control's default value, so the field
   * ends up empty only if that default is empty.
   */
  readonly keywords = input.required<FormControl<string>>();
  readonly hint = input.required<string>();
  /**
   * Holds back submitting only: the submit handler checks it as well as the button. Clearing still
   * works and still emits.
   */
  readonly disabled = input(false, { transform: booleanAttribute });
  readonly searched = output();
}
