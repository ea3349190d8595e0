import { Component, computed, inject, input } from '@angular/core';
import { isInternalChain } from '#chains/vocabulary/chain-names';
import { chainTable } from '#chains/vocabulary/chain-table';
import { showFailure } from '#pages/shared/failures';
import { PageBase } from '#shell/framework/bases';
import type { PageAddress } from '#shell/framework/navigation';
import { singleFlight } from '#shell/framework/pacing';
import { RippleButtonDirective } from '#ui-kit/directives/ripple-button';
import { IconComponent } from '#ui-kit/icons/icons';
import { CommonPageComponent } from '#ui-kit/page/page-frame';
import { WalletDataStorageService } from '#wallet/stores/store-services';
import type { ChainWallet, WalletImportType } from '#wallet/stores/wallet-records';
import { importTypeLabel, type NewWallet } from './new-wallet';

interface AddWalletWay {
  readonly title: string;
  readonly subtitle: string;
  readonly path:
    'wallet/home-import-wallet' | 'wallet/home-create-wallet' | 'wallet/home-one-step-create-wallet';
  readonly type?: WalletImportType;
}

/** The ways to add another wallet on one chain. */
@Component({
  selector: 'w-home-add-wallet-step2-page',
  imports: [CommonPageComponent, IconComponent, RippleButtonDirective],
  template: `
    <common-page contentBackground="env-2" [headerTitle]="data().chain">
      @for (group of groups(); track group) {
        @if ($last) {
          <h2 class="text-text mx-5 mt-5 text-sm" i18n="@@addWallet.import">Import an existing wallet</h2>
        }
        <ul class="mx-5 mt-3 rounded-2xl bg-white py-1">
          @for (way of group; track way.title) {
            <li>
              <button
                voRippleButton
                class="flex w-full items-center justify-between gap-3 px-4 py-3 text-start"
                (click)="leave(way)"
              >
                <span>
                  <b class="text-title block font-medium">{{ way.title }}</b>
                  <span class="text-text mt-0.5 block text-sm">{{ way.subtitle }}</span>
                </span>
                <ky-icon class="text-subtext" name="right" />
              </button>
            </li>
          }
        </ul>
      }
    </common-page>
  `,
})
export class HomeAddWalletStep2Page extends PageBase {
  readonly data = input.required<ChainWallet>();
  @PageBase.QueryParam('backUrl') private readonly backUrl: PageAddress = 'wallet/home-manage-wallets';

  private readonly walletStore = inject(WalletDataStorageService);

  /** Two groups: ways to create a wallet, and ways to import one. */
  protected readonly groups = computed<AddWalletWay[][]>(() => {
    const isLarkspireChain = isInternalChain(this.data().chain);
    const types: WalletImportType[] = isLarkspireChain ? ['mnemonic'] : ['mnemonic', 'privateKey'];
    const importing = types.map((type): AddWalletWay => ({
      title: importTypeLabel(type, isLarkspireChain),
      subtitle: IMPORT_NOTES[type],
      path: 'wallet/home-import-wallet',
      type,
    }));
    return [CREATING, importing];
  });

  /** A second tap must not open a second page: the one-step page creates a wallet without asking. */
  protected readonly leave = singleFlight(async ({ path, type }: AddWalletWay) => {
    const { chain, symbol, notMainWalletKey } = this.data();
    try {
      const walletName = await this.createWalletName();
      const wallet: NewWallet = { chain, symbol, notMainWalletKey, walletName, type, backUrl: this.backUrl };
      await this.nav.routeTo(path, wallet);
    } catch (error) {
      showFailure(error);
    }
  });

  /** The first name like TRX-1, TRX-2 … that no imported wallet has. */
  private async createWalletName(): Promise<string> {
    const { chain, symbol } = this.data();
    const prefix = chainTable[chain].walletName ?? symbol;
    const names = (await this.walletStore.getPublicNotMainWalletList()).flat().map(({ name }) => name);
    let number = 1;
    while (names.includes(`${prefix}-${number}`)) number++;
    return `${prefix}-${number}`;
  }
}

const CREATING: AddWalletWay[] = [
  {
    title: $localize`:@@addWallet.oneStep:Create in one step`,
    subtitle: $localize`:@@addWallet.oneStepNote:Same password as your identity wallet, but a new mnemonic to back up`,
    path: 'wallet/home-one-step-create-wallet',
  },
  {
    title: $localize`:@@addWallet.create:Create with your own settings`,
    subtitle: $localize`:@@addWallet.createNote:Choose the name, the password and the language of the mnemonic`,
    path: 'wallet/home-create-wallet',
  },
];

const IMPORT_NOTES: Readonly<Record<WalletImportType, string>> = {
  mnemonic: $localize`:@@addWallet.mnemonicNote:Enter the words that you wrote down`,
  privateKey: $localize`:@@addWallet.privateKeyNote:Enter the key of a single address`,
};
