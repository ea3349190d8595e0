import { Component, inject, input, model, output } from '@angular/core';
import { ChainService } from '#chains/chain-service';
import { showFailure } from '#pages/shared/failures';
import {
  SelectWalletService,
  type SelectWalletItem,
  type WalletListData,
} from '#pages/shared/wallet-directory';
import { SelectWalletListPage } from '#pages/wallet/wallets/wallet-pages';
import { ComponentBase } from '#shell/framework/bases';
import { IconComponent } from '#ui-kit/icons/icons';
import { PAGE_KIT } from '#ui-kit/page/page-kit';
import { WalletService, type ActiveWallet } from '#wallet/services/wallet-service';
import { PaymentFrameComponent } from '../frame/payment-frame';
import type { HistoryWallet } from './history-kinds';

/**
 * The header of a history, and the sheet in which the user picks another wallet, which becomes the app's active one.
 */
@Component({
  selector: 'w-history-frame',
  imports: [IconComponent, PAGE_KIT, PaymentFrameComponent, SelectWalletListPage],
  template: `
    <w-payment-frame [headerTitle]="headerTitle()">
      @if (wallet(); as wallet) {
        <button
          endMenu
          voRippleButton
          mode="icon"
          class="-mr-2 size-11 text-2xl"
          aria-label="Select a wallet"
          i18n-aria-label="@@orders.selectWallet"
          (click)="openSelectWallet()"
        >
          <ky-icon [name]="iconOf(wallet)" />
        </button>
      }
      <ng-content />
    </w-payment-frame>
    <common-bottom-sheet
      panelClass="h-2/3"
      [isOpen]="walletList !== undefined"
      (closed$)="walletList = undefined"
    >
      <ng-template>
        @if (walletList) {
          <ky-select-wallet-list-page [walletList]="walletList" (returnValue$)="onSelectWallet($event)" />
        }
      </ng-template>
    </common-bottom-sheet>
  `,
  host: { class: 'contents' },
})
export class HistoryFrameComponent extends ComponentBase {
  readonly headerTitle = input.required<string>();
  /** The wallet whose orders are listed, or `ALL_WALLETS`. */
  readonly wallet = model<HistoryWallet>();
  readonly picked = output<SelectWalletItem>();

  private readonly chains = inject(ChainService);
  private readonly directory = inject(SelectWalletService);
  private readonly wallets = inject(WalletService);
  /** The wallets to choose from, while the sheet is open. */
  @ComponentBase.State() protected walletList?: WalletListData;

  protected iconOf({ chain }: HistoryWallet): string {
    return chain ? this.chains.getChainInfo(chain).icon : 'wallet-all-s';
  }

  protected async openSelectWallet(): Promise<void> {
    const { chain, address } = this.wallet()!;
    const { mainWalletList, notMainWalletList, ...data } = await this.directory.getWalletListData();
    const all: readonly ActiveWallet[] = [...mainWalletList, ...notMainWalletList];
    const selectedWallet = all.find((wallet) => wallet.chain === chain && wallet.address === address);
    this.walletList = { ...data, mainWalletList, notMainWalletList, selectedWallet };
  }

  protected async onSelectWallet(wallet: ActiveWallet): Promise<void> {
    try {
      const { chain, address } = wallet;
      const items = await this.directory.getWalletList([chain]);
      await this.wallets.activate(wallet);
      if (this.isDestroyed) return;
      // Set both at once, because the user may leave as soon as the other wallet's orders are shown.
      this.wallet.set({ chain, address });
      this.picked.emit(items.find((item) => item.address === address)!);
    } catch (error) {
      showFailure(error);
    }
  }
}
