import { Directive, ElementRef, inject, output, type OnDestroy } from '@angular/core';

/**
 * Emits how much of an element has scrolled away at the top, from 0 to 1, and 1 while the element is not displayed. The
 * page's title fades in with it.
 */
@Directive({ selector: '[wScrollFade]' })
export class ScrollFadeDirective implements OnDestroy {
  readonly wScrollFade = output<number>();

  private readonly observer = new IntersectionObserver(
    (entries) => {
      const { isIntersecting, boundingClientRect } = entries.at(-1)!;
      // Don't use `intersectionRatio`: a tall element may also be cut off at the bottom of the screen.
      const gone = Math.max(0, -boundingClientRect.top) / boundingClientRect.height;
      this.wScrollFade.emit(isIntersecting ? Math.ceil(10 * gone) / 10 : 1);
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
