import { FIND_TRANS_TYPE, TRANS_STATUS, type ChainTransactionRecord } from '#chains/chain-contract';
import type { ChainService } from '#chains/chain-service';
import { isInternalChain } from '#chains/vocabulary/chain-names';
import { loadOnce } from '#toolkit/call-once';
import type { ListPage, MergeRule } from '#pages/shared/paged-list';
import { isOwn, paymentOf, type HistoryOwner } from './entry-texts';

/** An asset of an address. */
export interface HistoryAsset extends HistoryOwner {
  readonly assetType: string;
  readonly decimals: number;
  /** The token's contract; ignored on internal chains. */
  readonly contractAddress?: string;
}

/** A page's number, or the fingerprint with which Tron's server continues. */
export type HistoryCursor = number | string;

type HistoryPage = ListPage<ChainTransactionRecord, HistoryCursor>;

const PAGE_SIZE = 50;

/** The history of an asset, on internal chains up to one moment. Create a new instance to see later transactions. */
export class AssetHistory {
  private readonly service = this.chains.getChainService(this.asset.chain);
  private readonly isInternal = isInternalChain(this.asset.chain);
  /** The last block at that moment, on internal chains. Later blocks would shift the pages. */
  private readonly height = loadOnce(async () => {
    const { chain } = this.asset;
    if (!isInternalChain(chain)) return undefined;
    return (await this.chains.getChainService(chain).getBlockInfo()).height;
  });
  /**
   * The owner's pending transactions, loaded once for all filters. Those of others are left out: the operator lists
   * what a sender has told it, so a stranger could pretend to have paid.
   */
  private readonly pending = loadOnce(async () => {
    const { address, assetType, decimals } = this.asset;
    const entries = await this.service.getAssetTypePendingTrans(address, assetType, decimals);
    return entries.filter(({ senderId }) => isOwn(this.asset, senderId));
  });

  constructor(
    private readonly chains: ChainService,
    private readonly asset: HistoryAsset,
  ) {}

  /**
   * Loads a page. The first one also contains the owner's pending transactions that fit the filter. They are requested
   * before the others, so that a payment is not missing if it gets into a block meanwhile.
   */
  async load(filter: FIND_TRANS_TYPE, cursor?: HistoryCursor): Promise<HistoryPage> {
    if (cursor !== undefined) return this.loadConfirmed(filter, cursor);
    const pending = await this.pending();
    const page = await this.loadFirstPage(filter);
    return { ...page, entries: [...page.entries, ...pending.filter((entry) => this.passes(entry, filter))] };
  }

  /** Servers of outside chains may announce a next page that is empty, so read short lists to their end. */
  private async loadFirstPage(filter: FIND_TRANS_TYPE): Promise<HistoryPage> {
    let { entries, next } = await this.loadConfirmed(filter);
    while (!this.isInternal && next !== undefined && entries.length <= PAGE_SIZE) {
      const page = await this.loadConfirmed(filter, next);
      entries = [...entries, ...page.entries];
      next = page.entries.length > 0 ? page.next : undefined;
    }
    return { entries, next };
  }

  /** Loads transactions that are in blocks. Each family of chains uses its own part of the query. */
  private async loadConfirmed(findType: FIND_TRANS_TYPE, cursor?: HistoryCursor): Promise<HistoryPage> {
    const { address, assetType, symbol, decimals, contractAddress: contractaddress } = this.asset;
    const isMain = assetType === symbol;
    if (!isMain && !this.isInternal && !contractaddress)
      throw new Error(`${assetType} has no contract address`);
    const page = typeof cursor === 'number' ? cursor : 1;
    const answer = await this.service.getAssetTypeTrans({
      address,
      page,
      pageSize: PAGE_SIZE,
      findType,
      height: await this.height(),
      assetType: isMain ? '' : assetType,
      decimals,
      contractaddress: isMain ? undefined : contractaddress,
      fingerprint: typeof cursor === 'string' ? cursor : undefined,
    });
    return { entries: answer.list, next: answer.hasMore ? (answer.fingerprint ?? page + 1) : undefined };
  }

  private passes(
    { senderId, recipientId, status }: ChainTransactionRecord,
    filter: FIND_TRANS_TYPE,
  ): boolean {
    switch (filter) {
      case FIND_TRANS_TYPE.ALL:
        return true;
      case FIND_TRANS_TYPE.INTO:
        return isOwn(this.asset, recipientId);
      case FIND_TRANS_TYPE.OUT:
        return isOwn(this.asset, senderId);
      case FIND_TRANS_TYPE.FAIL:
        return status === TRANS_STATUS.FAILED;
    }
  }
}

/**
 * Lists each transaction once: pending ones first, then the newest. Leaves out empty transfers that strangers can make:
 * thieves make them from or to an address that looks like a friend's, so that the user copies it from the history.
 */
export const mergeHistory = (
  owner: HistoryOwner,
  ...[shown, page, isFirst]: Parameters<MergeRule<ChainTransactionRecord>>
): ChainTransactionRecord[] => {
  const bySignature = new Map<string, ChainTransactionRecord>();
  for (const entry of isFirst ? page : [...shown, ...page]) {
    if (isEmptyTransfer(entry, owner)) continue;
    const known = bySignature.get(entry.signature);
    if (!known || weightOf(entry) > weightOf(known)) bySignature.set(entry.signature, entry);
  }
  return [...bySignature.values()].sort(
    (a, b) => Number(isWaiting(b)) - Number(isWaiting(a)) || b.timestamp - a.timestamp,
  );
};

/**
 * Anybody can make empty token transfers in anyone's name. An empty transfer of the main asset is the sender's own,
 * such as a call.
 */
function isEmptyTransfer(entry: ChainTransactionRecord, owner: HistoryOwner): boolean {
  const { type, senderId } = entry;
  const isStrangers = type === 2 || (type === 1 && !isOwn(owner, senderId));
  return isStrangers && Number(paymentOf(entry, owner).amount) === 0;
}

/**
 * If there are several records of a transaction, the highest weight wins. A failure in a block outweighs the operator's
 * own record, which may still say "confirmed".
 */
const weightOf = ({ status, type }: ChainTransactionRecord): number =>
  type && status === TRANS_STATUS.FAILED ? 2 : Number(status === TRANS_STATUS.CONFIRM);
const isWaiting = ({ status }: ChainTransactionRecord): boolean => status === TRANS_STATUS.BROADCASTED;
