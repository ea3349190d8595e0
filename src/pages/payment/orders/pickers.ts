import { booleanAttribute, Component, inject, input, output } from '@angular/core';
import { CHAIN_NAME } from '#chains/vocabulary/chain-names';
import { SwapType } from '#chains/vocabulary/payment-types';
import { PaymentFlow, type Holdings } from '#pages/shared/payment/payment-flow';
import { SelectWalletService, type SelectWalletItem } from '#pages/shared/wallet-directory';
import { compareFractions, parseDecimal } from '#toolkit/exact-numbers';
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
  readonly specialType = input<SwapType>();
  readonly returnValue$ = output<SelectWalletItem>();

  private readonly directory = inject(SelectWalletService);
  private readonly balances = inject(WalletBalances);

  protected readonly choiceOf = (wallet: SelectWalletItem): Choice<SelectWalletItem> => {
    const choice = walletChoice(wallet, this.wallet());
    return this.hideBalance() ? { ...choice, amount: undefined, isDisabled: false } : choice;
  };

  protected readonly listWallets = async (show: (choices: Choice<SelectWalletItem>[]) => void) => {
    const chains = this.supportChainList();
    const listed = await this.directory.getWalletList(chains);
    const wallets =
      this.specialType() === SwapType.TRANSMIT
        ? transmitted(chains, listed, await this.directory.getWalletList(TRANSMIT_CHAINS))
        : listed;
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
  /** For a redemption: what an asset's balance has to exceed, in whole coins. */
  readonly redemptionAmount = input<string>();
  readonly returnValue$ = output<SupportAsset>();

  private readonly payments = inject(PaymentFlow);

  /** @param holdings null where they cannot be read: who pays with the asset does not know what he has of it */
  protected choiceOf(asset: SupportAsset, holdings?: Holdings | null): Choice<SupportAsset> {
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
      isDisabled: holdings === null || (holdings && !exceeds(holdings, this.redemptionAmount())),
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
        this.payments.getHoldings(chain, address, assetType, contractAddress).catch(() => null),
      ),
    );
    show(assets.map((asset, index) => this.choiceOf(asset, holdings[index])));
  };
}

export function exceeds(
  { balance, decimals }: Pick<Holdings, 'balance' | 'decimals'>,
  amount?: string,
): boolean {
  if (amount === undefined) return true;
  const held = { numerator: balance, denominator: 10n ** BigInt(decimals) };
  return balance > 0n && compareFractions(held, parseDecimal(amount)) > 0;
}

const TRANSMIT_CHAINS = [CHAIN_NAME.Ethereum, CHAIN_NAME.Virelle];

/** A transmission leads from an Ethereum wallet to the Virelle wallet that bears its address as its name, or back. */
export function transmitted(
  chains: readonly string[],
  wallets: readonly SelectWalletItem[],
  both: readonly SelectWalletItem[],
): readonly SelectWalletItem[] {
  const [chain, ...others] = chains;
  if (others.length > 0) return wallets;
  const isPair = (ethereum: SelectWalletItem, virelle: SelectWalletItem) =>
    ethereum.chain === CHAIN_NAME.Ethereum &&
    virelle.chain === CHAIN_NAME.Virelle &&
    virelle.name === ethereum.address;
  if (chain === CHAIN_NAME.Ethereum) return wallets.filter((own) => both.some((other) => isPair(own, other)));
  if (chain === CHAIN_NAME.Virelle) return wallets.filter((own) => both.some((other) => isPair(other, own)));
  return wallets;
}
