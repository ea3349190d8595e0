import {
  type AbstractControl,
  FormControl,
  PristineChangeEvent,
  TouchedChangeEvent,
  ValueChangeEvent,
} from '@angular/forms';
import { amountFixed, type AmountFixedOptions, amountInBaseUnits, type NumberLike } from './display-texts';

const controls = new WeakMap<AbstractControl, Map<string, FormControl<string>>>();

/** Returns the control in whole units, in which the user types, for a control in base units. */
export function amountControl(
  source: AbstractControl<NumberLike>,
  decimals: NumberLike = 0,
  { forceDecimals = false, removeZero = false }: AmountFixedOptions = {},
): FormControl<string> {
  const key = [decimals, forceDecimals, removeZero].join();
  const known = controls.get(source)?.get(key);
  if (known) return known;

  const read = () => amountFixed(source.value, decimals, { forceDecimals, removeZero });
  const control = new FormControl(read(), { nonNullable: true });
  let typing = false; // typed text stays as it is: "1." must not become "1.00" while the user types
  source.valueChanges.subscribe(() => typing || control.setValue(read(), { emitEvent: false }));
  control.events.subscribe((event) => {
    if (event instanceof ValueChangeEvent) {
      typing = true;
      source.setValue(amountInBaseUnits(control.value, decimals));
      typing = false;
    } else if (event instanceof TouchedChangeEvent && event.touched) source.markAsTouched();
    else if (event instanceof PristineChangeEvent && !event.pristine) source.markAsDirty();
  });
  controls.set(source, (controls.get(source) ?? new Map<string, FormControl<string>>()).set(key, control));
  return control;
}
