import { ToastPlugin } from '#shell/device/feedback';
import { FETCH_FAILURE, FetchError } from '#shell/framework/fetch-service';
import { LoggerService } from '#shell/framework/logger';
import type { Exception } from '#toolkit/exceptions';
import { UserFacingError } from '#toolkit/user-facing-error';

const notLoadedText = $localize`:@@list.failed:This could not be loaded. Please check your connection.`;
const noAnswerText = $localize`:@@failure.timeOut:The server is not responding. Please try again later.`;

/** Texts for errors whose own message is not meant for users, by the error's name or message. */
const TEXTS: Readonly<Record<string, string>> = {
  // Usually, the server's response lacks something that the app reads, or a part of the app could not be loaded.
  TypeError: notLoadedText,
  CodeUnavailableError: notLoadedText,
  // A gateway has answered in place of the operator, or the operator has given no reason.
  FetchError: noAnswerText,
  SyntaxError: noAnswerText,
  QuotaExceededError: $localize`:@@failure.storageFull:The storage of this device is full. Free up some space, then try again.`,
  SecretsLostError: $localize`:@@unreadable.title:The wallet cannot be read right now`,
  [FETCH_FAILURE.timeOut]: noAnswerText,
  [FETCH_FAILURE.offline]: $localize`:@@payment.offline:Network not connected`,
  [FETCH_FAILURE.unknownDevice]: $localize`:@@failure.unknownDevice:Your identity has to be verified first.`,
};

/** Shows the user in a toast why a step has failed. */
export function showFailure(error: unknown): void {
  void ToastPlugin.show(failureText(error));
}

export function failureText(error: unknown): string {
  LoggerService.current?.createLogger('failure').warn(error);
  const { name, message } = error instanceof Error ? error : { name: '', message: String(error) };
  return (
    textOf(message) ??
    ((isForUser(error) && message) ||
      (textOf(name) ?? $localize`:@@failure.other:Something went wrong. Please try again.`))
  );
}

/** The text for a key. Only own properties count, because a server's message could be "constructor". */
const textOf = (key: string): string | undefined => (Object.hasOwn(TEXTS, key) ? TEXTS[key] : undefined);

/**
 * Whether the message is meant for users: the app's own texts, the operator's refusals with a reason, and those of the
 * chain core.
 */
const isForUser = (error: unknown): boolean =>
  error instanceof UserFacingError ||
  (error instanceof FetchError && error.reply && error.message !== JSON.stringify(error.reply)) ||
  (error instanceof Error && (error as Partial<Exception>).CODE !== undefined);
