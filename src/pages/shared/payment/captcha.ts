import { Component, output } from '@angular/core';
import { ToastPlugin } from '#shell/device/feedback';
import { ComponentBase } from '#shell/framework/bases';
import { captcha } from '#shell/framework/build-settings';

/** The proof for the operator that a human has placed the order. */
export interface CaptchaAnswer {
  readonly ticket: string;
  readonly randstr: string;
}

/** The frame's message. `ret` is 0 if the user has solved the captcha. */
interface WidgetReport extends Partial<CaptchaAnswer> {
  readonly ret?: number;
  /** Whether the widget could not be loaded or shown. */
  readonly failed?: boolean;
}

/**
 * Shows the vendor's captcha, whose code runs in a frame that cannot reach the app. Emits undefined if the captcha was
 * not solved.
 */
@Component({
  selector: 'w-captcha',
  template: `
    <iframe
      class="h-96 w-full"
      title="Captcha"
      src="/assets/captcha.html"
      sandbox="allow-scripts allow-forms allow-popups"
      (load)="start($event.target)"
    ></iframe>
  `,
  host: { '(window:message)': 'takeReport($event)' },
})
export class CaptchaComponent extends ComponentBase {
  readonly answered = output<CaptchaAnswer | undefined>();
  private frame?: Window | null;

  protected start(frame: EventTarget | null): void {
    this.frame = (frame as HTMLIFrameElement).contentWindow;
    const settings = { source: captcha.script, appId: captcha.appId, userLanguage: navigator.language };
    this.frame?.postMessage(settings, '*');
  }

  protected takeReport({ source, data }: MessageEvent<WidgetReport>): void {
    if (!this.frame || source !== this.frame) return;
    const { ret, ticket, randstr, failed } = data;
    if (failed) {
      void ToastPlugin.show($localize`:@@payment.captchaFailed:Verification failed, please try again`);
    }
    this.answered.emit(ret === 0 && ticket && randstr ? { ticket, randstr } : undefined);
  }
}
