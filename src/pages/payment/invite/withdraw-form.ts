/*
 * Collects the amount and the receiving wallet of a withdrawal and returns them as an order, which
 * the opener carries out. `initInfo` loads the limits, the wallets and the number of withdrawals;
 * `errorOf` checks the amount against the limits, and `onSubmit` fetches the withdrawable amount
 * again before it returns the order. Limits and available amounts are strings of base units,
 * whereas the form field holds decimal text, so the two must be converted before they are
 * compared.
 */
import { Component, inject, input, Output } from '@angular/core';
import { FormGroup, ReactiveFormsModule } from '@angular/forms';
import { FROM_TYPE } from '#chains/chain-contract';
import { CHAIN_NAME } from '#chains/vocabulary/chain-names';
import { ActionButtonComponent } from '#pages/shared/action-button';
import { AssetPictureComponent } from '#pages/shared/asset-picture';
import { failureText, showFailure } from '#pages/shared/failures';
import { AmountFieldComponent } from '#pages/shared/payment/amount-field';
import { amountField } from '#pages/shared/payment/amount-rules';
import { SelectWalletService, type SelectWalletItem } from '#pages/shared/wallet-directory';
import { ToastPlugin } from '#shell/device/feedback';
import { NetworkPlugin } from '#shell/device/network';
import { PageBase } from '#shell/framework/bases';
import { FETCH_FAILURE } from '#shell/framework/fetch-service';
import { OpenOverlays } from '#shell/framework/overlays';
import { singleFlight } from '#shell/framework/pacing';
import { ReturnValueSubject } from '#shell/framework/page-results';
import { fromBaseUnits, toBaseUnits, toBigInt, trimZeros } from '#toolkit/exact-numbers';
import { SpinnerComponent } from '#ui-kit/components/spinner';
import { IconComponent } from '#ui-kit/icons/icons';
import { PAGE_KIT } from '#ui-kit/page/page-kit';
import { amountFixed } from '#ui-kit/pipes/display-texts';
import { KyvoDataStorageService } from '#wallet/stores/store-services';
import { WithdrawService, type WithdrawConfig } from '../client/order-services';
import { ChoiceListComponent } from '../orders/choice-list';
import { WalletBalances, walletChoice } from '../orders/wallet-choices';
import { REWARD_DECIMALS, Withdrawals, type WithdrawOrder } from './withdrawals';

/**
 * Formats base units for display only. With 8 decimals, "123450000000" is 1234.5, to which
 * grouping is added; the result must not be used in calculations.
 */
const shown = (units: string) => amountFixed(units, REWARD_DECIMALS, { removeZero: true, useGrouping: true });

/**
 * Asks for the amount and wallet of a withdrawal. Only one bottom sheet can be open, so the list of wallets replaces the
 * form in it.
 */
@Component({
  selector: 'ky-withdraw-component',
  imports: [
    ActionButtonComponent,
    AmountFieldComponent,
    AssetPictureComponent,
    ChoiceListComponent,
    IconComponent,
    PAGE_KIT,
    ReactiveFormsModule,
    SpinnerComponent,
  ],
  templateUrl: './withdraw-form.html',
})
export class WithdrawComponent extends PageBase {
  readonly inviteCode = input.required<string>();
  /** The amount that the opening page shows, with 8 decimals. */
  readonly withdrawable = input('0');
  readonly fromType = input(FROM_TYPE.INVITE);
  @Output() readonly returnValue$ = new ReturnValueSubject<WithdrawOrder>();

  private readonly withdrawals = inject(Withdrawals);
  private readonly operator = inject(WithdrawService);
  private readonly directory = inject(SelectWalletService);
  private readonly balances = inject(WalletBalances);
  private readonly counts = inject(KyvoDataStorageService);
  private readonly overlays = inject(OpenOverlays);
  /**
   * Takes the list of wallets out of `overlays` again. Undefined until the list is first opened.
   */
  private forgetList?: () => void;

  @PageBase.State() protected withdrawConfig?: WithdrawConfig;
  /** Why the form cannot be shown. */
  @PageBase.State() protected problem = '';
  /** The amount that can be withdrawn now, which is newer than the opening page's. */
  @PageBase.State() private current?: string;
  @PageBase.State() protected withdrawTimes = 0;
  @PageBase.State() protected walletList: readonly SelectWalletItem[] = [];
  /**
   * The first wallet until the user picks another, and undefined while loading or if there are no
   * wallets.
   */
  @PageBase.State() protected receiveWalletInfo?: SelectWalletItem;
  @PageBase.State() protected isListOpen = false;

  /**
   * The functions are called when the field is checked, so they see the limits and amounts of that
   * moment, not those at creation.
   */
  @PageBase.State() protected readonly form = new FormGroup({
    amount: amountField(
      this,
      () => REWARD_DECIMALS,
      (units) => this.errorOf(units),
    ),
  });

  protected readonly titles = {
    form: $localize`:@@invite.withdrawTitle:Withdraw rewards`,
    wallets: $localize`:@@orders.selectWallet:Select a wallet`,
  };

  /**
   * Once `onSubmit` has fetched `current`, it replaces the input in the checks, the texts and
   * `fullAssets`.
   */
  private get availableUnits(): string {
    return this.current ?? this.withdrawable();
  }
  protected get available(): string {
    return shown(this.availableUnits);
  }
  /**
   * Needs a loaded `withdrawConfig`, because the assertion does not check for it.
   */
  protected get limits() {
    const { min, max, limitPerDay } = this.withdrawConfig!;
    return { min: shown(min), max: shown(max), times: limitPerDay };
  }
  /**
   * Without a config the limit counts as 0, so the form counts as used up. With a limit of 3, it
   * is used up from the third withdrawal on.
   */
  protected get isUsedUp(): boolean {
    return this.withdrawTimes >= (this.withdrawConfig?.limitPerDay ?? 0);
  }
  /**
   * An empty list never reaches the assertion, and `initInfo` sets the chosen wallet together with
   * the list.
   */
  protected get choices() {
    return this.walletList.map((wallet) => walletChoice(wallet, this.receiveWalletInfo!));
  }

  @PageBase.OnInit()
  protected readonly initInfo = singleFlight(async (): Promise<void> => {
    this.problem = '';
    try {
      // The three requests run at the same time. If one fails, nothing is assigned.
      const [config, wallets, times] = await Promise.all([
        this.operator.getWithdrawConfig(),
        this.directory.getWalletList([CHAIN_NAME.Ravelin]),
        this.counts.getWithdrawTimes(this.inviteCode()),
      ]);
      this.withdrawTimes = times;
      this.walletList = wallets;
      this.receiveWalletInfo = wallets[0];
      // Set before the balances are requested, because the `catch` block uses it to tell whether
      // the form has what it needs. If only the balances fail, the wallets stay listed without
      // them and `problem` stays empty.
      this.withdrawConfig = config;
      this.walletList = await this.balances.of(wallets);
    } catch (error) {
      this.console.warn(error);
      if (!this.withdrawConfig) this.problem = failureText(error);
    }
  });

  /**
   * The order decides which message appears. With limits of 1 and 10 and 5 available, 0 is no
   * valid number, 12 is out of range, and 6 is within the range but exceeds what is available.
   */
  private errorOf(units: bigint): string | undefined {
    if (!this.withdrawConfig) return undefined;
    if (units <= 0n) return $localize`:@@payment.zero:Enter a valid number`;
    const { min, max } = this.limits;
    // Both limits are themselves allowed. The comparison uses the raw units, since `min` and `max`
    // above are display texts.
    if (units < toBigInt(this.withdrawConfig.min) || units > toBigInt(this.withdrawConfig.max))
      return $localize`:@@invite.range:From ${min}:least: to ${max}:most: ZUSK`;
    if (units > toBigInt(this.availableUnits))
      return $localize`:@@invite.exceeds:Only ${this.available}:amount: ZUSK available`;
    return undefined;
  }

  protected fullAssets(): void {
    const { amount } = this.form.controls;
    // `setValue` does not mark a control as edited, unlike typing.
    amount.markAsDirty();
    // "250000000" becomes 2.5. The value is still checked by `errorOf`, so it can be rejected if
    // it exceeds the maximum per withdrawal.
    amount.setValue(trimZeros(fromBaseUnits(this.availableUnits, REWARD_DECIMALS)));
  }

  protected readonly clearAmount = () => this.form.reset();

  protected readonly onSubmit = singleFlight(async (): Promise<void> => {
    // The code and the amount are read before the wait, so the amount that is compared below is
    // also the one that is returned, even if the field changes meanwhile.
    const inviteCode = this.inviteCode();
    const { amount } = this.form.getRawValue();
    // Comes before the check of the form, so that the user learns of the daily limit even if the
    // amount is invalid.
    if (this.isUsedUp) {
      return ToastPlugin.show(
        $localize`:@@invite.timesUsed:Only ${this.limits.times}:count: withdrawals per day`,
      );
    }
    if (this.form.invalid) return;
    if (!NetworkPlugin.getOnlineStatus$().value) return showFailure(FETCH_FAILURE.offline);
    try {
      // The amount may have changed since the page was opened. This also rejects while an earlier
      // withdrawal is unconfirmed.
      this.current = await this.withdrawals.getWithdrawable(inviteCode);
    } catch (error) {
      // The previous withdrawal may have been accepted after all. Empty the form, so that the user does not withdraw
      // the same amount again by mistake.
      this.form.reset();
      return showFailure(error);
    }
    // The field was checked against the older amount. If 2 was entered and "150000000" is left,
    // 200000000 exceeds it and the order is refused; an equal amount passes.
    if (toBaseUnits(amount, REWARD_DECIMALS) > toBigInt(this.current)) {
      this.form.reset();
      return ToastPlugin.show(
        $localize`:@@invite.insufficient:Insufficient amount to withdraw. The maximum amount withdrawn must not exceed ${this.available}:amount: ZUSK`,
      );
    }
    // Read after the wait, so a wallet picked meanwhile counts. There must be at least one wallet.
    const wallet = this.receiveWalletInfo!;
    this.returnValue$.return({ inviteCode, amount, wallet, fromType: this.fromType() });
  });

  protected selectWallet(wallet: SelectWalletItem): void {
    this.receiveWalletInfo = wallet;
    // Going back closes the list through its entry in `overlays`, so `isListOpen` is not changed
    // here.
    this.nav.back();
  }

  /** Shows the wallets. Going back leads to the form first, and only then out of the sheet. */
  protected openSelectWallet(): void {
    this.isListOpen = true;
    this.forgetList = this.overlays.add({
      kind: 'bottom-sheet',
      close: () => (this.isListOpen = false),
    });
  }

  @PageBase.OnDestroy()
  protected leaveList(): void {
    // Without this, the entry could outlive the form and its `close` would act on a destroyed
    // component. The list may never have been opened, hence the `?.`.
    this.forgetList?.();
  }
}
