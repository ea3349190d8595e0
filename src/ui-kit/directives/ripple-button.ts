import { Directive, inject, input } from '@angular/core';
import { HapticsPlugin } from '#shell/device/feedback';
import { AnimationTiming } from '#shell/framework/animations';
import { DirectiveBase } from '#shell/framework/bases';
import { GpuTierService } from '#shell/framework/gpu-tier';
import { cacheGetter } from '#toolkit/members';
import { ColorService } from '#ui-kit/theme/colors';

/** Responds to a tap on an element: with a short vibration and usually a ripple, or with a shake if it is disabled. */
@Directive({
  selector: '[voRippleButton]',
  host: {
    voRippleButton: '',
    '[attr.mode]': 'mode()',
    '[attr.animation-type]': 'animationType()',
    '[attr.type]': 'type()',
    '(pointerdown)': 'press($event)',
    '(pointerup)': 'release()',
    '(pointercancel)': 'release()',
    '(pointerleave)': 'release()',
  },
})
export class RippleButtonDirective extends DirectiveBase {
  /** The ripple's colour; by default that of the element's text if a class names it, otherwise grey. */
  readonly explicitColor = input<string>(undefined, { alias: 'rippleColor' });
  readonly mode = input<'text' | 'icon'>('text');
  /** "complete" grows from the finger; "simple" covers the element at once, which is cheaper. */
  readonly animationType = input<'complete' | 'simple' | 'none'>(
    inject(GpuTierService).tier.isMobile ? 'simple' : 'complete',
  );
  /** The button's type. By default, it does not submit its form. */
  readonly type = input('button');

  private readonly colors = inject(ColorService);
  private showing = false;
  private shake?: Animation;

  get rippleColor(): string {
    return this.explicitColor() ?? this.textColor;
  }

  protected press(event: PointerEvent): void {
    if (this.hostElement.matches(':disabled, [aria-disabled=true]')) {
      event.preventDefault();
      this.refuse();
      return;
    }
    const animation = this.animationType();
    if (animation === 'complete') this.grow(event);
    else if (animation === 'simple') this.cover();
    this.showing = animation !== 'none';
    void HapticsPlugin.vibrateClick();
  }

  protected release(): void {
    if (!this.showing) return;
    this.showing = false;
    if (this.animationType() === 'complete') {
      const { LEAVE_DURATION: duration, LEAVE_EASING: easing } = AnimationTiming;
      this.ripple.animate({ opacity: 0 }, { duration, easing, fill: 'forwards' });
    } else {
      this.ripple.classList.add('ani-out');
      this.ripple.style.opacity = '0';
    }
  }

  @cacheGetter
  private get ripple(): HTMLElement {
    const ripple = document.createElement('div');
    ripple.className = 'ripple-element';
    this.hostElement.append(ripple);
    return ripple;
  }

  /** A circle of 100 px radius, scaled so that it grows from the finger to the farthest corner. */
  private grow({ clientX, clientY }: PointerEvent): void {
    const { left, top, width, height } = this.hostElement.getBoundingClientRect();
    const [x, y] = [clientX - left, clientY - top];
    const scale = Math.hypot(Math.max(x, width - x), Math.max(y, height - y)) / 100;
    this.ripple.style.cssText = `--ripple-color: ${this.rippleColor}; --ripple-x: ${x}px; --ripple-y: ${y}px`;
    const { ENTER_DURATION: duration, ENTER_EASING: easing } = AnimationTiming;
    this.ripple.animate(
      [
        { opacity: 0, transform: `scale(${scale / 2})` },
        { opacity: 1, transform: `scale(${scale})` },
      ],
      { duration, easing, fill: 'forwards' },
    );
  }

  private cover(): void {
    this.ripple.classList.remove('ani-out');
    this.ripple.style.cssText = `--ripple-color: ${this.rippleColor}; opacity: 1`;
  }

  /**
   * Shakes the element. The second half of the animation is a pause, so that the next shake starts at least a second
   * later.
   */
  private refuse(): void {
    if (this.shake?.playState === 'running') return;
    this.shake = this.hostElement.animate(SHAKE, 1000);
    HapticsPlugin.vibrateDisabled();
  }

  /** The text's colour, but nearly transparent, if a class such as "text-primary" names it. Otherwise a light grey. */
  @cacheGetter
  private get textColor(): string {
    for (const name of this.hostElement.classList) {
      const [, color = '', percent = '100'] = /^text-([^/]+)(?:\/(\d+))?$/.exec(name) ?? [];
      if (Object.hasOwn(this.colors.NAMED_COLORS, color)) {
        return this.colors.transform(color, undefined, Math.sqrt(Number(percent)) / 100);
      }
    }
    return 'rgba(0, 0, 0, 0.1)';
  }
}

const SHAKE: Keyframe[] = [
  [0, 0, 0],
  [0.065, -6, -9],
  [0.185, 5, 7],
  [0.315, -3, -5],
  [0.435, 2, 3],
  [0.5, 0, 0],
  [1, 0, 0],
].map(([offset, x, degrees]) => ({ offset, transform: `translateX(${x}px) rotateY(${degrees}deg)` }));
