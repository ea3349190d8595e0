import { fundsError, spendable, type Funds } from '#pages/shared/payment/amount-rules';
import {
  divideInteger,
  fromBaseUnits,
  multiplyByFraction,
  type ExactFraction,
  type Rounding,
} from '#toolkit/exact-numbers';
import { numberFormat } from '#ui-kit/pipes/display-texts';
import type { OrderLimits } from './order-kind';
import type { OrderPayer } from './order-payers';

/** The decimals of limits, received amounts and the operator's fee, for every asset. */
export const ORDER_DECIMALS = 8;

export const quotaUsedText = $localize`:@@orders.quotaUsed:Today's limit is used up`;

/**
 * Why this amount cannot be ordered, as a text for the user. Undefined if it can, or if balance or limits are unknown.
 */
export function orderError(units: bigint, payer: OrderPayer): string | undefined {
  const funds = fundsOf(payer);
  const limits = payer.limits();
  if (!funds || !limits) return undefined;
  const { assetType } = payer.asset;
  const { decimals } = payer.holdings()!;
  const shown = (amount: bigint) => numberFormat(fromBaseUnits(amount, decimals));
  const least = inUnitsOf(decimals, limits.min, 'ceil');
  const most = limits.max === undefined ? undefined : inUnitsOf(decimals, limits.max, 'floor');
  if (most !== undefined && (most <= 0n || most < least)) {
    return quotaUsedText;
  }
  if (units > 0n && (units < least || (most !== undefined && units > most))) {
    return most === undefined
      ? $localize`:@@orders.tooLittle:At least ${shown(least)}:min: ${assetType}:asset:`
      : $localize`:@@orders.outOfRange:From ${shown(least)}:min: to ${shown(most)}:max: ${assetType}:asset:`;
  }
  const problem = fundsError(units, funds);
  if (problem) return problem;
  const covered = coveredBy(funds.balance, limits);
  return units > covered
    ? $localize`:@@orders.holdingTooSmall:Your balance allows at most ${shown(covered)}:max: ${assetType}:asset:`
    : undefined;
}

/**
 * The highest amount that balance, fee and limits allow, even if it is below the minimum. Balance and limits must be
 * known.
 */
export function highestAmount(payer: OrderPayer): bigint {
  const funds = fundsOf(payer)!;
  const limits = payer.limits()!;
  const { decimals } = payer.holdings()!;
  const bounds = [spendable(funds), coveredBy(funds.balance, limits)];
  if (limits.max !== undefined) bounds.push(inUnitsOf(decimals, limits.max, 'floor'));
  return bounds.reduce((least, bound) => (bound < least ? bound : least));
}

/** The amount that the user gets for a payment, in units of 8 decimals, before the operator deducts its fee. */
export const receivedUnits = (units: bigint, decimals: number, ratio: ExactFraction): bigint =>
  multiplyByFraction(
    units * 10n ** BigInt(ORDER_DECIMALS),
    { numerator: ratio.numerator, denominator: ratio.denominator * 10n ** BigInt(decimals) },
    'floor',
  );

function fundsOf({ holdings, asset, symbol, fee }: OrderPayer): Funds | undefined {
  const known = holdings();
  if (!known) return undefined;
  const { balance, mainBalance } = known;
  return { balance, mainBalance, isToken: asset.assetType !== symbol, symbol, fee };
}

/** The highest amount that a balance allows, if the payer has to hold a multiple of it. */
function coveredBy(balance: bigint, { holdingRate }: OrderLimits): bigint {
  if (!holdingRate || holdingRate.numerator === 0n) return balance;
  return divideInteger(balance * holdingRate.denominator, holdingRate.numerator);
}

/** Converts a limit with 8 decimals into the smallest units of an asset. */
const inUnitsOf = (decimals: number, limit: bigint, rounding: Rounding): bigint =>
  divideInteger(limit * 10n ** BigInt(decimals), 10n ** BigInt(ORDER_DECIMALS), rounding);
