/*
 * Hands the bound text to the clipboard helper at a click, then reports success or failure in the
 * page. Messages set on the element take precedence over the injected defaults, which a provider
 * for the token can replace.
 */
import { booleanAttribute, Directive, inject, InjectionToken, input } from '@angular/core';
import { copyText } from '#shell/device/clipboard';
import { showInPage } from '#shell/device/feedback';
import { DirectiveBase } from '#shell/framework/bases';

export const COPY_MESSAGE = new InjectionToken('copy-message', {
  providedIn: 'root',
  // The texts are looked up when the token is first injected, not when the module loads, so
  // translations must be loaded by then.
  factory: () => ({
    successMsg: $localize`:@@form.copied:Copy success`,
    secretMsg: $localize`:@@form.secretCopied:Copy success. Keep the app running: it clears the clipboard in a minute, or at your first tap after that, even if you have copied something else.`,
    errorMsg: $localize`:@@form.notCopied:Copy failed`,
  }),
});

/** Copies the text at a tap and shows a message. */
@Directive({ selector: '[wClickToCopy]', host: { '(click)': 'copy()' } })
export class ClickToCopyDirective extends DirectiveBase {
  readonly wClickToCopy = input<unknown>();
  /** Whether the text is a secret, which the app later tries to remove from the clipboard. */
  readonly isSecret = input(false, { transform: booleanAttribute });
  readonly copySuccessMsg = input<string>();
  readonly copyErrorMsg = input<string>();

  private readonly message = inject(COPY_MESSAGE);

  protected async copy(): Promise<void> {
    const text = this.wClickToCopy();
    // Without a string, such as before the value is bound, a click does nothing and shows nothing.
    // An empty string still goes to copyText.
    if (typeof text !== 'string') return;
    try {
      // Awaited inside the try block, so that a rejected copy reaches the error message.
      await copyText(text, this.isSecret());
      const { successMsg, secretMsg } = this.message;
      showInPage(this.copySuccessMsg() ?? (this.isSecret() ? secretMsg : successMsg), 3000);
    } catch (error) {
      this.console.error(error);
      showInPage(this.copyErrorMsg() ?? this.message.errorMsg, 5000);
    }
  }
}
