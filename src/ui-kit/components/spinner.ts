/*
 * Draws a waiting sign as inline SVG, animated by styles alone. The theme picks one of two
 * drawings, which take their size from the font and their colour from the text.
 */
import { Component, input } from '@angular/core';

/**
 * Each bar is turned by 30 degrees more than the one before. Its negative delay starts the fade
 * partway: bar 3, at 90 degrees, gets -0.75s and is brightest after 0.25s, so the light runs
 * clockwise.
 */
const BARS = Array.from({ length: 12 }, (_, index) => index);
/**
 * The first dot grows, the middle two move on by 24px and the last shrinks. After a cycle each
 * stands where the next one began, so the loop has no visible jump.
 */
const DOTS = [0, 1, 2, 3];

/** The app's usual sign of waiting: twelve bars in a circle as high as the text around it, or four dots in a row. */
@Component({
  selector: 'vo-spinner',
  template: `
    @if (theme() === 'ellipsis') {
      <svg viewBox="0 28 80 24" class="ellipsis" aria-hidden="true">
        @for (dot of dots; track dot) {
          <circle cx="14.7" cy="40" r="6.7" [class]="'dot-' + dot" />
        }
      </svg>
    } @else {
      <svg viewBox="0 0 100 100" aria-hidden="true">
        @for (bar of bars; track bar) {
          @if (bar < shownBars()) {
            <rect
              x="47"
              y="7"
              width="6"
              height="16"
              rx="3"
              [attr.transform]="'rotate(' + bar * 30 + ' 50 50)'"
              [style.animation-delay.s]="still() ? null : (bar - 12) / 12"
              [class.still]="still()"
            />
          }
        }
      </svg>
    }
  `,
  styles: `
    :host {
      display: inline-grid;
      line-height: 1;
    }
    svg {
      height: 1em;
      fill: currentColor;
    }

    rect {
      animation: fade 1s linear infinite;
    }
    .still {
      animation: none;
    }
    @keyframes fade {
      from {
        opacity: 1;
      }
      to {
        opacity: 0.1;
      }
    }

    .ellipsis {
      height: 0.6em;
    }
    circle {
      transform-box: fill-box;
      transform-origin: center;
      animation: 0.6s cubic-bezier(0, 1, 1, 0) infinite;
    }
    .dot-0 {
      animation-name: grow;
    }
    .dot-1 {
      animation-name: move;
    }
    .dot-2 {
      translate: 24px;
      animation-name: move;
    }
    .dot-3 {
      translate: 48px;
      animation-name: grow;
      animation-direction: reverse;
    }
    @keyframes grow {
      from {
        transform: scale(0);
      }
    }
    @keyframes move {
      to {
        transform: translateX(24px);
      }
    }
  `,
})
export class SpinnerComponent {
  readonly theme = input<'spinner' | 'ellipsis'>('spinner');
  /**
   * Bars appear clockwise from the top: 3 shows those at 0, 30 and 60 degrees.
   */
  readonly shownBars = input(12);
  /**
   * Stops the fade, which leaves the shown bars at full opacity.
   */
  readonly still = input(false);

  protected readonly bars = BARS;
  protected readonly dots = DOTS;
}
