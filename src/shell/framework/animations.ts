import { Directive, ElementRef, inject, type OnDestroy } from '@angular/core';

/** Shorter motion, such as that of dialogs. Durations are in milliseconds. */
export const AnimationTiming = timing(
  280,
  'cubic-bezier(0.36,0.66,0.04,1)',
  200,
  'cubic-bezier(0.47,0,0.745,0.715)',
);

/** Motion of pages, of sheets that open, and of content that slides in or out. */
export const PageTransitionTiming = timing(540, 'cubic-bezier(0.36,0.72,0,1)');

function timing(enter: number, enterEasing: string, leave = enter, leaveEasing = enterEasing) {
  return {
    ENTER_DURATION: enter,
    LEAVE_DURATION: leave,
    ENTER_EASING: enterEasing,
    LEAVE_EASING: leaveEasing,
    ENTER: `${enter}ms ${enterEasing}`,
    LEAVE: `${leave}ms ${leaveEasing}`,
  } as const;
}

/** Whether the user asked the system for less motion. */
export const prefersReducedMotion = (): boolean => matchMedia('(prefers-reduced-motion)').matches;

/**
 * Ignores taps on an element for a moment, while its content changes: the second tap of a double tap was meant for the
 * old content. The element's "::after", which its style sheet spreads over everything, catches the tap.
 */
export function catchSecondTap(element: Element): void {
  element.animate({ pointerEvents: ['auto', 'auto'] }, { duration: 300, pseudoElement: '::after' });
}

/** The direction from which an element fades in, by its attribute. */
const FADES = {
  fadeInDown: 'translateY(-100%)',
  fadeInUp: 'translateY(100%)',
  fadeInLeft: 'translateX(-100%)',
  fadeInRight: 'translateX(100%)',
  listFadeInLeft: 'translateX(-50%)',
  listFadeInRight: 'translateX(50%)',
};
/** Milliseconds between the starts of a list's items. */
export const STAGGER = PageTransitionTiming.ENTER_DURATION / 10;

function fadeIn(element: Element, from: string, delay = 0): void {
  if (prefersReducedMotion()) return;
  element.animate(
    [
      { transform: `${from} translateZ(0)`, opacity: 0 },
      { transform: 'translateZ(0)', opacity: 1 },
    ],
    {
      duration: PageTransitionTiming.ENTER_DURATION,
      easing: PageTransitionTiming.ENTER_EASING,
      delay,
      fill: 'backwards',
    },
  );
}

/** The most items that slide in. Further ones are out of sight, or would appear too late. */
const MOST_SLIDING = 10;

/** Slides new items of a list in, one after another. */
export function fadeInAdded(list: Element, changes: MutationRecord[], from: string): void {
  const moved = changes.flatMap(({ removedNodes }) => [...removedNodes]);
  const added = changes.flatMap(({ addedNodes }) => [...addedNodes]).filter((node) => !moved.includes(node));
  const items = added.filter((node) => node instanceof Element && node.parentNode === list) as Element[];
  items.slice(0, MOST_SLIDING).forEach((item, index) => fadeIn(item, from, index * STAGGER));
}

function startOf(element: Element): string {
  return Object.entries(FADES).find(([attribute]) => element.hasAttribute(attribute))![1];
}

/** Slides an element in when it appears: `<div fadeInUp>`. */
@Directive({ selector: '[fadeInDown], [fadeInUp], [fadeInLeft], [fadeInRight]' })
export class FadeInDirective {
  constructor() {
    const element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
    fadeIn(element, startOf(element));
  }
}

/** Slides the items of a list in as they appear, one after another: `<ul listFadeInRight>`. */
@Directive({ selector: '[listFadeInLeft], [listFadeInRight]' })
export class ListFadeInDirective implements OnDestroy {
  private readonly observer: MutationObserver;

  constructor() {
    const list = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
    const from = startOf(list);
    this.observer = new MutationObserver((changes) => fadeInAdded(list, changes, from));
    this.observer.observe(list, { childList: true });
  }

  ngOnDestroy(): void {
    this.observer.disconnect();
  }
}
