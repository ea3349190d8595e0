import { booleanAttribute, Component, input } from '@angular/core';
import { PullToRefreshDirective, PullToRefreshSpinnerComponent } from '#ui-kit/lists/pull-to-refresh';

/** Scrolls a page's cards, and refreshes them when the user pulls them down. */
@Component({
  selector: 'w-pull-area',
  imports: [PullToRefreshDirective, PullToRefreshSpinnerComponent],
  template: `
    <div
      class="h-full overflow-x-hidden overflow-y-auto overscroll-y-contain px-5 pb-[calc(var(--page-safe-area-inset-bottom)+1.5rem)]"
      wPullToRefresh
      [emitDistance]="158"
      [maxDistance]="200"
      [disablePull]="disablePull()"
      [attr.tabindex]="withoutControls() ? 0 : null"
      (pulled$)="$event.waitFor(refresh()())"
    >
      <vo-pull-to-refresh-spinner class="text-title/75 mb-3" />
      <ng-content />
    </div>
  `,
  host: { class: 'block h-full' },
})
export class PullAreaComponent {
  readonly refresh = input.required<() => Promise<unknown>>();
  readonly disablePull = input(false);
  /** Whether nothing inside can take the focus. The area then takes it, so that keys can scroll it. */
  readonly withoutControls = input(false, { transform: booleanAttribute });
}
