/*
 * Draws a track and a round handle with styles alone, and holds no state of its own. The `checked`
 * input sets a class on the host, which changes the track's colour and slides the handle. The
 * sizes are custom properties on the host, and the handle's way is worked out from them: it rests
 * at 0.26rem when off, and at 3.1875 - 1.48 - 0.26 = 1.4475rem less two border widths when on. So
 * the gap stays equal at both ends if a size is changed.
 */
import { booleanAttribute, Component, input } from '@angular/core';

/** The picture of a switch. The button around it takes the tap, changes `checked`, and tells screen readers. */
@Component({
  selector: 'vo-toggle',
  template: `<div class="handle"></div>`,
  styles: `
    :host {
      --width: 3.1875rem;
      --height: 2rem;
      --border-radius: 1rem;
      --border-width: var(--ddpx);
      --border-color: transparent;
      --checked-background: var(--color-primary);
      --unchecked-background: var(--color-line);
      --handle-width: 1.48rem;
      --handle-height: 1.48rem;
      --handle-spacing: 0.26rem;
      --handle-border-radius: 50%;
      --handle-background: var(--color-white);
      --handle-background-checked: var(--handle-background);
      --handle-transition: transform 0.3s, background 0.3s;

      display: inline-flex;
      flex-shrink: 0;
      align-items: center;
      box-sizing: border-box;
      width: var(--width);
      height: var(--height);
      border: var(--border-width) solid var(--border-color);
      border-radius: var(--border-radius);
      background: var(--unchecked-background);
      transition: background 0.3s;
    }
    .handle {
      width: var(--handle-width);
      height: var(--handle-height);
      border-radius: var(--handle-border-radius);
      background: var(--handle-background);
      box-shadow: 0 1px 3px rgb(0 0 0 / 0.2);
      transform: translateX(var(--handle-spacing));
      transition: var(--handle-transition);
    }
    :host(.toggle-checked) {
      background: var(--checked-background);

      .handle {
        background: var(--handle-background-checked);
        transform: translateX(
          calc(var(--width) - 2 * var(--border-width) - var(--handle-width) - var(--handle-spacing))
        );
      }
    }
  `,
  host: { 'aria-hidden': 'true', '[class.toggle-checked]': 'checked()' },
})
export class ToggleComponent {
  /**
   * The bare attribute counts as true, and the text "false" as false.
   */
  readonly checked = input(false, { transform: booleanAttribute });
}
