/*
 * Shows the identity wallet's name, phrase and password entries and deletes all wallets on
 * request. The rows are computed from a small excerpt of the stored record, which initWalletInfo
 * fills. Deletion does not rely on that excerpt: it reads the stores again and proceeds only when
 * neither the identity nor an imported wallet still lacks a backup. Otherwise it leads to the
 * backup of the first wallet found without one.
 */
import { Component, computed, inject } from '@angular/core';
import { ActionButtonComponent } from '#pages/shared/action-button';
import { showFailure } from '#pages/shared/failures';
import { SelectWalletService } from '#pages/shared/wallet-directory';
import type { NoQuery } from '#shell/framework/navigation';
import { singleFlight } from '#shell/framework/pacing';
import { PAGE_KIT } from '#ui-kit/page/page-kit';
import type { PublicWalleter } from '#wallet/stores/wallet-records';
import { WalletRemoval } from '../wallet-removal';
import { ManagementPage, ManagementRowsComponent, type ManagementRow } from './management-page';

declare module '#shell/framework/navigation' {
  interface PageQueries {
    'wallet/mnemonic/manage-identity-wallet': NoQuery;
  }
}

const OWN_PATH = 'wallet/mnemonic/manage-identity-wallet';

/** Manages the identity wallet: its name, phrase and password, and signing out. */
@Component({
  selector: 'w-manage-identity-wallet-page',
  imports: [ActionButtonComponent, ManagementRowsComponent, PAGE_KIT],
  template: `
    <common-page contentBackground="env-2" contentSafeArea>
      @if (identity) {
        <w-management-rows class="mt-3" [rows]="nameRows()" />
        <w-management-rows class="mt-3" [rows]="rows()" />
      }
      <button
        footer
        wAction="text"
        class="text-error!"
        [waitFor]="signOutMainWallet.running"
        i18n="@@manage.deleteIdentity"
        (click)="signOutMainWallet()"
      >
        Delete Identity Wallet
      </button>
    </common-page>
  `,
})
export class ManageIdentityWalletPage extends ManagementPage {
  /**
   * Undefined until initWalletInfo has run. The template reads both row lists only inside its
   * check for this field, which is why they may use a non-null assertion.
   */
  @ManagementPage.State() protected identity?: Pick<PublicWalleter, 'name' | 'passwordTips' | 'skipBackup'>;

  private readonly removal = inject(WalletRemoval);
  private readonly directory = inject(SelectWalletService);

  protected async initWalletInfo(): Promise<void> {
    const { name, passwordTips, skipBackup } = await this.readWalleter();
    this.identity = { name, passwordTips, skipBackup };
  }

  protected readonly nameRows = computed((): ManagementRow[] => [
    {
      isIdentity: true,
      title: this.identity!.name,
      value: $localize`:@@manage.editIdentityName:Modify Identity Name`,
      open: () => this.editName(),
    },
  ]);

  protected readonly rows = computed((): ManagementRow[] => {
    const { passwordTips, skipBackup } = this.identity!;
    return [
      {
        title: $localize`:@@manage.exportMnemonic:Export Mnemonic`,
        warning: skipBackup ? $localize`:@@manage.noBackup:No Backup` : undefined,
        open: () => this.links.backUp(OWN_PATH),
      },
      ...this.passwordRows(passwordTips, { importType: 'mnemonic' }),
    ];
  });

  private editName(): Promise<void> {
    const title = $localize`:@@manage.identityNameTitle:Modify identity Name`;
    return this.rename(title, this.identity!.name, (name) => this.walletStore.updateWalleterInfo({ name }));
  }

  private async readWalleter(): Promise<PublicWalleter> {
    const walleter = await this.walletStore.getPublicWalleter();
    // A missing record becomes an error here, so callers can use the result without a check of
    // their own.
    if (!walleter) throw new Error('not find walleter info');
    return walleter;
  }

  /**
   * Deletes all wallets from this device. A phrase that was never backed up would be lost, so the user has to back it
   * up first.
   */
  protected readonly signOutMainWallet = singleFlight(async () => {
    try {
      // The flag is read from the store because this.identity holds it as of the last load, and a
      // backup may have been made since. The await after return matters: without it, a rejected
      // offerBackup would bypass the catch below.
      if ((await this.readWalleter()).skipBackup) return await this.offerBackup(OWN_PATH);
      const { notMainWalletList } = await this.directory.getWalletListData();
      // Finds one wallet per attempt. With two imported wallets lacking a backup, the first click
      // offers the first one, a click after its backup offers the second, and the next click
      // reaches the removal.
      const unsaved = notMainWalletList.find((wallet) => wallet.skipBackup);
      if (unsaved) return await this.offerBackup(OWN_PATH, unsaved);
      await this.removal.removeAll('deletion');
    } catch (error) {
      showFailure(error);
    }
  });
}
