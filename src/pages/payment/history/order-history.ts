import { DatePipe } from '@angular/common';
import { Component, effect, inject, input, untracked } from '@angular/core';
import { ChainService } from '#chains/chain-service';
import { RechargeRecordState, type PaymentOrderRecord } from '#chains/vocabulary/payment-types';
import { AssetPictureComponent } from '#pages/shared/asset-picture';
import { showFailure } from '#pages/shared/failures';
import { PagedList, withoutRepeats } from '#pages/shared/paged-list';
import { PagedListComponent } from '#pages/shared/paged-list-view';
import { ToastPlugin } from '#shell/device/feedback';
import { ComponentBase } from '#shell/framework/bases';
import { singleFlight } from '#shell/framework/pacing';
import { PageReturnController } from '#shell/framework/page-results';
import { PAGE_KIT } from '#ui-kit/page/page-kit';
import { AmountFixedPipe } from '#ui-kit/pipes/pipes';
import { listPage } from '../client/operator-service';
import { TransactionDetailPage } from '../details/transaction-detail-page';
import type { HistoryKind, HistoryWallet } from './history-kinds';
import { failNote, legOf, orderDetailQuery } from './recorded-order';

/** The orders of one kind that one wallet has paid, or all wallets have, from the operator's records. */
@Component({
  selector: 'w-order-history',
  imports: [AmountFixedPipe, AssetPictureComponent, DatePipe, PAGE_KIT, PagedListComponent],
  templateUrl: './order-history.html',
  host: { class: 'block h-full' },
})
export class OrderHistoryComponent extends ComponentBase {
  readonly kind = input.required<HistoryKind>();
  /** Undefined until the wallet is known. */
  readonly wallet = input<HistoryWallet>();

  private readonly chains = inject(ChainService);

  protected readonly list = new PagedList<PaymentOrderRecord>(
    async (page = 1) => {
      const { kind, wallet } = this;
      const { pageSize } = kind();
      if (!kind().isPaidOn(wallet()!.chain)) return { entries: [] };
      const { dataList } = await kind().getRecords(wallet()!, page, pageSize);
      return listPage(dataList, page, pageSize);
    },
    withoutRepeats(({ orderId }) => orderId),
  );

  constructor() {
    super();
    effect(() => {
      this.kind();
      if (this.wallet()) untracked(() => this.list.restart());
    });
  }

  async updatePageInfo(): Promise<void> {
    if (this.wallet()) await this.list.renew().catch(() => {}); // the list shows its own failure
  }

  /** Whether an order in the list is still in progress. */
  get hasUnfinished(): boolean {
    return this.list.entries().some(({ state }) => UNFINISHED.includes(state));
  }

  /** The text for an empty list. It may say that the wallet cannot have such orders. */
  protected get emptyText(): string {
    const { chain = '' } = this.wallet() ?? {};
    return this.kind().isPaidOn(chain)
      ? $localize`:@@orders.none:No orders yet`
      : $localize`:@@orders.noneOnChain:Wallets on ${chain}:chain: have no such orders. Choose another wallet at the top right.`;
  }

  protected stateOf({ state }: PaymentOrderRecord): { readonly text: string; readonly color: string } {
    return STATES[state as RechargeRecordState] ?? STATES[RechargeRecordState.PENDING];
  }

  protected legsOf({ fromTxInfo, toTxInfo, toTxInfoArray }: PaymentOrderRecord) {
    const received = toTxInfoArray ?? (toTxInfo ? [toTxInfo] : []);
    return [
      ...(fromTxInfo ? [{ label: $localize`:@@orders.pay:Pay`, ...legOf(fromTxInfo) }] : []),
      ...received.map((leg, index) => ({ label: index ? '' : $localize`:@@orders.get:Get`, ...legOf(leg) })),
    ];
  }

  protected readonly gotoDetails = singleFlight(async (order: PaymentOrderRecord): Promise<void> => {
    const kind = this.kind();
    try {
      const detail = await kind.getDetail({ orderId: order.orderId });
      // The user may have left the history, or opened the one of another kind.
      if (this.isDestroyed || kind !== this.kind()) return;
      const retry = this.retryOf({ ...order, ...detail });
      this.opened = { order, retry };
      const query = orderDetailQuery(kind.title, order, detail, this.chains, !!retry);
      await this.nav.routeTo('mint/transaction-detail', query);
    } catch (error) {
      showFailure(error);
    }
  });

  /** The order whose details were opened last, with the function that repeats its failed step. */
  private opened?: { readonly order: PaymentOrderRecord; readonly retry?: Retry };

  @ComponentBase.OnInit()
  protected watchDetails(): void {
    new PageReturnController(this, TransactionDetailPage).pageReturn$.subscribe(({ orderId }) => {
      const { order, retry } = this.opened ?? {};
      if (order?.orderId === orderId && retry) void this.resubmit(order, retry);
    });
  }

  protected readonly failNote = failNote;

  /** The function that repeats an order's failed step, if the operator offers that. */
  protected retryOf({ state, orderState }: PaymentOrderRecord): Retry | undefined {
    return state === RechargeRecordState.FAIL ? this.kind().retries[orderState] : undefined;
  }

  /** The ids of orders whose failed step is being repeated. */
  @ComponentBase.State() protected resubmitted: readonly string[] = [];

  protected async resubmit({ orderId }: PaymentOrderRecord, retry: Retry) {
    this.resubmitted = [...this.resubmitted, orderId];
    try {
      await retry(orderId);
      void ToastPlugin.show($localize`:@@orders.resubmitted:Resubmit successfully`);
      await this.list.renew().catch(() => {});
    } catch (error) {
      showFailure(error);
    }
    this.resubmitted = this.resubmitted.filter((id) => id !== orderId);
  }
}

type Retry = (orderId: string) => Promise<unknown>;

const UNFINISHED: readonly PaymentOrderRecord['state'][] = [
  RechargeRecordState.PENDING,
  RechargeRecordState.TO_BE_POSTED,
];

const STATES: Readonly<Record<RechargeRecordState, { readonly text: string; readonly color: string }>> = {
  [RechargeRecordState.PENDING]: { text: $localize`:@@orders.statePending:Pending`, color: 'bg-third' },
  [RechargeRecordState.TO_BE_POSTED]: {
    text: $localize`:@@orders.toBePosted:To Be Posted`,
    color: 'bg-third',
  },
  [RechargeRecordState.POSTED]: { text: $localize`:@@orders.posted:Posted`, color: 'bg-primary' },
  [RechargeRecordState.FAIL]: { text: $localize`:@@orders.stateFailed:Failed`, color: 'bg-error' },
};
