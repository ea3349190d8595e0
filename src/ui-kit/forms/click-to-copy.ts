import { Directive, inject, InjectionToken, input } from '@angular/core';
import { showInPage } from '#shell/device/feedback';
import { onPhone } from '#shell/device/phone';
import { DirectiveBase } from '#shell/framework/bases';

export const COPY_MESSAGE = new InjectionToken('copy-message', {
  providedIn: 'root',
  factory: () => ({
    successMsg: $localize`:@@form.copied:Copy success`,
    errorMsg: $localize`:@@form.notCopied:Copy failed`,
  }),
});

/** Fails where the system refuses to copy. */
export async function copyText(text: string): Promise<void> {
  if (!onPhone) return navigator.clipboard.writeText(text);
  const { Clipboard } = await import('@capacitor/clipboard');
  await Clipboard.write({ string: text });
}

/** A tap copies the text and tells so. */
@Directive({ selector: '[wClickToCopy]', host: { '(click)': 'copy()' } })
export class ClickToCopyDirective extends DirectiveBase {
  readonly wClickToCopy = input<unknown>();
  readonly copySuccessMsg = input<string>();
  readonly copyErrorMsg = input<string>();

  private readonly message = inject(COPY_MESSAGE);

  protected async copy(): Promise<void> {
    const text = this.wClickToCopy();
    if (typeof text !== 'string') return;
    try {
      await copyText(text);
      showInPage(this.copySuccessMsg() ?? this.message.successMsg, 3000);
    } catch (error) {
      this.console.error(error);
      showInPage(this.copyErrorMsg() ?? this.message.errorMsg, 5000);
    }
  }
}
