import type { AbstractControl, ValidationErrors } from '@angular/forms';
import { defer, distinctUntilChanged, map, type Observable, startWith } from 'rxjs';

/** Whether the errors are those of a text that is still being typed: one is called `unfinished`, and nobody has left the field. */
export const isUnfinished = (control: AbstractControl): boolean =>
  control.untouched && control.hasError('unfinished');

/** The errors to show, now and after every change. A field that nobody has touched yet has none. */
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
