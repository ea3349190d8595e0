import { Component, input } from '@angular/core';
import { RippleButtonDirective } from '#ui-kit/directives/ripple-button';
import { IconComponent } from '#ui-kit/icons/icons';

/**
 * An icon at the end of a page's header. Its content is its name: `<button endMenu
 * wHeaderButton="share">Share</button>`.
 */
@Component({
  selector: 'button[wHeaderButton]',
  imports: [IconComponent],
  template: `<ky-icon [name]="wHeaderButton()" /><span class="sr-only"><ng-content /></span>`,
  host: { class: '-mr-2.5 text-2xl disabled:opacity-30' },
})
export class HeaderButtonComponent extends RippleButtonDirective {
  /** The icon's name. */
  readonly wHeaderButton = input.required<string>();
  override readonly mode = input<'text' | 'icon'>('icon');
}
