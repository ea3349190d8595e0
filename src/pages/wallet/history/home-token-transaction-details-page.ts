/*
 * Shows one transaction, handed over as JSON in the page's query, as a list of labelled rows. The
 * record, its status and the rows are set together at the start and again whenever a reload of the
 * history finds the same signature. Reloading goes on only while the status is pending and needs
 * the history's asset. On Tron, the rows may then be built a second time with the fee from the
 * receipt, which is why the record has to be in place before the receipt is requested.
 */
import { Component, inject } from '@angular/core';
import { ChainService } from '#chains/chain-service';
import { FIND_TRANS_TYPE, TRANS_STATUS, type ChainTransactionRecord } from '#chains/chain-contract';
import { CHAIN_NAME, isInternalChain } from '#chains/vocabulary/chain-names';
import { ActionButtonComponent } from '#pages/shared/action-button';
import { DetailRowsComponent, type DetailRow } from '#pages/shared/detail-rows';
import { BrowserPlugin } from '#shell/device/app';
import { PageBase } from '#shell/framework/bases';
import { IconComponent } from '#ui-kit/icons/icons';
import { PAGE_KIT } from '#ui-kit/page/page-kit';
import { addressHidden } from '#ui-kit/pipes/display-texts';
import { DayFormatPipe } from '#ui-kit/pipes/pipes';
import { AssetHistory, type HistoryAsset } from './asset-history';
import { amountChangeOf, feeOf, readable, receiptFeeOf, typeNameOf } from './entry-texts';
import { watchPending } from './pending-watch';

declare module '#shell/framework/navigation' {
  interface PageQueries {
    'wallet/mnemonic/home-token-transaction-details': {
      trsStringify: string;
      userAddress: string;
      status: number;
      chain: string;
      asset?: string;
    };
  }
}

const { EFFECTIVED, BROADCASTED, CONFIRM } = TRANS_STATUS;
/**
 * A status without an entry here is shown as failed, through the fallback in `state`.
 */
const STATES: Readonly<Partial<Record<number, { readonly iconName: string; readonly message: string }>>> = {
  [EFFECTIVED]: { iconName: 'trade-time', message: $localize`:@@transaction.timeOut:Time out` },
  [BROADCASTED]: { iconName: 'trade-pending', message: $localize`:@@transaction.pending:Pending` },
  [CONFIRM]: { iconName: 'trade-successful', message: $localize`:@@transaction.successful:Successful` },
};
const FAILED = { iconName: 'trade-failed', message: $localize`:@@transaction.failed:Fail` };

/** One transaction of a history. The page is updated as long as the transaction waits for a block. */
@Component({
  selector: 'w-home-token-transaction-details-page',
  imports: [ActionButtonComponent, DayFormatPipe, DetailRowsComponent, IconComponent, PAGE_KIT],
  templateUrl: './home-token-transaction-details-page.html',
})
export class HomeTokenTransactionDetailsPage extends PageBase {
  /**
   * A whole `ChainTransactionRecord` as JSON, so the page can show its rows before any request.
   */
  @PageBase.QueryParam('trsStringify') private readonly trsStringify!: string;
  /** The address whose history contains the transaction. */
  @PageBase.QueryParam('userAddress') private readonly userAddress!: string;
  /**
   * Arrives as text and is converted with `Number` in `dataInit`; the strict comparisons with
   * `TRANS_STATUS` would not match a string.
   */
  @PageBase.QueryParam('status') private readonly firstStatus!: string;
  /** The history's asset, as JSON. */
  @PageBase.QueryParam('asset') private readonly asset?: string;
  @PageBase.QueryParam('chain') private readonly chain!: string;

  private readonly chains = inject(ChainService);
  @PageBase.State() protected trs!: ChainTransactionRecord;
  @PageBase.State() private status = BROADCASTED;
  @PageBase.State() protected rows: readonly DetailRow[] = [];

  protected get state() {
    return STATES[this.status] ?? FAILED;
  }
  protected get isConfirmed(): boolean {
    return this.status === CONFIRM;
  }
  protected get isTimedOut(): boolean {
    return this.status === EFFECTIVED;
  }

  @PageBase.OnInit()
  protected dataInit(): void {
    this.show(JSON.parse(this.trsStringify) as ChainTransactionRecord, Number(this.firstStatus));
    // Without the asset no history can be loaded, so the page keeps showing the record it was
    // given.
    if (!this.asset) return;
    const asset = JSON.parse(this.asset) as HistoryAsset;
    watchPending(
      this,
      () => this.status === BROADCASTED,
      async () => {
        const { entries } = await new AssetHistory(this.chains, asset).load(FIND_TRANS_TYPE.ALL);
        // The signature identifies the transaction across reloads. If the loaded entries lack it,
        // the current record and status stay.
        const entry = entries.find(({ signature }) => signature === this.trs.signature);
        if (entry) this.show(entry, entry.status);
        // `show` has just rebuilt the rows from the entry, which puts "--" as the fee of a Tron
        // token transfer. The receipt is fetched in the same round because no further round
        // follows once the status is no longer pending.
        await this.getTronContractTrsFee();
      },
    );
  }

  /**
   * Record and status are assigned before `describe` runs, because it reads both from the page:
   * the status decides whether the hash row appears.
   */
  private show(entry: ChainTransactionRecord, status: TRANS_STATUS): void {
    this.trs = entry;
    this.status = status;
    this.rows = this.describe(feeOf(entry, this.chains.getChainInfo(this.chain)));
  }

  /**
   * Builds all rows anew from the current record; only the fee is passed in, since it can come
   * from the entry or from a receipt.
   */
  private describe(fee: string): DetailRow[] {
    const { trs, userAddress: address, chain } = this;
    const { symbol } = this.chains.getChainInfo(chain);
    const { recipientId, senderId, signature } = trs;
    const isInternal = isInternalChain(chain);
    // The last argument keeps long names of holdings whole, as this page has room for several
    // lines.
    const change = amountChangeOf(trs, { chain, symbol, address }, false);
    // Rows that do not apply are `false`: the type on outside chains, a missing recipient, and the
    // hash until the transaction is confirmed.
    const rows: (DetailRow | false)[] = [
      isInternal && { label: $localize`:@@transaction.type:Type`, text: typeNameOf(trs, chain) },
      {
        label: isInternal
          ? $localize`:@@transaction.assetChange:Asset Change`
          : $localize`:@@transaction.amount:Amount`,
        // Each change gets a line of its own. The kind of a holding, such as "DP:", is on the line above.
        text: readable(change.text).replaceAll(', ', '\n').replaceAll(': ', ':\n'),
        copy: change.entityId,
      },
      { label: $localize`:@@transaction.fee:Fee`, text: fee },
      !!recipientId && {
        label: $localize`:@@transaction.to:To`,
        text: addressHidden(recipientId),
        copy: recipientId,
      },
      { label: $localize`:@@transaction.from:From`, text: addressHidden(senderId), copy: senderId },
      this.isConfirmed && {
        label: $localize`:@@transaction.id:Transaction Hash`,
        text: signature,
        copy: signature,
      },
    ];
    // Also drops rows whose text is empty, so no label stands without a value.
    return rows.filter((row) => row !== false && row.text !== '') as DetailRow[];
  }

  /** On Tron, loads the receipt if the entry does not contain the fee. Transactions in a block have a receipt. */
  @PageBase.OnReady()
  protected async getTronContractTrsFee(): Promise<void> {
    // Type 1 entries carry their fee, so `feeOf` has already shown it.
    if (this.chain !== CHAIN_NAME.Tron || this.trs.type === 1) return;
    try {
      const tron = this.chains.getChainInfo(CHAIN_NAME.Tron);
      const receipt = (await tron.service.getTransactionByTxId(this.trs.signature))?.receipt;
      // No receipt yet: the rows keep their present fee, and a pending transaction is asked about
      // again in the next round.
      if (!receipt) return;
      this.rows = this.describe(receiptFeeOf(receipt, tron));
    } catch (error) {
      // A failed request costs only the fee text; the other rows remain as they are.
      this.console.warn(error);
    }
  }

  protected async goScanDetail(): Promise<void> {
    const url = this.chains.getChainScanTransactionByIdURL(this.chain, this.trs.signature);
    await BrowserPlugin.open({ url });
  }
}
