/*
 * Turns an order from the book into the record that the wallet receives. The order's kind picks a
 * table of codes and its state picks the pair in it, while the payment and the payouts each pass
 * through one converter. That converter looks up fees in the chain's receipts at the time of
 * reading, so a record can gain a fee without any change to the order.
 */
import {
  RechargeOrderStateID,
  RechargeRecordState,
  WithdrawOrderStateID,
  WithdrawRecordState,
  type OrderTxInfo,
  type PaymentOrderRecord,
} from '#chains/vocabulary/payment-types';
import type { Leg, Order, OrderBook, OrderState, SentLeg } from './order-book';

type Codes = Readonly<Record<OrderState, Pick<PaymentOrderRecord, 'state' | 'orderState'>>>;

/** State codes of orders with a payment and a payout, whichever chain the payment is on. */
const codes: Codes = {
  taken: { state: RechargeRecordState.PENDING, orderState: RechargeOrderStateID.INIT },
  paying: { state: RechargeRecordState.PENDING, orderState: RechargeOrderStateID.EXTERNAL_WAIT_ON_CHAIN },
  paymentFailed: {
    state: RechargeRecordState.FAIL,
    orderState: RechargeOrderStateID.EXTERNAL_ON_CHAIN_FAIL,
  },
  payingOut: {
    state: RechargeRecordState.TO_BE_POSTED,
    orderState: RechargeOrderStateID.INTERNAL_WAIT_ON_CHAIN,
  },
  payoutFailed: { state: RechargeRecordState.FAIL, orderState: RechargeOrderStateID.INTERNAL_ON_CHAIN_FAIL },
  done: { state: RechargeRecordState.POSTED, orderState: RechargeOrderStateID.SUCCESS },
};

/** State codes of withdrawals, which have only a payout. */
const withdrawalCodes: Codes = {
  ...codes,
  payingOut: { state: WithdrawRecordState.REVIEW, orderState: WithdrawOrderStateID.INTERNAL_WAIT_ON_CHAIN },
  payoutFailed: { state: WithdrawRecordState.FAIL, orderState: WithdrawOrderStateID.INTERNAL_ON_CHAIN_FAIL },
  done: { state: WithdrawRecordState.DONE, orderState: WithdrawOrderStateID.SUCCESS },
};

/** An order as the wallet reads it, in lists and in details. */
export function orderRecord(order: Order, book: OrderBook): PaymentOrderRecord {
  const { id: orderId, kind, created: createdTime, payment, terms, failReason: orderFailReason } = order;
  const received = order.payouts.map((leg) => txInfo(leg, book));
  const record: PaymentOrderRecord = {
    orderId,
    createdTime,
    ...(kind === 'withdrawal' ? withdrawalCodes : codes)[order.state],
    ...terms,
    fromTxInfo: payment && txInfo(payment, book),
    orderFailReason,
  };
  // Only a recharge can show several payouts, such as 100 ZUSK and a gift in RVLN. Other kinds
  // show the first payout alone, and toTxInfo is undefined while there is none. In toTxInfos the
  // asset is the key, so of two payouts in one asset the later would replace the earlier.
  if (kind !== 'recharge') return { ...record, toTxInfo: received[0] };
  return {
    ...record,
    toTxInfoArray: received,
    toTxInfos: Object.fromEntries(received.map((leg) => [leg.asset, leg])),
  };
}

function txInfo(leg: Leg | SentLeg, book: OrderBook): OrderTxInfo {
  const { chainName, address, asset, amount, decimals } = leg;
  const info: OrderTxInfo = { chainName, address, asset, amount, decimals, assetLogoUrl: '' };
  // A leg without a hash has not been sent, so it has no receipt to look up.
  if (!('txHash' in leg)) return info;
  const { txHash } = leg;
  // The fee stays undefined as long as the chain has no receipt for this hash.
  return { ...info, txHash, feeInfo: book.chain(chainName).receiptOf(txHash)?.feeInfo };
}
