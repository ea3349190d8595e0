/*
 * Runs the validators on bare form controls, without a page or a template. The first two tests
 * build a follower with a validator that is bound to another control, then change that other
 * control and read the follower's errors. The last test calls the two plain validators directly,
 * so each row checks both on one value.
 */
import '@angular/compiler';
import { FormControl, Validators } from '@angular/forms';
import { expect, test } from 'vitest';
import type { DirectiveBase } from './bases';
import { FormValidator } from './form-validators';

const validators = new FormValidator({ takeUntilDestroy: (stream: unknown) => stream } as DirectiveBase);

test('a repeated field follows the first one', () => {
  const password = new FormControl('abc');
  const again = new FormControl('abc', validators.equals(password));
  expect(again.errors).toBeNull();
  // Only `password` is set here. Its `valueChanges` makes the follower validate again, so the
  // error appears without any input in `again`.
  password.setValue('abd');
  expect(again.errors).toEqual({ equals: true });
  again.setValue('abd');
  expect(again.valid).toBe(true);
});

test.each([
  ['from a comic', 'correct-horse', false],
  ['it is Correct- Horse!', 'correct-horse', true],
  ['a comic', '', false],
])('the hint %j reveals the password %j: %s', (text, secret, tellsSecret) => {
  const password = new FormControl('', { nonNullable: true, validators: Validators.required });
  const hint = new FormControl(text, validators.hides(password));
  // The hint was first checked while the required password was empty. For 'correct-horse' the
  // second text shrinks to 'itiscorrect-horse!', which contains it. An empty secret would be part
  // of any text, but its `required` error switches the check off.
  password.setValue(secret);
  expect(hint.errors).toEqual(tellsSecret ? { tellsSecret } : null);
});

test.each([
  ['a b', true, false],
  ['a\tb', true, false],
  ['ab', false, false],
  ['  ', true, true],
  ['', false, true],
  [null, false, true],
  [0, false, false],
])('%j has white space: %s; is empty: %s', (value, whitespace, trimRequired) => {
  const control = new FormControl(value);
  expect(validators.whitespace(control)).toEqual(whitespace ? { whitespace } : null);
  expect(validators.trimRequired(control)).toEqual(trimRequired ? { trimRequired } : null);
});
