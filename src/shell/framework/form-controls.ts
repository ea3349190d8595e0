import type { AbstractControl } from '@angular/forms';

/** Tells a form control by what it can do: the first page works without the library of forms, which is large. */
export const isControl = (value: unknown): value is AbstractControl =>
  typeof value === 'object' && value !== null && 'setErrors' in value && 'events' in value;
