import { Component, output } from '@angular/core';
import { ToastPlugin } from '#shell/device/feedback';
import { ComponentBase } from '#shell/framework/bases';
import { captcha } from '#shell/framework/build-settings';

/** What proves to the operator that a person orders. */
export interface CaptchaAnswer {
  readonly ticket: string;
  readonly randstr: string;
}

/** As the vendor's widget reports: `ret` is 0 for whoever has solved it. */
interface WidgetReport extends Partial<CaptchaAnswer> {
  readonly ret?: number;
  /** It could not be loaded or shown. */
  readonly failed?: boolean;
}

/** Shows the vendor's captcha, whose code is loaded now and in a frame without an origin. Answers nothing when it was not solved. */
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
