import { Component } from '@angular/core';
import { ActionButtonComponent } from '#pages/shared/action-button';
import { PageBase } from '#shell/framework/bases';
import { ReturnValueSubject } from '#shell/framework/page-results';
import { IconComponent } from '#ui-kit/icons/icons';
import { PAGE_KIT } from '#ui-kit/page/page-kit';
import { ListItemComponent } from './list-item';
import {
  DETAIL_TYPE,
  type DetailListGroup,
  type DetailListRow,
  type HistoryLink,
  type TransactionDetailQuery,
} from './order-detail-rows';

declare module '#shell/framework/navigation' {
  interface PageQueries {
    'mint/transaction-detail': TransactionDetailQuery;
  }
}

interface RowGroup {
  readonly title?: string;
  readonly list: readonly DetailListRow[];
}

/** Shows an order of any kind, as described by the page that opens this one. */
@Component({
  selector: 'ky-transaction-detail-page',
  imports: [ActionButtonComponent, IconComponent, ListItemComponent, PAGE_KIT],
  template: `
    <common-page
      contentSafeArea
      contentBackground="env-2"
      headerBackground="env-2"
      [headerTitle]="i18nTitleText"
    >
      <div class="grid justify-items-center gap-2 pt-2 pb-6 text-center" role="status">
        <ky-icon class="text-5xl" [name]="icon" />
        <p class="text-title font-medium wrap-anywhere">{{ statusText }}</p>
        @if (query.note) {
          <p class="text-sm">{{ query.note }}</p>
        }
      </div>
      <div class="grid grid-cols-1 gap-3 pb-6">
        @for (group of groups; track $index) {
          <section class="grid grid-cols-1 gap-3 rounded-2xl bg-white p-4">
            @if (group.title) {
              <h2 class="text-title/75 text-sm">{{ group.title }}</h2>
            }
            @for (row of group.list; track $index) {
              <ky-list-item [row]="row" />
            }
          </section>
        }
      </div>
      @if (query.history) {
        <button footer wAction i18n="@@orders.history" (click)="openHistory()">History</button>
      } @else if (query.canResubmit) {
        <button footer wAction i18n="@@orders.resubmit" (click)="resubmit()">Resubmit</button>
      }
    </common-page>
  `,
})
export class TransactionDetailPage extends PageBase {
  @PageBase.QueryParams() protected readonly query: Partial<TransactionDetailQuery> = {};
  /** Tells the history to repeat the failed step of this order. */
  readonly returnValue$ = new ReturnValueSubject<{ readonly orderId: string }>();
  @PageBase.State() protected groups: readonly RowGroup[] = [];

  @PageBase.OnInit()
  protected readRows(): void {
    try {
      this.groups = groupRows(JSON.parse(this.query.listData ?? '[]') as DetailListGroup[]);
    } catch (error) {
      this.console.error(error);
    }
  }

  /** Replaces this page, which the user has already seen, by the history. */
  protected openHistory(): void {
    const { path, query } = JSON.parse(this.query.history!) as HistoryLink;
    void this.nav.routeTo(path, query, true);
  }

  protected resubmit(): void {
    this.returnValue$.return({ orderId: this.query.orderId! });
    this.nav.back();
  }

  protected get i18nTitleText(): string {
    const { headerTitle = '' } = this.query;
    return TITLES.find(([key]) => headerTitle.includes(key))?.[1] ?? redemptionTitle;
  }

  protected get icon(): string {
    return ICONS[this.query.status ?? DETAIL_TYPE.PENDING] ?? ICONS.PENDING;
  }

  protected get statusText(): string {
    const { status, orderFailReason, chainName = '' } = this.query;
    switch (status) {
      case DETAIL_TYPE.FAIL:
        return orderFailReason
          ? $localize`:@@orders.failed:Failed - ${orderFailReason}:reason:`
          : $localize`:@@orders.chainFailed:Failed - ${chainName}:chain: Network Transaction Error`;
      case DETAIL_TYPE.POSTED:
        return $localize`:@@orders.posted:Posted`;
      case DETAIL_TYPE.TOBEPOSTED:
        return $localize`:@@orders.toBePosted:To Be Posted`;
      default:
        return $localize`:@@orders.submitted:Submitted, waiting for confirmation on the chain.`;
    }
  }
}

/** Neighbouring rows without a group share one box; empty ones are left out. */
function groupRows(entries: readonly DetailListGroup[]): RowGroup[] {
  const groups: RowGroup[] = [];
  let singles: DetailListRow[] | undefined;
  for (const entry of entries) {
    if ('list' in entry) {
      if (entry.list.length > 0) groups.push(entry);
      singles = undefined;
    } else if (entry.texts[0]?.value !== '') {
      if (!singles) groups.push({ list: (singles = []) });
      singles.push(entry);
    }
  }
  return groups;
}

const ICONS: Readonly<Record<DETAIL_TYPE, string>> = {
  FAIL: 'trade-failed',
  PENDING: 'trade-pending',
  POSTED: 'trade-successful',
  TOBEPOSTED: 'to-be-posted',
};

/** Translates the kind of an order, which pages pass in English. The first match counts. */
const TITLES: readonly (readonly [key: string, title: string])[] = [
  ['Mint Detail', $localize`:@@orders.mintDetail:Mint Detail`],
  ['Withdraw Detail', $localize`:@@orders.withdrawDetail:Withdraw Detail`],
  ['Swap Detail', $localize`:@@orders.swapDetail:Swap Detail`],
  ['Upgrade Detail', $localize`:@@orders.upgradeDetail:Upgrade Detail`],
  ['IWO Detail', $localize`:@@orders.iwoDetail:IWO Detail`],
  ['Transmit Detail', $localize`:@@orders.transmitDetail:Transmit Detail`],
];
const redemptionTitle = $localize`:@@orders.redemptionDetail:Redemption Detail`;
