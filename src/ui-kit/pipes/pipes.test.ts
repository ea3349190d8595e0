/*
 * Calls the pipes' `transform` and `controlErrors$` directly, without rendering a template. The
 * form tests collect what a control or stream emits in an array, so the number and order of
 * emissions are checked, not just the last value. The remaining tests compare results for plain
 * values, with duplicate, empty and mismatched input among them.
 */
import '@angular/compiler';
import { FormControl, Validators } from '@angular/forms';
import { describe, expect, it } from 'vitest';
import { controlErrors$ } from './control-errors';
import { AmountFixedPipe, ClassPipe, DestPipe, FirstPipe, IsInvalidPipe } from './pipes';

describe('a form control in whole units', () => {
  const pipe = new AmountFixedPipe();
  const make = (value: string) => {
    const source = new FormControl(value);
    return { source, typed: pipe.transform(source, 8, { removeZero: true }) };
  };

  it('follows the base units, and writes them back as the user types', () => {
    const { source, typed } = make('150000000');
    const written: unknown[] = [];
    source.valueChanges.subscribe((value) => written.push(value));
    expect(typed.value).toBe('1.5');
    // Each typed text reaches the source at once in base units: 2 × 10^8, then 2.5 × 10^8. The
    // typed control keeps "2.50" as it stands; rewriting it to "2.5" would disturb the typing.
    typed.setValue('2.');
    typed.setValue('2.50');
    expect(typed.value).toBe('2.50');
    expect(written).toEqual(['200000000', '250000000']);
    source.setValue('1');
    expect(typed.value).toBe('0.00000001');
  });

  it('marks its source as touched and changed, and is created only once for the same options', () => {
    const { source, typed } = make('1');
    typed.markAsDirty();
    typed.markAsTouched();
    expect([source.dirty, source.touched]).toEqual([true, true]);
    // These options are a new object with equal content, so the match cannot go by identity.
    expect(pipe.transform(source, 8, { removeZero: true })).toBe(typed);
    expect(pipe.transform(source, 6)).not.toBe(typed);
  });
});

it('shows no errors before the user has been in the field', () => {
  const control = new FormControl('', Validators.required);
  const shown: unknown[] = [];
  controlErrors$(control).subscribe((errors) => shown.push(errors));
  // Revalidating gives null again and adds no entry, so four steps leave three values.
  control.updateValueAndValidity();
  control.markAsTouched();
  control.setValue('x');
  expect(shown).toEqual([null, { required: true }, null]);
});

it('hides the errors of an unfinished text until the user leaves the field', () => {
  const unfinished = { phrase: 'wrong', unfinished: true };
  const wrong = { phrase: 'wrong', unfinished: false };
  const control = new FormControl('', ({ value }) => (value === 'all of it' ? wrong : unfinished));
  const shown: unknown[] = [];
  controlErrors$(control).subscribe((errors) => shown.push(errors));
  new IsInvalidPipe().transform(control, 'phrase').subscribe((invalid) => shown.push(invalid));
  control.markAsDirty();
  control.setValue('a part');
  expect(shown).toEqual([null, false]);
  // The validator finds an error in every text, so null and false mean hidden here, not valid. The
  // last error is not unfinished and shows although the control is untouched by then.
  // `controlErrors$` was subscribed first, so its value comes first in each pair.
  control.markAsTouched();
  control.markAsUntouched();
  control.setValue('all of it');
  expect(shown.slice(2)).toEqual([unfinished, true, null, false, wrong, true]);
});

it('isInvalid keeps the error keys of each use apart', () => {
  const control = new FormControl('', [Validators.required, Validators.minLength(3)]);
  const pipe = new IsInvalidPipe();
  const seen: Record<string, boolean[]> = { any: [], required: [], minlength: [] };
  pipe.transform(control).subscribe((invalid) => seen['any'].push(invalid));
  pipe.transform(control, 'required').subscribe((invalid) => seen['required'].push(invalid));
  pipe.transform(control, 'minlength').subscribe((invalid) => seen['minlength'].push(invalid));
  // `minLength` accepts the empty text, so its list starts with false. "ab" swaps one error for
  // the other, and the list for any error stays at true without a second entry.
  control.setValue('ab');
  control.setValue('abc');
  expect(seen).toEqual({ any: [true, false], required: [true, false], minlength: [false, true, false] });
});

// Each class in the result is followed by a space, the last one too.
it.each([
  ['a b a', {}, 'a b '],
  ['a b', { a: 'x' }, 'x b '],
  [['center', false, ''], { center: 'text-center' }, 'text-center '],
  [{ a: true, b: false, c: 1 }, {}, 'a c '],
  [new Set(['a\tb']), {}, 'a b '],
  [undefined, {}, ''],
])('class of %j with %j', (value, mapping, text) => {
  expect(new ClassPipe().transform(value, mapping)).toBe(text);
});

it('`dest` renames members, and `first` returns the first member', () => {
  const dest = new DestPipe();
  expect(dest.transform(['p', 'q'], ['x', 'y'])).toEqual({ x: 'p', y: 'q' });
  expect(dest.transform({ a: 1, b: 2 }, { a: 'x' })).toEqual({ x: 1 });
  expect(dest.transform('text', ['x'])).toBe('text');
  expect(() => dest.transform({}, ['x'])).toThrow('origin is no an array-object');
  expect(() => dest.transform([], { a: 'x' })).toThrow('origin shoule be record-object');
  const first = new FirstPipe();
  expect([first.transform([]), first.transform({ x: 1, y: 2 }), first.transform(5)]).toEqual([
    undefined,
    ['x', 1],
    5,
  ]);
});
