/// <reference types="@angular/localize" />
import {
  ChangeDetectorRef,
  inject,
  LOCALE_ID,
  type OnDestroy,
  Pipe,
  type PipeTransform,
} from '@angular/core';
import { AbstractControl, type FormControl, type ValidationErrors } from '@angular/forms';
import { distinctUntilChanged, filter, map, type Observable, startWith, type Subscription } from 'rxjs';
import { WithdrawRecordState } from '#chains/vocabulary/payment-types';
import { amountControl } from './amount-control';
import { controlErrors$, isUnfinished } from './control-errors';
import * as texts from './display-texts';

export { VOREL_SWAP_COIN_NAME } from '#chains/vocabulary/payment-types';

// Numbers, addresses and dates. Code calls the functions of `display-texts.ts`.

@Pipe({ name: 'amountFixed' })
export class AmountFixedPipe implements PipeTransform {
  transform(
    amount: texts.NumberLike,
    decimals?: texts.NumberLike,
    options?: texts.AmountFixedOptions,
  ): string;
  /**
   * A control gives a second, linked control in whole units: with 8 decimals and `removeZero`, a
   * source of "150000000" shows as "1.5", and typing "2.5" writes "250000000" back.
   */
  transform(
    amount: AbstractControl<texts.NumberLike>,
    decimals?: texts.NumberLike,
    options?: texts.AmountFixedOptions,
  ): FormControl<string>;
  transform(
    amount: texts.NumberLike | AbstractControl<texts.NumberLike>,
    decimals?: texts.NumberLike,
    options?: texts.AmountFixedOptions,
  ): string | FormControl<string> {
    // Null and undefined are no controls, so they take the text branch and count as 0.
    return amount instanceof AbstractControl
      ? amountControl(amount, decimals, options)
      : texts.amountFixed(amount, decimals, options);
  }
}

@Pipe({ name: 'formatNumber' })
export class FormatNumberPipe implements PipeTransform {
  /**
   * The function itself serves as the method. That works because it does not use `this`, and its
   * parameters and defaults hold for templates too.
   */
  readonly transform = texts.formatNumber;
}

@Pipe({ name: 'toZUSK' })
export class ToZUSKPipe implements PipeTransform {
  /**
   * A pure pipe runs again only when an argument is a different value or object, so a pool changed
   * in place leaves the old text standing.
   */
  readonly transform = texts.toZUSK;
}

@Pipe({ name: 'addressHidden' })
export class AddressHiddenPipe implements PipeTransform {
  readonly transform = texts.addressHidden;
}

@Pipe({ name: 'numberFormat' })
export class NumberFormatPipe implements PipeTransform {
  private readonly locale = inject(LOCALE_ID);

  transform(value: texts.NumberLike, options?: Intl.NumberFormatOptions, locale = this.locale): string {
    return texts.numberFormat(value, options, locale);
  }
}

@Pipe({ name: 'dayFormat' })
export class DayFormatPipe implements PipeTransform {
  private readonly locale = inject(LOCALE_ID);

  /**
   * Without a value this shows the time of the call; being pure, the pipe does not follow the
   * clock afterwards.
   */
  transform(value?: Date | number | string | null, pattern?: string, locale = this.locale): string {
    return texts.dayFormat(value, pattern, locale);
  }
}

@Pipe({ name: 'withdrawType' })
export class WithdrawTypePipe implements PipeTransform {
  transform(state: WithdrawRecordState): string {
    switch (state) {
      case WithdrawRecordState.REVIEW:
        return $localize`:@@withdraw.review:Review`;
      case WithdrawRecordState.DONE:
        return $localize`:@@withdraw.done:Done`;
      case WithdrawRecordState.FAIL:
        return $localize`:@@withdraw.fail:Fail`;
      // A state without a text of its own shows as nothing.
      default:
        return '';
    }
  }
}

// Form controls

/** The errors to show under a field, or null. */
@Pipe({ name: 'errors', pure: false })
export class ErrorsPipe implements PipeTransform, OnDestroy {
  private readonly view = inject(ChangeDetectorRef);
  private control?: AbstractControl;
  private errors: ValidationErrors | null = null;
  private subscription?: Subscription;

  transform(control: AbstractControl): ValidationErrors | null {
    // An impure pipe runs in every change detection, so it subscribes only when it is given
    // another control. The old subscription ends first, or errors of the former control could
    // overwrite those of the new one.
    if (control !== this.control) {
      this.control = control;
      this.subscription?.unsubscribe();
      this.subscription = controlErrors$(control).subscribe((errors) => {
        this.errors = errors;
        // Errors can change without any input of the view changing; an `OnPush` view would not be
        // checked again without this mark.
        this.view.markForCheck();
      });
    }
    return this.errors;
  }

  ngOnDestroy(): void {
    // The control may outlive the view and would otherwise keep calling into it.
    this.subscription?.unsubscribe();
  }
}

/**
 * Whether the control has one of the named errors, or any if none is named: `control | isInvalid: 'min' | async`.
 * Errors that `isUnfinished` hides do not count.
 */
@Pipe({ name: 'isInvalid' })
export class IsInvalidPipe implements PipeTransform {
  transform(control: AbstractControl, ...keys: string[]): Observable<boolean> {
    // `events` also reports touching, so leaving a field is noticed without a new value. While an
    // async validator runs, the previous answer stands. `startWith` comes after the filter, so the
    // first answer arrives at once even then.
    return control.events.pipe(
      filter(() => !control.pending),
      startWith(undefined),
      map(() => {
        const errors = isUnfinished(control) ? null : control.errors;
        // The presence of a key counts, not its value: `{unfinished: false}` has the error
        // `unfinished`.
        return errors !== null && (keys.length === 0 || keys.some((key) => key in errors));
      }),
      distinctUntilChanged(),
    );
  }
}

// Values of templates

type ClassTokens = string | Iterable<unknown> | Readonly<Record<string, unknown>> | null | undefined;

/** Style classes from a text, a list or a record of flags; each may be replaced by what the mapping has for it. */
@Pipe({ name: 'class' })
export class ClassPipe implements PipeTransform {
  transform(value: ClassTokens, mapping: Readonly<Record<string, string>> = {}): string {
    // The set drops duplicates before the mapping applies, so two classes that map to the same
    // text both appear.
    const tokens = new Set(tokensOf(value).flatMap((token) => token.split(/\s+/).filter(Boolean)));
    // `Object.hasOwn` keeps a class such as "constructor" from finding an inherited member of the
    // mapping.
    return Array.from(tokens, (token) => `${Object.hasOwn(mapping, token) ? mapping[token] : token} `).join(
      '',
    );
  }
}

function tokensOf(value: ClassTokens): string[] {
  if (!value) return [];
  if (typeof value === 'string') return [value];
  // Lists are tested before records, because the entries of `['center']` would give the class "0".
  if (Symbol.iterator in value)
    return [...(value as Iterable<unknown>)].filter((token) => typeof token === 'string');
  return Object.entries(value).flatMap(([token, on]) => (on ? token : []));
}

/** Renames: `[1, 2] | dest: ['x', 'y']` is `{x: 1, y: 2}`, `{a: 1} | dest: {a: 'x'}` is `{x: 1}`. */
@Pipe({ name: 'dest' })
export class DestPipe implements PipeTransform {
  transform(value: unknown, format: readonly string[] | Readonly<Record<string, string>>): unknown {
    if (typeof format !== 'object' || format === null) throw new TypeError('Invalid dest-format');
    // Values that are no objects pass unchanged, but only after the format itself has been
    // checked.
    if (typeof value !== 'object' || value === null) return value;
    if (Array.isArray(format) && !Array.isArray(value)) throw new TypeError('origin is no an array-object');
    if (!Array.isArray(format) && Array.isArray(value)) throw new TypeError('origin shoule be record-object');
    const members = value as Record<string, unknown>;
    // The entries of a list have its indexes as keys, so one expression serves both forms: `['x',
    // 'y']` gives "0" → x and "1" → y. Members that the format does not name are left out, and a
    // named one that is missing becomes undefined.
    return Object.fromEntries(Object.entries(format).map(([key, name]) => [name, members[key]]));
  }
}

/** The first element of a list, or the first entry of a record. */
@Pipe({ name: 'first' })
export class FirstPipe implements PipeTransform {
  transform(value: unknown): unknown {
    if (typeof value !== 'object' || value === null) return value;
    // Destructuring takes one element and stops; an empty list or record gives undefined. A
    // record's integer-like keys come first, whatever the order of writing.
    const [first] = Symbol.iterator in value ? (value as Iterable<unknown>) : Object.entries(value);
    return first;
  }
}

/** All pipes of this file, for the imports of a component. */
export const PIPES = [
  AmountFixedPipe,
  FormatNumberPipe,
  ToZUSKPipe,
  AddressHiddenPipe,
  NumberFormatPipe,
  DayFormatPipe,
  WithdrawTypePipe,
  ErrorsPipe,
  IsInvalidPipe,
  ClassPipe,
  DestPipe,
  FirstPipe,
] as const;
