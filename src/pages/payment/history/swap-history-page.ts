/*
 * Shows swaps of three kinds in a single list component, whose kind follows the tab index. Two
 * kinds have tabs and the third is chosen by a button, but all share that one index. The query
 * sets the wallet and the index at the start. Refreshes on resume and from the watch go to the
 * list, which stays the same instance when the kind changes. A picked wallet is returned to the
 * opening form only if its chain is in the list that the form has sent.
 */
import { Component, inject, viewChild } from '@angular/core';
import { LOCAL_TO_NODE_CHAIN_NAME } from '#chains/vocabulary/chain-names';
import type { SelectWalletItem } from '#pages/shared/wallet-directory';
import { watchPending } from '#pages/wallet/history/pending-watch';
import { PageBase } from '#shell/framework/bases';
import { ReturnValueSubject } from '#shell/framework/page-results';
import { PAGE_KIT } from '#ui-kit/page/page-kit';
import type { HistoryAnswer } from '../orders/order-kind';
import { TabBarComponent } from '../tab-nav/tab-bar';
import { HistoryFrameComponent } from './history-frame';
import { ALL_WALLETS, SwapHistories, type HistoryQuery, type HistoryWallet } from './history-kinds';
import { OrderHistoryComponent } from './order-history';

/**
 * Merges the route into the navigation's types; nothing of this remains at run time.
 */
declare module '#shell/framework/navigation' {
  interface PageQueries {
    'swap/history': HistoryQuery;
  }
}

/** The swaps of one wallet, or of all. Internal swaps have no tab, but a link below the two tabs. */
@Component({
  selector: 'ky-swap-history-page',
  imports: [HistoryFrameComponent, OrderHistoryComponent, PAGE_KIT, TabBarComponent],
  template: `
    <w-history-frame
      headerTitle="Swap History"
      i18n-headerTitle="@@swap.history"
      [(wallet)]="wallet"
      (picked)="answer($event)"
    >
      <div class="flex h-full flex-col">
        <w-tab-bar [labels]="firstNavLinks" [(index)]="tabIndex" />
        <button
          voRippleButton
          class="mx-4 min-h-11 self-start px-1 text-sm underline-offset-2"
          i18n="@@swap.internalTitle"
          [class]="tabIndex === INTERNAL ? 'text-title font-semibold' : 'underline'"
          [attr.aria-current]="tabIndex === INTERNAL"
          (click)="tabIndex = INTERNAL"
        >
          Internal Swap
        </button>
        <w-order-history class="min-h-0 flex-1" [kind]="kinds[tabIndex]!" [wallet]="wallet" />
      </div>
    </w-history-frame>
  `,
})
export class SwapHistoryPage extends PageBase {
  readonly returnValue$ = new ReturnValueSubject<HistoryAnswer>();

  @PageBase.QueryParams() private readonly query: Partial<
    HistoryWallet & { fromType: string; tabIndex: string; supportList: string }
  > = {};
  @PageBase.State() protected wallet?: HistoryWallet;
  @PageBase.State() protected tabIndex = 0;
  /**
   * The position of the internal swaps in the kinds below. It lies just past the two tab labels,
   * so neither tab stands for it.
   */
  protected readonly INTERNAL = 2;

  /**
   * The labels must keep the order of the first two kinds, because the tab bar's index selects
   * from both.
   */
  protected readonly firstNavLinks = [$localize`:@@swap.limitedTime:LimitedTime`, $localize`:@@swap.iwo:IWO`];
  private readonly histories = inject(SwapHistories);
  protected readonly kinds = [this.histories.limited, this.histories.everyday, this.histories.internal];
  /**
   * Can be read only once the view exists; before that, a required query throws. The callbacks
   * below therefore read it late.
   */
  private readonly list = viewChild.required(OrderHistoryComponent);

  @PageBase.OnInit()
  protected readQuery(): void {
    const { chain, address, tabIndex } = this.query;
    // Unlike the staking history, this page needs no fallback to one wallet: without a full chain
    // and address it shows the swaps of all.
    this.wallet = chain && address ? { chain, address } : ALL_WALLETS;
    // The lookup is also the range check. "2" opens the internal swaps, while "3", "abc" or a
    // missing index finds no kind and leaves the first tab open.
    if (this.kinds[Number(tabIndex)]) this.tabIndex = Number(tabIndex);
  }

  /** Updates the visible list regularly while one of its orders is in progress. */
  @PageBase.OnInit()
  protected watchOrders(): void {
    watchPending(
      this,
      () => this.list().hasUnfinished,
      () => this.refresh(),
    );
  }

  @PageBase.OnResume()
  protected refresh(): Promise<void> {
    return this.list().updatePageInfo();
  }

  /** Returns the picked wallet to the form that has opened the page, if that form can pay from it. */
  protected answer(wallet: SelectWalletItem): void {
    // The form passes its chains as a JSON array in text form. Without one the list is empty, so
    // no wallet is returned.
    const { fromType = '', supportList = '[]' } = this.query;
    const payable = JSON.parse(supportList) as unknown[];
    // The form's list holds the node's chain names, but a wallet has the app's name. Without the
    // translation, a chain with two different names would not be found.
    if (payable.includes(LOCAL_TO_NODE_CHAIN_NAME[wallet.chain]))
      this.returnValue$.next({ wallet, fromType });
  }
}
