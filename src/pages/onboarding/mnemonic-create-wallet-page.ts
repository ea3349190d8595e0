/*
 * Collects the name, password, tip and agreement in one form, and the kind of mnemonic next to it
 * in mnemonicInfo. Nothing is stored here: onSubmit merges both into one query and opens the
 * backup with it. The later pages read their input from that query.
 */
import { Component } from '@angular/core';
import { FormGroup } from '@angular/forms';
import { ActionButtonComponent } from '#pages/shared/action-button';
import { openBackup } from '#pages/shared/backup-request';
import { AgreementBoxComponent } from '#pages/shared/wallet-form/agreement-box';
import { DEFAULT_MNEMONIC, MnemonicChoiceComponent } from '#pages/shared/wallet-form/mnemonic-choice';
import { walletControls } from '#pages/shared/wallet-form/wallet-controls';
import { WalletFormComponent } from '#pages/shared/wallet-form/wallet-form';
import { KeyboardPlugin } from '#shell/device/keyboard';
import { PageBase } from '#shell/framework/bases';
import type { NoQuery } from '#shell/framework/navigation';
import { PAGE_KIT } from '#ui-kit/page/page-kit';

declare module '#shell/framework/navigation' {
  interface PageQueries {
    'wallet/mnemonic/mnemonic-create-wallet': NoQuery;
  }
}

/** Asks for everything that a new identity wallet needs. The backup pages then create the wallet. */
@Component({
  selector: 'w-mnemonic-create-wallet-page',
  imports: [
    ActionButtonComponent,
    AgreementBoxComponent,
    MnemonicChoiceComponent,
    PAGE_KIT,
    WalletFormComponent,
  ],
  template: `
    <common-page
      headerTitle="Create your wallet"
      i18n-headerTitle="@@onboarding.createTitle"
      contentSafeArea
      [titleTheme]="keyboard.value.height ? 'center-aligned' : 'large'"
    >
      <w-wallet-form class="mt-3" passwordNotice [fields]="form.controls">
        <w-mnemonic-choice [(mnemonicInfo)]="mnemonicInfo" />
      </w-wallet-form>
      <w-agreement-box footer [control]="form.controls.checked" />
      <button footer wAction [submits]="form" i18n="@@onboarding.next" (click)="onSubmit()">Next</button>
    </common-page>
  `,
})
export class MnemonicCreateWalletPage extends PageBase {
  /**
   * While the keyboard is open, its height is not 0 and the template centres the title; at height
   * 0 the title is large.
   */
  @PageBase.State() protected readonly keyboard = KeyboardPlugin.getKeyboardInfo$();
  @PageBase.State() protected readonly form = new FormGroup(walletControls(this));
  /**
   * Not part of the form: the two-way binding in the template replaces it when the user picks
   * another length or language.
   */
  @PageBase.State() protected mnemonicInfo = DEFAULT_MNEMONIC;

  protected onSubmit(): void {
    const typed = this.form.getRawValue();
    // Later entries win: checked is true whatever the form holds, and the fields of mnemonicInfo
    // replace any typed ones of the same name. skipBackup is what lets the tips page offer to go
    // on without a backup.
    void openBackup(this.nav, { ...typed, checked: true, skipBackup: true, ...this.mnemonicInfo });
  }
}
