import { computed, Directive, input } from '@angular/core';

export interface TextGradient {
  readonly stepColors: readonly string[];
  /** Degrees, or any direction of a CSS gradient. */
  readonly direction?: number | string;
}

/** Paints a text with a picture, given by its address, or with a gradient. */
@Directive({
  selector: '[voTextLinergradient]',
  host: { class: 'text-linergradient', '[style]': 'paint()' },
})
export class TextLinergradientDirective {
  readonly voTextLinergradient = input.required<string | TextGradient>();

  protected readonly paint = computed(() => {
    const paint = this.voTextLinergradient();
    if (typeof paint === 'string') return { '--text-bg-url': `url(${paint})` };
    const { stepColors, direction = 45 } = paint;
    return {
      '--text-bg-direction': typeof direction === 'number' ? `${direction}deg` : direction,
      '--text-bg-step-colors': stepColors.join(', '),
    };
  });
}
