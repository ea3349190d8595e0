/*
 * Judges a peer's answer by the request it belongs to. The transaction query passes each record on
 * to matchesQuery, while downloads reduce records to places and test those against the requested
 * runs or ranges. mostTransactions works from the argument alone, so its bound is known before an
 * answer is looked at. Nothing here keeps state, and a true result means no more than that no
 * contradiction was found.
 */
import type { Transaction } from '#chain-core/model/transactions/transaction';
import { tIndexOf, type TransactionInBlock } from '#chain-core/model/transactions/transaction-in-block';
import type { AnswerOf, ArgumentOf, CommandName } from './commands';

type Comparison<Name extends CommandName> = (argument: ArgumentOf<Name>, answer: AnswerOf<Name>) => boolean;
type TransactionQuery = ArgumentOf<'QUERY_TRANSACTION'>['query'];

/** Whether a successful answer seems to have only what was asked for: peers can send whatever they like. */
export const isAskedFor: { readonly [Name in CommandName]?: Comparison<Name> } = {
  QUERY_BLOCK({ query: { height, signature } }, { someBlock }) {
    // Having no block is a legitimate answer, so it counts as fitting.
    if (!someBlock) return true;
    const { block } = someBlock;
    // A missing or zero height and a missing or empty signature set no condition. The requested
    // signature is lowered first, so capitals in a request don't make the right block look wrong.
    return (
      (!height || block.height === height) && (!signature || block.signature === signature.toLowerCase())
    );
  },
  QUERY_TRANSACTION: ({ query }, { transactions }) =>
    isWithin(transactions.length, query.limit) && transactions.every((record) => matchesQuery(record, query)),
  // Index entries carry no transaction, so the height range and the count are all that is
  // compared; other conditions of the query stay unchecked.
  INDEX_TRANSACTION: ({ query }, { tIndexes }) =>
    isWithin(tIndexes.length, query.limit) && tIndexes.every(({ height }) => isAtHeight(height, query)),
  DOWNLOAD_TRANSACTION({ tIndexes }, { transactions }) {
    const places = transactions.map(placeOf);
    const isAsked = (place: Place) =>
      tIndexes.some((run) => {
        const from = tIndexOf(run);
        // The end is exclusive: a run from 70 with length 2 covers 70 and 71.
        return run.height === place.height && place.tIndex >= from && place.tIndex < from + run.length;
      });
    // Without the test for distinct places, one requested transaction could fill the whole answer
    // by repetition.
    return areDistinct(places) && places.every(isAsked);
  },
  // A shorter chunk passes; callers must compare the total size themselves.
  READ_BLOB: ({ start, end }, { chunkBuffer }) => chunkBuffer.length <= end - start,
  QUERY_TINDEX: ({ query }, { tIndexes }) => isWithin(tIndexes.length, query.limit),
  GET_TRANSACTIONINBLOCK({ query: { tIndexRanges } }, { transactionInBlocks }) {
    const places = transactionInBlocks.map(placeOf);
    // The list holds pairs of first and last index, both inclusive: [3, 5, 9, 9] allows 3, 4, 5
    // and 9. A first index without a partner allows nothing, since comparing with undefined is
    // false.
    const isAsked = ({ tIndex }: Place) =>
      tIndexRanges.some((first, at) => at % 2 === 0 && tIndex >= first && tIndex <= tIndexRanges[at + 1]);
    return areDistinct(places) && places.every(isAsked);
  },
};

/** How many transactions an answer may have. Checking all signatures of a longer one could take minutes. */
export const mostTransactions: { readonly [Name in CommandName]?: (argument: ArgumentOf<Name>) => number } = {
  QUERY_TRANSACTION: ({ query }) => query.limit || Infinity,
  // Overlapping runs are counted twice, so this is an upper bound.
  DOWNLOAD_TRANSACTION: ({ tIndexes }) => tIndexes.reduce((sum, { length }) => sum + length, 0),
  // Subtracts each first index and adds each last one plus 1: [3, 5, 9, 9] gives -3 + 6 - 9 + 10 =
  // 4.
  GET_TRANSACTIONINBLOCK: ({ query: { tIndexRanges } }) =>
    tIndexRanges.reduce((sum, place, at) => sum + (at % 2 ? place + 1 : -place), 0),
};

export interface Place {
  readonly height: number;
  readonly tIndex: number;
}

/** The place of a transaction in the chain, as its record says. */
export function placeOf(record: TransactionInBlock): Place {
  return { height: record.height, tIndex: tIndexOf(record) };
}

function areDistinct(places: readonly Place[]): boolean {
  return new Set(places.map(({ height, tIndex }) => `${height}/${tIndex}`)).size === places.length;
}

function isWithin(count: number, limit: number): boolean {
  return !limit || count <= limit;
}

function isAtHeight(height: number, { minHeight, maxHeight }: TransactionQuery): boolean {
  return height >= (minHeight ?? 0) && height <= (maxHeight ?? Infinity);
}

/** Checks the conditions that the record alone can show. Transactions inside it may match, too. */
export function matchesQuery(record: TransactionInBlock, query: TransactionQuery): boolean {
  const { height, transaction, numberOfSenderTransactions } = record;
  const { numberOfSenderTransactions: number } = query;
  return (
    isAtHeight(height, query) &&
    (!number || number === numberOfSenderTransactions) &&
    withCarried(transaction).some((one) => matches(one, query))
  );
}

/** The transaction, and all that it carries. */
function withCarried(transaction: Transaction): Transaction[] {
  // Goes down through every level, so a transaction carried by a carried one is found as well. A
  // single one of them must meet all conditions of `matches`.
  return [transaction, ...transaction.carried.flatMap(withCarried)];
}

/** Fields by which some types of transactions can be searched. */
interface Conditioned {
  readonly trustees?: readonly string[];
  readonly trustAsset?: { readonly trustees: readonly string[] };
  readonly dappAsset?: { readonly dappid: string };
}

function matches(transaction: Transaction, query: TransactionQuery): boolean {
  const { type, types, signature, storage, range, address, trusteeId, purchaseDAppid } = query;
  // The cast is unchecked, so the fields are read with `?.`; a record without them fails a
  // condition that asks for them.
  const record = transaction.record as Conditioned | undefined;
  const isSame = (name: 'senderId' | 'recipientId' | 'dappid' | 'lns') =>
    !query[name] || query[name] === transaction[name];
  // A condition that is absent, empty or an empty list passes. Those that are set must all hold,
  // and `address` is met by either the sender or the recipient.
  return (
    (!type || transaction.type === type) &&
    (!types.length || types.includes(transaction.type)) &&
    (!signature || transaction.signature === signature) &&
    (['senderId', 'recipientId', 'dappid', 'lns'] as const).every(isSame) &&
    (!storage || (transaction.storageKey === storage.key && transaction.storageValue === storage.value)) &&
    (!range || transaction.range.includes(range)) &&
    (!trusteeId || !!(record?.trustees ?? record?.trustAsset?.trustees)?.includes(trusteeId)) &&
    (!purchaseDAppid || record?.dappAsset?.dappid === purchaseDAppid) &&
    (!address || address === transaction.senderId || address === transaction.recipientId)
  );
}
