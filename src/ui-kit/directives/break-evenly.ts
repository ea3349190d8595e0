import { Directive, effect, ElementRef, inject, input } from '@angular/core';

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
      element.replaceChildren(...characters.flatMap((one) => [one, document.createElement('wbr')]));
    });
  }
}
