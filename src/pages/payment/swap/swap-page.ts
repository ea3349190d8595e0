/*
 * Loads the pools, a year of prices and the state of the swap market, and derives from them what
 * the Swap tab shows. Requests write to a few signals, and computed signals turn these into the
 * chart's points, the change and the texts. Prices and market are read side by side, and each
 * keeps its earlier data when its own request brings nothing. The market response also starts the
 * countdown, which loads everything again when a stage begins.
 */
import { Component, computed, inject, signal } from '@angular/core';
import { CHAIN_NAME } from '#chains/vocabulary/chain-names';
import { SwapPriceKeyType } from '#chains/vocabulary/payment-types';
import { AssetPictureComponent } from '#pages/shared/asset-picture';
import { AssetPrices } from '#pages/wallet/home/asset-prices';
import { TabShell } from '#pages/wallet/tabs/tab-shell';
import { PageBase } from '#shell/framework/bases';
import type { NoQuery } from '#shell/framework/navigation';
import { singleFlight } from '#shell/framework/pacing';
import { SpinnerComponent } from '#ui-kit/components/spinner';
import { IconComponent } from '#ui-kit/icons/icons';
import { PAGE_KIT } from '#ui-kit/page/page-kit';
import { amountFixed, formatNumber, toZUSK, type ToZUSKOptions } from '#ui-kit/pipes/display-texts';
import { PaymentService } from '../client/payment-service';
import { SwapService, type SwapMarket } from '../client/swap-service';
import { HeaderButtonComponent } from '../frame/header-button';
import { PaymentFrameComponent } from '../frame/payment-frame';
import { PullAreaComponent } from '../frame/pull-area';
import { CHART_PERIODS, lastChange, pointsOf, type ChartPeriod } from './chart-periods';
import { PriceChartComponent, type PricePoint } from './price-chart';
import { StageCountdown } from './stage-countdown';

/**
 * Merges the routes into the navigation's type, so that they are known there as routes without a
 * query.
 */
declare module '#shell/framework/navigation' {
  interface PageQueries {
    swap: NoQuery;
    'swap/rvln-swap': NoQuery;
  }
}

/**
 * A year of 365 days. At one price a day that is well below the page size of 999 in readPrices, so
 * the first page is enough.
 */
const YEAR_MS = 365 * 86_400_000;

/** The Swap tab: the price of RVLN now and in the past, and links to the swaps. */
@Component({
  selector: 'ky-swap-page',
  imports: [
    AssetPictureComponent,
    HeaderButtonComponent,
    IconComponent,
    PAGE_KIT,
    PaymentFrameComponent,
    PriceChartComponent,
    PullAreaComponent,
    SpinnerComponent,
  ],
  providers: [StageCountdown],
  templateUrl: './swap-page.html',
})
export class SwapPage extends PageBase {
  /**
   * The injector finds a TabShell only if the page stands inside the tabs; a page opened by its
   * own route gets null.
   */
  private readonly isTab = inject(TabShell, { optional: true }) !== null;
  private readonly prices = inject(AssetPrices);
  private readonly paymentServer = inject(PaymentService);
  private readonly swaps = inject(SwapService);
  protected readonly countdown = inject(StageCountdown);

  protected readonly CHART_PERIODS = CHART_PERIODS;
  protected readonly market = signal<SwapMarket | undefined>(undefined);
  /** The daily prices of a year. Undefined until the first request for them has ended, and empty if it has failed. */
  protected readonly history = signal<readonly PricePoint[] | undefined>(undefined);
  protected readonly period = signal<ChartPeriod>(CHART_PERIODS[0]!);
  /**
   * Cuts the period out of the loaded year, so choosing another period needs no request.
   */
  protected readonly shownPoints = computed(() => pointsOf(this.period(), this.history() ?? []));

  private readonly pool = computed(() => this.prices.poolOf(SwapPriceKeyType.RVLN));
  /**
   * The amount is in the smallest unit. With the 8 decimals that figures uses, 100000000 is one
   * RVLN, so this is the price of a single coin.
   */
  protected readonly currentPrice = computed(() => this.worthOf('100000000', { prefix: '' }));
  /**
   * Compares the last two shown points, not the ends of the period. A period that contains only
   * one point gives 0.
   */
  protected readonly change = computed(() => lastChange(this.shownPoints()));

  protected readonly figures = computed(() => {
    // Before the first response, the empty object leaves both amounts undefined, and the figures
    // show dashes.
    const { issuedAssetPrealnum: issued, remainAssetPrealnum: circulating } = this.market() ?? {};
    const count = (amount?: string) => (amount ? formatNumber(amountFixed(amount, 8)) : '------');
    return [
      {
        label: $localize`:@@swap.marketCap:Market Cap`,
        value: (issued && this.worthOf(issued, { useGrouping: true })) || '------',
      },
      { label: $localize`:@@swap.totalSupply:Total Supply`, value: count(issued) },
      { label: $localize`:@@swap.circulating:Circulating Supply`, value: count(circulating) },
    ];
  });

  protected readonly swapOpensText = computed(() => {
    const stages = this.market()?.swapTimeInfos ?? [];
    // Pads hours and minutes, so 9:05 and 21:30 become "09:05,21:30(UTC+8)" in the text below.
    const times = stages.map(({ startTime }) =>
      [startTime.hours, startTime.minutes].map((part) => String(part).padStart(2, '0')).join(':'),
    );
    return $localize`:@@swap.opens:There are ${stages.length}:count: swap every day,swap opens daily at ${`${times.join(',')}(UTC+8)`}:times:`;
  });

  /** Returns undefined if the pool is missing or unreadable: an exception here would break all tabs. */
  private worthOf(amount: string, options: ToZUSKOptions): string | undefined {
    const poolInfo = this.pool();
    try {
      return poolInfo && toZUSK(amount, { ...options, poolInfo });
    } catch {
      return undefined;
    }
  }

  /** A tab's page may be created before its tab is opened, and must not send requests until then. */
  @PageBase.OnInit()
  protected load(): void {
    if (!this.isTab) void this.updatePageInfo();
  }

  /** Runs when the page or its tab is opened, when the user pulls the page down, and when a stage begins. */
  readonly updatePageInfo = singleFlight(async (): Promise<void> => {
    // Neither waits for the other, so the market can appear while the prices are still loading.
    await Promise.all([this.readPrices(), this.readMarket()]);
  });

  private async readPrices(): Promise<void> {
    // Has to come first: the pool's id, read in the next step, is taken from the refreshed pools.
    await this.prices.refreshPools();
    const id = this.pool()?.poolId;
    const end = Date.now();
    const query = { start: end - YEAR_MS, end, page: 1, pageSize: 999 };
    // Without a pool there is nothing to ask for, and the empty list is handled like an empty
    // answer.
    const points = id ? await this.paymentServer.getChartsDataRemote({ id, ...query }) : [];
    // An empty array counts as true here, so only the very first result can be empty and still be
    // stored. That one is needed, as it ends the undefined state of history.
    if (points.length === 0 && this.history()) return; // keep the old prices if the server did not answer
    // Converts the times to milliseconds and the prices to numbers, as the chart calculates with
    // both.
    this.history.set(
      points.map(({ time, price }) => ({ time: new Date(time).getTime(), price: Number(price) })),
    );
  }

  private async readMarket(): Promise<void> {
    try {
      const market = await this.swaps.getSwapMarket({ type: SwapPriceKeyType.RVLN });
      this.market.set(market);
      // Closes a circle: once a stage has begun, the callback reads the market again, and that
      // response starts the countdown to the next one.
      this.countdown.follow(market, () => void this.updatePageInfo());
    } catch (error) {
      // Caught here so that a failed market request does not reject the whole update. The last
      // market and its countdown stay as they are.
      this.console.warn(error);
    }
  }

  gotoHistory(): void {
    void this.nav.routeTo('swap/history', { tabIndex: 0 });
  }

  protected readonly home = { chain: CHAIN_NAME.Ravelin, assetType: 'RVLN' };
}
