/*
 * Tests how the history of an asset is loaded and merged, with a fake chain service that hands out
 * prepared pages. The merge tests call mergeHistory() directly, the others go through load() and
 * check the entries, the cursor or the queries sent. The import below comes first because it
 * defines $localize, which imported modules may need as soon as they are evaluated.
 */
import '@angular/localize/init';
import { expect, test, vi } from 'vitest';
import type { ChainService } from '#chains/chain-service';
import {
  FIND_TRANS_TYPE,
  TRANS_STATUS,
  type ChainTransactionRecord,
  type HistoryPage,
  type HistoryQuery,
} from '#chains/chain-contract';
import { CHAIN_NAME } from '#chains/vocabulary/chain-names';
import { AssetHistory, mergeHistory, type HistoryAsset } from './asset-history';

const { CONFIRM, BROADCASTED, FAILED } = TRANS_STATUS;
const { ALL, INTO, OUT, FAIL } = FIND_TRANS_TYPE;

/**
 * By default a confirmed transaction from "me" to "you". Only the fields that most tests need are
 * set, hence the cast.
 */
const entry = (signature: string, status = CONFIRM, timestamp = 0, senderId = 'me', recipientId = 'you') =>
  ({ signature, status, timestamp, senderId, recipientId }) as ChainTransactionRecord;
/**
 * Signatures count up from `start`: entries(3, 50) gives "50", "51" and "52", so consecutive pages
 * do not overlap.
 */
const entries = (count: number, start = 0) =>
  Array.from({ length: count }, (_, index) => entry(`${start + index}`));
const signatures = (list: readonly ChainTransactionRecord[]) => list.map(({ signature }) => signature);

/**
 * The asset type that historyOf() adds equals this symbol, so the main asset is queried unless a
 * test overrides it.
 */
const owner = { chain: CHAIN_NAME.Ravelin, symbol: 'RVLN', address: 'me' };

/** The history of an asset of "me". The server's responses are `pages`, one after the other. */
function historyOf(
  asset: Partial<HistoryAsset>,
  pages: HistoryPage[],
  pending: ChainTransactionRecord[] = [],
) {
  // Each query takes the next page out of the array, so a test must supply as many pages as it
  // expects queries.
  const service = {
    getBlockInfo: vi.fn(async () => ({ height: 7 })),
    getAssetTypeTrans: vi.fn(async (_query: HistoryQuery) => pages.shift()),
    getAssetTypePendingTrans: vi.fn(async () => pending),
  };
  // The same service is returned for every chain. The chain in the asset still decides whether the
  // history counts as internal.
  const chains = {
    getChainService: () => service,
  } as unknown as ChainService;
  return {
    service,
    history: new AssetHistory(chains, { ...owner, assetType: 'RVLN', decimals: 8, ...asset }),
  };
}

test('lists each transaction once: pending ones first, then the newest; a later page can confirm pending ones', () => {
  const first = mergeHistory(
    owner,
    [entry('earlier list')],
    [
      entry('old', CONFIRM, 1),
      entry('new', CONFIRM, 3),
      entry('new', BROADCASTED, 4),
      entry('waits', BROADCASTED, 2),
      entry('failed', FAILED, 2),
    ],
    true,
  );
  // The first page replaces the earlier list. The confirmed "new" outweighs its broadcast record,
  // and after the waiting entry the timestamps run 3, 2, 1.
  expect(signatures(first)).toEqual(['waits', 'new', 'failed', 'old']);
  const second = mergeHistory(owner, first, [entry('waits', CONFIRM, 0)], false);
  // "waits" is now confirmed, so it loses its place at the top, and its timestamp of 0 puts it
  // last.
  expect(signatures(second)).toEqual(['new', 'failed', 'old', 'waits']);
  // With a type, a failed record weighs 2 and beats the confirmed one, which weighs 1. Without a
  // type, it would weigh 0 and lose.
  const reverted = { ...entry('old', FAILED), type: 1 as const };
  expect(mergeHistory(owner, [], [reverted, entry('old')], true)).toEqual([reverted]);
});

test("hides empty transfers from strangers, and all empty token transfers, which strangers can make in the user's name", () => {
  const transfer = (type: 1 | 2, value: string, senderId: string) => ({
    ...entry(`${type} ${value} ${senderId}`, CONFIRM, 0, senderId),
    type,
    transaction: { value },
  });
  // Eight transfers: each type with values 0 and 5, from "me" and from "you". All timestamps are
  // equal, so the stable sort keeps this order.
  const page = [1, 2].flatMap((type) =>
    ['0', '5'].flatMap((value) => ['me', 'you'].map((sender) => transfer(type as 1 | 2, value, sender))),
  );
  const shown = signatures(mergeHistory({ ...owner, chain: CHAIN_NAME.Ethereum }, [], page, true));
  // Three are gone: the empty main transfer from "you" and both empty token transfers, even the
  // one that names "me" as its sender.
  expect(shown).toEqual(['1 0 me', '1 5 me', '1 5 you', '2 5 me', '2 5 you']);
});

test('reads all pages of an internal chain up to the same block', async () => {
  const { service, history } = historyOf({}, [
    { list: entries(50), hasMore: true },
    { list: entries(3, 50), hasMore: false },
  ]);
  // Without a fingerprint, the cursor is the next page's number, here 2.
  const { next } = await history.load(ALL);
  await history.load(ALL, next);
  expect(service.getAssetTypeTrans.mock.calls.map(([{ page, height }]) => [page, height])).toEqual([
    [1, 7],
    [2, 7],
  ]);
  expect(service.getBlockInfo).toHaveBeenCalledOnce();
});

test('shows a payment that gets into a block while the history loads', async () => {
  const { service, history } = historyOf({}, []);
  let height = 7;
  service.getBlockInfo.mockImplementation(async () => ({ height }));
  // The block arrives while the pending transactions are requested: the height rises from 7 to 8,
  // and the payment is no longer pending. If load() read the height before this request, it would
  // ask for blocks up to 7 and find the payment in neither list.
  service.getAssetTypePendingTrans.mockImplementation(async () => (height++, []));
  service.getAssetTypeTrans.mockImplementation(async (query) => ({
    list: query.height === 8 ? [entry('sent')] : [],
    hasMore: false,
  }));
  expect(signatures((await history.load(ALL)).entries)).toEqual(['sent']);
});

test("all filters use the same response with pending transactions, of which only the user's own count", async () => {
  const none = { list: [], hasMore: false };
  // The second entry was sent by "you", so it is dropped before any filter applies, although "me"
  // is its recipient.
  const waiting = [
    entry('out', BROADCASTED),
    entry('claimed by somebody else', BROADCASTED, 0, 'you', 'me'),
    entry('to myself', BROADCASTED, 0, 'me', 'me'),
    entry('failed', FAILED, 0, 'me', 'you'),
  ];
  // One empty confirmed page for each of the four filters, so that the results consist of pending
  // entries alone.
  const { service, history } = historyOf({}, [none, none, none, none], waiting);
  // The loads start together, so they must share a request that is still running, not just a
  // finished result.
  const lists = await Promise.all([ALL, INTO, OUT, FAIL].map((filter) => history.load(filter)));
  expect(lists.map((page) => signatures(page.entries))).toEqual([
    ['out', 'to myself', 'failed'],
    ['to myself'],
    ['out', 'to myself', 'failed'],
    ['failed'],
  ]);
  expect(service.getAssetTypePendingTrans).toHaveBeenCalledOnce();
});

test('on outside chains, reads a short list to its end; on Tron, continues at the fingerprint of the server', async () => {
  // USDT differs from the symbol TRX, so this is a token and needs its contract address.
  const tron = { chain: CHAIN_NAME.Tron, symbol: 'TRX', assetType: 'USDT', contractAddress: 'T1' };
  const { service, history } = historyOf(tron, [
    { list: entries(50), hasMore: true, fingerprint: 'a' },
    { list: entries(1, 50), hasMore: true, fingerprint: 'b' },
  ]);
  // 50 entries do not exceed the page size, so the first load goes on at "a". With 51 it stops and
  // hands "b" to the caller as the cursor.
  expect(await history.load(ALL)).toMatchObject({ entries: { length: 51 }, next: 'b' });
  expect(service.getAssetTypeTrans.mock.calls.map(([{ fingerprint }]) => fingerprint)).toEqual([
    undefined,
    'a',
  ]);

  const ethereum = { chain: CHAIN_NAME.Ethereum, symbol: 'ETH', assetType: 'ETH' };
  const pages = [
    { list: entries(2), hasMore: true },
    { list: [], hasMore: true },
  ];
  // Two entries are too few, so page 2 is read as well. It is empty, which ends the history even
  // though the server announces more.
  expect(await historyOf(ethereum, pages).history.load(ALL)).toMatchObject({ next: undefined });
});

test('refuses a token without a contract address, instead of showing the main asset', async () => {
  // The main asset is queried with an empty asset type and no contract, so a token without a
  // contract must fail before its query is sent.
  const { history } = historyOf({ chain: CHAIN_NAME.Ethereum, symbol: 'ETH', assetType: 'USDT' }, []);
  await expect(history.load(ALL)).rejects.toThrow('USDT has no contract address');
});
