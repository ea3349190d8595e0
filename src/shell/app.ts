import { Component, inject } from '@angular/core';
import type { Routes } from '@angular/router';
import { takeBackSecret } from '#shell/device/clipboard';
import { ToastPlugin } from '#shell/device/feedback';
import { BackButtonService } from '#shell/framework/back-button';
import { ComponentBase } from '#shell/framework/bases';
import { NamedDialogs } from '#shell/framework/dialogs';
import { CommonPagesOutlet } from '#ui-kit/page/pages-outlet';
import { BackgroundLock } from './services/background-lock';
import { TesselAppBridge } from './services/tessel-app-bridge';

/** The table of all pages is `src/pages/routes.ts`. */
export const appRoutes: Routes = [
  { path: '', loadChildren: async () => (await import('#pages/routes')).routes },
];

@Component({ selector: 'ravelin-app', imports: [CommonPagesOutlet], template: `<common-pages-outlet />` })
export class AppComponent extends ComponentBase {
  constructor() {
    super();
    inject(BackButtonService).registryInComp(this, {
      onWillExit: () => ToastPlugin.show($localize`:@@shell.exitHint:Tap again to exit`, 'short'),
    });
    void inject(BackgroundLock).watch();
    void takeBackSecret(); // a reload ends the timer that does this
  }

  /** Maximises the app's window on the Tessel platform. Ondrel is the platform's plugin kit. */
  @ComponentBase.OnInit()
  protected ondrelAppMaximize(): void {
    if (!this.environment.TESSEL_APP) return;
    const { appMaximize } = this.injector.get(TesselAppBridge);
    appMaximize().catch((error: unknown) => this.console.warn(error));
  }

  @ComponentBase.OnInit()
  protected async answerOtherApps(): Promise<void> {
    if (!this.environment.TESSEL_APP) return;
    const { RequestDesk } = await import('#pages/wallet/dapp-requests/request-desk');
    await this.injector.get(RequestDesk).start();
  }

  /** Checks for a newer version. Shows nothing if there is none, because the user did not ask. */
  @ComponentBase.OnInit()
  protected checkVersionUpgrade(): void {
    const dialogs = this.injector.get(NamedDialogs);
    dialogs.openDialogByName('checkVersionUpgrade').catch((error: unknown) => this.console.warn(error));
  }
}
