import { Component, input } from '@angular/core';
import type { SingleFlight } from '#shell/framework/pacing';
import { SpinnerComponent } from '#ui-kit/components/spinner';
import { ActionButtonComponent } from './action-button';

/** Shown while a page's content is loading, or if it could not be loaded. */
@Component({
  selector: 'w-content-state',
  imports: [ActionButtonComponent, SpinnerComponent],
  template: `
    @if (isUnanswered()) {
      <p role="alert" i18n="@@list.failed">This could not be loaded. Please check your connection.</p>
      <button wAction="outlined" i18n="@@list.retry" [waitFor]="load().running" (click)="load()()">
        Try again
      </button>
    } @else {
      <vo-spinner class="text-3xl" />
      <span role="status" i18n="@@list.loading">Loading…</span>
    }
  `,
  host: { class: 'text-title mx-auto grid w-60 justify-items-center gap-4 pt-24 text-center text-sm' },
})
export class ContentStateComponent {
  /** Loads the content. It must not throw. */
  readonly load = input.required<SingleFlight<unknown, [], void>>();
  /** Whether the last load has failed. */
  readonly isUnanswered = input.required<boolean>();
}
