import { ToastPlugin } from '#shell/device/feedback';

/** Tells the user why a step failed; the page stays as it is for another try. */
export function showFailure(error: unknown): void {
  void ToastPlugin.show(error instanceof Error ? error.message : String(error));
}
