import { Directive, ElementRef, forwardRef, inject, input } from '@angular/core';
import { DefaultValueAccessor, NG_VALUE_ACCESSOR } from '@angular/forms';

/** Gets a field's former text, the typed text and the cursor in it. Returns the text and the cursor to show. */
export type Rewrite = (former: string, typed: string, cursor: number) => { text: string; cursor: number };

/**
 * Rewrites typed text before the control receives it: `<input [formControl]="amount" [wRewrite]="asAmount">`. It also
 * sets the cursor, which browsers move to the end when a script changes the text.
 */
@Directive({
  selector: 'input[wRewrite], textarea[wRewrite]',
  providers: [{ provide: NG_VALUE_ACCESSOR, useExisting: forwardRef(() => RewriteDirective), multi: true }],
})
export class RewriteDirective extends DefaultValueAccessor {
  readonly wRewrite = input.required<Rewrite>();
  private readonly field = inject<ElementRef<HTMLInputElement>>(ElementRef).nativeElement;
  private former = '';

  override registerOnChange(change: (text: string) => object): void {
    super.registerOnChange((typed: string) => {
      const { text, cursor } = this.wRewrite()(this.former, typed, this.field.selectionStart!);
      if (text !== typed) {
        this.field.value = text;
        this.field.setSelectionRange(cursor, cursor);
      }
      this.former = text;
      return change(text);
    });
  }

  /** The app may set a text while the user types: the amount for "All" changes with the fee. */
  override writeValue(text: string | null): void {
    const { value, selectionStart: start, selectionEnd: end } = this.field;
    super.writeValue(text);
    this.former = this.field.value;
    if (!this.field.matches(':focus') || start === value.length) return;
    // Keep a selection that reached the end: the next key then replaces all of it.
    this.field.setSelectionRange(start, end === value.length ? this.former.length : end);
  }
}
