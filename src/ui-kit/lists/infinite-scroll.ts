import { booleanAttribute, Component, Directive, effect, inject, input, Output, signal } from '@angular/core';
import { debounceTime, filter, fromEvent, map, share, Subject, tap } from 'rxjs';
import { DirectiveBase } from '#shell/framework/bases';
import { nextFrame } from '#shell/framework/pacing';
import { SpinnerComponent } from '#ui-kit/components/spinner';
import { succeeds } from './list-task';

/**
 * Asks for more entries before the user reaches the end of the list:
 * `<ul wInfiniteScroll [hasMore]="list.hasMore" (infinited$)="$event.waitFor(loadMore())">`.
 */
@Directive({ selector: '[wInfiniteScroll]', exportAs: 'infiniteScroll' })
export class InfiniteScrollDirective extends DirectiveBase {
  /** How near to the end: pixels as a number or "40px", or a part of the visible height, "15%". */
  readonly threshold = input<number | string>('15%');
  readonly hasMore = input(true, { transform: booleanAttribute });
  /** What scrolls, where that is not the element itself. */
  readonly infiniteScrollElement = input<HTMLElement>();

  /** Whether a load is running. */
  readonly loadding = signal(false);
  private readonly checks$ = new Subject<unknown>();

  @Output() readonly infinited$ = this.checks$.pipe(
    debounceTime(30),
    filter(() => this.hasMore() && !this.loadding() && this.isNearEnd),
    tap(() => this.loadding.set(true)),
    map(() => this),
    share(),
  );

  constructor() {
    super();
    effect((onCleanup) => {
      const element = this.infiniteScrollElement() ?? this.hostElement;
      const scrolls = fromEvent(element, 'scroll', { passive: true }).subscribe(this.checks$);
      // A list that comes back into view may have been left too short.
      const views = new IntersectionObserver(() => this.checks$.next(undefined));
      views.observe(element);
      onCleanup(() => {
        scrolls.unsubscribe();
        views.disconnect();
      });
    });
    effect(() => {
      if (this.hasMore()) void this.check();
    });
  }

  /**
   * Ends the load with the task. A list that is still too short asks for more at once; after a failure it waits for
   * the next scroll, or a phone without network would ask for ever.
   */
  async waitFor(task: unknown): Promise<void> {
    if (await succeeds(task, this.console)) this.loaded();
    else this.loadding.set(false);
  }

  loaded(): void {
    if (!this.loadding()) return;
    this.loadding.set(false);
    void this.check();
  }

  /** By the next frame the new entries are laid out. */
  private async check(): Promise<void> {
    this.checks$.next(await nextFrame());
  }

  /** A list in a hidden tab has neither place nor height, and would be near its end for ever. */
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

/** The last child of the list, with a caption as its content: both are seen while a load runs. */
@Component({
  selector: 'vo-infinite-scroll-spinner',
  imports: [SpinnerComponent],
  template: `
    @if (infiniteScroll()?.loadding()) {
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
  /** Without one, that of the nearest element around. */
  readonly infiniteScroll = input(inject(InfiniteScrollDirective, { optional: true }));
}
