import { FormControl, Validators } from '@angular/forms';
import type { DirectiveBase } from '#shell/framework/bases';
import { toBaseUnits } from '#toolkit/exact-numbers';
import type { Rewrite } from '#ui-kit/forms/rewrite';
import { cleanAmount, rewriteAmount } from './amount-typing';
import type { PaymentFee } from './payment-fees';

/** The balances of an address for a payment, in smallest units. */
export interface Funds {
  /** The balance of the asset that is paid. */
  readonly balance: bigint;
  /** The balance of the chain's main asset, which pays the fee. */
  readonly mainBalance: bigint;
  readonly isToken: boolean;
  /** The main asset's symbol. */
  readonly symbol: string;
  readonly fee: PaymentFee;
}

/** The highest amount that the paid asset's balance allows. If that is the main asset, it must also cover the fee. */
export function spendable({ balance, isToken, fee }: Funds): bigint {
  const left = isToken ? balance : balance - fee.units();
  return left > 0n ? left : 0n;
}

/** Why the amount cannot be paid, as a text for the user. Returns undefined if it can. */
export function fundsError(amount: bigint, funds: Funds): string | undefined {
  const { balance, mainBalance, isToken, fee } = funds;
  if (amount <= 0n) {
    // "All" gives 0 if the fee uses up the whole balance.
    const isRest = !isToken && balance > 0n && balance <= fee.units();
    return isRest
      ? $localize`:@@payment.belowFee:Nothing left after the fee`
      : $localize`:@@payment.zero:Enter a valid number`;
  }
  if (amount > balance) {
    return $localize`:@@payment.aboveBalance:Transfer quantity cannot be greater than balance`;
  }
  // On Tron, the energy may be paid in other ways: the user decides just before the payment is signed.
  const needed = fee.family === 'tron' ? fee.bandwidth() : fee.units();
  if (isToken) return mainBalance < needed ? feeUncovered(funds) : undefined;
  if (amount <= spendable(funds)) return undefined;
  return fee.family === 'tron' && fee.tronAddressNotActive()
    ? $localize`:@@payment.activationUncovered:The address is not activated, and the TRX balance does not meet the transfer fee`
    : $localize`:@@payment.insufficient:insufficient funds`;
}

/** The texts differ only in Chinese, where internal chains have another word for the fee. */
const feeUncovered = ({ symbol, fee }: Funds): string =>
  fee.family === 'internal'
    ? $localize`:@@payment.feeUncovered:${symbol}:symbol: is not enough to cover fees`
    : $localize`:@@payment.gasUncovered:${symbol}:symbol: is not enough to cover fees`;

/** The control of a field for an amount in whole coins. `rewrite` corrects the text while the user types. */
export type AmountControl = FormControl<string> & { readonly rewrite: Rewrite };

export function amountField(
  page: DirectiveBase,
  decimals: () => number,
  /** The page's own check. Its text is shown beside the field. */
  errorOf: (units: bigint) => string | undefined,
): AmountControl {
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
  return Object.assign(field, {
    rewrite: (...typed: Parameters<Rewrite>) => rewriteAmount(...typed, decimals()),
  });
}
