/*
 * Offers wallets and assets in a choice sheet and emits the item that the user picks. Each
 * component hands the sheet a load function, which calls show at once with what is known and again
 * when balances have arrived, so the list does not wait for them. Each choice carries its wallet
 * or asset as the item, so no index has to be mapped back. The functions at the end hold the rules
 * for disabling an asset and for narrowing the wallets of a transmission.
 */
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

/** Lets the user pick one of their wallets on some chains. */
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
  /** The chains whose wallets are listed, in this order. */
  readonly supportChainList = input.required<readonly string[]>();
  readonly hideBalance = input(false, { transform: booleanAttribute });
  readonly specialType = input<SwapType>();
  readonly returnValue$ = output<SelectWalletItem>();

  private readonly directory = inject(SelectWalletService);
  private readonly balances = inject(WalletBalances);

  /**
   * An arrow function keeps its this when it is passed to map. walletChoice disables a wallet
   * without a balance; with hidden balances none is read here, so that has to be undone or such
   * wallets could not be picked.
   */
  protected readonly choiceOf = (wallet: SelectWalletItem): Choice<SelectWalletItem> => {
    const choice = walletChoice(wallet, this.wallet());
    return this.hideBalance() ? { ...choice, amount: undefined, isDisabled: false } : choice;
  };

  protected readonly listWallets = async (show: (choices: Choice<SelectWalletItem>[]) => void) => {
    const chains = this.supportChainList();
    const listed = await this.directory.getWalletList(chains);
    // A single-chain list lacks the wallets of the other chain, so a transmission also loads those
    // of both chains to look for counterparts.
    const wallets =
      this.specialType() === SwapType.TRANSMIT
        ? transmissionWallets(chains, listed, await this.directory.getWalletList(TRANSMIT_CHAINS))
        : listed;
    show(wallets.map(this.choiceOf));
    // The balances come back in copies of the wallets. The chosen one is still marked, because
    // walletChoice compares chain and address and not the objects.
    if (!this.hideBalance()) show((await this.balances.of(wallets)).map(this.choiceOf));
  };
}

/** Lets the user pick one of the assets that an order can pay or give. */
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
  /** The address whose balances are shown, if any. */
  readonly selectAddress = input<string>();
  /** For a redemption: the amount that an asset's balance must exceed, in whole coins. */
  readonly redemptionAmount = input<string>();
  readonly returnValue$ = output<SupportAsset>();

  private readonly payments = inject(PaymentFlow);

  /** @param holdings null if the balance could not be read: the asset is then disabled */
  protected choiceOf(asset: SupportAsset, holdings?: Holdings | null): Choice<SupportAsset> {
    const { assetType, chain, logoUrl } = asset;
    const amount = holdings
      ? amountFixed(holdings.balance, holdings.decimals, { removeZero: true, useGrouping: true })
      : '------';
    // Undefined holdings are not known yet and leave the asset enabled, while null disables it.
    // The chosen asset is recognized by reference, so an equal copy in the list would not be
    // marked.
    return {
      item: asset,
      assetType,
      chain,
      logoUrl,
      title: assetType,
      detail: chain,
      amount: this.selectAddress() ? amount : undefined,
      isChosen: asset === this.asset(),
      isDisabled: holdings === null || (holdings && !isEnoughFor(holdings, this.redemptionAmount())),
    };
  }

  /**
   * Without an address the first list is also the final one, with no amounts and nothing disabled.
   */
  protected readonly listAssets = async (show: (choices: Choice<SupportAsset>[]) => void) => {
    const assets = this.supportAssetList();
    show(assets.map((asset) => this.choiceOf(asset)));
    const address = this.selectAddress();
    if (!address) return;
    const holdings = await Promise.all(
      assets.map(({ chain, assetType, contractAddress }) =>
        // Show the others even if one balance cannot be read.
        this.payments.getHoldings(chain, address, assetType, contractAddress).catch(() => null),
      ),
    );
    // Promise.all keeps the order of its input, so each result belongs to the asset at the same
    // index.
    show(assets.map((asset, index) => this.choiceOf(asset, holdings[index])));
  };
}

/**
 * Compares exact fractions, so no rounding can tip the result: 10,000,000 units of 6 decimals are
 * 10 coins, which is enough for 8.8 but not for 10. Without an amount any balance will do, even
 * zero; with an amount, a zero balance is refused.
 */
export function isEnoughFor(
  { balance, decimals }: Pick<Holdings, 'balance' | 'decimals'>,
  amount?: string,
): boolean {
  if (amount === undefined) return true;
  const held = { numerator: balance, denominator: 10n ** BigInt(decimals) };
  return balance > 0n && compareFractions(held, parseDecimal(amount)) > 0;
}

const TRANSMIT_CHAINS = [CHAIN_NAME.Ethereum, CHAIN_NAME.Virelle];

/** A transmission moves assets between an Ethereum wallet and the Virelle wallet whose name is the Ethereum address. */
export function transmissionWallets(
  chains: readonly string[],
  wallets: readonly SelectWalletItem[],
  both: readonly SelectWalletItem[],
): readonly SelectWalletItem[] {
  const [chain, ...others] = chains;
  // The list is narrowed only for a single chain. With several chains, both sides of a pair may be
  // picked, so all wallets stay.
  if (others.length > 0) return wallets;
  const isPair = (ethereum: SelectWalletItem, virelle: SelectWalletItem) =>
    ethereum.chain === CHAIN_NAME.Ethereum &&
    virelle.chain === CHAIN_NAME.Virelle &&
    virelle.name === ethereum.address;
  if (chain === CHAIN_NAME.Ethereum) return wallets.filter((own) => both.some((other) => isPair(own, other)));
  // The arguments of isPair change places here, because its first one has to be the Ethereum
  // wallet.
  if (chain === CHAIN_NAME.Virelle) return wallets.filter((own) => both.some((other) => isPair(other, own)));
  return wallets;
}
