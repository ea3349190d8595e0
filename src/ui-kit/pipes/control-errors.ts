import type { AbstractControl, ValidationErrors } from '@angular/forms';
import { defer, distinctUntilChanged, map, type Observable, startWith } from 'rxjs';

/** What to tell the user, now and at every change: nothing about a field that nobody has touched yet. */
export function controlErrors$(control: AbstractControl): Observable<ValidationErrors | null> {
  return defer(() =>
    control.events.pipe(
      startWith(undefined),
      map(() => (control.invalid && (control.dirty || control.touched) ? control.errors : null)),
      distinctUntilChanged(),
    ),
  );
}
