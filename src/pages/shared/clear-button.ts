import { Component, input } from '@angular/core';
import { RippleButtonDirective } from '#ui-kit/directives/ripple-button';
import { IconComponent } from '#ui-kit/icons/icons';

/** Inside a field, to empty it; with its name inside. */
@Component({
  selector: 'button[wClear]',
  imports: [IconComponent],
  template: `<ky-icon name="fail" /><span class="sr-only"><ng-content /></span>`,
  host: { class: 'text-text size-11 text-base' },
})
export class ClearButtonComponent extends RippleButtonDirective {
  override readonly mode = input<'text' | 'icon'>('icon');
}
