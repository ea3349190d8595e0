/*
 * Draws the text twice: the stroked copy lies behind, so its line doesn't cover the letters, and
 * is hidden from screen readers.
 */
import { Component, input } from '@angular/core';

/** A text with a broad line around its letters. */
@Component({
  selector: 'vo-stroke-text',
  template: `<span class="rim" aria-hidden="true">{{ text() }}</span
    >{{ text() }}`,
  styles: `
    :host {
      position: relative;
      z-index: 0;
      display: inline-block;
    }
    .rim {
      position: absolute;
      z-index: -1;
      inset: 0;
      -webkit-text-stroke: 6px var(--stroke-color, #8265f9);
    }
  `,
  host: { '[style.--stroke-color]': 'strokeColor() || null' },
})
export class StrokeTextComponent {
  readonly text = input('');
  /**
   * Without a colour, or with an empty one, the property isn't set here.
   */
  readonly strokeColor = input<string>();
}
