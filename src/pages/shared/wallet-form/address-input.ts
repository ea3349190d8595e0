import { Component, input, signal } from '@angular/core';
import { ReactiveFormsModule, type FormControl } from '@angular/forms';
import { DirectiveBase } from '#shell/framework/bases';
import { RewriteDirective, type Rewrite } from '#ui-kit/forms/rewrite';

/**
 * A field for an address, with a button beside it (the projected content). Removes white space and invisible
 * characters, which text from a chat often contains.
 */
@Component({
  selector: 'w-address-input',
  imports: [ReactiveFormsModule, RewriteDirective],
  template: `
    <!-- This hidden text gives the field its height: in older browsers, text areas do not grow with their text. -->
    <div
      class="invisible min-h-12 border px-4 py-[0.7rem] pr-12 leading-snug wrap-anywhere before:content-[attr(data-text)]"
      [attr.data-text]="text() || placeholder()"
      [class.hint]="!text()"
    ></div>
    <textarea
      class="absolute inset-0 h-full resize-none overflow-hidden py-[0.7rem] pr-12 leading-snug wrap-anywhere"
      autocapitalize="off"
      autocomplete="off"
      enterkeyhint="next"
      spellcheck="false"
      [placeholder]="placeholder()"
      [formControl]="control()"
      [wRewrite]="rewrite"
      (keydown.enter)="$event.preventDefault()"
    ></textarea>
    <ng-content />
  `,
  host: { class: 'relative block' },
})
export class AddressInputComponent extends DirectiveBase {
  readonly control = input.required<FormControl<string>>();
  readonly placeholder = input('');
  protected readonly text = signal('');
  protected readonly rewrite: Rewrite = (_, typed, cursor) => ({
    text: visible(typed),
    cursor: visible(typed.slice(0, cursor)).length,
  });

  @DirectiveBase.OnInit()
  protected cleanText(): void {
    const control = this.control();
    this.text.set(control.value);
    this.takeUntilDestroy(control.valueChanges).subscribe((text) => {
      const clean = visible(text);
      if (clean !== text) control.setValue(clean);
      else this.text.set(text);
    });
  }
}

/** Removes white space, and invisible marks for joining words and for the direction of writing. */
const visible = (text: string) => text.replace(/[\s\u200B-\u200F\u202A-\u202E\u2060-\u2069]/g, '');
