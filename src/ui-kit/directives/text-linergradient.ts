import { computed, Directive, input } from '@angular/core';

export interface TextGradient {
  readonly stepColors: readonly string[];
  /** Degrees, or any direction of a CSS gradient. */
  readonly direction?: number | string;
}

/** Paints a text with a picture, given by its address, or with a gradient. */
@Directive({
  selector: '[voTextLinergradient]',
  host: {
    class: 'text-linergradient',
    '[style.--text-bg-url]': 'picture()',
    '[style.--text-bg-direction]': 'direction()',
    '[style.--text-bg-step-colors]': 'gradient()?.stepColors?.join(", ")',
  },
})
export class TextLinergradientDirective {
  readonly voTextLinergradient = input.required<string | TextGradient>();

  protected readonly picture = computed(() => {
    const paint = this.voTextLinergradient();
    return typeof paint === 'string' ? `url(${paint})` : null;
  });
  protected readonly gradient = computed(() => {
    const paint = this.voTextLinergradient();
    return typeof paint === 'string' ? null : paint;
  });
  protected readonly direction = computed(() => {
    const gradient = this.gradient();
    if (!gradient) return null;
    const { direction = 45 } = gradient;
    return typeof direction === 'number' ? `${direction}deg` : direction;
  });
}
