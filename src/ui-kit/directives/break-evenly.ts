import { Directive, effect, ElementRef, inject, input } from '@angular/core';

/** Letters that stay together at the end: older engines balance no lines, and would leave one alone. */
const END = 4;

/**
 * Shows an address, a key or a digest in lines of one length: `<p [voBreakEvenly]="address"></p>`. Safari balances lines
 * only where it is told that they may break. A screen reader spells it.
 */
@Directive({ selector: '[voBreakEvenly]', host: { class: 'break-evenly' } })
export class BreakEvenlyDirective {
  readonly voBreakEvenly = input.required<string>();

  constructor() {
    const { nativeElement } = inject<ElementRef<HTMLElement>>(ElementRef);
    effect(() => {
      const text = this.voBreakEvenly();
      const letters = [...text];
      const pieces = [...letters.slice(0, -END), letters.slice(-END).join('')];
      // The dots of a shortened one are a pause.
      drawInPieces(nativeElement, pieces, text.match(/\.+|./gu)?.join(' '));
    });
  }
}

/**
 * Draws a text whose lines may break between its pieces. To a screen reader, each piece would be a text of its own: it gets
 * the whole one, which nobody sees or copies.
 */
export function drawInPieces(
  element: HTMLElement,
  pieces: readonly string[],
  spoken = pieces.join(''),
): void {
  if (pieces.length === 1) {
    delete element.dataset['spoken'];
    element.textContent = pieces[0]!;
    return;
  }
  const drawn = document.createElement('span');
  drawn.ariaHidden = 'true';
  for (const piece of pieces) drawn.append(piece, document.createElement('wbr'));
  element.replaceChildren(drawn);
  element.dataset['spoken'] = spoken;
}
