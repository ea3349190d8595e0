import type { ChainConfig } from '#chain-core/model/config/chain-config';
import { jsbiHelper } from '#chain-core/model/config/fraction-rules';
import type { Transaction } from '#chain-core/model/transactions/transaction';
import type { TransactionTypeKey } from '#chain-core/model/transactions/transaction-types';
import { toBigInt, type FractionLike } from '#toolkit/exact-numbers';
import type { RecordOf } from './types/type-rules';

/**
 * What transactions cost, in the smallest unit of the chain's main asset. All nodes must count alike. A transaction
 * pays for its bytes and for those of its blobs; the table has the types that pay for more or for less.
 */
const billedBytes: { readonly [Key in TransactionTypeKey]?: Bill<RecordOf<Key>> } = {
  // Their answers cost nothing more, so each of them is paid in advance, at the size of the largest transaction.
  GIFT_ASSET: (gift, { largest }) => largest * (gift.totalGrabableTimes + 1),
  GIFT_ANY: (gift, { largest }) => largest * (gift.totalGrabableTimes + 1),
  TRUST_ASSET: (trust, { largest }) => largest * (trust.numberOfSignFor + 1),
  GRAB_ASSET: () => 0,
  GRAB_ANY: () => 0,
  SIGN_FOR_ASSET: () => 0,
};

type Bill<Record extends object> = (record: Record, size: { own: number; largest: number }) => number;

/** A list costs as much as that many transactions of its size. */
const entryCounts: { readonly [Key in TransactionTypeKey]?: (record: RecordOf<Key>) => number } = {
  ISSUE_ENTITY_MULTI: (issue) => issue.entityStructList.length,
  TO_EXCHANGE_ANY_MULTI: (offer) => offer.toExchangeAssets.length,
  BE_EXCHANGE_ANY_MULTI: (answer) => answer.toExchangeAssets.length,
  TO_EXCHANGE_ANY_MULTI_ALL: (offer) => offer.toExchangeAssets.length + offer.beExchangeAssets.length,
  BE_EXCHANGE_ANY_MULTI_ALL: (answer) => answer.toExchangeAssets.length + answer.beExchangeAssets.length,
};

/** Nothing for what is no list. */
export function entriesIn(key: TransactionTypeKey, record: object): number | undefined {
  return (entryCounts[key] as ((record: object) => number) | undefined)?.(record);
}

export type Rates = Pick<ChainConfig, 'minTransactionFeePerByte' | 'maxTransactionSize'>;

function bytesOf(
  { maxTransactionSize: largest }: Rates,
  key: TransactionTypeKey | undefined,
  record: object | undefined,
  own: number,
): number {
  if (!key || !record) return own;
  const bill = billedBytes[key] as Bill<object> | undefined;
  return bill ? bill(record, { own, largest }) : own * (entriesIn(key, record) ?? 1);
}

export function feeOfBytes(byteLength: number, feePerByte: FractionLike): bigint {
  return jsbiHelper.multiplyCeilFraction(byteLength, feePerByte);
}

/**
 * The least fee that nodes take.
 * @param byteLength of the signed transaction.
 * @param feePerByte of a node that asks more than its chain does.
 */
export function leastFee(
  rates: Rates,
  key: TransactionTypeKey | undefined,
  transaction: Transaction,
  byteLength: number,
  feePerByte: FractionLike = rates.minTransactionFeePerByte,
): bigint {
  const bytes = bytesOf(rates, key, transaction.record, byteLength);
  return feeOfBytes(bytes, feePerByte) + feeOfBytes(transaction.getBlobSize(), feePerByte);
}

/** What a transaction with this record pays for its answers, whatever its own size: nothing, for most types. */
export function advanceFee(rates: Rates, key: TransactionTypeKey, record: object): bigint {
  const bill = billedBytes[key] as Bill<object> | undefined;
  // The record may be incomplete: only its type tells so in words.
  const bytes = bill?.(record, { own: 0, largest: rates.maxTransactionSize }) || 0;
  return feeOfBytes(bytes, rates.minTransactionFeePerByte);
}

/** What wallets pay at least: the least fee, and for answers, which nodes take for nothing, that of their bytes. */
export function priceOf(
  rates: Rates,
  key: TransactionTypeKey | undefined,
  transaction: Transaction,
  byteLength: number,
): bigint {
  const bySize = leastFee(rates, undefined, transaction, byteLength);
  return larger(leastFee(rates, key, transaction, byteLength), bySize);
}

/** An adjustment of an automatic fee: a factor, or a minimum. */
export type FeeMode =
  { readonly type: 'mul'; readonly rate: number } | { readonly type: 'max'; readonly value: bigint };

/** Those of "AUTO:*1.5,>2000", in the order written. A rate that is no number, or nothing, changes nothing. */
export function feeModesIn(fee: string): FeeMode[] {
  const items = fee.startsWith('AUTO:') ? fee.slice(5).split(',') : [];
  return items.flatMap((item): FeeMode[] => {
    const value = item.slice(1);
    if (item.startsWith('*')) return [{ type: 'mul', rate: parseFloat(value) || 1 }];
    return item.startsWith('>') ? [{ type: 'max', value: toBigInt(value || 0) }] : [];
  });
}

/**
 * The fee that "AUTO" stands for. It is part of the bytes that it pays for, so a longer one may cost more again.
 * @param trial the transaction with another fee, which is the least where an answer is paid in advance.
 * @param price of the transaction at a size.
 */
export function automaticFee(
  trial: Transaction,
  modes: readonly FeeMode[],
  price: (byteLength: number) => bigint,
): bigint {
  const provisional = BigInt(trial.fee);
  const size = trial.getBytes().length - trial.fee.length;
  /** Raises a fee until it pays for its own digits, too. */
  const enough = (fee: bigint): bigint => {
    const least = price(size + Math.max(trial.fee.length, String(fee).length));
    return least > fee ? enough(least) : fee;
  };
  const least = enough(0n);
  const adjusted = modes.reduce(adjust, least);
  if (provisional > adjusted) return larger(provisional, least);
  // Less than the least fee is only ever asked for on purpose.
  return adjusted < least ? adjusted : enough(adjusted);
}

function adjust(fee: bigint, mode: FeeMode): bigint {
  return mode.type === 'mul' ? jsbiHelper.multiplyCeil(fee, mode.rate) : larger(fee, mode.value);
}

function larger(a: bigint, b: bigint): bigint {
  return a > b ? a : b;
}
