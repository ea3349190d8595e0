import type { AbstractControl, ValidationErrors } from '@angular/forms';
import { defer, distinctUntilChanged, map, type Observable, startWith } from 'rxjs';

/** The errors to show, now and after every change. A field that nobody has touched yet has none. */
export function controlErrors$(control: AbstractControl): Observable<ValidationErrors | null> {
  return defer(() =>
    control.events.pipe(
      startWith(undefined),
      map(() => (control.invalid && (control.dirty || control.touched) ? control.errors : null)),
      distinctUntilChanged(),
    ),
  );
}
