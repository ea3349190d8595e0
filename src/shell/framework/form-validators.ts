import type { AbstractControl, ValidationErrors, ValidatorFn } from '@angular/forms';
import type { DirectiveBase } from './bases';

/** The validators that forms share; made by the page whose form they check. */
export class FormValidator {
  constructor(private readonly page: DirectiveBase) {}

  /** For a field that repeats another one: it is checked again whenever the other changes. */
  equals(leader: AbstractControl): ValidatorFn {
    const followers = new Set<AbstractControl>();
    this.page.takeUntilDestroy(leader.valueChanges).subscribe(() => {
      for (const follower of followers) follower.updateValueAndValidity();
    });
    return (follower) => {
      followers.add(follower);
      return errorIf(follower.value !== leader.value, 'equals');
    };
  }

  readonly whitespace: ValidatorFn = ({ value }) =>
    errorIf(typeof value === 'string' && /\s/.test(value), 'whitespace');

  readonly trimRequired: ValidatorFn = ({ value }) =>
    errorIf(value == null || (typeof value === 'string' && value.trim() === ''), 'trimRequired');
}

const errorIf = (isWrong: boolean, key: string): ValidationErrors | null =>
  isWrong ? { [key]: true } : null;
