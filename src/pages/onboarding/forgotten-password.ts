/*
 * Replaces the wallets on a locked device when the user knows the phrase but not the password. The
 * typed phrase is first checked against the stored identity wallet, and only a match leads to the
 * question about deletion. After consent, the wallets are removed, the lock is opened and the
 * recovery page receives the phrase. Leaving either dialog or typing a wrong phrase ends the
 * process with nothing changed.
 */
import { inject, Injectable } from '@angular/core';
import { ChainService } from '#chains/chain-service';
import { HOME_CHAIN } from '#chains/vocabulary/chain-names';
import { ToastPlugin } from '#shell/device/feedback';
import { StandardDialogs } from '#shell/framework/dialogs';
import { NavController } from '#shell/framework/navigation';
import { MnemonicService } from '#wallet/keys/mnemonic-service';
import { WalletService } from '#wallet/services/wallet-service';

/**
 * The way on for who forgot the password of a locked wallet. Nothing on the device opens without it, but the phrase makes
 * the same wallet anew. Whoever does not have the phrase can remove nothing here.
 */
@Injectable({ providedIn: 'root' })
export class ForgottenPassword {
  private readonly chains = inject(ChainService);
  private readonly dialogs = inject(StandardDialogs);
  private readonly mnemonics = inject(MnemonicService);
  private readonly nav = inject(NavController);
  private readonly wallets = inject(WalletService);

  /** @param unlock opens the way, where the lock lies over other pages */
  async restore(unlock: () => Promise<void>): Promise<void> {
    const overLock = true;
    const request = {
      headerTitle: $localize`:@@unreadable.confirmTitle:Do you have the mnemonic at hand?`,
      placeholder: $localize`:@@walletForm.mnemonic:Mnemonic`,
    };
    const typed = await this.dialogs.prompt(request, { overLock });
    const word = typed?.trim();
    // A cancelled dialog and an input of mere spaces both end here, without an error message.
    if (!word) return;
    if (!(await this.isOwners(word))) {
      await ToastPlugin.show($localize`:@@walletForm.wrongMnemonic:Mnemonic input error, please re-enter`);
      return;
    }
    const question = {
      headerTitle: $localize`:@@signIn.forgottenTitle:Delete the wallets on this device and restore from the mnemonic?`,
      bodyMessage: $localize`:@@unreadable.hintImported:Your other wallets must be imported again with their own mnemonic or private key. Those that were never backed up are lost for good.`,
      footerTheme: 'warn',
    };
    if (!(await this.dialogs.confirm(question, { overLock }))) return;
    // The removal has to come before unlock, which would otherwise lift the lock while the old
    // wallets are still stored.
    await this.wallets.mainWalletSignOut();
    await unlock();
    // Makes the start page the root first, so that the recovery page opens on top of it and not on
    // top of pages of the deleted wallets.
    await this.nav.setPageRoot('wallet/mnemonic');
    await this.nav.routeTo('wallet/mnemonic/mnemonic-recover-wallet', { word });
  }

  private async isOwners(typed: string): Promise<boolean> {
    // Derives the HOME_CHAIN address from the typed phrase and compares it with the stored one.
    // The stored address is readable without the password, which is what makes this check possible
    // on a locked wallet.
    const phrase = await this.mnemonics.respell(typed);
    const { chainList } = await this.wallets.getMainWalletInfo();
    const { address } = chainList.find(({ chain }) => chain === HOME_CHAIN)!;
    const { coinId } = this.chains.getChainInfo(HOME_CHAIN);
    const account = await this.chains.createAddressAndPrivkeyFromMnemonic(HOME_CHAIN, coinId, phrase);
    return account.address === address;
  }
}
