import type { AbstractControl, ValidationErrors, ValidatorFn } from '@angular/forms';
import type { DirectiveBase } from './bases';

/** Validators that several forms use. Each page makes them for its own form. */
export class FormValidator {
  constructor(private readonly page: DirectiveBase) {}

  /** The text must equal that of another field. */
  equals(leader: AbstractControl): ValidatorFn {
    return this.following(leader, ({ value }) => errorIf(value !== leader.value, 'equals'));
  }

  /** The text must not contain the secret of another field, because strangers may read the text. */
  hides(secret: AbstractControl<string>): ValidatorFn {
    return this.following(secret, ({ value }) => {
      return errorIf(!secret.errors && tellsSecret(value as string, secret.value), 'tellsSecret');
    });
  }

  /** Repeats the check whenever the other field changes. */
  private following(leader: AbstractControl, check: ValidatorFn): ValidatorFn {
    const followers = new Set<AbstractControl>();
    this.page.takeUntilDestroy(leader.valueChanges).subscribe(() => {
      for (const follower of followers) follower.updateValueAndValidity();
    });
    return (follower) => {
      followers.add(follower);
      return check(follower);
    };
  }

  readonly whitespace: ValidatorFn = ({ value }) =>
    errorIf(typeof value === 'string' && /\s/.test(value), 'whitespace');

  readonly trimRequired: ValidatorFn = ({ value }) =>
    errorIf(value == null || (typeof value === 'string' && value.trim() === ''), 'trimRequired');
}

/** Whether the text contains the secret, ignoring case and spaces. */
export const tellsSecret = (text: string, secret: string): boolean =>
  lettersOf(text).includes(lettersOf(secret));

const lettersOf = (text: string): string => text.replace(/\s/g, '').toLowerCase();

const errorIf = (isWrong: boolean, key: string): ValidationErrors | null =>
  isWrong ? { [key]: true } : null;
