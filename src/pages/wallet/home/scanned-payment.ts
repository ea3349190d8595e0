/*
 * Turns a text from the scanner page into a payment or an invitation. For an address, it finds the
 * chains that the address fits, loads the user's wallets on them and opens a sheet to choose from.
 * The chosen wallet comes back through returnValue$, is made active, and the transfer page opens
 * with the scanned details. An invite code goes to the binding service instead, without the sheet.
 */
import { Component, input, Output } from '@angular/core';
import { ChainService } from '#chains/chain-service';
import { showFailure } from '#pages/shared/failures';
import { readScannedAddress, readScannedInviteCode, type ScannedAddress } from '#pages/shared/scanned-text';
import { SelectWalletService, type WalletListData } from '#pages/shared/wallet-directory';
import { ToastPlugin } from '#shell/device/feedback';
import { NavComponentBase, PageBase } from '#shell/framework/bases';
import { PageReturnController, ReturnValueSubject } from '#shell/framework/page-results';
import { PAGE_KIT } from '#ui-kit/page/page-kit';
import { WalletService, type ActiveWallet } from '#wallet/services/wallet-service';
import { ScannerPage } from '../scanner/scanner-page';
import { HomeWalletListComponent } from '../wallets/wallet-list';

/** Lets the user choose the wallet that pays to a scanned address. */
@Component({
  selector: 'w-home-select-wallet-transation-page',
  imports: [HomeWalletListComponent, PAGE_KIT],
  template: `
    <common-page headerTitle="Pay from" i18n-headerTitle="@@home.payFrom" noScroll>
      <p header class="text-text col-span-full w-0 min-w-full pb-3 text-center text-sm">
        <span i18n="@@payment.to">To</span>
        <span class="text-title block" [voBreakEvenly]="address()"></span>
      </p>
      <w-home-wallet-list
        backUrl="wallet/tabs"
        [walletList]="walletList()"
        [disabledAddressList]="[address()]"
        (clickWalletItem)="selectWallet($event.value)"
      />
    </common-page>
  `,
})
export class HomeSelectWalletTransationPage extends PageBase {
  readonly walletList = input.required<WalletListData>();
  /** The scanned address. */
  readonly address = input.required<string>();
  @Output() readonly returnValue$ = new ReturnValueSubject<ActiveWallet>();

  protected selectWallet(wallet: ActiveWallet): void {
    // The list already gets this address as disabled; the comparison here keeps a wallet from
    // paying to itself in any case. The other branch completes without a value, so the parent's
    // pay does not run.
    if (wallet.address !== this.address()) return this.returnValue$.return(wallet);
    void ToastPlugin.show($localize`:@@home.sameAddress:Receive cannot be the same`, 'short');
    this.returnValue$.complete();
  }
}

/**
 * Handles codes that are scanned on the home page: the user chooses a wallet to pay to the address, or accepts a
 * friend's invitation.
 */
@Component({
  selector: 'w-scanned-payment',
  imports: [HomeSelectWalletTransationPage, PAGE_KIT],
  template: `
    <common-bottom-sheet panelClass="h-2/3" [isOpen]="payment !== undefined" (closed$)="payment = undefined">
      <ng-template>
        @if (payment) {
          <w-home-select-wallet-transation-page
            [walletList]="payment.walletList"
            [address]="payment.address"
            (returnValue$)="pay($event, payment)"
          />
        }
      </ng-template>
    </common-bottom-sheet>
  `,
})
export class ScannedPaymentComponent extends NavComponentBase {
  /**
   * Holds the content of the sheet and also decides whether it is open: setting it opens the
   * sheet, and closing the sheet clears it.
   */
  @NavComponentBase.State() protected payment?: ScannedAddress & { readonly walletList: WalletListData };

  @NavComponentBase.OnInit()
  protected followScanner(): void {
    // The two readers work independently, and a text that neither understands has no effect.
    // Nothing awaits the promises here, so each needs its own catch to show a failure.
    new PageReturnController(this, ScannerPage).pageReturn$.subscribe((scanned) => {
      const found = readScannedAddress(scanned);
      if (found) this.choosePayer(found).catch(showFailure);
      const inviteCode = readScannedInviteCode(scanned);
      if (inviteCode) this.acceptInvitation(inviteCode).catch(showFailure);
    });
  }

  private async acceptInvitation(inviteCode: string): Promise<void> {
    // Imported on demand, so the code for invitations is only loaded once somebody scans one.
    const { InviteCodeBindingService } = await import('#pages/payment/invite/invite-code-binding');
    await this.injectorForceGet(InviteCodeBindingService).offerToBind(inviteCode);
  }

  private async choosePayer(scanned: ScannedAddress): Promise<void> {
    const possible = await this.injectorForceGet(ChainService).findChainWhichAddress(scanned.address);
    // One address can fit several chains. If it fits two and the code names the second, only that
    // one stays; if the code names none, both stay and the user's choice of wallet decides.
    const chains = possible.filter((chain) => !scanned.chainName || chain === scanned.chainName);
    if (chains.length === 0) return;
    const walletList = await this.injectorForceGet(SelectWalletService).getWalletListData(chains);
    // Set last, because the sheet opens at once and needs its list of wallets by then.
    this.payment = { ...scanned, walletList };
  }

  /** Makes the wallet the active one, from which the transfer page pays. */
  protected async pay(wallet: ActiveWallet, { address, amount, assetType }: ScannedAddress): Promise<void> {
    try {
      // Has to succeed before the page changes. If it fails, the user stays here and sees the
      // failure, and does not reach a transfer page that would pay from the wallet active before.
      await this.injectorForceGet(WalletService).activate(wallet);
      await this.nav.routeTo('wallet/mnemonic/home-transfer', { QR_address: address, amount, assetType });
    } catch (error) {
      showFailure(error);
    }
  }
}
