import { Component, inject } from '@angular/core';
import { AuthorizedFetchService } from '#pages/payment/client/authorized-fetch-service';
import { PaymentService } from '#pages/payment/client/payment-service';
import { ActionButtonComponent } from '#pages/shared/action-button';
import { DevicePlugin } from '#shell/device/app';
import { PageBase } from '#shell/framework/bases';
import type { PageAddress } from '#shell/framework/navigation';
import { PAGE_KIT } from '#ui-kit/page/page-kit';
import { AddressListComponent } from './address-list';

declare module '#shell/framework/navigation' {
  interface PageQueries {
    'invite/my-invite-code': { backUrl?: PageAddress };
  }
}

/**
 * Shows the addresses that belong to the device's invite code, if the operator does not recognise the device. After the
 * user has imported one of them, the operator recognises the device again.
 */
@Component({
  selector: 'ky-my-invite-code',
  imports: [ActionButtonComponent, AddressListComponent, PAGE_KIT],
  template: `
    <common-page contentSafeArea contentBackground="env-2" [headerTranslucent]="false">
      <section class="border-line my-3 rounded-2xl border-(length:--ddpx) bg-white px-4 text-sm">
        <p class="flex items-center justify-between gap-4 py-4">
          <span class="text-text" i18n="@@invite.myCode">My Invite Code</span>
          <b class="text-primary font-semibold">{{ myInviteCode || '--' }}</b>
        </p>
        <w-address-list [addresses]="addressList" />
      </section>
      <div footer class="grid gap-2 text-center">
        <button wAction i18n="@@invite.import" (click)="goToImportWallet()">Go to import</button>
        <p class="text-text text-xs" i18n="@@invite.importHint">Import any of the above Wallet addresses</p>
      </div>
    </common-page>
  `,
})
export class MyInviteCodePage extends PageBase {
  /** The page that opens after the import. */
  @PageBase.QueryParam('backUrl') private readonly backUrl: PageAddress = 'mint';
  @PageBase.State() protected myInviteCode = '';
  @PageBase.State() protected addressList: readonly string[] = [];

  private readonly device = inject(AuthorizedFetchService);
  private readonly paymentServer = inject(PaymentService);

  /** Both requests are sent without a token, because this device cannot get one. */
  @PageBase.OnInit()
  protected async getInviteCodeByDevice(): Promise<void> {
    try {
      this.myInviteCode = (await this.paymentServer.getInviteCodeByDevice(await DevicePlugin.uuid())) ?? '';
      if (!this.myInviteCode) return;
      this.addressList = await this.paymentServer.getAddressByCode(this.myInviteCode);
    } catch (error) {
      this.console.warn(error);
    }
  }

  /** If the user leaves without having imported a wallet, they are asked again to verify their identity. */
  @PageBase.OnDestroy()
  protected askAgain(): void {
    this.device.getVerifyToken().catch((error: unknown) => this.console.warn(error));
  }

  protected goToImportWallet(): void {
    void this.nav.routeTo('wallet/home-add-wallets', { backUrl: this.backUrl });
  }
}
