import { Component, input } from '@angular/core';
import { singleFlight } from '#shell/framework/pacing';
import { ActionButtonComponent } from './action-button';

/** Shown where something could not be loaded, such as the next page of a list. Offers to try again. */
@Component({
  selector: 'w-load-failure',
  imports: [ActionButtonComponent],
  template: `
    <p role="alert" i18n="@@list.failed">This could not be loaded. Please check your connection.</p>
    <button wAction="outlined" i18n="@@list.retry" [waitFor]="retry.running" (click)="retry()">
      Try again
    </button>
  `,
  host: { class: 'text-text mx-auto grid w-56 max-w-[90%] gap-4 py-6 text-center text-sm' },
})
export class LoadFailureComponent {
  readonly load = input.required<() => Promise<unknown>>();

  /** `load` reports its own failures. */
  protected readonly retry = singleFlight(() => this.load()().catch(() => {}));
}
