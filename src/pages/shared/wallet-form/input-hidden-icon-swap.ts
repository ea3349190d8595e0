/*
 * A checkbox, out of sight but still there for the keyboard and screen readers, holds the state,
 * and the icon in its label shows it. Toggling writes to the `show` model; the parent bound to it
 * changes the password field.
 */
import { Component, model } from '@angular/core';
import { IconComponent } from '#ui-kit/icons/icons';

/** The button that shows or hides a password: `<w-input-hidden-icon-swap [(show)]="showPwd" />`. */
@Component({
  selector: 'w-input-hidden-icon-swap',
  imports: [IconComponent],
  template: `
    <label
      class="text-text has-focus-visible:outline-title grid size-11 place-items-center rounded-full text-xl has-focus-visible:outline-2"
    >
      <input
        type="checkbox"
        class="sr-only"
        aria-label="Show the password"
        i18n-aria-label="@@walletForm.showPassword"
        [checked]="show()"
        (change)="show.set(!show())"
      />
      <ky-icon [name]="show() ? 'visible' : 'hidden'" />
    </label>
  `,
  host: { class: 'inline-block' },
})
export class InputHiddenIconSwapComponent {
  readonly show = model(false);
}
