import { inject, Injectable } from '@angular/core';
import type { BackupQuery } from '#pages/shared/backup-request';
import { onPhone } from '#shell/device/phone';
import { NavController } from '#shell/framework/navigation';
import { WalletService } from '#wallet/services/wallet-service';
import { NewPhrase } from './new-phrase';

/** Creates the identity wallet, for all pages that can end the first run. */
@Injectable({ providedIn: 'root' })
export class IdentityCreation {
  private readonly nav = inject(NavController);
  private readonly newPhrase = inject(NewPhrase);
  private readonly wallets = inject(WalletService);

  /**
   * Creates the identity wallet and opens its tabs. During the creation, the user cannot go back and choose another
   * password, because the wallet would still get the first one.
   *
   * In browsers, the application lock is on from the start: without it, a copy of the browser's profile gives the phrase
   * away. Phones keep the data key in the system's key store.
   */
  async create(
    { name = '', pwd: password = '', tip: passwordTips = '' }: Pick<BackupQuery, 'name' | 'pwd' | 'tip'>,
    phrase: Promise<string>,
    skipBackup = false,
  ): Promise<void> {
    const release = this.nav.hold();
    try {
      const mnemonic = await phrase;
      await this.wallets.createMainWallet(
        { name: name.trim(), mnemonic, password, passwordTips, passwordLock: !onPhone },
        skipBackup,
      );
      this.newPhrase.forget();
    } finally {
      release();
    }
    await this.nav.setPageRoot('wallet/tabs');
  }
}
