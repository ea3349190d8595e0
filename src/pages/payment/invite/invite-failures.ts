/*
 * Chooses the text to show when a request of the invite programme fails, for binding a code as
 * well as for withdrawing rewards. The operator's known codes have their own texts, and everything
 * else gets the app's general failure text.
 */
import { ErrorCode } from '#chains/vocabulary/payment-types';
import { failureText } from '#pages/shared/failures';
import { FetchError } from '#shell/framework/fetch-service';

export const ownCodeText = $localize`:@@invite.ownCode:Cannot use your own invitation code.`;
/**
 * Shared by the operator's refusal below and by the binding service, which finds out in other ways
 * that a code is bound.
 */
export const boundText = $localize`:@@invite.bound:Your account is bound with an invite Code.`;

/** Texts for the operator's refusals, by their codes. */
const REFUSALS: Readonly<Record<number, string>> = {
  [ErrorCode.INVITE_CODE_ERROR.code]:
    $localize`:@@invite.wrongCode:There is no such invite code. Please check it.`,
  [ErrorCode.INVITE_CODE_ALREADY_BINDED.code]: boundText,
  [ErrorCode.CAN_NOT_INVITE_YOURSELF.code]:
    $localize`:@@invite.circle:You cannot use your own invite code, nor the code of anyone you have invited.`,
  [ErrorCode.WITHDRAW_TIMES_BE_NOT_ENOUGH.code]:
    $localize`:@@invite.noMoreToday:No more withdrawals are possible today.`,
  [ErrorCode.WITHDRAW_LIMIT_BE_NOT_ENOUGH.code]:
    $localize`:@@invite.lessThere:That much is no longer available. Please enter a lower amount.`,
  [ErrorCode.EACH_WITHDRAW_RANGE_ERROR.code]:
    $localize`:@@invite.outOfRange:The amount is outside the limits for one withdrawal.`,
};

export function inviteFailureText(error: unknown): string {
  // Only a FetchError carries an operator's code. Other errors, and codes without an entry, fall
  // through to the general text.
  return (error instanceof FetchError && REFUSALS[error.code ?? 0]) || failureText(error);
}
