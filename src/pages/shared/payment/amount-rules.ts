import { FormControl, Validators } from '@angular/forms';
import type { DirectiveBase } from '#shell/framework/bases';
import { toBaseUnits } from '#toolkit/exact-numbers';
import { getValueByDecimalsRange } from '#wallet/client/typed-amount';
import type { PaymentFee } from './payment-fees';

/** What an address has for a payment, in smallest units. */
export interface Funds {
  /** Of the asset that is paid, and of the chain's main asset, which pays the fee. */
  readonly balance: bigint;
  readonly mainBalance: bigint;
  readonly isToken: boolean;
  /** The main asset. */
  readonly symbol: string;
  readonly fee: PaymentFee;
}

/** The most that can be paid: the fee of the main asset comes off its balance first. */
export function spendable({ balance, isToken, fee }: Funds): bigint {
  const left = isToken ? balance : balance - fee.units();
  return left > 0n ? left : 0n;
}

/** Why the amount cannot be paid, in words for the user; nothing when it can. */
export function fundsError(amount: bigint, funds: Funds): string | undefined {
  const { balance, mainBalance, isToken, fee } = funds;
  if (amount <= 0n) {
    // "All" of a rest that the fee uses up.
    const isRest = !isToken && balance > 0n && balance <= fee.units();
    return isRest
      ? $localize`:@@payment.belowFee:Less than the fee`
      : $localize`:@@payment.zero:Enter a valid number`;
  }
  if (amount > balance) {
    return $localize`:@@payment.aboveBalance:Transfer quantity cannot be greater than balance`;
  }
  // Tron's energy may come from elsewhere: there the user decides, just before the payment is sent.
  if (isToken) return fee.family !== 'tron' && mainBalance < fee.units() ? feeUncovered(funds) : undefined;
  if (amount <= spendable(funds)) return undefined;
  return fee.family === 'tron' && fee.tronAddressNotActive()
    ? $localize`:@@payment.activationUncovered:The address is not activated, and the TRX balance does not meet the transfer fee`
    : $localize`:@@payment.insufficient:insufficient funds`;
}

/** One text in English; in Chinese, internal chains have a word of their own for it. */
const feeUncovered = ({ symbol, fee }: Funds): string =>
  fee.family === 'internal'
    ? $localize`:@@payment.feeUncovered:${symbol}:symbol: is not enough to cover fees`
    : $localize`:@@payment.gasUncovered:${symbol}:symbol: is not enough to cover fees`;

/**
 * What is left of a typed amount. Chinese keyboards have wide digits and points of their own. In many countries the phone's keys for numbers have a comma and no point: dropped, it
 * would make 15 of "1,5". A pasted "1,000" is a thousand, as the app itself writes it.
 */
export function cleanAmount(typed: string, decimals: number): string {
  const text = typed
    .replaceAll('。', '.')
    .replace(/[，．０-９]/g, (wide) => String.fromCharCode(wide.charCodeAt(0) - WIDE));
  const isGrouped = /^[1-9]\d{0,2}(,\d{3})+(\.|$)/.test(text);
  return getValueByDecimalsRange(text.replaceAll(',', isGrouped ? '' : '.'), decimals);
}

/** How far wide signs stand from plain ones. */
const WIDE = '０'.charCodeAt(0) - '0'.charCodeAt(0);

/** A field for an amount in whole coins. Whatever is no digit of the asset leaves it at once. */
export function amountField(
  page: DirectiveBase,
  decimals: () => number,
  /** The page's own check; its text stands beside the field. */
  errorOf: (units: bigint) => string | undefined,
): FormControl<string> {
  const clean = (text: string) => cleanAmount(text, decimals());
  const field = new FormControl('', {
    nonNullable: true,
    validators: [
      Validators.required,
      ({ value }) => {
        const text = clean(value as string);
        const error = text && errorOf(toBaseUnits(text, decimals()));
        return error ? { amount: error } : null;
      },
    ],
  });
  page.takeUntilDestroy(field.valueChanges).subscribe((text) => {
    if (clean(text) !== text) field.setValue(clean(text));
  });
  return field;
}
