import { Component, inject, Pipe, type PipeTransform } from '@angular/core';
import { ChainService } from '#chains/chain-service';
import { FIND_TRANS_TYPE, TRANS_STATUS, type ChainTransactionRecord } from '#chains/chain-contract';
import { loadOnce } from '#toolkit/call-once';
import { ActionButtonComponent } from '#pages/shared/action-button';
import { PagedList } from '#pages/shared/paged-list';
import { PagedListComponent } from '#pages/shared/paged-list-view';
import { PageBase } from '#shell/framework/bases';
import { PageReturnController } from '#shell/framework/page-results';
import { IconComponent } from '#ui-kit/icons/icons';
import { PAGE_KIT } from '#ui-kit/page/page-kit';
import { DayFormatPipe } from '#ui-kit/pipes/pipes';
import { WalletService } from '#wallet/services/wallet-service';
import { WalletDataStorageService } from '#wallet/stores/store-services';
import type { AddressKey } from '#wallet/stores/wallet-records';
import { HomeTransferPage } from '../transfer/home-transfer-page';
import { AssetHistory, mergeHistory, type HistoryAsset, type HistoryCursor } from './asset-history';
import { amountChangeOf, captionOf, isOwn, readable } from './entry-texts';
import { watchPending } from './pending-watch';

declare module '#shell/framework/navigation' {
  interface PageQueries {
    'wallet/mnemonic/home-token-details': AssetQuery;
  }
}

/** Identifies an asset of an address. Queries contain texts, so `decimals` may be one. */
interface AssetQuery {
  readonly assetType: string;
  readonly decimals: string | number;
  readonly addressKey: AddressKey;
  readonly chain: string;
}

interface HistoryFilter {
  readonly type: FIND_TRANS_TYPE;
  readonly label: string;
}

const { ALL, INTO, OUT, FAIL } = FIND_TRANS_TYPE;

/** Keeps an entry's text until the entry changes: a long history would compute all texts whenever it is redrawn. */
@Pipe({ name: 'textOnce' })
export class TextOncePipe implements PipeTransform {
  transform(entry: ChainTransactionRecord, textOf: (entry: ChainTransactionRecord) => string): string {
    return textOf(entry);
  }
}

/** The history of an asset, with buttons to send and receive it. */
@Component({
  selector: 'w-home-token-details-page',
  imports: [ActionButtonComponent, DayFormatPipe, IconComponent, PAGE_KIT, PagedListComponent, TextOncePipe],
  templateUrl: './home-token-details-page.html',
})
export class HomeTokenDetailsPage extends PageBase {
  private readonly chains = inject(ChainService);
  private readonly walletStore = inject(WalletDataStorageService);
  private readonly wallets = inject(WalletService);
  @PageBase.State() @PageBase.QueryParams() protected asset!: AssetQuery;
  @PageBase.State() protected assetInfo?: HistoryAsset;
  /** One history for all filters, so that they show the same moment. */
  private history = this.readHistory();

  /** Whether to offer filters, which only the servers of internal chains support. */
  protected readonly isLarkspireChain = this.resolveData['isLarkspireChain'] as boolean;
  protected readonly filters: readonly HistoryFilter[] = [
    { type: ALL, label: $localize`:@@history.all:All` },
    { type: INTO, label: $localize`:@@history.received:Received` },
    { type: OUT, label: $localize`:@@history.sent:Sent` },
    { type: FAIL, label: $localize`:@@history.failed:Failed` },
  ];
  @PageBase.State() protected selectType = ALL;
  /** The lists of all filters, in their order. */
  @PageBase.State() private findConfigList = this.createLists();

  private readonly homeTransferPageReturnController = new PageReturnController(this, HomeTransferPage);

  protected get title(): string {
    return $localize`:@@history.title:${this.asset.assetType}:asset: Details`;
  }

  protected get selectIndex(): number {
    return this.selectType - 1;
  }

  protected get currentConfig() {
    return this.findConfigList[this.selectIndex]!;
  }

  private readHistory() {
    return loadOnce(async () => {
      const { assetType, decimals, addressKey, chain } = this.asset;
      const { address, assets } = await this.walletStore.getPublicAddressInfo(addressKey);
      const { symbol } = this.chains.getChainInfo(chain);
      const contractAddress = assets.find((asset) => asset.assetType === assetType)?.contractAddress;
      this.assetInfo = { chain, symbol, address, assetType, decimals: Number(decimals), contractAddress };
      return new AssetHistory(this.chains, this.assetInfo);
    });
  }

  private createLists() {
    return this.filters.map(
      ({ type }) =>
        new PagedList<ChainTransactionRecord, HistoryCursor>(
          async (cursor) => (await this.history()).load(type, cursor),
          (...pages) => mergeHistory(this.assetInfo!, ...pages),
        ),
    );
  }

  /**
   * Goes back if the user has chosen another wallet since, and then opens this page again with the browser's "Forward".
   * "Transfer" would pay from that other wallet.
   */
  @PageBase.OnInit()
  protected checkWallet(): void {
    const active = this.wallets.lastWalletActivate_subject.value;
    if (active?.addressKey !== this.asset.addressKey) this.nav.back();
  }

  /** The transfer page returns the asset that was sent, which may be another one. */
  @PageBase.OnInit()
  protected watchPageReturn(): void {
    this.homeTransferPageReturnController.pageReturn$.subscribe((asset) => {
      this.asset = asset;
      this.history = this.readHistory();
      this.findConfigList = this.createLists();
      this.openList();
    });
  }

  @PageBase.OnReady()
  protected openList(): void {
    this.currentConfig.open();
  }

  @PageBase.OnInit()
  protected watchPending(): void {
    const pending = () => this.currentConfig.entries().filter(isPending);
    watchPending(
      this,
      () => pending().length > 0,
      async () => {
        // Reload the list only if something has changed, because that shortens it to its first page.
        const { entries } = await new AssetHistory(this.chains, this.assetInfo!).load(this.selectType);
        const waiting = new Set(entries.filter(isPending).map(({ signature }) => signature));
        if (pending().some(({ signature }) => !waiting.has(signature))) await this.resetTransList();
      },
    );
  }

  protected selectTransType(type: FIND_TRANS_TYPE): void {
    this.selectType = type;
    this.openList();
  }

  protected readonly resetTransList = async (): Promise<void> => {
    this.history = this.readHistory();
    const shown = this.isLarkspireChain ? this.findConfigList : [this.currentConfig];
    await Promise.all(shown.map((list) => list.refresh()));
  };

  protected readonly getShowTransactionAmount = (entry: ChainTransactionRecord): string =>
    readable(amountChangeOf(entry, this.assetInfo!).text);

  /** The page's width in rem. Read once, because every entry needs it. */
  private readonly width =
    document.body.clientWidth / parseFloat(getComputedStyle(document.documentElement).fontSize);

  protected readonly getTranscationTypeName = (entry: ChainTransactionRecord): string => {
    // In rem: icon and gaps take 6, each character of the amount 0.5, and the longer address 11.3.
    const room = this.width - 6 - this.getShowTransactionAmount(entry).length / 2;
    return captionOf(entry, this.assetInfo!, room > 11.3);
  };

  /** In the list of received payments, a transfer from an address to itself counts as received. */
  protected getInOrOutIcon({ senderId, recipientId }: ChainTransactionRecord): boolean {
    return this.selectType === INTO ? isOwn(this.assetInfo!, recipientId) : !isOwn(this.assetInfo!, senderId);
  }

  /** Undefined for a confirmed transaction. */
  protected stateMark({ status }: ChainTransactionRecord): StateMark | undefined {
    return status === TRANS_STATUS.CONFIRM ? undefined : (STATE_MARKS[status] ?? FAILED);
  }

  protected async goToTrsDetails(entry: ChainTransactionRecord): Promise<void> {
    const { address: userAddress, chain } = this.assetInfo!;
    const [trsStringify, asset] = [entry, this.assetInfo].map((value) => JSON.stringify(value));
    const query = { trsStringify, status: entry.status, userAddress, chain, asset };
    await this.nav.routeTo('wallet/mnemonic/home-token-transaction-details', query);
  }

  protected async goToTransfer(): Promise<void> {
    const { assetType } = this.assetInfo!;
    await this.nav.routeTo('wallet/mnemonic/home-transfer', { assetType });
  }

  protected async goToReceive(): Promise<void> {
    const { chain, address, assetType } = this.assetInfo!;
    const { addressKey } = this.asset;
    await this.nav.routeTo('wallet/home-receive', { chain, address, addressKey, assetType });
  }
}

const isPending = ({ status }: ChainTransactionRecord): boolean => status === TRANS_STATUS.BROADCASTED;

interface StateMark {
  readonly text: string;
  readonly color: string;
}

const FAILED: StateMark = { text: $localize`:@@history.failed:Failed`, color: 'text-error' };
const STATE_MARKS: Readonly<Partial<Record<TRANS_STATUS, StateMark>>> = {
  [TRANS_STATUS.BROADCASTED]: { text: $localize`:@@history.pending:Pending`, color: 'text-third' },
  [TRANS_STATUS.EFFECTIVED]: { text: $localize`:@@history.timedOut:Timed out`, color: 'text-text' },
};
