import { Directive, ElementRef, forwardRef, inject, input } from '@angular/core';
import { DefaultValueAccessor, NG_VALUE_ACCESSOR } from '@angular/forms';

/** What a field held, what its user has made of it, and where the cursor then stands; answers both anew. */
export type Rewrite = (former: string, typed: string, cursor: number) => { text: string; cursor: number };

/**
 * Rewrites what is typed, before the control hears of it: `<input [formControl]="amount" [wRewrite]="asAmount">`. A
 * browser moves the cursor to the end of a text that it is given, and the next key would land there.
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

  /** The app may set a text while its user types: "all" changes with the fee. */
  override writeValue(text: string | null): void {
    const { value, selectionStart: start, selectionEnd: end } = this.field;
    super.writeValue(text);
    this.former = this.field.value;
    if (!this.field.matches(':focus') || start === value.length) return;
    // What was selected to the end stays so: the next key replaces all of it.
    this.field.setSelectionRange(start, end === value.length ? this.former.length : end);
  }
}
