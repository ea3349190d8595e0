import { Component } from '@angular/core';
import { IconComponent } from '#ui-kit/icons/icons';

/** Shown in place of an empty list. Its content is the text. */
@Component({
  selector: 'w-empty-list',
  imports: [IconComponent],
  template: `
    <ky-icon class="bg-env rounded-full p-6 text-5xl [--color-1:var(--color-primary)]" name="no-data" />
    <ng-content />
  `,
  host: { class: 'text-text grid justify-items-center gap-3 px-8 pt-24 text-center text-sm text-balance' },
})
export class EmptyListComponent {}
