import { booleanAttribute, Component, Directive, effect, inject, input, Output, signal } from '@angular/core';
import { debounceTime, filter, fromEvent, map, share, Subject, tap } from 'rxjs';
import { DirectiveBase } from '#shell/framework/bases';
import { nextFrame } from '#shell/framework/pacing';
import { SpinnerComponent } from '#ui-kit/components/spinner';
import { succeeds } from './list-task';
import { PullToRefreshDirective } from './pull-to-refresh';

/**
 * Asks for more entries when the user comes near the end of the list:
 * `<ul wInfiniteScroll [hasMore]="list.hasMore" (infinited$)="$event.waitFor(loadMore())">`.
 */
@Directive({ selector: '[wInfiniteScroll]', exportAs: 'infiniteScroll' })
export class InfiniteScrollDirective extends DirectiveBase {
  /**
   * The distance from the end at which more entries are requested: pixels as a number or "40px", or a part of the
   * visible height, "15%".
   */
  readonly threshold = input<number | string>('15%');
  readonly hasMore = input(true, { transform: booleanAttribute });
  /** The scrolling element, if it is not this one. */
  readonly infiniteScrollElement = input<HTMLElement>();

  private readonly isLoading = signal(false);
  private readonly checks$ = new Subject<unknown>();

  @Output() readonly infinited$ = this.checks$.pipe(
    debounceTime(30),
    filter(() => this.hasMore() && !this.isLoading() && this.isNearEnd),
    tap(() => this.isLoading.set(true)),
    map(() => this),
    share(),
  );

  constructor() {
    super();
    effect((onCleanup) => {
      const element = this.infiniteScrollElement() ?? this.hostElement;
      const scrolls = fromEvent(element, 'scroll', { passive: true }).subscribe(this.checks$);
      // Also check when the list gets taller or appears again: one that is too short to scroll sends no scroll events.
      const sizes = new ResizeObserver(() => this.checks$.next(undefined));
      sizes.observe(element);
      onCleanup(() => {
        scrolls.unsubscribe();
        sizes.disconnect();
      });
    });
    effect(() => {
      if (this.hasMore()) void this.check();
    });
    // A refresh may have replaced all entries by those of the first page.
    const pulls = inject(PullToRefreshDirective, { optional: true });
    if (pulls) this.takeUntilDestroy(pulls.loaded$).subscribe(() => void this.check());
  }

  /** Whether a load is running. */
  get loadding(): boolean {
    return this.isLoading();
  }

  /**
   * Ends the load when the task ends. If the list's end is still near, the next load starts at once, but not after a
   * failure: a phone without a network would repeat the request for ever.
   */
  async waitFor(task: unknown): Promise<void> {
    if (await succeeds(task, this.console)) this.loaded();
    else this.isLoading.set(false);
  }

  loaded(): void {
    if (!this.isLoading()) return;
    this.isLoading.set(false);
    void this.check();
  }

  /** Checks in the next frame, when the new entries are laid out. */
  private async check(): Promise<void> {
    this.checks$.next(await nextFrame());
  }

  /** Whether the user is near the list's end. A list that is not displayed has no height, and would always seem so. */
  private get isNearEnd(): boolean {
    const element = this.infiniteScrollElement() ?? this.hostElement;
    const { scrollTop, scrollHeight, clientHeight } = element;
    const distance = scrollHeight - clientHeight - scrollTop;
    return element.getClientRects().length > 0 && distance <= toPixels(this.threshold(), clientHeight);
  }
}

function toPixels(threshold: number | string, height: number): number {
  if (typeof threshold === 'number') return threshold;
  const [, amount = '0', unit] = /^([\d.]+)(px|%)$/.exec(threshold) ?? [];
  return unit === '%' ? (height * Number(amount)) / 100 : Number(amount);
}

/** Make this the last child of the list, with a caption as its content. Both are visible while entries are loading. */
@Component({
  selector: 'vo-infinite-scroll-spinner',
  imports: [SpinnerComponent],
  template: `
    @if (infiniteScroll()?.loadding) {
      <vo-spinner />
      <ng-content />
    }
  `,
  styles: `
    :host {
      display: grid;
      justify-items: center;
      pointer-events: none;
    }
    vo-spinner {
      font-size: 2rem;
    }
  `,
  host: { role: 'status' },
})
export class InfiniteScrollSpinnerComponent {
  /** The list's directive; by default that of the nearest element around. */
  readonly infiniteScroll = input(inject(InfiniteScrollDirective, { optional: true }));
}
