import { Component, input, signal } from '@angular/core';
import { ReactiveFormsModule, type FormControl } from '@angular/forms';
import { DirectiveBase } from '#shell/framework/bases';

/**
 * Where an address is typed, pasted or filled in, with a button beside it. What is pasted from a chat often ends with a
 * new line, or has marks that nobody sees.
 */
@Component({
  selector: 'w-address-input',
  imports: [ReactiveFormsModule],
  template: `
    <!-- It gives the field its height: those of older browsers do not grow with their text. -->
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

  @DirectiveBase.OnInit()
  protected cleanText(): void {
    const control = this.control();
    this.text.set(control.value);
    this.takeUntilDestroy(control.valueChanges).subscribe((text) => {
      const clean = text.replace(INVISIBLE, '');
      if (clean !== text) control.setValue(clean);
      else this.text.set(text);
    });
  }
}

/** White space, and marks for joining words and for the direction of writing. */
const INVISIBLE = /[\s\u200B-\u200F\u202A-\u202E\u2060-\u2069]/g;
