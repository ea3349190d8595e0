import { Directive, effect, ElementRef, inject, input } from '@angular/core';

/** Letters that stay together at the end: older engines balance no lines, and would leave one alone. */
const END = 4;

/**
 * Shows an address, a key or a digest in lines of one length: `<p [voBreakEvenly]="address"></p>`. Safari balances lines
 * only where it is told that they may break.
 */
@Directive({ selector: '[voBreakEvenly]', host: { class: 'break-evenly' } })
export class BreakEvenlyDirective {
  readonly voBreakEvenly = input.required<string>();

  constructor() {
    const element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
    effect(() => {
      const characters = [...this.voBreakEvenly()];
      const breaks = characters.length - END;
      element.replaceChildren(
        ...characters.flatMap((one, place) => (place < breaks ? [one, document.createElement('wbr')] : one)),
      );
    });
  }
}
