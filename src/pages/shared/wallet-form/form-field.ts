/*
 * Frames projected inputs with a label and a single error text. `SwitchErrorsDirective` on the
 * host takes the `controls` and supplies their errors; `error` turns the first of them into text,
 * and an effect writes ARIA attributes onto the inputs, which this template cannot bind because
 * they are projected. Inputs and errors are matched by position, so `controls` must follow the
 * order of the inputs on the page.
 */
import { afterRenderEffect, Component, computed, inject, input, ViewEncapsulation } from '@angular/core';
import { DirectiveBase } from '#shell/framework/bases';
import { isControl } from '#shell/framework/form-controls';
import { SwitchErrorsDirective } from '#ui-kit/forms/switch-errors';

/**
 * Only ever grows, so a new field never reuses the id of an earlier one.
 */
let count = 0;

/**
 * A label above inputs, with the first error of their controls: `<w-form-field label="…" [controls]="{ name }">`.
 * Screen readers read the label as the name of the first input; further inputs are named by their placeholders.
 */
@Component({
  selector: 'w-form-field',
  hostDirectives: [{ directive: SwitchErrorsDirective, inputs: ['wSwitchErrors: controls'] }],
  encapsulation: ViewEncapsulation.None,
  styleUrl: './form-field.css',
  template: `
    <div class="mb-2 flex flex-wrap items-baseline justify-between gap-x-3">
      <span class="font-medium" [class.text-error]="error() !== undefined" [id]="id + '-label'">{{
        label()
      }}</span>
      <span class="text-error text-sm" role="alert" [id]="id + '-error'">{{ error() }}</span>
    </div>
    <ng-content />
  `,
  host: {
    '[attr.role]': "isGroup() ? 'group' : null",
    '[attr.aria-labelledby]': "isGroup() ? id + '-label' : null",
  },
})
export class FormFieldComponent extends DirectiveBase {
  readonly label = input.required<string>();

  protected readonly id = `field-${count++}`;
  private readonly checked = inject(SwitchErrorsDirective);
  /**
   * A single control, bare or as `{ name }`, makes no group; an object with two controls does.
   */
  protected readonly isGroup = computed(() => {
    const controls = this.checked.wSwitchErrors();
    return !!controls && !isControl(controls) && Object.keys(controls).length > 1;
  });
  /**
   * Takes the first control with errors, and the first key of those. `{ minlength: {
   * requiredLength: 8 } }` gives "At least 8 characters", while a string detail is shown as it is.
   * Key order counts: `phraseError` lists `phrase` first, so its text is taken and the flag after
   * it is not looked up. A key whose detail is no string needs an entry in `ERROR_TEXTS`.
   */
  protected readonly error = computed(() => {
    const [control, errors] = Object.entries(this.checked.errors()).find(([, found]) => found) ?? [];
    const [key, detail] = Object.entries(errors ?? {})[0] ?? [];
    if (!key) return undefined;
    // The page's own checks provide their text. It is empty if the page shows the error elsewhere.
    return typeof detail === 'string' ? detail : ERROR_TEXTS[key]!(detail, control!);
  });

  constructor() {
    super();
    afterRenderEffect(() => {
      const errors = Object.values(this.checked.errors());
      // Checkboxes are left out, so they do not shift the index that pairs inputs with errors.
      const inputs = this.hostElement.querySelectorAll<HTMLInputElement>(
        'input:not([type=checkbox]), textarea',
      );
      inputs.forEach((field, index) => {
        if (index === 0) field.setAttribute('aria-labelledby', `${this.id}-label`);
        else field.ariaLabel = field.placeholder;
        // Every input found refers to the one error text, but only those with errors of their own
        // are marked invalid.
        field.setAttribute('aria-describedby', `${this.id}-error`);
        field.ariaInvalid = String(!!errors[index]);
      });
    });
  }
}

const missing = (_: unknown, control: string): string =>
  control === 'cpwd'
    ? $localize`:@@walletForm.repeatMissing:Please repeat the password`
    : $localize`:@@walletForm.missing:Please fill this in`;

/**
 * Angular's validators for `minlength` and `maxlength` put `requiredLength` into the detail. The
 * other entries ignore the detail, so a plain `true` will do for them.
 */
const ERROR_TEXTS: Record<string, (detail: { requiredLength: number }, control: string) => string> = {
  required: missing,
  trimRequired: missing,
  minlength: ({ requiredLength }) =>
    $localize`:@@walletForm.tooShort:At least ${requiredLength}:count: characters`,
  maxlength: ({ requiredLength }) =>
    $localize`:@@walletForm.tooLong:At most ${requiredLength}:count: characters`,
  whitespace: () => $localize`:@@walletForm.whitespace:No spaces, please`,
  tellsSecret: () => $localize`:@@walletForm.tellsPassword:The hint must not contain the password`,
  equals: () => $localize`:@@walletForm.differs:The passwords do not match`,
};
