/*
 * Shows the mint and redemption orders of one wallet in two tabs. The query or a fallback sets the
 * wallet and the first tab, and both go on to the list components through the panels. The tab host
 * knows which list is visible, and refreshes go to that list alone: on resume, on a change of tab,
 * and regularly while an order is unfinished. A wallet picked in the frame is also returned to the
 * form that opened the page, if its chain suits that form.
 */
import { Component, computed, inject, viewChild } from '@angular/core';
import { FROM_TYPE } from '#chains/chain-contract';
import { SelectWalletService, type SelectWalletItem } from '#pages/shared/wallet-directory';
import { watchPending } from '#pages/wallet/history/pending-watch';
import { PageBase } from '#shell/framework/bases';
import { ReturnValueSubject } from '#shell/framework/page-results';
import { WalletService } from '#wallet/services/wallet-service';
import type { HistoryAnswer } from '../orders/order-kind';
import { TabHostComponent, type TabPanel } from '../tab-nav/tab-host';
import { HistoryFrameComponent } from './history-frame';
import { MintHistory, RedemptionHistory, type HistoryQuery, type HistoryWallet } from './history-kinds';
import { OrderHistoryComponent } from './order-history';

/**
 * Adds the routes to the navigation's types, so that their queries are checked. This has no effect
 * at run time.
 */
declare module '#shell/framework/navigation' {
  interface PageQueries {
    'staking/history': HistoryQuery;
    'mint/history': HistoryQuery;
    'redemption/history': HistoryQuery;
  }
}

/** The orders with which a wallet has minted and redeemed ZUSK. */
@Component({
  selector: 'ky-staking-history-page',
  imports: [HistoryFrameComponent, TabHostComponent],
  template: `
    <w-history-frame
      headerTitle="History"
      i18n-headerTitle="@@orders.history"
      [(wallet)]="wallet"
      (picked)="answer($event)"
    >
      <w-tab-host [panels]="panels()" [(index)]="tabIndex" (indexChange)="refresh()" />
    </w-history-frame>
  `,
})
export class StakingHistoryPage extends PageBase {
  readonly returnValue$ = new ReturnValueSubject<HistoryAnswer>();

  @PageBase.QueryParams() private readonly query: Partial<
    HistoryWallet & { fromType: string; tabIndex: string }
  > = {};
  @PageBase.State() protected wallet?: HistoryWallet;
  @PageBase.State() protected tabIndex = 0;

  private readonly host = viewChild.required(TabHostComponent);
  private readonly directory = inject(SelectWalletService);
  private readonly wallets = inject(WalletService);
  private readonly kinds = { mint: inject(MintHistory), redemption: inject(RedemptionHistory) };
  /**
   * Both tabs use the same list component and wallet; only the kind differs. The order is fixed:
   * the rest of the class takes index 0 for mint and 1 for redemption.
   */
  protected readonly panels = computed<TabPanel[]>(() => [
    {
      label_text: $localize`:@@orders.mintHistory:Mint History`,
      component: OrderHistoryComponent,
      inputs: { kind: this.kinds.mint, wallet: this.wallet },
    },
    {
      label_text: $localize`:@@orders.redemptionHistory:Redemption History`,
      component: OrderHistoryComponent,
      inputs: { kind: this.kinds.redemption, wallet: this.wallet },
    },
  ]);

  @PageBase.OnInit()
  protected async readQuery(): Promise<void> {
    // The route's resolved data counts only if the query has no tab index.
    const { chain, address, tabIndex = this.resolveData['tabIndex'] as unknown } = this.query;
    // The index may arrive as text, hence the conversion. Anything but 1, such as "abc" or a
    // missing value, leaves the mint tab open. This must come before the wallet is chosen, because
    // usualWallet reads the tab.
    if (Number(tabIndex) === 1) this.tabIndex = 1;
    // A chain without an address, or the reverse, counts as no wallet.
    this.wallet = chain && address ? { chain, address } : await this.usualWallet();
  }

  /** The wallet to show if the page was opened without one: the active wallet, if it can have such orders. */
  private async usualWallet(): Promise<HistoryWallet | undefined> {
    const kind = this.tabIndex ? this.kinds.redemption : this.kinds.mint;
    const active = this.wallets.lastWalletActivate_subject.value;
    if (active && kind.isPaidOn(active.chain)) return active;
    // Falls back to the first wallet on the kind's usual chain. If there is none, the result is
    // undefined and the page has no wallet.
    return (await this.directory.getWalletList([kind.usualChain]))[0];
  }

  private get shownList(): OrderHistoryComponent | undefined {
    // The host may have no current component yet, so callers must expect undefined. The cast holds
    // because both panels use this component.
    return this.host().current as OrderHistoryComponent | undefined;
  }

  /** Updates the visible list regularly while one of its orders is in progress. */
  @PageBase.OnInit()
  protected watchOrders(): void {
    // Both callbacks look up the visible list when they run, so the watch follows the user from
    // tab to tab.
    watchPending(
      this,
      () => !!this.shownList?.hasUnfinished,
      () => this.refresh(),
    );
  }

  @PageBase.OnResume()
  protected async refresh(): Promise<void> {
    await this.shownList?.updatePageInfo();
  }

  /** Returns the picked wallet to the form that has opened the page, if wallets on its chain can have such orders. */
  protected answer(wallet: SelectWalletItem): void {
    const { fromType = '' } = this.query;
    const { mint, redemption } = this.kinds;
    // Any other origin, or none, is treated as a mint. A wallet on a chain that the kind does not
    // accept is not returned.
    const kind = fromType === FROM_TYPE.REDEMPTION ? redemption : mint;
    if (kind.isPaidOn(wallet.chain)) this.returnValue$.next({ wallet, fromType });
  }
}
