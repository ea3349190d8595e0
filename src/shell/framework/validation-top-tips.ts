/*
 * Shows a tip as long as `open` is true. The page may set `open` itself, or pass a form control
 * whose later statuses set it: the effect listens to the current control and starts over when
 * another is passed. A control that is invalid already opens nothing until its next status.
 */
import { Component, effect, input, model } from '@angular/core';
import type { AbstractControl } from '@angular/forms';
import { FadeInDirective } from './animations';

/** A tip that drops from the top of the page when a form control becomes invalid, or when the page says so. */
@Component({
  selector: 'w-form-validation-top-tips',
  imports: [FadeInDirective],
  host: { class: 'z-10 block' },
  template: `
    @if (open()) {
      <p
        fadeInDown
        role="alert"
        class="mx-auto w-full max-w-screen-sm rounded-b-lg py-2 text-sm text-white"
        style="
          margin-top: var(--page-safe-area-inset-top);
          padding-left: var(--page-safe-area-inset-left);
          padding-right: var(--page-safe-area-inset-right);
        "
        [class]="backgroundClass()"
      >
        {{ tips() }}
      </p>
    }
  `,
})
export class FormValidationTopTipsComponent {
  readonly tips = input('');
  readonly backgroundClass = input('bg-(--text-color-error)');
  readonly open = model(false);
  readonly tipControl = input<AbstractControl>();

  constructor() {
    effect((onCleanup) => {
      const statuses = this.tipControl()?.statusChanges.subscribe((status) => {
        // PENDING and DISABLED leave the tip as it is, so it does not flicker during an
        // asynchronous check.
        if (status === 'INVALID' || status === 'VALID') this.open.set(status === 'INVALID');
      });
      onCleanup(() => statuses?.unsubscribe());
    });
  }
}
