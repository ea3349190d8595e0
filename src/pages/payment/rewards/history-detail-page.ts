/*
 * Shows the rewards earned through one invite code: a card with totals for each level, and the
 * single orders inside a card. The page takes the code from its query, loads the levels and
 * creates a card for each of them. A card requests its first records as soon as it is created,
 * before anyone opens the details, because its button stays disabled until there are records.
 * Further ones load while the opened box is scrolled.
 */
import { Component, inject, input } from '@angular/core';
import { PagedList, withoutRepeats } from '#pages/shared/paged-list';
import { PagedListComponent } from '#pages/shared/paged-list-view';
import { ComponentBase, PageBase } from '#shell/framework/bases';
import { InfiniteScrollDirective, InfiniteScrollSpinnerComponent } from '#ui-kit/lists/infinite-scroll';
import { PAGE_KIT } from '#ui-kit/page/page-kit';
import { listPage } from '../client/operator-service';
import { PaymentService, type InviteLevelRecords, type InviteLevelReward } from '../client/payment-service';
import { PaymentFrameComponent } from '../frame/payment-frame';
import { RewardAmountPipe } from '../invite/reward-amount';
import { RewardRecordComponent } from './reward-record';

/**
 * The query's type requires the invite code, since without it the page can't tell whose rewards to
 * ask for.
 */
declare module '#shell/framework/navigation' {
  interface PageQueries {
    'history/detail': { inviteCode: string };
  }
}

/**
 * The size asked for in each request for a card's records. The request for the levels has no
 * pages.
 */
const PAGE_SIZE = 10;

/** The rewards from the user's friends, or from their friends. */
@Component({
  selector: 'ky-level-rewards',
  imports: [
    InfiniteScrollDirective,
    InfiniteScrollSpinnerComponent,
    PAGE_KIT,
    RewardAmountPipe,
    RewardRecordComponent,
  ],
  template: `
    @let shown = reward();
    @let hasRecords = list.entries().length > 0;
    <div class="flex flex-wrap items-end justify-between gap-3">
      <p class="flex-1 basis-40">
        <span class="block font-medium">
          @if (shown.level === 1) {
            <ng-container i18n="@@invite.level1">Your friends</ng-container>
          } @else {
            <ng-container i18n="@@invite.level2">Friends of friends</ng-container>
          }
        </span>
        <b class="text-xl font-semibold tabular-nums">{{ shown.reward | rewardAmount }} ZUSK</b>
        <span class="text-title/75 block text-sm" i18n="@@invite.levelFigures">
          Orders:&nbsp;{{ shown.depositNum }} · Addresses:&nbsp;{{ shown.addressNum }}
        </span>
      </p>
      <button
        voRippleButton
        class="min-h-11 shrink-0 rounded-xl px-5 text-sm"
        i18n="@@invite.details"
        [class]="hasRecords ? 'bg-title text-white' : 'bg-line text-title/75'"
        [disabled]="!hasRecords"
        [attr.aria-expanded]="checked"
        (click)="checked = !checked"
      >
        Details
      </button>
    </div>
    @if (checked) {
      <div
        class="mt-3 max-h-80 overflow-y-auto overscroll-contain"
        wInfiniteScroll
        [hasMore]="list.hasMore()"
        (infinited$)="$event.waitFor(list.loadMore())"
      >
        <ul>
          @for (record of list.entries(); track $index) {
            <li>
              <w-reward-record
                [address]="record.orderAddress"
                [reward]="record.inviteReward"
                timeFormat="yyyy-MM-dd HH:mm"
                [time]="record.createdTime"
                [amount]="record.orderAmount"
                [asset]="record.orderAsset"
              />
            </li>
          }
        </ul>
        <vo-infinite-scroll-spinner class="text-title/75 text-sm not-empty:py-2" i18n="@@list.loadingMore">
          Loading more…
        </vo-infinite-scroll-spinner>
      </div>
    }
  `,
  host: { class: 'block rounded-2xl bg-white p-4' },
})
export class LevelRewardsComponent extends ComponentBase {
  readonly inviteCode = input.required<string>();
  readonly reward = input.required<InviteLevelReward>();
  /**
   * Only decides whether the box with the records is rendered. The list belongs to the class, so
   * closing and opening the box again keeps the records that are already loaded.
   */
  @ComponentBase.State() protected checked = false;

  private readonly paymentServer = inject(PaymentService);
  /**
   * The first page is number 1, also when the list passes no number. A record's whole JSON text
   * serves as its key for finding repeats, so two orders that differ only in their time have
   * different keys. Repeats can come up if new records shift the pages between two requests.
   */
  protected readonly list = new PagedList<InviteLevelRecords['dataList'][number]>(async (page = 1) => {
    // The inputs must be read in here, when a request starts: required inputs have no value yet
    // while the fields are being created, and reading them then throws.
    const { level } = this.reward();
    const { dataList, pageSize } = await this.paymentServer.getInviteLevelRewardRecord(
      this.inviteCode(),
      level,
      page,
      PAGE_SIZE,
    );
    // Passes on the page size from the answer, which need not equal the size asked for.
    return listPage(dataList, page, pageSize);
  }, withoutRepeats(JSON.stringify));

  /**
   * Waits for the component's start, when the inputs read by the list's callback have been set.
   */
  @ComponentBase.OnInit()
  protected getInviteLevelRewardRecord(): void {
    this.list.open();
  }
}

/** An invite code's rewards by level: those from friends, and those from their friends. */
@Component({
  selector: 'ky-history-detail-page',
  imports: [LevelRewardsComponent, PagedListComponent, PaymentFrameComponent],
  template: `
    <w-payment-frame headerTitle="All rewards" i18n-headerTitle="@@invite.allRewards">
      <w-paged-list [list]="list" emptyText="No rewards yet" i18n-emptyText="@@invite.noRewardsYet">
        <div class="grid grid-cols-1 gap-3 px-5 pt-3">
          @for (reward of list.entries(); track reward) {
            <ky-level-rewards [inviteCode]="inviteCode" [reward]="reward" />
          }
        </div>
      </w-paged-list>
    </w-payment-frame>
  `,
})
export class HistoryDetailPage extends PageBase {
  @PageBase.QueryParam('inviteCode') protected readonly inviteCode: string = '';

  private readonly paymentServer = inject(PaymentService);
  /**
   * One answer holds all levels, so only entries are returned, with nothing about further pages.
   * The invite code is read when the callback runs, not when this field is created.
   */
  protected readonly list = new PagedList(async () => ({
    entries: await this.paymentServer.getInviteLevelRewardInfo(this.inviteCode),
  }));

  /**
   * The template tracks the levels by object identity. If the list gets new objects, it therefore
   * builds new cards, which start closed and request their records again.
   */
  @PageBase.OnInit()
  protected getInviteLevelRewardInfo(): void {
    this.list.open();
  }
}
