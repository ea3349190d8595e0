import type { AbstractControl, ValidationErrors } from '@angular/forms';
import { defer, distinctUntilChanged, map, type Observable, startWith } from 'rxjs';

/**
 * Whether the control's errors are still hidden, because the user may not have finished typing: one of them is
 * `unfinished`, and the user has not left the field.
 */
export const isUnfinished = (control: AbstractControl): boolean =>
  control.untouched && control.hasError('unfinished');

/** Emits the errors to show, now and when they change. There are none while the control is pristine and untouched. */
export function controlErrors$(control: AbstractControl): Observable<ValidationErrors | null> {
  return defer(() =>
    control.events.pipe(
      startWith(undefined),
      map(() => {
        const isShown = control.invalid && (control.dirty || control.touched) && !isUnfinished(control);
        return isShown ? control.errors : null;
      }),
      distinctUntilChanged(),
    ),
  );
}
