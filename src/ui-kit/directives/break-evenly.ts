import { Directive, effect, ElementRef, inject, input } from '@angular/core';

/** How many last letters stay together: older engines do not balance lines, and could leave one letter on the last. */
const END = 4;

/**
 * Shows an address, a key or a digest in lines of similar length: `<p [voBreakEvenly]="address"></p>`. Safari only
 * balances lines whose possible breaks are marked. Screen readers spell the text out.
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
      // Screen readers pause at the dots of a shortened address.
      drawInPieces(nativeElement, pieces, text.match(/\.+|./gu)?.join(' '));
    });
  }
}

/**
 * Draws a text whose lines may break between its pieces. Screen readers would read each piece as a separate text, so
 * they get the whole text, which is invisible and cannot be copied.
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
