import { Directive, ElementRef, inject, output, type OnDestroy } from '@angular/core';

/** Tells how much of an element has scrolled away: from 0, while it is seen whole, to 1. The page's title fades in with it. */
@Directive({ selector: '[wScrollFade]' })
export class ScrollFadeDirective implements OnDestroy {
  readonly wScrollFade = output<number>();

  private readonly observer = new IntersectionObserver(
    (entries) => {
      const { isIntersecting, intersectionRatio } = entries.at(-1)!;
      this.wScrollFade.emit(isIntersecting ? Math.ceil(10 * (1 - intersectionRatio)) / 10 : 1);
    },
    { threshold: [0, 0.1, 0.3, 0.5, 0.7, 0.9, 1] },
  );

  constructor() {
    this.observer.observe(inject<ElementRef<HTMLElement>>(ElementRef).nativeElement);
  }

  ngOnDestroy(): void {
    this.observer.disconnect();
  }
}
