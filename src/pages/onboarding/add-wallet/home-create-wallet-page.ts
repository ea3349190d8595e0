import { Component } from '@angular/core';
import { FormGroup } from '@angular/forms';
import { ActionButtonComponent } from '#pages/shared/action-button';
import { openBackup } from '#pages/shared/backup-request';
import { showFailure } from '#pages/shared/failures';
import { DEFAULT_MNEMONIC, MnemonicChoiceComponent } from '#pages/shared/wallet-form/mnemonic-choice';
import { WalletFormComponent } from '#pages/shared/wallet-form/wallet-form';
import { PageBase } from '#shell/framework/bases';
import { PAGE_KIT } from '#ui-kit/page/page-kit';
import { newWalletControls, type NewWallet } from './new-wallet';

declare module '#shell/framework/navigation' {
  interface PageQueries {
    'wallet/home-create-wallet': NewWallet;
  }
}

/** Asks for everything that a new wallet on one chain needs. The backup pages then create the wallet. */
@Component({
  selector: 'w-home-create-wallet-page',
  imports: [ActionButtonComponent, MnemonicChoiceComponent, PAGE_KIT, WalletFormComponent],
  template: `
    <common-page
      headerTitle="Create Wallet ({{ wallet.symbol }})"
      i18n-headerTitle="@@addWallet.createTitle"
      contentSafeArea
    >
      <w-wallet-form class="mt-3" passwordNotice [fields]="form.controls">
        <w-mnemonic-choice [(mnemonicInfo)]="mnemonicInfo" />
      </w-wallet-form>
      <button footer wAction [submits]="form" i18n="@@addWallet.next" (click)="onSubmit()">Next</button>
    </common-page>
  `,
})
export class HomeCreateWalletPage extends PageBase {
  @PageBase.QueryParams() protected readonly wallet!: NewWallet;
  @PageBase.State() protected readonly form = new FormGroup(newWalletControls(this));
  @PageBase.State() protected mnemonicInfo = DEFAULT_MNEMONIC;

  @PageBase.OnInit()
  protected proposeName(): void {
    this.form.controls.name.setValue(this.wallet.walletName);
  }

  protected onSubmit(): void {
    const { name, pwd, tip } = this.form.getRawValue();
    const { chain, notMainWalletKey, backUrl } = this.wallet;
    const request = {
      name: name.trim(),
      pwd,
      tip: tip.trim(),
      ...this.mnemonicInfo,
      chain,
      notMainWalletKey,
      backUrl,
      importType: 'mnemonic',
    } as const;
    openBackup(this.nav, request, true).catch(showFailure);
  }
}
