import type { ChainConfig } from '#chain-core/model/config/chain-config';
import { jsbiHelper } from '#chain-core/model/config/fraction-rules';
import type { Transaction } from '#chain-core/model/transactions/transaction';
import type { TransactionTypeKey } from '#chain-core/model/transactions/transaction-types';
import { toBigInt, type FractionLike } from '#toolkit/exact-numbers';
import type { RecordOf } from './types/type-rules';

/**
 * How many bytes transactions of these types pay for; most others pay for their own size. Blobs are added to both.
 * All nodes must compute the same fees, which are in the smallest unit of the chain's main asset.
 */
const billedBytes: { readonly [Key in TransactionTypeKey]?: Bill<RecordOf<Key>> } = {
  // Grabs and signatures for a trust need to pay only for their blobs. The gift or trust pays for the rest of each of
  // them, at the largest size.
  GIFT_ASSET: (gift, { largest }) => largest * (gift.totalGrabableTimes + 1),
  GIFT_ANY: (gift, { largest }) => largest * (gift.totalGrabableTimes + 1),
  TRUST_ASSET: (trust, { largest }) => largest * (trust.numberOfSignFor + 1),
  GRAB_ASSET: () => 0,
  GRAB_ANY: () => 0,
  SIGN_FOR_ASSET: () => 0,
};

type Bill<Record extends object> = (record: Record, size: { own: number; largest: number }) => number;

/** Transactions of these types pay their whole size for each entry of their lists. */
const entryCounts: { readonly [Key in TransactionTypeKey]?: (record: RecordOf<Key>) => number } = {
  ISSUE_ENTITY_MULTI: (issue) => issue.entityStructList.length,
  TO_EXCHANGE_ANY_MULTI: (offer) => offer.toExchangeAssets.length,
  BE_EXCHANGE_ANY_MULTI: (answer) => answer.toExchangeAssets.length,
  TO_EXCHANGE_ANY_MULTI_ALL: (offer) => offer.toExchangeAssets.length + offer.beExchangeAssets.length,
  BE_EXCHANGE_ANY_MULTI_ALL: (answer) => answer.toExchangeAssets.length + answer.beExchangeAssets.length,
};

/** Returns undefined for types that don't pay for each entry. */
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
 * The minimum fee that nodes accept. Without a `key`, the fee for the size of the transaction, whatever its type.
 * @param byteLength the size of the signed transaction.
 * @param feePerByte the rate of a node that demands more than its chain.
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

/** The fee that a gift or trust pays for itself and all its answers, without blobs. 0 for all other types. */
export function advanceFee(rates: Rates, key: TransactionTypeKey, record: object): bigint {
  const bill = billedBytes[key] as Bill<object> | undefined;
  // An incomplete record gives NaN. The checks of its type refuse it later, with a clear message.
  const bytes = bill?.(record, { own: 0, largest: rates.maxTransactionSize }) || 0;
  return feeOfBytes(bytes, rates.minTransactionFeePerByte);
}

/** The minimum fee that wallets pay. Nodes accept some answers for free, but wallets pay for their bytes. */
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

/**
 * Reads the adjustments in a fee such as "AUTO:*1.5,>2000". They are applied from left to right. A factor of 0 or NaN
 * is ignored.
 */
export function feeModesIn(fee: string): FeeMode[] {
  const items = fee.startsWith('AUTO:') ? fee.slice(5).split(',') : [];
  return items.flatMap((item): FeeMode[] => {
    const value = item.slice(1);
    if (item.startsWith('*')) return [{ type: 'mul', rate: parseFloat(value) || 1 }];
    return item.startsWith('>') ? [{ type: 'max', value: toBigInt(value || 0) }] : [];
  });
}

/**
 * Computes the fee for "AUTO". The digits of the fee are part of the bytes that it pays for.
 * @param trial the transaction with a provisional fee. The result is never below that fee.
 * @param price returns the price of the transaction at a given size.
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
  // A fee below the minimum is intended: the caller has set a factor below 1.
  return adjusted < least ? adjusted : enough(adjusted);
}

function adjust(fee: bigint, mode: FeeMode): bigint {
  return mode.type === 'mul' ? jsbiHelper.multiplyCeil(fee, mode.rate) : larger(fee, mode.value);
}

function larger(a: bigint, b: bigint): bigint {
  return a > b ? a : b;
}
