import { Component, computed, inject, input, ViewEncapsulation } from '@angular/core';
import { SwitchErrorsDirective } from '#ui-kit/forms/switch-errors';

/** A label with the first error of its controls, over their inputs: `<w-form-field label="…" [controls]="{ name }">`. */
@Component({
  selector: 'w-form-field',
  hostDirectives: [{ directive: SwitchErrorsDirective, inputs: ['wSwitchErrors: controls'] }],
  encapsulation: ViewEncapsulation.None,
  styleUrl: './form-field.css',
  template: `
    <div class="mb-2 flex flex-wrap items-baseline justify-between gap-x-3">
      <span class="font-medium" [class.text-error]="error() !== undefined">{{ label() }}</span>
      <span class="text-error text-xs" role="alert">{{ error() }}</span>
    </div>
    <ng-content />
  `,
  host: { role: 'group', '[attr.aria-label]': 'label()' },
})
export class FormFieldComponent {
  readonly label = input.required<string>();

  private readonly errors = inject(SwitchErrorsDirective).errors;
  protected readonly error = computed(() => {
    const [control, errors] = Object.entries(this.errors()).find(([, found]) => found) ?? [];
    const [key, detail] = Object.entries(errors ?? {})[0] ?? [];
    if (!key) return undefined;
    // A check of the page's own brings its text along; none where the page says it elsewhere.
    return typeof detail === 'string' ? detail : ERROR_TEXTS[key]!(detail, control!);
  });
}

const missing = (_: unknown, control: string): string =>
  control === 'cpwd'
    ? $localize`:@@walletForm.repeatMissing:Please repeat the password`
    : $localize`:@@walletForm.missing:Please fill this in`;

const ERROR_TEXTS: Record<string, (detail: { requiredLength: number }, control: string) => string> = {
  required: missing,
  trimRequired: missing,
  minlength: ({ requiredLength }) =>
    $localize`:@@walletForm.tooShort:At least ${requiredLength}:count: characters`,
  maxlength: ({ requiredLength }) =>
    $localize`:@@walletForm.tooLong:At most ${requiredLength}:count: characters`,
  whitespace: () => $localize`:@@walletForm.whitespace:No spaces, please`,
  tellsSecret: () => $localize`:@@walletForm.tellsPassword:The hint must not contain the password`,
  equals: () => $localize`:@@walletForm.differs:The two passwords differ`,
};
