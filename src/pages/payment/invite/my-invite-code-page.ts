import { Component, inject } from '@angular/core';
import { ChainService } from '#chains/chain-service';
import { CHAIN_NAME } from '#chains/vocabulary/chain-names';
import { AuthorizedFetchService } from '#pages/payment/client/authorized-fetch-service';
import { PaymentService } from '#pages/payment/client/payment-service';
import { ActionButtonComponent } from '#pages/shared/action-button';
import { DevicePlugin } from '#shell/device/app';
import { PageBase } from '#shell/framework/bases';
import { IconComponent } from '#ui-kit/icons/icons';
import { PAGE_KIT } from '#ui-kit/page/page-kit';

/** For a device that the operator refuses: the wallets that it was known by. Importing one makes it known again. */
@Component({
  selector: 'ky-my-invite-code',
  imports: [ActionButtonComponent, IconComponent, PAGE_KIT],
  template: `
    <common-page contentSafeArea contentBackground="env-2" [headerTranslucent]="false">
      <section class="border-line my-3 rounded-2xl border-(length:--ddpx) bg-white px-4 text-sm">
        <p class="flex items-center justify-between gap-4 py-4">
          <span class="text-text" i18n="@@invite.myCode">My Invite Code</span>
          <b class="text-primary font-semibold">{{ myInviteCode || '--' }}</b>
        </p>
        <ul>
          @for (address of addressList; track address) {
            <li class="border-line flex items-center gap-2 border-t-(length:--ddpx) py-1">
              <span class="text-title min-w-0 flex-1 text-xs text-balance break-all">{{ address }}</span>
              <button
                voRippleButton
                mode="icon"
                class="text-text -mr-3 size-11 shrink-0 text-lg"
                aria-label="Copy"
                i18n-aria-label="@@transaction.copy"
                [wClickToCopy]="address"
              >
                <ky-icon name="copy" />
              </button>
            </li>
          }
        </ul>
      </section>
      <div footer class="grid gap-2 text-center">
        <button wAction i18n="@@invite.import" (click)="goToImportWallet()">Go to import</button>
        <p class="text-text text-xs" i18n="@@invite.importHint">Import any of the above Wallet addresses</p>
      </div>
    </common-page>
  `,
})
export class MyInviteCodePage extends PageBase {
  /** Where the import leads back to. */
  @PageBase.QueryParam('backUrl') private readonly backUrl: string = '';
  @PageBase.State() protected myInviteCode = '';
  @PageBase.State() protected addressList: readonly string[] = [];

  private readonly operator = inject(AuthorizedFetchService);
  private readonly payments = inject(PaymentService);
  private readonly chains = inject(ChainService);

  /** Both requests go without the token that this device cannot get. */
  @PageBase.OnInit()
  protected async getInviteCodeByDevice(): Promise<void> {
    try {
      this.myInviteCode = (await this.payments.getInviteCodeByDevice(await DevicePlugin.uuid())) ?? '';
      if (!this.myInviteCode) return;
      const addresses = await this.payments.getAddressByCode(this.myInviteCode);
      // The operator writes Tron's addresses in hex, which nobody recognises. Ethereum's begin with "0x".
      const tron = this.chains.getChainService(CHAIN_NAME.Tron);
      this.addressList = await Promise.all(
        addresses.map((address) => (address.startsWith('41') ? tron.addressfromHex(address) : address)),
      );
    } catch (error) {
      this.console.warn(error);
    }
  }

  /** Whoever leaves without having imported a wallet is asked again to prove who they are. */
  @PageBase.OnDestroy()
  protected askAgain(): void {
    this.operator.getVerifyToken().catch((error: unknown) => this.console.warn(error));
  }

  protected goToImportWallet(): void {
    void this.nav.routeTo('/wallet/home-add-wallets', { backUrl: this.backUrl || '/mint' });
  }
}
