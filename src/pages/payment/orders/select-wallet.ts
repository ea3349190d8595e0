/*
 * Lists the user's wallets in a choice sheet and emits the picked one. Opening the sheet loads the
 * wallets, shows them, and then shows them again with balances unless these are hidden. The sheet
 * reports an index, so the component remembers the wallets behind the current choices.
 */
import { booleanAttribute, Component, inject, input, output, signal } from '@angular/core';
import { showFailure } from '#pages/shared/failures';
import { WalletDirectory, type SelectWalletItem } from '#pages/shared/wallet-directory';
import { LoggerService } from '#shell/framework/logger';
import type { Choice } from './choice-list';
import { ChoiceSheetComponent } from './choice-sheet';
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
  private readonly balances = inject(WalletBalances);
  private readonly console = inject(LoggerService).createLoggerForService(this, 'select-wallet');
  private wallets: readonly SelectWalletItem[] = [];
  protected readonly choices = signal<readonly Choice[] | undefined>(undefined);

  protected choiceOf(wallet: SelectWalletItem): Choice {
    const choice = walletChoice(wallet, this.wallet());
    return this.hideBalance() ? { ...choice, amount: undefined } : choice;
  }

  /** The wallets at once; what they have when that is known. */
  protected async openWalletList(): Promise<void> {
    try {
      this.show(await this.directory.getWalletList(this.supportChainList()));
      // This runs after the first show, which has set this.wallets to the list whose balances are
      // needed.
      if (!this.hideBalance()) this.show(await this.balances.of(this.wallets));
    } catch (error) {
      // A message appears only if there is nothing to pick from. If just the balances fail, or
      // wallets from an earlier opening are still there, the list stays usable and the error is
      // merely logged.
      if (this.wallets.length === 0) showFailure(error);
      this.console.warn(error);
    }
  }

  /**
   * Wallets and choices are replaced together, since selectWallet uses an index into the choices
   * to find the wallet.
   */
  private show(wallets: readonly SelectWalletItem[]): void {
    this.wallets = wallets;
    this.choices.set(wallets.map((wallet) => this.choiceOf(wallet)));
  }

  protected selectWallet(index: number): void {
    this.returnValue$.emit(this.wallets[index]!);
  }
}
