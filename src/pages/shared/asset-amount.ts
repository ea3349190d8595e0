import { Component, computed, effect, ElementRef, inject, input } from '@angular/core';
import { drawInPieces } from '#ui-kit/directives/break-evenly';
import { amountFixed } from '#ui-kit/pipes/display-texts';

/** Longer amounts would not fit a small phone's line, so they are drawn smaller. */
const LONGEST = 18;

/** Longer amounts would not fit the smallest phone's line in large text, so they may break between groups of digits. */
const SHORT = 12;

/** The balance of an asset, cut to 8 decimals; dashes while it is unknown. */
@Component({
  selector: 'w-asset-amount',
  template: '',
  host: { class: 'block min-w-0 tabular-nums wrap-anywhere', '[class.text-xs]': 'text().length > LONGEST' },
})
export class AssetAmountComponent {
  /** The balance in smallest units. */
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
    effect(() => {
      const text = this.text();
      drawInPieces(nativeElement, text.length > SHORT ? text.match(/[^,.]+,?|\..+/g)! : [text]);
    });
  }
}
