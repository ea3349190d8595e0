import { Component, computed, input } from '@angular/core';

export enum BorderPosition {
  LEFT,
  TOP,
  RIGHT,
  BOTTOM,
}

/** Angles of the named directions. Any other text means "to bottom". */
const DIRECTIONS: Readonly<Record<string, number>> = { 'to right': 0, 'to left': 180, 'to top': 270 };

/** A border that runs from one colour to another, around any content. */
@Component({
  selector: 'vo-border-linergradient',
  template: `
    <div class="paint" aria-hidden="true"></div>
    <section class="bl-ctn"><ng-content /></section>
  `,
  styles: `
    :host {
      position: relative;
      display: block;
      overflow: hidden;
      border-radius: var(--border-radius);
    }
    /* The mask leaves only the padding, which is as wide as the border. */
    .paint {
      position: absolute;
      inset: 0;
      border-radius: inherit;
      background: var(--border-gradient);
      mask:
        linear-gradient(#000 0 0) content-box,
        linear-gradient(#000 0 0);
      mask-composite: exclude;
      pointer-events: none;
    }
    :host(.no-bl) .paint {
      opacity: 0;
    }
    .bl-ctn {
      position: relative;
      display: flex;
      width: 100%;
      height: 100%;
      overflow: hidden;
      border-radius: max(var(--border-radius) - var(--border-width), 0px);
    }
    :host,
    .paint {
      padding: var(--border-padding);
    }
  `,
  host: {
    '[class.no-bl]': 'enable() === false',
    '[style.--border-width.px]': 'borderWidth()',
    '[style.--border-radius.px]': 'borderRadius()',
    '[style.--border-padding]': 'padding()',
    '[style.--border-gradient]': 'gradient()',
  },
})
export class BorderLinergradientComponent {
  readonly stepColors = input.required<readonly string[]>();
  /** Degrees, clockwise from a line to the right, or "to left", "to right", "to top", "to bottom". */
  readonly direction = input<number | string>(60);
  /** Width in px. */
  readonly borderWidth = input(1);
  readonly borderRadius = input(9999);
  /** The sides with a border; by default all. */
  readonly borderPosition = input<BorderPosition | readonly BorderPosition[]>();
  /** False hides the border, and leaves its space empty. */
  readonly enable = input<boolean>();

  protected readonly padding = computed(() => {
    const position = this.borderPosition();
    const { TOP, RIGHT, BOTTOM, LEFT } = BorderPosition;
    const sides = position === undefined ? [TOP, RIGHT, BOTTOM, LEFT] : [position].flat();
    return [TOP, RIGHT, BOTTOM, LEFT]
      .map((side) => (sides.includes(side) ? `${this.borderWidth()}px` : '0'))
      .join(' ');
  });

  protected readonly gradient = computed(() => {
    const direction = this.direction();
    const angle = typeof direction === 'number' ? direction : (DIRECTIONS[direction] ?? 90);
    return `linear-gradient(${angle + 90}deg, ${this.stepColors().join(', ')})`;
  });
}
