import {
  afterNextRender,
  Component,
  inject,
  input,
  ViewEncapsulation,
  type AfterRenderRef,
  type Provider,
} from '@angular/core';
import { REMOVE_STYLES_ON_COMPONENT_DESTROY, Title } from '@angular/platform-browser';
import { RouterOutlet, TitleStrategy } from '@angular/router';
import { catchSecondTap, prefersReducedMotion, PageTransitionTiming } from '#shell/framework/animations';
import { ComponentBase, type PageBase } from '#shell/framework/bases';
import { addLifecycleHooks } from '#shell/framework/lifecycle';
import {
  NavRouterOutletDirective,
  type NavAnimationType,
  type NavDirection,
} from '#shell/framework/navigation';
import { ObSizeDirective } from '#ui-kit/directives/observed-size';
import { EnvKeyboardDirective, RestoreScrollPositionDirective } from '#ui-kit/directives/scrolling';
import { ColorService } from '#ui-kit/theme/colors';
import { NavTitleStrategy } from './router-titles';
import { StatusBarStyleStack } from './status-bar-styles';

/** Services that the app needs for its pages. */
export const PAGES_PROVIDERS: Provider[] = [
  { provide: TitleStrategy, useExisting: NavTitleStrategy },
  // Keep the styles of a destroyed page, which is still visible while it slides out.
  { provide: REMOVE_STYLES_ON_COMPONENT_DESTROY, useValue: false },
];

/** Shows the pages of the router, one sliding over the other. A covered page is paused until it is uncovered. */
@Component({
  selector: 'common-pages-outlet',
  imports: [RouterOutlet, NavRouterOutletDirective],
  hostDirectives: [EnvKeyboardDirective, ObSizeDirective, RestoreScrollPositionDirective],
  encapsulation: ViewEncapsulation.None,
  styleUrl: './pages-outlet.css',
  template: `
    <router-outlet
      (deactivate)="leave($event)"
      (detach)="leave($event)"
      (activate)="enter($event)"
      (attach)="enter($event)"
    />
  `,
})
export class CommonPagesOutlet extends ComponentBase {
  readonly effectStatusBar = input(true);

  private readonly scrolling = inject(RestoreScrollPositionDirective);
  private readonly statusBar = inject(StatusBarStyleStack);
  private readonly colors = inject(ColorService);
  private readonly title = inject(Title);
  /** The last element in focus on each page when the user left it. Fields are not remembered. */
  private readonly focused = new WeakMap<Element, HTMLElement>();
  /** The page that the user has left, but that is still on the screen. */
  private left?: PageBase;
  private change?: AfterRenderRef;
  /** Ends the transition that is running. */
  private finish?: () => void;

  @ComponentBase.OnInit()
  protected watchTaps(): void {
    this.takeUntilDestroy(this.nav.isNavigating$).subscribe((isNavigating) => {
      if (!isNavigating) return;
      catchSecondTap(this.hostElement);
      const focused = document.activeElement as HTMLElement;
      const page = Array.from(this.hostElement.children).find((child) => child.contains(focused));
      // Focusing a field would open the keyboard again.
      if (page && !focused.matches('input, textarea')) this.focused.set(page, focused);
    });
  }

  protected leave(page: unknown): void {
    this.finish?.();
    // A page that was left before it was drawn takes no part in the transition.
    if (this.left) (page as PageBase).ngOnPause('nav');
    else this.left = page as PageBase;
  }

  protected enter(page: unknown): void {
    this.finish?.();
    catchSecondTap(this.hostElement); // on a slow phone, the effect of the call in `watchTaps` may have ended
    this.scrolling.restore((page as PageBase).hostElement);
    // After the next drawing, the navigation has ended and the new page exists, but the screen still shows the old one.
    this.change?.destroy();
    this.change = afterNextRender(() => this.show(page as PageBase), { injector: this.injector });
  }

  private show(entering: PageBase): void {
    const { direction, animationType, state, backState } = this.nav;
    const leaving = this.left === entering ? undefined : this.left;
    this.left = undefined;

    entering.ngOnResume('nav');
    this.announce(entering.hostElement);
    if (direction !== 'back' && this.effectStatusBar()) void this.followTheme(entering);

    const motion = motionOf(direction, animationType);
    if (!motion) return leaving?.ngOnPause('nav');
    // The lower page's colour is shown behind both pages.
    const theme = (direction === 'back' || direction === 'bootstrap' ? state : backState)?.['theme'];
    this.hostElement.style.background = this.colors.transform(theme ?? 'transparent');

    const animations = [entering.hostElement.animate(motion.enter, motion.timing)];
    if (leaving && motion.leave) {
      // The router has already removed the old page's element: put it back until it has slid out.
      entering.hostElement.insertAdjacentElement(
        direction === 'back' ? 'afterend' : 'beforebegin',
        leaving.hostElement,
      );
      leaving.hostElement.inert = true;
      this.scrolling.restore(leaving.hostElement);
      animations.push(leaving.hostElement.animate(motion.leave, motion.timing));
    }
    this.finish = animations[0].onfinish = () => {
      this.finish = undefined;
      this.hostElement.style.background = '';
      for (const animation of animations) animation.cancel();
      if (!leaving) return;
      leaving.hostElement.inert = false;
      leaving.hostElement.remove();
      leaving.ngOnPause('nav');
    };
  }

  /** Moves the focus to the new page if nothing has it, so that screen readers continue there. */
  private announce(page: HTMLElement): void {
    const headings = Array.from(page.querySelectorAll<HTMLElement>('h1, h2'));
    const heading = headings.find(
      (each) => each.textContent.trim() && (each.checkVisibility?.(SEEN) ?? true),
    );
    if (!this.title.getTitle()) this.title.setTitle(heading?.textContent.trim() ?? 'Ravelin');
    // The page may have brought something into focus itself, or opened a dialog.
    if (document.activeElement !== document.body) return;
    const last = this.nav.direction === 'back' ? this.focused.get(page) : undefined;
    const target = last?.isConnected ? last : (heading ?? page);
    if (target !== last) target.tabIndex = -1;
    target.focus({ preventScroll: true });
  }

  private async followTheme(page: PageBase): Promise<void> {
    const theme$ = page.pageTheme$;
    await undefined; // drawing the page may have changed its theme, which is announced in a microtask
    if (!theme$ || page.isDestroyed) return;
    this.nav.storeState({ theme: theme$.value.background });
    if (!this.statusBar.push(page, theme$.value.statusbar)) return;
    theme$.subscribe(({ statusbar }) => this.statusBar.update(page, statusbar));
    addLifecycleHooks(page, 'ngOnDestroy', () => this.statusBar.pop(page));
  }

  @ComponentBase.OnDestroy()
  protected stop(): void {
    this.finish?.();
  }
}

const SEEN: CheckVisibilityOptions = { visibilityProperty: true };

interface Motion {
  readonly enter: Keyframe[];
  readonly leave?: Keyframe[];
  readonly timing: KeyframeAnimationOptions;
}

const { ENTER_DURATION: duration, ENTER_EASING: easing } = PageTransitionTiming;

/** How the pages move, or undefined for no motion. The lower page moves a little, too, for an impression of depth. */
function motionOf(direction: NavDirection, type: NavAnimationType): Motion | undefined {
  if (prefersReducedMotion() || (type === 'none' && direction !== 'replace')) return undefined;
  if (direction === 'bootstrap') {
    const enter = [
      { opacity: 0.01, transform: 'scale(0.9) translateZ(0)' },
      { opacity: 1, transform: 'translateZ(0)' },
    ];
    return { enter, timing: { duration: 2 * duration, easing } };
  }
  const axis = direction === 'replace' || type === 'Y-AXIS' ? 'Y' : 'X';
  const slide = (...shifts: number[]) =>
    shifts.map((shift) => ({ transform: `translate${axis}(${shift}%) translateZ(0)` }));
  const timing = { duration, easing };
  if (direction === 'back') return { enter: slide(-2.5, 0), leave: slide(0, 100), timing };
  return { enter: slide(100, 0), leave: slide(0, direction === 'replace' ? 2.5 : -2.5), timing };
}
