import type { TransactionJson } from '#chain-core/model/transactions/transaction';
import { describeTransactionAmountChange } from '#chains/amount-changes';
import type { ChainEntry } from '#chains/chain-service';
import type { ChainTransactionRecord } from '#chains/chain-contract';
import type { EvmHistoryEntry } from '#chains/outside/evm-chain-service';
import type { TronCosts, TronHistoryEntry } from '#chains/outside/tron-chain-service';
import {
  displayNameOf,
  getParentAssetType,
  getTransactionTypeNameInfo,
  parseTransactionType,
} from '#chains/transaction-type-names';
import { CHAIN_NAME, isEvmChain, isInternalChain } from '#chains/vocabulary/chain-names';
import { toBigInt } from '#toolkit/exact-numbers';
import { addressHidden, amountFixed, numberFormat, type NumberLike } from '#ui-kit/pipes/display-texts';

/** The address whose history is shown. */
export interface HistoryOwner {
  readonly chain: string;
  /** The chain's main asset. */
  readonly symbol: string;
  readonly address: string;
}

/** Whether an address is the owner's. Addresses of EVM chains can be spelled in several ways. */
export function isOwn({ chain, address }: HistoryOwner, other = ''): boolean {
  const isEvm = isEvmChain(chain);
  return isEvm ? address.toLowerCase() === other.toLowerCase() : address === other;
}

export interface AmountChange {
  /** A text such as "- 1.5 RVLN", or both sides of an exchange. */
  readonly text: string;
  /** The whole name of the first holding in the text; empty if there is none. */
  readonly entityId: string;
}

/**
 * The amount of an entry, with a minus if the owner pays it.
 * @param shorten whether to shorten long names of holdings, for lists
 */
export function amountChangeOf(
  entry: ChainTransactionRecord,
  owner: HistoryOwner,
  shorten = true,
): AmountChange {
  const { transaction, decimals, senderId } = entry;
  if (isInternalChain(owner.chain)) {
    const json = transaction as TransactionJson;
    const context = { address: owner.address, chainName: owner.chain };
    const change = describeTransactionAmountChange(json, decimals, context, true, shorten);
    return { text: change.detection, entityId: change.entityId };
  }
  const { amount, symbol } = paymentOf(entry, owner);
  const isNumber = amount !== undefined && amount !== '' && Number.isFinite(Number(amount));
  const sign = isOwn(owner, senderId) ? '-' : '+';
  const text = isNumber
    ? `${sign} ${amountFixed(amount, decimals, { removeZero: true })} ${symbol}`
    : $localize`:@@history.unknownAmount:Unknown`;
  return { text, entityId: '' };
}

/** Groups the digits, and keeps the sign on the line of its number. */
export const readable = (change: string): string =>
  change.replaceAll(
    /([+-]) (?:(\d+(?:\.\d+)?)(?= ))?/g,
    (_, sign: string, amount?: string) => `${sign}\u00a0${amount ? numberFormat(amount) : ''}`,
  );

/** The servers of outside chains name the fields of a transaction differently. */
type OutsideTransaction = Partial<TronHistoryEntry & EvmHistoryEntry>;

/** The amount of an outside chain's transaction, in smallest units, and the asset's symbol. */
export function paymentOf(
  { type, amount, assetSymbol, transaction }: ChainTransactionRecord,
  { chain, symbol }: HistoryOwner,
): { amount?: string | number; symbol?: string } {
  if (type === 0) return { amount, symbol: assetSymbol };
  const payment = transaction as OutsideTransaction;
  if (type === 2) return { amount: payment.value, symbol: payment.token_symbol ?? payment.tokenSymbol };
  return { amount: chain === CHAIN_NAME.Tron ? payment.amount : payment.value, symbol };
}

/** The name of an internal chain's transaction type, for users. */
export function typeNameOf({ transaction }: ChainTransactionRecord, chain: string): string {
  return typeOf(transaction as TransactionJson, chain).i18n ?? unregistered;
}

/**
 * The text beside an entry's amount: the other party's address for transfers and the like, otherwise the transaction's
 * type.
 * @param hasRoom whether a longer part of the address fits
 */
export function captionOf(entry: ChainTransactionRecord, owner: HistoryOwner, hasRoom = true): string {
  const { transaction, senderId, recipientId } = entry;
  if (isInternalChain(owner.chain)) {
    const { typeName = '', i18n } = typeOf(transaction as TransactionJson, owner.chain);
    if (!i18n || !BETWEEN_TWO.has(typeName)) return i18n ?? unregistered;
  }
  const other = isOwn(owner, senderId) ? recipientId : senderId;
  return addressHidden(other, hasRoom ? {} : { startIndex: 6, endIndex: 6 }) || unregistered;
}

function typeOf(transaction: TransactionJson, chain: string): ReturnType<typeof getTransactionTypeNameInfo> {
  const { baseType } = parseTransactionType(transaction.type);
  const info = getTransactionTypeNameInfo(chain, baseType, getParentAssetType(transaction, chain));
  return info.i18n ? info : { i18n: displayNameOf(transaction, chain) };
}

const unregistered = $localize`:@@history.unregistered:Unregistered`;

const BETWEEN_TWO: ReadonlySet<string> = new Set([
  ...['TRANSFER_ASSET', 'TRANSFER_ANY', 'GRAB_ASSET', 'GRAB_ANY', 'DAPP_PURCHASING'],
  ...['EMIGRATE_ASSET', 'IMMIGRATE_ASSET'],
  ...['BE_EXCHANGE_ASSET', 'BE_EXCHANGE_ANY', 'BE_EXCHANGE_SPECIAL_ASSET'],
]);

/**
 * The fee of a transaction, in the chain's main asset. On Tron, also the used bandwidth and energy, or dashes if the
 * entry does not contain them.
 */
export function feeOf(
  { transaction, type, fee: pendingFee }: ChainTransactionRecord,
  chain: Pick<ChainEntry, 'chain' | 'symbol' | 'decimals'>,
): string {
  if (isInternalChain(chain.chain)) return coins((transaction as TransactionJson).fee, chain);
  const { fee, net_usage, energy_usage, gasUsed, gasPrice } = (transaction ?? {}) as OutsideTransaction;
  if (chain.chain !== CHAIN_NAME.Tron) {
    return coins(type === 0 ? pendingFee : toBigInt(gasUsed || 0) * toBigInt(gasPrice || 0), chain);
  }
  // Pending transactions and transfers of tokens have their fee only in the receipt.
  return type === 1 ? tronFeeOf({ fee, bandwidth: net_usage, energy: energy_usage }, chain) : '--';
}

/** The fee of a transaction on Tron, from its receipt. */
export function receiptFeeOf(
  { energy_fee = 0, energy_usage_total: energy, net_fee = 0, net_usage: bandwidth }: TronCosts,
  chain: Pick<ChainEntry, 'symbol' | 'decimals'>,
): string {
  return tronFeeOf({ fee: String(toBigInt(energy_fee) + toBigInt(net_fee)), bandwidth, energy }, chain);
}

function tronFeeOf(
  { fee, bandwidth, energy }: Readonly<Record<'fee' | 'bandwidth' | 'energy', string | number | undefined>>,
  chain: Pick<ChainEntry, 'symbol' | 'decimals'>,
): string {
  const parts = [
    Number(fee) && coins(fee, chain),
    Number(bandwidth) && $localize`:@@history.bandwidth:${bandwidth}:amount: Bandwidth`,
    Number(energy) && $localize`:@@history.energy:${energy}:amount: Energy`,
  ];
  return parts.filter(Boolean).join(', ') || '--';
}

function coins(units: NumberLike, { decimals, symbol }: Pick<ChainEntry, 'symbol' | 'decimals'>): string {
  return `${amountFixed(units, decimals)} ${symbol}`;
}
