import type { AbstractControl, ValidationErrors, ValidatorFn } from '@angular/forms';
import type { DirectiveBase } from './bases';

/** The validators that forms share; made by the page whose form they check. */
export class FormValidator {
  constructor(private readonly page: DirectiveBase) {}

  /** For a field that repeats another one. */
  equals(leader: AbstractControl): ValidatorFn {
    return this.following(leader, ({ value }) => errorIf(value !== leader.value, 'equals'));
  }

  /** For a text that strangers may read: the secret of another field must not stand in it. */
  hides(secret: AbstractControl<string>): ValidatorFn {
    return this.following(secret, ({ value }) => {
      return errorIf(!secret.errors && tellsSecret(value as string, secret.value), 'tellsSecret');
    });
  }

  /** A check that is made again whenever the other field changes, too. */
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

/** Whether the secret stands in the text, in whatever letters and with whatever spaces. */
export const tellsSecret = (text: string, secret: string): boolean =>
  lettersOf(text).includes(lettersOf(secret));

const lettersOf = (text: string): string => text.replace(/\s/g, '').toLowerCase();

const errorIf = (isWrong: boolean, key: string): ValidationErrors | null =>
  isWrong ? { [key]: true } : null;
