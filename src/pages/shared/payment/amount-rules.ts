import { FormControl, Validators } from '@angular/forms';
import type { DirectiveBase } from '#shell/framework/bases';
import { toBaseUnits } from '#toolkit/exact-numbers';
import { getValueByDecimalsRange } from '#wallet/client/typed-amount';
import type { PaymentFee } from './payment-fees';

/** The balances of an address for a payment, in smallest units. */
export interface Funds {
  /** Of the asset that is paid, and of the chain's main asset, which pays the fee. */
  readonly balance: bigint;
  readonly mainBalance: bigint;
  readonly isToken: boolean;
  /** The main asset's symbol. */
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
    // "All" was chosen, but the fee uses up the whole balance.
    const isRest = !isToken && balance > 0n && balance <= fee.units();
    return isRest
      ? $localize`:@@payment.belowFee:Less than the fee`
      : $localize`:@@payment.zero:Enter a valid number`;
  }
  if (amount > balance) {
    return $localize`:@@payment.aboveBalance:Transfer quantity cannot be greater than balance`;
  }
  // On Tron, the energy may be paid in other ways: the user decides just before the payment is sent.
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
 * What is left of a typed amount. Chinese and Arabic keyboards have digits and points of their own. In many countries the
 * phone's keys for numbers have a comma and no point: dropped, it would make 15 of "1,5". Digits in groups can only be
 * pasted: "1.000,00" and "1 000" are a thousand, and so is "1,000", unless the device writes one so.
 */
export function cleanAmount(typed: string, decimals: number, hasDecimalComma = writesCommas): string {
  const text = typed
    .trim()
    .replace(/[٠-٩۰-۹０-９]/g, (digit) => String(digit.charCodeAt(0) % 16)) // each row of digits begins at a sixteenth
    .replace(/[。．٫]/g, '.')
    .replace(/[，،]/g, ',')
    .replace(/(\d)[\s'’٬](?=\d{3}(?!\d))/g, '$1');
  const isOneComma = /^\d+,\d+(?!\d|[.,]\d)/.test(text);
  const group = hasDecimalComma && isOneComma ? undefined : GROUPED.exec(text)?.groups;
  const plain = group ? text.replaceAll(group['comma'] ? ',' : '.', '') : text;
  return getValueByDecimalsRange(plain.replaceAll(',', '.'), decimals);
}

/** Whether other apps on the device write numbers so. */
const writesCommas = new Intl.NumberFormat().format(0.5).includes(',');

/** "1,000" and "1,000.5"; with points only where a comma follows, since "1.000" is one. */
const GROUPED = /^[1-9]\d{0,2}(?:(?<comma>,)\d{3}(?:,\d{3})*(?!\d|,\d)|(?:\.\d{3})+,\d)/;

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
