import { Component, input } from '@angular/core';
import { RippleButtonDirective } from '#ui-kit/directives/ripple-button';
import { IconComponent } from '#ui-kit/icons/icons';

/** A button that empties a field. Its content is its name for screen readers. */
@Component({
  selector: 'button[wClear]',
  imports: [IconComponent],
  template: `<ky-icon name="fail" /><span class="sr-only"><ng-content /></span>`,
  host: { class: 'text-text size-11 text-base' },
})
export class ClearButtonComponent extends RippleButtonDirective {
  override readonly mode = input<'text' | 'icon'>('icon');
}
