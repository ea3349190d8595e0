import { Component, inject, Injectable } from '@angular/core';
import { BackButtonService } from '#shell/framework/back-button';
import { ComponentBase } from '#shell/framework/bases';
import { NamedDialogs } from '#shell/framework/dialogs';
import { LoggerService } from '#shell/framework/logger';
import { singleFlight } from '#shell/framework/pacing';
import { RippleButtonDirective } from '#ui-kit/directives/ripple-button';
import { CommonCardComponent, CommonCardTextBodyComponent } from '#ui-kit/overlays/cards';

/** Asks the user to prove who they are when the operator does not recognise the device. */
@Injectable({ providedIn: 'root' })
export class IdentityVerificationService {
  private readonly dialogs = inject(NamedDialogs);
  private readonly console = inject(LoggerService).createLoggerForService(this, 'IdentityVerification');

  /** Opens only one dialog, however many requests are refused meanwhile. */
  readonly openIdentityVerificationDialog = singleFlight(async (): Promise<void> => {
    try {
      await this.dialogs.openDialogByName('identityVerification');
    } catch (error) {
      this.console.error(error);
    }
  });
}

@Component({
  selector: 'ky-identity-verification',
  imports: [CommonCardComponent, CommonCardTextBodyComponent, RippleButtonDirective],
  template: `
    <common-card headerTitle="Identity Verification" i18n-headerTitle="@@identity.title">
      <common-card-text-body i18n="@@identity.body"
        >To ensure the security of your account. we need to verify your identity before using this feature.
        Please import any of your wallet addresses previously bound to this device.</common-card-text-body
      >
      <button
        footer
        voRippleButton
        class="bg-title border-0 text-white"
        i18n="@@identity.viewAddresses"
        (click)="goToDeviceIdCode()"
      >
        View bound wallet addresses
      </button>
    </common-card>
  `,
})
export class IdentityVerificationPage extends ComponentBase {
  @ComponentBase.OnInit()
  protected keepOpen(): void {
    this.injectorForceGet(BackButtonService).registryInCompPrevent(this);
  }

  protected goToDeviceIdCode(): void {
    void this.nav.routeTo('invite/my-invite-code', { backUrl: this.nav.address });
  }
}
