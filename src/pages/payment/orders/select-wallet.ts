import { booleanAttribute, Component, inject, input, output, signal } from '@angular/core';
import { ChainService } from '#chains/chain-service';
import { LOCAL_TO_NODE_CHAIN_NAME } from '#chains/vocabulary/chain-names';
import { showFailure } from '#pages/shared/failures';
import { WalletDirectory, type SelectWalletItem } from '#pages/shared/wallet-directory';
import { LoggerService } from '#shell/framework/logger';
import { addressHidden, amountFixed } from '#ui-kit/pipes/display-texts';
import { ChoiceSheetComponent, type Choice } from './choice-sheet';

/** Picks one of the user's wallets on some chains. */
@Component({
  selector: 'common-select-wallet-component',
  imports: [ChoiceSheetComponent],
  template: `
    <w-choice-sheet
      headerTitle="Select a wallet"
      i18n-headerTitle="@@orders.selectWallet"
      [current]="choiceOf(wallet())"
      [choices]="choices()"
      (opened)="openWalletList()"
      (chosen)="selectWallet($event)"
    />
  `,
})
export class SelectWalletComponent {
  readonly wallet = input.required<SelectWalletItem>();
  /** In the order of preference. */
  readonly supportChainList = input.required<readonly string[]>();
  readonly hideBalance = input(false, { transform: booleanAttribute });
  readonly returnValue$ = output<SelectWalletItem>();

  private readonly directory = inject(WalletDirectory);
  private readonly chains = inject(ChainService);
  private readonly console = inject(LoggerService).createLoggerForService(this, 'select-wallet');
  private wallets: readonly SelectWalletItem[] = [];
  protected readonly choices = signal<readonly Choice[] | undefined>(undefined);

  protected choiceOf(wallet: SelectWalletItem): Choice {
    const { chain, symbol, name, address, balance, decimals } = wallet;
    const amount = this.hideBalance()
      ? undefined
      : balance === undefined
        ? '------'
        : `${amountFixed(balance, decimals, { removeZero: true, useGrouping: true })} ${symbol}`;
    const { chain: ownChain, address: ownAddress } = this.wallet();
    return {
      assetType: symbol,
      chain,
      title: addressHidden(name),
      detail: `${chain} · ${addressHidden(address, { startIndex: 6, endIndex: 6 })}`,
      amount,
      isChosen: chain === ownChain && address === ownAddress,
    };
  }

  /** The wallets at once; what they have when that is known. */
  protected async openWalletList(): Promise<void> {
    try {
      this.show(await this.directory.getWalletList(this.supportChainList()));
      if (!this.hideBalance()) this.show(await this.withBalances(this.wallets));
    } catch (error) {
      if (this.wallets.length === 0) showFailure(error);
      this.console.warn(error);
    }
  }

  private show(wallets: readonly SelectWalletItem[]): void {
    this.wallets = wallets;
    this.choices.set(wallets.map((wallet) => this.choiceOf(wallet)));
  }

  private async withBalances(wallets: readonly SelectWalletItem[]): Promise<SelectWalletItem[]> {
    const queryParams = wallets.map(({ chain, address, symbol }) => ({
      chainName: LOCAL_TO_NODE_CHAIN_NAME[chain]!,
      address,
      assetType: this.chains.isLarkspireChainByChainName(chain) ? symbol : undefined,
    }));
    const answers = await this.chains.getWalletListBalance({ queryParams });
    return wallets.map((wallet) => {
      const tag = LOCAL_TO_NODE_CHAIN_NAME[wallet.chain];
      const known = answers.find(({ chainName, address }) => chainName === tag && address === wallet.address);
      return { ...wallet, balance: known?.amount };
    });
  }

  protected selectWallet(index: number): void {
    this.returnValue$.emit(this.wallets[index]!);
  }
}
