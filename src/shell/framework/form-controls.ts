import type { AbstractControl } from '@angular/forms';

/** Recognises a form control by its members. `instanceof` would load the large forms library with the first page. */
export const isControl = (value: unknown): value is AbstractControl =>
  typeof value === 'object' && value !== null && 'setErrors' in value && 'events' in value;
