import { Component, inject } from '@angular/core';
import { ChainService } from '#chains/chain-service';
import { ActionButtonComponent } from '#pages/shared/action-button';
import { openBackup } from '#pages/shared/backup-request';
import { showFailure } from '#pages/shared/failures';
import { PageTransitionTiming } from '#shell/framework/animations';
import { PageBase } from '#shell/framework/bases';
import { singleFlight } from '#shell/framework/pacing';
import { sleep } from '#toolkit/deferred';
import { LoadingWrapperComponent } from '#ui-kit/components/loading-wrapper';
import { ChainIconPipe } from '#ui-kit/icons/chain-icon';
import { IconComponent } from '#ui-kit/icons/icons';
import { PAGE_KIT } from '#ui-kit/page/page-kit';
import { AddressHiddenPipe } from '#ui-kit/pipes/pipes';
import { MnemonicLanguage, MnemonicService } from '#wallet/keys/mnemonic-service';
import { WalletService } from '#wallet/services/wallet-service';
import { WalletDataStorageService } from '#wallet/stores/store-services';
import type { NotMainWallet } from '#wallet/stores/wallet-records';
import type { NewWallet } from './new-wallet';

declare module '#shell/framework/navigation' {
  interface PageQueries {
    'wallet/home-one-step-create-wallet': NewWallet;
  }
}

const { ENTER_DURATION } = PageTransitionTiming;
/** Milliseconds until each part of the page slides in, and after the last one until the wallet is created. */
const PAUSES = [888, ENTER_DURATION + 288, ENTER_DURATION + 688, ENTER_DURATION + 288];

/**
 * Creates a wallet without any question, and shows the progress. If the user leaves in the few seconds before the
 * creation, no wallet is created.
 */
@Component({
  selector: 'w-home-one-step-create-wallet-page',
  imports: [
    ActionButtonComponent,
    AddressHiddenPipe,
    ChainIconPipe,
    IconComponent,
    LoadingWrapperComponent,
    PAGE_KIT,
  ],
  templateUrl: './home-one-step-create-wallet-page.html',
})
export class HomeOneStepCreateWalletPage extends PageBase {
  @PageBase.QueryParams() protected readonly query!: NewWallet;
  /** How many parts of the page are shown. */
  @PageBase.State() protected aniStatus = 0;
  @PageBase.State() protected wallet?: NotMainWallet;
  @PageBase.State() protected hasFailed = false;
  protected readonly bubble = 'rounded-2xl rounded-tl-sm bg-white px-4 py-3 text-sm';

  private readonly chains = inject(ChainService);
  private readonly mnemonics = inject(MnemonicService);
  private readonly wallets = inject(WalletService);
  private readonly walletStore = inject(WalletDataStorageService);

  @PageBase.OnInit()
  protected async start(): Promise<void> {
    for (const [status, pause] of PAUSES.entries()) {
      this.aniStatus = status;
      await sleep(pause);
    }
    if (!this.isDestroyed) await this.create();
  }

  protected async create(): Promise<void> {
    this.hasFailed = false;
    try {
      this.wallet = await this.createNotMainWallet();
    } catch (error) {
      this.hasFailed = true;
      showFailure(error);
    }
  }

  private async createNotMainWallet(): Promise<NotMainWallet | undefined> {
    const { notMainWalletKey, walletName: name } = this.query;
    const { chain, symbol, coinId } = this.chains.getChainInfo(this.query.chain);
    // Read from the store: the identity in memory may be older than a change of the password.
    const { password } = (await this.walletStore.getPublicWalleter())!;
    const { mnemonic } = await this.mnemonics.createMnemonic(12, MnemonicLanguage.english);
    const address = await this.wallets.createNotMainWallet(notMainWalletKey, {
      name,
      password,
      chain,
      symbol,
      coinId,
      notMainWalletKey,
      skipBackup: true,
      importPhrase: mnemonic,
      importType: 'mnemonic',
    });
    return this.walletStore.getNotMainWallet(notMainWalletKey, address);
  }

  protected readonly enter = singleFlight(async () => {
    try {
      await this.wallets.activate(this.wallet!);
      // Open the tabs anew, because the user may have come from another tab than the wallet's.
      await this.nav.setPageRoot('wallet/tabs');
    } catch (error) {
      showFailure(error);
    }
  });

  protected backup(): void {
    const {
      importPhrase: mnemonicString,
      name,
      notMainWalletKey,
      chain,
      address: backupAddress,
    } = this.wallet!;
    const request = {
      backUrl: this.query.backUrl,
      mnemonicString,
      name,
      backup: true,
      backupMain: false,
      notMainWalletKey,
      backupAddress,
      chain,
    } as const;
    openBackup(this.nav, request, true).catch(showFailure);
  }
}
