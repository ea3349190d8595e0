import { Component, effect, inject, input, untracked } from '@angular/core';
import { FormGroup, ReactiveFormsModule } from '@angular/forms';
import { LOCAL_TO_NODE_CHAIN_NAME, type CHAIN_NAME } from '#chains/vocabulary/chain-names';
import { ActionButtonComponent } from '#pages/shared/action-button';
import { AssetPictureComponent } from '#pages/shared/asset-picture';
import { ContentStateComponent } from '#pages/shared/content-state';
import { showFailure } from '#pages/shared/failures';
import { AmountFieldComponent } from '#pages/shared/payment/amount-field';
import { amountField } from '#pages/shared/payment/amount-rules';
import { FeeChooserComponent } from '#pages/shared/payment/fee-chooser';
import { PayoutFeeTipsComponent } from '#pages/shared/payment/payout-fee-tips';
import { outdatedText } from '#pages/shared/payment/payment-flow';
import { SelectWalletService, type SelectWalletItem } from '#pages/shared/wallet-directory';
import { ToastPlugin } from '#shell/device/feedback';
import { ComponentBase } from '#shell/framework/bases';
import { FetchError } from '#shell/framework/fetch-service';
import { singleFlight, whenSeen } from '#shell/framework/pacing';
import { PageReturnController } from '#shell/framework/page-results';
import { fromBaseUnits, trimZeros } from '#toolkit/exact-numbers';
import { UserFacingError } from '#toolkit/user-facing-error';
import { IconComponent } from '#ui-kit/icons/icons';
import { PAGE_KIT } from '#ui-kit/page/page-kit';
import { amountFixed } from '#ui-kit/pipes/display-texts';
import { AmountFixedPipe } from '#ui-kit/pipes/pipes';
import { WalletService } from '#wallet/services/wallet-service';
import { AuthorizedFetchService } from '../client/authorized-fetch-service';
import type { HistoryLink } from '../details/order-detail-rows';
import { PullAreaComponent } from '../frame/pull-area';
import { OrderDraft } from './order-draft';
import type { OrderKind, OrderTerms, SupportAsset } from './order-kind';
import { OrderPayers, type OrderPayer } from './order-payers';
import { OrderPlacement, type PlacedOrder } from './order-placement';
import { highestAmount, ORDER_DECIMALS, orderError, quotaUsedText } from './order-rules';
import {
  chainsOf,
  exchangedSides,
  isSameAsset,
  isSameWallet,
  offersExchange,
  payableBy,
  receivableBy,
  sidesWith,
  type ChosenSides,
  type OrderSides,
} from './order-sides';
import { SelectAssetComponent, SelectWalletComponent } from './pickers';

/**
 * The form for every order: the user pays an amount of one asset to the operator, who pays another asset out to one of
 * the user's wallets. The differences between the kinds of orders are in their `OrderKind` records.
 */
@Component({
  selector: 'w-order-form',
  imports: [
    ActionButtonComponent,
    AmountFieldComponent,
    AmountFixedPipe,
    AssetPictureComponent,
    ContentStateComponent,
    FeeChooserComponent,
    IconComponent,
    PAGE_KIT,
    PayoutFeeTipsComponent,
    PullAreaComponent,
    ReactiveFormsModule,
    SelectAssetComponent,
    SelectWalletComponent,
  ],
  templateUrl: './order-form.html',
  host: { class: 'block h-full' },
})
export class OrderFormComponent extends ComponentBase {
  readonly kind = input.required<OrderKind>();
  /** The button's text while orders are possible. */
  readonly submitText = input.required<string>();
  /** Work that the page has to do before an order. If it returns false, the order is not placed. */
  readonly prepare = input<() => Promise<boolean>>(async () => true);

  private readonly device = inject(AuthorizedFetchService);
  private readonly directory = inject(SelectWalletService);
  private readonly wallets = inject(WalletService);
  private readonly payers = inject(OrderPayers);
  private readonly placement = inject(OrderPlacement);

  @ComponentBase.State() protected terms?: OrderTerms;
  /** Whether the form has nothing to show because it could not be loaded. */
  @ComponentBase.State() protected isUnanswered = false;
  @ComponentBase.State() protected payer?: OrderPayer;
  @ComponentBase.State() protected receiver?: OrderSides['receiver'];
  /** The wallets that the user has picked. They stay after a refresh if the new terms allow it. */
  private readonly picked: { payer?: SelectWalletItem; receiver?: SelectWalletItem } = {};

  @ComponentBase.State() protected readonly form = new FormGroup({
    amount: amountField(
      this,
      () => this.payer?.holdings()?.decimals ?? ORDER_DECIMALS,
      (units) => this.payer && orderError(units, this.payer),
    ),
  });

  constructor() {
    super();
    effect(() => {
      // Balances, limits and fees arrive while the form is open.
      this.payer?.holdings();
      this.payer?.limits();
      this.payer?.fee.units();
      untracked(() => this.form.controls.amount.updateValueAndValidity());
    });
  }

  /** The paying side, for parts that the page adds to the form. */
  get paying(): OrderSides['payer'] | undefined {
    return this.payer;
  }

  // The operator's offer

  @ComponentBase.OnInit()
  protected initInfo(): void {
    void whenSeen(this.hostElement).then(() => (this.terms ? undefined : this.updatePageInfo()));
    new PageReturnController(this, this.kind().history.page).pageReturn$.subscribe(({ wallet, fromType }) => {
      if (fromType === this.kind().fromType) this.confirmChangeWallet('payer', wallet);
    });
  }

  /** Loads the terms again, and empties the field for the amount. */
  readonly updatePageInfo = singleFlight(async (): Promise<void> => {
    this.form.reset();
    try {
      const terms = await this.loadTerms();
      const [payers, receivers] = await Promise.all([
        this.directory.getWalletList(chainsOf(terms.payable)),
        this.directory.getWalletList(chainsOf(terms.receivable)),
      ]);
      if (this.isDestroyed) return;
      this.terms = terms;
      this.isUnanswered = false;
      const { pay, receive } = this.kind().defaultChains;
      const payer = this.preselect(payers, pay, this.picked.payer);
      const receiver = this.preselect(receivers, receive, this.picked.receiver);
      if (payer && receiver) this.choose({ payer, receiver }, true);
      else this.payer = undefined; // under the new terms, no wallet can pay, or none can receive
    } catch (error) {
      this.console.warn(error);
      if (this.terms) showFailure(error);
      else this.isUnanswered = true;
    }
  });

  private async loadTerms(): Promise<OrderTerms> {
    const terms = await this.kind().loadTerms();
    localStorage.setItem(this.latestKey, (this.termsId = String(Math.random())));
    return terms;
  }
  /** The setting with the id of the terms that the operator has sent to this device last, in any window. */
  private get latestKey(): string {
    return `terms ${this.kind().fromType}`;
  }
  private termsId = '';

  /**
   * Runs when the user taps "Try again". If the operator does not recognise the device, asks the user to verify their
   * identity, which loading the terms of a mint or a redemption does not do.
   */
  protected readonly retry = singleFlight(async (): Promise<void> => {
    await this.device.getVerifyToken().catch(() => undefined); // the terms may arrive anyway
    await this.updatePageInfo();
  });

  /** The wallet that the user has picked, or the active one, or the main one on the usual chain, or the first one. */
  private preselect(
    list: readonly SelectWalletItem[],
    usualChain: CHAIN_NAME,
    picked?: SelectWalletItem,
  ): SelectWalletItem | undefined {
    const active = this.wallets.lastWalletActivate_subject.value;
    return (
      list.find((wallet) => isSameWallet(wallet, picked)) ??
      list.find((wallet) => isSameWallet(wallet, active)) ??
      list.find(({ isMain, chain }) => isMain && chain === usualChain) ??
      list[0]
    );
  }

  protected readonly chainsOf = chainsOf;
  protected readonly quotaUsedText = quotaUsedText;
  protected readonly offersExchange = offersExchange;

  private get sides(): OrderSides {
    return { payer: this.payer!, receiver: this.receiver! };
  }
  /** The assets that the chosen wallet can pay with. */
  protected get payable(): readonly SupportAsset[] {
    return payableBy(this.terms!, this.payer!.wallet);
  }
  /** The assets that the receiving wallet can get for the payment. */
  protected get receivable(): readonly SupportAsset[] {
    return receivableBy(this.terms!, this.sides);
  }
  protected get exchanged(): ChosenSides | undefined {
    return exchangedSides(this.terms!, this.sides);
  }

  // The user's choices

  protected confirmChangeWallet(side: 'payer' | 'receiver', wallet: SelectWalletItem): void {
    // The user may have picked the wallet in a history, which also lists chains that the current terms do not accept.
    if (side === 'payer' && this.terms?.payable.every(({ chain }) => chain !== wallet.chain)) return;
    this.picked[side] = wallet;
    // The terms may not have arrived yet.
    if (this.terms && this.payer && this.receiver) this.choose({ [side]: wallet });
  }

  protected exchangeSwap(): void {
    const exchanged = this.exchanged!;
    [this.picked.payer, this.picked.receiver] = [exchanged.payer, exchanged.receiver];
    this.choose(exchanged);
  }

  /** @param isNew whether the terms are new; then balances and limits are read again */
  protected choose(chosen: ChosenSides, isNew = false): void {
    const { payer: former } = this;
    const { payer, receiver } = sidesWith(this.terms!, chosen, former && this.sides);
    this.receiver = receiver;
    const isSamePayment =
      former && isSameWallet(payer.wallet, former.wallet) && isSameAsset(payer.asset, former.asset);
    if (isSamePayment && !isNew) return;
    this.payer = this.payers.create(payer, former);
    void this.readPayer();
  }

  private async readPayer(): Promise<void> {
    if (this.payer) await this.payers.read(this.payer, this.terms!, this.placement.remarkOf(this.draft));
  }

  protected fullAssets(): void {
    const { amount } = this.form.controls;
    const { decimals } = this.payer!.holdings()!;
    amount.markAsDirty();
    amount.setValue(trimZeros(fromBaseUnits(highestAmount(this.payer!), decimals)));
  }

  protected readonly clearAmount = () => this.form.reset();

  // The order

  /** An amount with 8 decimals, as the user sees it. */
  protected shown(units: bigint | string): string {
    return amountFixed(units, ORDER_DECIMALS, { removeZero: true, useGrouping: true }).replace(/^0$/, '0.00');
  }

  protected get draft(): OrderDraft {
    const { value, valid } = this.form.controls.amount;
    return new OrderDraft(this.terms!, this.payer!, this.receiver!, valid ? value : undefined);
  }

  /**
   * The same order with the operator's current terms, which the form adopts. Undefined if the order is no longer
   * offered, or does not keep what the user has seen (`OrderDraft.keeps`).
   */
  private async renewed(earlier: OrderDraft): Promise<OrderDraft | undefined> {
    const { payer, receiver } = earlier;
    const terms = await this.loadTerms();
    const pay = terms.payable.find((asset) => isSameAsset(asset, payer.asset));
    const receive = terms.receivable.find((asset) => isSameAsset(asset, receiver.asset));
    if (!pay || !receive) {
      void this.updatePageInfo();
      return undefined;
    }
    payer.limits.set(await terms.limits(pay, payer.wallet));
    this.terms = terms;
    this.payer = { ...payer, asset: pay };
    this.receiver = { wallet: receiver.wallet, asset: receive };
    this.form.controls.amount.updateValueAndValidity();
    return this.draft.keeps(earlier) ? this.draft : undefined;
  }

  protected readonly onSubmit = singleFlight(async (): Promise<void> => {
    const seen = this.draft;
    try {
      if (seen.isForItself) throw new UserFacingError(sameTokenText);
      if (!(await this.prepare()())) return;
      // Wait for a running update, which could replace the newer terms.
      await this.updatePageInfo.running;
      const { kind } = this;
      const draft = await this.renewed(seen);
      if (!draft) throw new UserFacingError(outdatedText);
      const placed = await this.placement.place(kind(), draft, this, async () => {
        const isLatest = localStorage.getItem(this.latestKey) === this.termsId;
        const isKept = kind().keepsPrices && isLatest;
        if (!isKept && !(await this.renewed(draft))) throw new UserFacingError(outdatedText);
      });
      if (placed) await this.leave(placed);
    } catch (error) {
      showFailure(error);
      // The operator may have refused the order because its price was outdated, so load the new terms.
      if (error instanceof FetchError && error.reply) await this.renewed(seen).catch(() => undefined);
    }
  });

  private async leave({ isAccepted, detail }: PlacedOrder): Promise<void> {
    this.form.reset();
    // Orders may change the prices, so load them again. But an order that may not have reached the operator yet may
    // still need the prices that were sent last.
    void (isAccepted ? this.updatePageInfo() : this.readPayer());
    if (isAccepted) void ToastPlugin.show(sentText);
    if (this.isDestroyed) return;
    if (!isAccepted) return this.gotoHistory();
    const query = { ...detail, history: JSON.stringify(this.history) };
    // If the page can't be loaded, users must not believe that the order has failed.
    await this.nav
      .routeTo('mint/transaction-detail', query)
      .catch(() => this.alert({ bodyMessage: sentText }));
  }

  gotoHistory(): void {
    const { path, query } = this.history;
    void this.nav.routeTo(path, query);
  }

  private get history(): HistoryLink {
    const { history, fromType } = this.kind();
    const { chain, address } = this.payer?.wallet ?? {};
    const supportList = JSON.stringify(
      chainsOf(this.terms?.payable ?? []).map((name) => LOCAL_TO_NODE_CHAIN_NAME[name]),
    );
    return { path: history.path, query: { ...history.query, fromType, chain, address, supportList } };
  }
}

const sentText = $localize`:@@payment.sent:Transaction sent successfully`;
const sameTokenText = $localize`:@@swap.sameToken:Same wallet and same token swap is not possible`;
