import { ToastPlugin } from '#shell/device/feedback';

/** What the clients of the operator's servers say when there is no answer, or nobody was asked. */
const UNANSWERED: Readonly<Record<string, string>> = {
  'network not connected': $localize`:@@payment.offline:Network not connected`,
  'verify token error': $localize`:@@failure.unknownDevice:Your identity has to be verified first.`,
  'time out': $localize`:@@failure.timeOut:The server does not answer. Please try again later.`,
};

/** Tells the user why a step failed; the page stays as it is for another try. */
export function showFailure(error: unknown): void {
  void ToastPlugin.show(failureText(error));
}

export function failureText(error: unknown): string {
  // An answer without what the app reads in it, or a part of the app that could not be fetched: no words for users.
  if (error instanceof TypeError) {
    return $localize`:@@list.failed:This could not be loaded. Please check your connection.`;
  }
  const message = error instanceof Error ? error.message : String(error);
  return UNANSWERED[message] ?? message;
}
