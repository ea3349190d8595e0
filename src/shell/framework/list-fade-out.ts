import { Directive, ElementRef, inject, type OnDestroy } from '@angular/core';
import { fadeInAdded, prefersReducedMotion, PageTransitionTiming, STAGGER } from './animations';

/** Slides removed items of a list out, one by one: `<ul listFadeOutLeft>`. With `listFadeRight`, new ones slide in. */
@Directive({ selector: '[listFadeOutLeft], [listFadeRight]' })
export class ListFadeOutDirective implements OnDestroy {
  private readonly list = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly slidesIn = this.list.hasAttribute('listFadeRight');
  private readonly copies = new WeakSet<Element>();
  /** The items before the latest change. */
  private items: Element[] = [];
  private readonly observer = new MutationObserver((changes) => {
    if (this.slidesIn) fadeInAdded(this.list, changes, 'translateX(50%)');
    if (!prefersReducedMotion()) this.showLeaving();
    this.items = [...this.list.children].filter((item) => !this.copies.has(item));
    this.observer.takeRecords(); // ignore the changes that the copies have made
  });

  constructor() {
    this.observer.observe(this.list, { childList: true });
  }

  ngOnDestroy(): void {
    this.observer.disconnect();
  }

  /** Lets copies slide out, because the items themselves are already gone. */
  private showLeaving(): void {
    let previous: Element | undefined;
    let delay = 0;
    for (const item of this.items) {
      if (item.parentNode === this.list) {
        previous = item;
        continue;
      }
      const copy = item.cloneNode(true) as HTMLElement;
      copy.inert = true;
      this.copies.add(copy);
      if (previous) previous.after(copy);
      else this.list.prepend(copy);
      previous = copy;
      fadeOut(copy, delay);
      delay += STAGGER;
    }
  }
}

function fadeOut(copy: Element, delay: number): void {
  const motion = copy.animate(
    [
      { transform: 'translateZ(0)', opacity: 1 },
      { transform: 'translateX(-100%) translateZ(0)', opacity: 0 },
    ],
    {
      duration: PageTransitionTiming.LEAVE_DURATION,
      easing: PageTransitionTiming.LEAVE_EASING,
      delay,
      fill: 'both',
    },
  );
  motion.onfinish = () => copy.remove();
}
