import { booleanAttribute, Component, inject, input, output } from '@angular/core';
import { PaymentFlow, type Holdings } from '#pages/shared/payment/payment-flow';
import { SelectWalletService, type SelectWalletItem } from '#pages/shared/wallet-directory';
import { amountFixed } from '#ui-kit/pipes/display-texts';
import type { Choice } from './choice-list';
import { ChoiceSheetComponent } from './choice-sheet';
import type { SupportAsset } from './order-kind';
import { WalletBalances, walletChoice } from './wallet-choices';

/** Picks one of the user's wallets on some chains. */
@Component({
  selector: 'common-select-wallet-component',
  imports: [ChoiceSheetComponent],
  template: `
    <w-choice-sheet
      headerTitle="Select a wallet"
      i18n-headerTitle="@@orders.selectWallet"
      [current]="choiceOf(wallet())"
      [load]="listWallets"
      (chosen)="returnValue$.emit($event)"
    />
  `,
})
export class SelectWalletComponent {
  readonly wallet = input.required<SelectWalletItem>();
  /** In the order of preference. */
  readonly supportChainList = input.required<readonly string[]>();
  readonly hideBalance = input(false, { transform: booleanAttribute });
  readonly returnValue$ = output<SelectWalletItem>();

  private readonly directory = inject(SelectWalletService);
  private readonly balances = inject(WalletBalances);

  protected readonly choiceOf = (wallet: SelectWalletItem): Choice<SelectWalletItem> => {
    const choice = walletChoice(wallet, this.wallet());
    return this.hideBalance() ? { ...choice, amount: undefined } : choice;
  };

  protected readonly listWallets = async (show: (choices: Choice<SelectWalletItem>[]) => void) => {
    const wallets = await this.directory.getWalletList(this.supportChainList());
    show(wallets.map(this.choiceOf));
    if (!this.hideBalance()) show((await this.balances.of(wallets)).map(this.choiceOf));
  };
}

/** Picks one of the assets that an order may pay or give. */
@Component({
  selector: 'common-select-asset-component',
  imports: [ChoiceSheetComponent],
  template: `
    <w-choice-sheet
      headerTitle="Select a token"
      i18n-headerTitle="@@orders.selectToken"
      [current]="choiceOf(asset())"
      [isFixed]="supportAssetList().length < 2"
      [load]="listAssets"
      (chosen)="returnValue$.emit($event)"
    />
  `,
})
export class SelectAssetComponent {
  readonly asset = input.required<SupportAsset>();
  readonly supportAssetList = input.required<readonly SupportAsset[]>();
  /** Whose balances are shown; without one, none are. */
  readonly selectAddress = input<string>();
  readonly returnValue$ = output<SupportAsset>();

  private readonly payments = inject(PaymentFlow);

  protected choiceOf(asset: SupportAsset, holdings?: Holdings): Choice<SupportAsset> {
    const { assetType, chain, logoUrl } = asset;
    const amount = holdings
      ? amountFixed(holdings.balance, holdings.decimals, { removeZero: true, useGrouping: true })
      : '------';
    return {
      item: asset,
      assetType,
      chain,
      logoUrl,
      title: assetType,
      detail: chain,
      amount: this.selectAddress() ? amount : undefined,
      isChosen: asset === this.asset(),
    };
  }

  protected readonly listAssets = async (show: (choices: Choice<SupportAsset>[]) => void) => {
    const assets = this.supportAssetList();
    show(assets.map((asset) => this.choiceOf(asset)));
    const address = this.selectAddress();
    if (!address) return;
    const holdings = await Promise.all(
      assets.map(({ chain, assetType, contractAddress }) =>
        // One that cannot be read does not hide the others.
        this.payments.getHoldings(chain, address, assetType, contractAddress).catch(() => undefined),
      ),
    );
    show(assets.map((asset, index) => this.choiceOf(asset, holdings[index])));
  };
}
