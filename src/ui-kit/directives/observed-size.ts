import { Directive, input, Output } from '@angular/core';
import {
  animationFrames,
  filter,
  map,
  Observable,
  of,
  shareReplay,
  skip,
  startWith,
  switchMap,
  take,
  tap,
} from 'rxjs';
import { setupSafeAreaStyles } from '#shell/device/bars';
import { DirectiveBase } from '#shell/framework/bases';

/** In px; the border size includes padding and border. */
export interface ObservedSize {
  readonly contentWidth: number;
  readonly contentHeight: number;
  readonly borderWidth: number;
  readonly borderHeight: number;
}

const NO_SIZE: ObservedSize = { contentWidth: 0, contentHeight: 0, borderWidth: 0, borderHeight: 0 };

/** Reports the size of its element, which is also a container that its children's styles can measure. */
@Directive({ selector: '[wObSize]', exportAs: 'obSize', host: { wObSize: '' } })
export class ObSizeDirective extends DirectiveBase {
  /**
   * Suppresses reports of a size of 0 while the element is outside the document. With any other value than the default,
   * all sizes are reported.
   */
  readonly obIgnore = input('not-in-docuemnt');

  /** The last reported size. */
  size?: ObservedSize;

  /**
   * Reports the size, and again when the element's outer width or height changes. Measuring starts with the first
   * subscriber.
   */
  @Output() readonly resized$: Observable<ObservedSize> = this.takeUntilDestroy(this.sizes()).pipe(
    // Some browsers do not report an element that has no size at first.
    startWith(undefined),
    switchMap((size) => {
      if (size && !isTransient(size)) return of(size);
      return animationFrames().pipe(
        skip(size ? 0 : 1),
        take(1),
        map(() => size ?? NO_SIZE),
      );
    }),
    filter(
      (size) =>
        size.borderWidth + size.borderHeight > 0 || this.inDocument || this.obIgnore() !== 'not-in-docuemnt',
    ),
    tap((size) => (this.size = size)),
    shareReplay({ bufferSize: 1, refCount: true }),
  );

  get inDocument(): boolean {
    return document.body.contains(this.hostElement);
  }

  private sizes(): Observable<ObservedSize> {
    return new Observable((subscriber) => {
      const observer = new ResizeObserver(([entry]) => {
        const { contentRect, borderBoxSize } = entry!;
        subscriber.next({
          contentWidth: contentRect.width,
          contentHeight: contentRect.height,
          borderWidth: borderBoxSize[0]!.inlineSize,
          borderHeight: borderBoxSize[0]!.blockSize,
        });
      });
      observer.observe(this.hostElement, { box: 'border-box' });
      return () => observer.disconnect();
    });
  }
}

/** Whether the width or the height is only the minimum, `--ddpx`, probably because the element is not laid out yet. */
function isTransient({ borderWidth, borderHeight }: ObservedSize): boolean {
  const { ddpx } = setupSafeAreaStyles();
  return borderWidth === ddpx || borderHeight === ddpx;
}
