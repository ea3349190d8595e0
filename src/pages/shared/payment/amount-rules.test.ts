/*
 * Checks the limits on a payment, the amount behind "All", and the correction of typed text. The
 * table gives `fundsError` amounts on both sides of each limit, with variants of two base cases: a
 * main asset and a token. `$localize` has to be loaded before these calls, because the error texts
 * are built with it.
 */
import '@angular/compiler';
import '@angular/localize/init';
import { signal } from '@angular/core';
import { expect, test } from 'vitest';
import type { DirectiveBase } from '#shell/framework/bases';
import { amountField, fundsError, spendable } from './amount-rules';
import type { PaymentFee } from './payment-fees';

/**
 * Holds just the members that the rules read, hence the cast. The bandwidth is fixed at 3, apart
 * from `units`, so that a test can tell which of the two was used.
 */
const feeOf = (family: PaymentFee['family'], units: bigint, notActive = false) =>
  ({
    family,
    units: signal(units),
    bandwidth: signal(3n),
    tronAddressNotActive: signal(notActive),
  }) as unknown as PaymentFee;

/**
 * With a fee of 10, the main asset can pay 100 - 10 = 90. The token can pay its full 500, as its
 * fee comes out of `mainBalance`.
 */
const main = { balance: 100n, mainBalance: 100n, isToken: false, symbol: 'ETH', fee: feeOf('speeds', 10n) };
const token = { ...main, balance: 500n, isToken: true };
/**
 * For a token on Tron only the bandwidth must be covered: a main balance of 3 is enough and 2 is
 * not, although `units` is 10.
 */
const [tron, newReceiver] = [feeOf('tron', 10n), feeOf('tron', 10n, true)];

test.each([
  ['nothing', 0n, main, 'Enter a valid number'],
  ['the whole balance, which is below the fee', 0n, { ...main, balance: 3n }, 'Nothing left after the fee'],
  ['all that the fee leaves', 90n, main, undefined],
  ['more than the fee leaves', 91n, main, 'insufficient funds'],
  ['more than the balance', 101n, main, 'Transfer quantity cannot be greater than balance'],
  ['more than an activation leaves', 91n, { ...main, fee: newReceiver }, /TRX balance does not meet/],
  ['the whole balance of a token', 500n, token, undefined],
  [
    'a token without the coins for its fee',
    1n,
    { ...token, mainBalance: 9n },
    'ETH is not enough to cover fees',
  ],
  [
    'a Tron token, whose energy may be paid in other ways',
    1n,
    { ...token, mainBalance: 3n, fee: tron },
    undefined,
  ],
  [
    'a Tron token without the coins for its bandwidth',
    1n,
    { ...token, mainBalance: 2n, fee: tron },
    'ETH is not enough to cover fees',
  ],
])('paying %s', (_, amount, funds, problem) => {
  // `toMatch` needs a string, so rows without a problem have their own check.
  if (problem === undefined) expect(fundsError(amount, funds)).toBeUndefined();
  else expect(fundsError(amount, funds)).toMatch(problem);
});

test('"All" leaves enough for the fee, and is never negative', () => {
  // In the last case, 3 - 10 is negative and becomes 0.
  expect([main, token, { ...main, balance: 3n }].map(spendable)).toEqual([90n, 500n, 0n]);
});

test('a typed comma becomes a point, because some keyboards have no point', () => {
  // Passes the observable through, so the subscription in `amountField` works without a real page.
  const page = { takeUntilDestroy: (source: unknown) => source } as DirectiveBase;
  const field = amountField(
    page,
    () => 2,
    () => undefined,
  );
  // Goes key by key, as a user would: "1," is corrected to "1." before the 5 arrives. The
  // correction sets the value again, and stops there because "1." is already clean.
  for (const key of '1,5') field.setValue(field.value + key);
  expect(field.value).toBe('1.5');
});
