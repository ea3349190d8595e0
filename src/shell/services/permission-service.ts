import { inject, Injectable } from '@angular/core';
import { BarcodeScannerPlugin } from '#shell/device/camera';
import { ToastPlugin } from '#shell/device/feedback';
import { FilesystemPlugin } from '#shell/device/files';
import { StandardDialogs } from '#shell/framework/dialogs';
import { LoggerService } from '#shell/framework/logger';
import { WalletDataStorageService } from '#wallet/stores/store-services';
import type { ChainWalletInfo, Walleter } from '#wallet/stores/wallet-records';

/** Asks the user before a sensitive step. */
@Injectable({ providedIn: 'root' })
export class PermissionService {
  private readonly dialogs = inject(StandardDialogs);
  private readonly walletStore = inject(WalletDataStorageService);
  private readonly console = inject(LoggerService).createLoggerForService(this, 'permission');

  /** Asks for access to files that the user can find outside the app. */
  requestFilesystem(): Promise<boolean> {
    return FilesystemPlugin.checkAndRequestPermissions(() =>
      this.dialogs.confirm({
        bodyMessage: $localize`:@@permission.files:Do you want to open the permission center to set the file system permission?`,
      }),
    );
  }

  requestCamera(): Promise<boolean> {
    return BarcodeScannerPlugin.checkCameraPermission(true, () =>
      this.dialogs.confirm({
        bodyMessage: $localize`:@@permission.camera:Do you want to open the permission center to set the camera permission?`,
      }),
    );
  }

  /**
   * Asks for the password of a chain's wallet, or of the identity wallet. Returns the wallet's record, false for a
   * wrong password, or null if the user cancelled.
   */
  requestPassword(): Promise<Walleter | false | null>;
  requestPassword(wallet: { chain: string; address: string }): Promise<ChainWalletInfo | false | null>;
  async requestPassword(wallet?: {
    chain: string;
    address: string;
  }): Promise<Walleter | ChainWalletInfo | false | null> {
    const record = wallet
      ? await this.walletStore.getChainWalletInfoByChainAndAddress(wallet.chain, wallet.address)
      : await this.walletStore.getWalleterInfo();
    if (!record) throw new Error('not find walleter info');

    const password = await this.dialogs.prompt({
      headerTitle: $localize`:@@permission.password:Verify Password`,
      placeholder: $localize`:@@permission.enterPassword:Please input the password`,
      type: 'password',
    });
    if (password === null) {
      this.console.info('user cancel request password.', wallet);
      return null;
    }
    if (await this.walletStore.verifyWalletPassword(record, password)) return record;
    void ToastPlugin.show($localize`:@@permission.wrongPassword:password input error`);
    return false;
  }
}
