import { Component, computed, input } from '@angular/core';
import { amountFixed } from '#ui-kit/pipes/display-texts';

/** What a coin of 8 decimals needs in everyday use. Of more digits, a small phone could not hold a line. */
const LONGEST = 18;

/** What an address has of an asset, every digit of it; dashes while nobody knows. */
@Component({
  selector: 'w-asset-amount',
  template: '{{ groups() }}',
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
  /** A long amount is broken between its groups of digits. */
  protected readonly groups = computed(() => this.text().replace(/,|(?=\.)/g, '$&\u200B'));
}
