import { Directive, effect, input, Output } from '@angular/core';
import { Subject } from 'rxjs';
import { DirectiveBase } from '#shell/framework/bases';

export type LazyState = 'weakup' | 'sleep';

/** Tells when its element has come into view, and when it has left it again. */
@Directive({ selector: '[wLazy]', exportAs: 'lazy' })
export class LazyDirective extends DirectiveBase {
  /** How long a change must last before it counts, in ms. */
  readonly debunceTime = input(120, { transform: (ms?: number) => ms ?? 120 });
  /** The element counts as in view once this part of it is visible, from 0 to 1. */
  readonly weakupIntersectionRatio = input(1, { transform: (ratio?: number) => ratio ?? 1 });
  /** The element no longer counts as in view once only this part of it is visible, from 0 to 1. */
  readonly sleepIntersectionRatio = input(0, { transform: (ratio?: number) => ratio ?? 0 });

  @Output() readonly lazyStateChange = new Subject<LazyState>();

  lazyState: LazyState = 'sleep';
  private next: LazyState = 'sleep';
  private timer?: ReturnType<typeof setTimeout>;

  constructor() {
    super();
    effect((onCleanup) => {
      const threshold = [this.sleepIntersectionRatio(), this.weakupIntersectionRatio()];
      const observer = new IntersectionObserver((entries) => this.watch(entries.at(-1)!), { threshold });
      observer.observe(this.hostElement);
      onCleanup(() => observer.disconnect());
    });
  }

  /** Reports that the element is in view. Returns false if it was already; `sleep` works in the same way. */
  weakUp(): boolean {
    return this.become('weakup');
  }
  sleep(): boolean {
    return this.become('sleep');
  }

  private watch({ isIntersecting, intersectionRatio }: IntersectionObserverEntry): void {
    const isAwake =
      this.lazyState === 'sleep'
        ? isIntersecting && intersectionRatio >= this.weakupIntersectionRatio()
        : isIntersecting && intersectionRatio > this.sleepIntersectionRatio();
    const state = isAwake ? 'weakup' : 'sleep';
    if (state === this.next) return;
    this.next = state;
    clearTimeout(this.timer);
    this.timer = setTimeout(() => this.become(state), this.debunceTime());
  }

  private become(state: LazyState): boolean {
    this.next = state;
    if (state === this.lazyState) return false;
    this.lazyState = state;
    this.lazyStateChange.next(state);
    return true;
  }

  @DirectiveBase.OnDestroy()
  protected stop(): void {
    clearTimeout(this.timer);
  }
}
