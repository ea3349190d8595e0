/*
 * Turns an order from the operator's records into the parameters of the detail page. The list
 * entry and the details are merged first; from the result come the display rows, the status, the
 * step code, a note about the user's money and the chain to name. The legs, the fee and the chain
 * name all translate the node's chain names through one helper. States and step codes go through
 * tables with a fallback, so an unknown number still gives a page.
 */
import type { ChainService } from '#chains/chain-service';
import { CHAIN_NAME, isEvmChain, NODE_CHAIN_NAME_TRANSFER } from '#chains/vocabulary/chain-names';
import {
  DETAIL_ORDER_TYPE,
  RechargeRecordState,
  SwapOrderStateID,
  WithdrawOrderStateID,
  WithdrawRecordState,
  type OrderTxInfo,
  type PaymentOrderRecord,
} from '#chains/vocabulary/payment-types';
import { toBigInt } from '#toolkit/exact-numbers';
import { amountFixed, numberFormat } from '#ui-kit/pipes/display-texts';
import {
  amountText,
  DETAIL_TYPE,
  PROGRESS_NOTES,
  orderDetailRows,
  type DetailText,
  type OrderDetailKind,
  type OrderLeg,
  type TransactionDetailQuery,
} from '../details/order-detail-rows';

/**
 * The parameters of the detail page for an order in the operator's records. Merges the list's entry with the order's
 * details.
 */
export function orderDetailQuery(
  kind: OrderDetailKind,
  listed: PaymentOrderRecord,
  detail: Partial<PaymentOrderRecord>,
  chains: Pick<ChainService, 'getChainInfo'>,
  canResubmit = false,
): TransactionDetailQuery {
  // This merge is shallow: a field in the details replaces the list's whole value. The two legs
  // could lose their chain and asset this way, so they are merged field by field below.
  const order = { ...listed, ...detail };
  const { toTxInfoArray, toTxInfos } = order;
  // In the details, a payment may have only its address, id and fee.
  const fromTxInfo = listed.fromTxInfo && { ...listed.fromTxInfo, ...detail.fromTxInfo };
  const toTxInfo = listed.toTxInfo && { ...listed.toTxInfo, ...detail.toTxInfo };
  // An order can pay out several assets; the array then takes the place of the single leg. With
  // neither, the list is empty and its first entry is undefined.
  const received = toTxInfoArray ?? (toTxInfo ? [toTxInfo] : []);
  const first = fromTxInfo ?? toTxInfo;
  // The chain to name is the one where the order stands. After a failed payout that is the first
  // receiving leg, otherwise the paying leg, or the receiving one if there is no payment.
  const lastStep = order.orderState === PAYOUT_FAILED ? received[0] : first;
  const ratio = order.swapRatio ?? order.redemptionRatio;
  const rows = orderDetailRows(kind, {
    paid: fromTxInfo && legOf(fromTxInfo),
    received: received.map((leg) => legOf({ ...leg, txHash: toTxInfos?.[leg.asset]?.txHash ?? leg.txHash })),
    fee: first && feeOf(first, chains),
    payoutFee: order.redemptionFee,
    ratio: ratio && numberFormat(ratio),
    created: order.createdTime,
    from: fromTxInfo?.address,
    to: (toTxInfos ? toTxInfos['ZUSK'] : toTxInfo)?.address,
    isRecorded: true,
  });
  const status = statusOf(kind, order.state);
  // The rows travel as JSON text, and the flag as "true" or not at all.
  return {
    headerTitle: kind,
    listData: JSON.stringify(rows),
    status,
    orderState: stepOf(kind, order.orderState),
    orderFailReason: order.orderFailReason,
    // A withdrawal has no payment that could be on its way.
    note: fromTxInfo && (failNote(order, canResubmit) ?? PROGRESS_NOTES[status]),
    orderId: order.orderId,
    chainName: lastStep && chainOf(lastStep),
    canResubmit: canResubmit ? 'true' : undefined,
  };
}

/**
 * Explains where the money of a failed order is. "Failed" alone would make users worry, or order again. Undefined for
 * other orders, and if that is not known.
 */
export function failNote({ state, orderState }: PaymentOrderRecord, canRetry = false): string | undefined {
  // The step code tells which transaction failed, but it counts only once the order as a whole has
  // failed.
  if (state !== RechargeRecordState.FAIL) return undefined;
  if (orderState === PAYOUT_FAILED)
    return $localize`:@@orders.payoutFailed:We have your payment, but could not send your tokens. Tap Resubmit: you will not pay again.`;
  // A failed order with another step code, or with none, gets no text, because the code does not
  // tell where the money is.
  if (orderState !== PAYMENT_FAILED) return undefined;
  return canRetry
    ? $localize`:@@orders.paymentFailedRetry:Your payment did not go through. Tap Resubmit to try again; if that fails too, place a new order.`
    : $localize`:@@orders.paymentFailed:Your payment did not go through.`;
}

/** All kinds of orders with a payment share these codes. */
const { FROM_TX_ON_CHAIN_FAIL: PAYMENT_FAILED, TO_TX_ON_CHAIN_FAIL: PAYOUT_FAILED } = SwapOrderStateID;

/**
 * Node names such as BSC become the app's names, such as Binance. A name without an entry is
 * passed on unchanged; the casts only satisfy the type checker.
 */
const chainOf = ({ chainName }: OrderTxInfo): CHAIN_NAME =>
  NODE_CHAIN_NAME_TRANSFER[chainName] ?? (chainName as string as CHAIN_NAME);

/**
 * Reduces a recorded transaction to what the rows need. Amount and decimals go on together and
 * unconverted: 100000000 with 8 decimals stands for 1.
 */
export function legOf(leg: OrderTxInfo): OrderLeg {
  const { asset, amount, decimals, assetLogoUrl, txHash } = leg;
  return { chain: chainOf(leg), assetType: asset, amount, decimals, logoUrl: assetLogoUrl, txHash };
}

/** The fee of a payment or payout. Undefined if there is none, or if it is not known yet. */
function feeOf(leg: OrderTxInfo, chains: Pick<ChainService, 'getChainInfo'>): DetailText[] | undefined {
  // Fees are paid in the chain's own coin, so its symbol and decimals count here, not those of the
  // transferred asset.
  const { symbol, decimals } = chains.getChainInfo(chainOf(leg));
  const { fee, netFee, energyFee, gasUsed, gasPrice } = leg.feeInfo ?? {};
  if (chainOf(leg) === CHAIN_NAME.Tron) {
    // On Tron, a transaction can use coins, bandwidth and energy. Missing parts are dropped, so
    // one that used bandwidth alone shows just that.
    const parts = [
      fee && `${amountFixed(fee, decimals, { removeZero: true })} ${symbol}`,
      netFee && $localize`:@@orders.bandwidth:${netFee}:points: Bandwidth`,
      energyFee && $localize`:@@orders.energy:${energyFee}:points: Energy`,
    ];
    const text = parts.filter(Boolean).join(', ');
    return text ? [{ value: text }] : undefined;
  }
  // BigInt keeps the product exact where a number would round it. A missing factor counts as 0,
  // which makes the product 0.
  const gasCost = String(toBigInt(gasUsed ?? 0) * toBigInt(gasPrice ?? 0));
  // On EVM chains the recorded fee is ignored in favour of the gas: with a fee of 0, 21000 gas at
  // a price of 5 still gives 105000 units.
  const units = isEvmChain(chainOf(leg)) ? gasCost : (fee ?? '0');
  return toBigInt(units) > 0n ? [amountText(units, decimals), { value: symbol }] : undefined;
}

/**
 * The kind decides which table reads the state, because withdrawals have their own set of states.
 * A state without an entry becomes TOBEPOSTED.
 */
const statusOf = (kind: OrderDetailKind, state: PaymentOrderRecord['state']): DETAIL_TYPE =>
  (kind === 'Withdraw Detail'
    ? WITHDRAWAL_STATUS[state as WithdrawRecordState]
    : STATUS[state as RechargeRecordState]) ?? DETAIL_TYPE.TOBEPOSTED;

/**
 * The tables are read when a function is called, not while the module loads, so they can stand
 * below the code that uses them.
 */
const WITHDRAWAL_STATUS: Readonly<Record<WithdrawRecordState, DETAIL_TYPE>> = {
  [WithdrawRecordState.REVIEW]: DETAIL_TYPE.PENDING,
  [WithdrawRecordState.DONE]: DETAIL_TYPE.POSTED,
  [WithdrawRecordState.FAIL]: DETAIL_TYPE.FAIL,
};

const STATUS: Readonly<Record<RechargeRecordState, DETAIL_TYPE>> = {
  [RechargeRecordState.PENDING]: DETAIL_TYPE.PENDING,
  [RechargeRecordState.TO_BE_POSTED]: DETAIL_TYPE.TOBEPOSTED,
  [RechargeRecordState.POSTED]: DETAIL_TYPE.POSTED,
  [RechargeRecordState.FAIL]: DETAIL_TYPE.FAIL,
};

/** The codes for an order's two steps, the payment and the payout. Their names differ between kinds of orders. */
const STEPS: Readonly<
  Record<'outside' | 'inside' | 'from' | 'to', Record<'waits' | 'fails', DETAIL_ORDER_TYPE>>
> = {
  outside: { waits: DETAIL_ORDER_TYPE.EXTERNALWAITONCHAIN, fails: DETAIL_ORDER_TYPE.EXTERNALONCHAINFAIL },
  inside: { waits: DETAIL_ORDER_TYPE.INTERNALWAITONCHAIN, fails: DETAIL_ORDER_TYPE.INTERNALONCHAINFAIL },
  from: { waits: DETAIL_ORDER_TYPE.FROMTXWAITONCHAIN, fails: DETAIL_ORDER_TYPE.FROMTXONCHAINFAIL },
  to: { waits: DETAIL_ORDER_TYPE.TOTXWAITONCHAIN, fails: DETAIL_ORDER_TYPE.TOTXONCHAINFAIL },
};

function stepOf(kind: OrderDetailKind, state: number): DETAIL_ORDER_TYPE {
  // Tested before the table, so this code means success for a withdrawal even if the table has an
  // entry with the same number.
  if (kind === 'Withdraw Detail' && state === WithdrawOrderStateID.SUCCESS) return DETAIL_ORDER_TYPE.SUCCESS;
  // In a mint, the payment is the outside step and the payout the inside one; redemptions and
  // withdrawals run the other way. So 201 becomes EXTERNALONCHAINFAIL for a mint, but
  // INTERNALONCHAINFAIL for a redemption.
  const [payment, payout] =
    kind === 'Mint Detail'
      ? [STEPS.outside, STEPS.inside]
      : kind === 'Redemption Detail' || kind === 'Withdraw Detail'
        ? [STEPS.inside, STEPS.outside]
        : [STEPS.from, STEPS.to];
  const steps: Readonly<Record<number, DETAIL_ORDER_TYPE>> = {
    1: DETAIL_ORDER_TYPE.INIT,
    2: payment.waits,
    201: payment.fails,
    3: payout.waits,
    301: payout.fails,
  };
  // A code without an entry counts as success, so a new code for an unfinished or failed step
  // needs its own entry above.
  return steps[state] ?? DETAIL_ORDER_TYPE.SUCCESS;
}
