import { inject, Injectable } from '@angular/core';
import { NavController, type PageAddress } from '#shell/framework/navigation';
import { PermissionService } from '#shell/services/permission-service';
import type { ActiveWallet } from '#wallet/services/wallet-service';
import { WalletDataStorageService } from '#wallet/stores/store-services';
import type { NotMainWallet } from '#wallet/stores/wallet-records';
import { openBackup } from './backup-request';
import { showFailure } from './failures';
import { isImported } from './wallet-directory';

/** Opens the pages that back up or manage a wallet. */
@Injectable({ providedIn: 'root' })
export class WalletLinks {
  private readonly nav = inject(NavController);
  private readonly permissions = inject(PermissionService);
  private readonly walletStore = inject(WalletDataStorageService);

  /** Asks for the identity wallet's password, then opens the backup of that wallet or of an imported one. */
  async backUp(backUrl: PageAddress, imported?: NotMainWallet): Promise<void> {
    try {
      await this.openPhrase(backUrl, imported);
    } catch (error) {
      showFailure(error);
    }
  }

  private async openPhrase(backUrl: PageAddress, imported?: NotMainWallet): Promise<void> {
    const walleter = await this.permissions.requestPassword();
    if (!walleter) return;
    const { notMainWalletKey, address, chain, name = walleter.name } = imported ?? {};
    // Most pages pass a wallet record without its phrase.
    const stored =
      imported && (await this.walletStore.getNotMainWallet(imported.notMainWalletKey, imported.address));
    // Another window may have deleted the wallet. The identity's phrase would not restore it.
    if (imported && !stored) throw new Error(`not find wallet:${address}-${notMainWalletKey}`);
    const mnemonicString = stored ? stored.importPhrase : walleter.mnemonic;
    await openBackup(this.nav, {
      backUrl,
      mnemonicString,
      name,
      notMainWalletKey,
      chain,
      backupAddress: address,
      backup: true,
      backupMain: !imported,
    });
  }

  /** Opens the page that manages the wallet. That page gets no secrets, and reads them itself. */
  manage(wallet: ActiveWallet): void {
    const { chain, address: walletAddress, addressKey } = wallet;
    const notMainWalletKey = isImported(wallet) ? wallet.notMainWalletKey : '';
    void this.nav.routeTo('wallet/mnemonic/manage', { chain, walletAddress, addressKey, notMainWalletKey });
  }
}
