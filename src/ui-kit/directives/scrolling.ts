import { Directive, Output } from '@angular/core';
import { animationFrames, EMPTY, fromEvent, merge, scan, skip, switchMap, take, type Observable } from 'rxjs';
import { KeyboardPlugin, KeyboardStatus, type KeyboardInfo } from '#shell/device/keyboard';
import { DirectiveBase } from '#shell/framework/bases';

const COVER_HEIGHT = '--virtual-keyboard-cover-height';

/**
 * When the on-screen keyboard opens for a field inside the element, tells the layout how much the keyboard covers, and
 * scrolls the field above it.
 */
@Directive({ selector: '[wEnvKeyboard]' })
export class EnvKeyboardDirective extends DirectiveBase {
  @DirectiveBase.OnInit()
  protected followKeyboard(): void {
    this.takeUntilDestroy(KeyboardPlugin.getKeyboardInfo$()).subscribe((info) => this.makeRoom(info));
  }

  @DirectiveBase.OnDestroy()
  protected giveBackRoom(): void {
    this.hostElement.style.removeProperty(COVER_HEIGHT);
  }

  private makeRoom({ status, covered }: KeyboardInfo): void {
    const setHeight = () => this.hostElement.style.setProperty(COVER_HEIGHT, `${covered}px`);
    if (status === KeyboardStatus.WILL_HIDE) setHeight();
    // The focus may be on something else than a field, such as the heading of a page that just opened.
    const field = this.hostElement.querySelector(':is(input, textarea, [contenteditable]):focus');
    if (status !== KeyboardStatus.WILL_SHOW || !field) return;
    setHeight();
    field.scrollIntoView({ behavior: 'smooth', block: 'end' });
  }
}

/**
 * Remembers how far its element and all elements inside are scrolled. Browsers forget that when an element leaves the
 * document, even if it comes back at once.
 */
@Directive({ selector: '[voRestoreScrollPosition]', exportAs: 'voRestoreScrollPosition' })
export class RestoreScrollPositionDirective extends DirectiveBase {
  private readonly positions = new WeakMap<Element, { left: number; top: number }>();

  @DirectiveBase.OnInit()
  protected remember(): void {
    // Scroll events do not bubble, but listeners in the capture phase receive those of inner elements.
    const scrolls$ = fromEvent(this.hostElement, 'scroll', { capture: true, passive: true });
    this.takeUntilDestroy(scrolls$).subscribe(({ target }) => {
      const { scrollLeft: left, scrollTop: top } = target as Element;
      this.positions.set(target as Element, { left, top });
    });
  }

  restore(within: Element): void {
    for (const element of [within, ...within.querySelectorAll('*')]) {
      const position = this.positions.get(element);
      if (position) element.scrollTo({ ...position, behavior: 'instant' });
    }
  }
}

/** Emits "scrollend" events, also in web views that have none, such as older versions of Safari. */
@Directive({ selector: '[wScrollEnd]', exportAs: 'scrollEnd' })
export class ScrollEndDirective extends DirectiveBase {
  @Output() readonly scrollend$: Observable<Event> = fromEvent(this.hostElement, 'scrollend');

  @DirectiveBase.OnInit()
  protected emulate(): void {
    if ('onscrollend' in document) return;
    const signs = ['touchstart', 'touchend', 'touchcancel', 'scroll'];
    const signs$ = merge(...signs.map((sign) => fromEvent(this.hostElement, sign, { passive: true })));
    this.takeUntilDestroy(signs$)
      .pipe(
        scan((held, { type }) => (type === 'scroll' ? held : type === 'touchstart'), false),
        switchMap((held) => (held ? EMPTY : animationFrames().pipe(skip(QUIET_FRAMES - 1), take(1)))),
      )
      .subscribe(() => this.hostElement.dispatchEvent(new Event('scrollend')));
  }
}

/** The number of frames without a scroll event after which the element counts as still. */
const QUIET_FRAMES = 4;
