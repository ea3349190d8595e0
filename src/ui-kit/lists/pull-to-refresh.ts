import {
  booleanAttribute,
  Component,
  computed,
  Directive,
  inject,
  input,
  Output,
  signal,
} from '@angular/core';
import {
  distinctUntilChanged,
  endWith,
  filter,
  fromEvent,
  map,
  merge,
  type Observable,
  of,
  share,
  Subject,
  switchMap,
  takeUntil,
  tap,
} from 'rxjs';
import { clamp } from '#toolkit/clamp';
import { HapticsPlugin } from '#shell/device/feedback';
import { ComponentBase, DirectiveBase } from '#shell/framework/bases';
import { SpinnerComponent } from '#ui-kit/components/spinner';
import { succeeds } from './list-task';

/**
 * Lets the user refresh a list by pulling it down from its top. The handler hands its task over:
 * `<ul wPullToRefresh (pulled$)="$event.waitFor(refresh())">`.
 */
@Directive({ selector: '[wPullToRefresh]', exportAs: 'pullToRefresh' })
export class PullToRefreshDirective extends DirectiveBase {
  /** The length of a pull that refreshes the list, in px. */
  readonly emitDistance = input(80);
  /** The length of the longest pull, in px. */
  readonly maxDistance = input(120);
  readonly minDistance = input(0);
  readonly disablePull = input(false, { transform: booleanAttribute });
  /** The element that must be scrolled to its top, if it is not this one. */
  readonly pullScrollElement = input<HTMLElement>();

  readonly loaded$ = new Subject<void>();

  /** How far the list is pulled down. */
  readonly pulling$: Observable<number> = merge(
    fromEvent<TouchEvent>(this.hostElement, 'touchstart', { passive: true }),
    this.loaded$,
  ).pipe(
    switchMap((start) => (start && this.canPull ? this.follow(start) : of(this.minDistance()))),
    share(),
  );

  readonly progress$ = this.pulling$.pipe(map((distance) => distance / this.maxDistance()));

  @Output() readonly pulled$ = this.pulling$.pipe(
    map((distance) => distance >= this.emitDistance()),
    distinctUntilChanged(),
    filter(Boolean),
    tap(() => void HapticsPlugin.vibrateClick()),
    map(() => this),
    share(),
  );

  /** Keeps the spinner until the task has ended. A failure is logged, and the user may pull again. */
  async waitFor(task: unknown): Promise<void> {
    await succeeds(task, this.console);
    this.loaded();
  }

  loaded(): void {
    this.loaded$.next();
  }

  private get canPull(): boolean {
    return !this.disablePull() && (this.pullScrollElement() ?? this.hostElement).scrollTop === 0;
  }

  private follow({ target, touches }: TouchEvent): Observable<number> {
    const top = touches[0]!.clientY;
    const end$ = merge(fromEvent(target!, 'touchend'), fromEvent(target!, 'touchcancel'));
    return fromEvent<TouchEvent>(target!, 'touchmove', { passive: true }).pipe(
      map((move) => clamp(move.touches[0]!.clientY - top, this.minDistance(), this.maxDistance())),
      takeUntil(end$),
      endWith(this.minDistance()),
      distinctUntilChanged(),
    );
  }

  @DirectiveBase.OnDestroy()
  protected complete(): void {
    this.loaded$.complete();
  }
}

/** Make this the first child of the pulled element. Its bars appear with the pull, and turn during the refresh. */
@Component({
  selector: 'vo-pull-to-refresh-spinner',
  imports: [SpinnerComponent],
  template: `<vo-spinner [shownBars]="loading() ? 12 : bars()" [still]="!loading()" />`,
  styles: `
    :host {
      display: grid;
      place-items: end center;
      height: 0;
      overflow: hidden;
      font-size: 2rem;
      line-height: 1;
      pointer-events: none;
      transition: height 0.52s cubic-bezier(0.36, 0.72, 0, 1);
    }
    :host(.pulling) {
      height: var(--pull-distance);
      transition: none;
    }
    :host(.loading) {
      height: 1em;
    }
  `,
  host: {
    '[class.pulling]': 'distance() > 0 && !loading()',
    '[class.loading]': 'loading()',
    '[style.--pull-distance.px]': 'distance()',
  },
})
export class PullToRefreshSpinnerComponent extends ComponentBase {
  /** The list's directive; by default that of the nearest element around. */
  readonly pullToRefresh = input(inject(PullToRefreshDirective, { optional: true }));

  protected readonly loading = signal(false);
  protected readonly distance = signal(0);
  /** The bars to show: all of them shortly before the pull is long enough to refresh. */
  protected readonly bars = computed(() =>
    Math.floor((this.distance() / (this.pullToRefresh()?.emitDistance() ?? Infinity)) * 13),
  );

  @ComponentBase.OnInit()
  protected follow(): void {
    const pull = this.pullToRefresh();
    if (!pull) return;
    this.takeUntilDestroy(pull.pulling$).subscribe((distance) => this.distance.set(distance));
    this.takeUntilDestroy(pull.pulled$).subscribe(() => this.loading.set(true));
    this.takeUntilDestroy(pull.loaded$).subscribe(() => this.loading.set(false));
  }
}
