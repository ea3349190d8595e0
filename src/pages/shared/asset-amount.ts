import { Component, computed, effect, ElementRef, inject, input } from '@angular/core';
import { drawInPieces } from '#ui-kit/directives/break-evenly';
import { amountFixed } from '#ui-kit/pipes/display-texts';

/** What a coin of 8 decimals needs in everyday use. Of more digits, a small phone could not hold a line. */
const LONGEST = 18;

/** What the smallest phone holds in a line of large text. */
const SHORT = 12;

/** What an address has of an asset, every digit of it; dashes while nobody knows. */
@Component({
  selector: 'w-asset-amount',
  template: '',
  host: { class: 'block min-w-0 tabular-nums wrap-anywhere', '[class.text-xs]': 'text().length > LONGEST' },
})
export class AssetAmountComponent {
  /** In smallest units. */
  readonly units = input.required<string | undefined>();
  readonly decimals = input.required<number>();

  protected readonly LONGEST = LONGEST;
  protected readonly text = computed(() => {
    const units = this.units();
    if (units === undefined) return '------';
    return amountFixed(units, this.decimals(), { removeZero: true, useGrouping: true });
  });

  constructor() {
    const { nativeElement } = inject<ElementRef<HTMLElement>>(ElementRef);
    // A long amount is broken between its groups of digits.
    effect(() => {
      const text = this.text();
      drawInPieces(nativeElement, text.length > SHORT ? text.match(/[^,.]+,?|\..+/g)! : [text]);
    });
  }
}
