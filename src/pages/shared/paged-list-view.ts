/*
 * Draws a paged list in one of several states, all read from the list's signals. Until the first
 * load has ended, a spinner stands in place of the scroll area and of the projected entries. After
 * that, pulling down runs `refresh` and scrolling runs `loadMore`, and each promise goes to the
 * event's `waitFor`. A failure turns `hasMore` off for the scroll directive, so only the retry
 * button or a pull loads again. Entries that are already shown stay above that button.
 */
import { Component, input } from '@angular/core';
import { SpinnerComponent } from '#ui-kit/components/spinner';
import { InfiniteScrollDirective, InfiniteScrollSpinnerComponent } from '#ui-kit/lists/infinite-scroll';
import { PullToRefreshDirective, PullToRefreshSpinnerComponent } from '#ui-kit/lists/pull-to-refresh';
import { EmptyListComponent } from './empty-list';
import { LoadFailureComponent } from './load-failure';
import type { PagedList } from './paged-list';

/**
 * Picking members leaves out the private ones and the cursor type, so lists whose cursor is not a
 * number fit too. The template hands `loadMore` over without calling it, so it has to work
 * detached from its list.
 */
type ShownList = Pick<
  PagedList<unknown>,
  'entries' | 'isReady' | 'hasMore' | 'failure' | 'loadMore' | 'refresh'
>;

/**
 * Scrolls a paged list, and shows whether it is loading, is empty or has failed. The content draws the entries:
 * `<w-paged-list [list]="records" emptyText="…">@for …</w-paged-list>`.
 */
@Component({
  selector: 'w-paged-list',
  imports: [
    EmptyListComponent,
    InfiniteScrollDirective,
    InfiniteScrollSpinnerComponent,
    LoadFailureComponent,
    PullToRefreshDirective,
    PullToRefreshSpinnerComponent,
    SpinnerComponent,
  ],
  template: `
    @let shown = list();
    @if (!shown.isReady()) {
      <div class="text-text grid justify-items-center gap-2 pt-24 text-sm" role="status">
        <vo-spinner class="text-3xl" />
        <ng-container i18n="@@list.loading">Loading…</ng-container>
      </div>
    } @else {
      <!-- When "Try again" succeeds, hasMore becomes true if there is more: a short list then goes on loading. -->
      <div
        class="h-full overflow-x-hidden overflow-y-auto overscroll-y-contain pb-6"
        wPullToRefresh
        wInfiniteScroll
        [attr.tabindex]="shown.entries().length > 0 ? null : 0"
        [hasMore]="shown.hasMore() && !shown.failure()"
        (pulled$)="$event.waitFor(refresh()())"
        (infinited$)="$event.waitFor(shown.loadMore())"
      >
        <vo-pull-to-refresh-spinner class="text-text" />
        @if (shown.entries().length > 0) {
          <ng-content />
        } @else if (!shown.failure() && !shown.hasMore()) {
          <w-empty-list>{{ emptyText() }}</w-empty-list>
        }
        @if (shown.failure()) {
          @let isEmpty = shown.entries().length === 0;
          <w-load-failure [class.pt-24]="isEmpty" [load]="isEmpty ? refresh() : shown.loadMore" />
        } @else {
          <vo-infinite-scroll-spinner class="text-text pt-4 text-sm" i18n="@@list.loadingMore">
            Loading more…
          </vo-infinite-scroll-spinner>
        }
      </div>
    }
  `,
  host: { class: 'block h-full' },
})
export class PagedListComponent {
  /**
   * The default `refresh` reads this input when it runs, so it follows a list that is replaced. A
   * page that passes its own `refresh` has to reload this list in it as well.
   */
  readonly list = input.required<ShownList>();
  readonly emptyText = input.required<string>();
  /**
   * Runs when the user pulls the list down, or taps "Try again" while it is empty. For pages that load more than this
   * list.
   */
  readonly refresh = input<() => Promise<unknown>>(() => this.list().refresh());
}
