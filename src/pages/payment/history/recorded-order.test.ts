/*
 * Checks how the list entry and the details of one recorded order become the parameters of its
 * detail page. One listed order is the base, and the later cases spread it and replace its states.
 * The stubbed chain service gives the same coin for any chain. The localize import installs
 * $localize, which the tested code calls.
 */
import '@angular/localize/init';
import { expect, it } from 'vitest';
import type { ChainService } from '#chains/chain-service';
import {
  RechargeRecordState,
  SwapOrderStateID,
  WithdrawRecordState,
  type PaymentOrderRecord,
} from '#chains/vocabulary/payment-types';
import { orderDetailQuery } from './recorded-order';

it('merges the details of an order with its entry in the list', () => {
  const leg = { address: '', decimals: 8, amount: '100000000' };
  const listed = {
    orderId: '1',
    state: RechargeRecordState.POSTED,
    orderState: SwapOrderStateID.SUCCESS,
    createdTime: 1,
    fromTxInfo: { ...leg, chainName: 'BSC', asset: 'BNB' },
    toTxInfo: { ...leg, chainName: 'RAVELIN', asset: 'RVLN' },
  } as PaymentOrderRecord;
  // The details have no chain, asset or amount, so those must survive from the list entry. The fee
  // is 0 here, so the expected one has to come from the gas.
  const detail = {
    swapRatio: '2',
    fromTxInfo: { address: 'payer', txHash: 'paid', feeInfo: { fee: '0', gasUsed: '21000', gasPrice: '5' } },
    toTxInfo: { address: 'receiver', txHash: 'received' },
  } as PaymentOrderRecord;
  const chains = { getChainInfo: () => ({ symbol: 'BNB', decimals: 18 }) } as unknown as ChainService;
  const { listData, chainName } = orderDetailQuery('Swap Detail', listed, detail, chains);
  expect(chainName).toBe('Binance');
  // The fee is 21000 gas at a price of 5, which makes 105000. The quotes around the text make it
  // match a whole JSON string, not a part of a longer one.
  for (const text of ['BNB(Binance)', '105000', '1 BNB = 2 RVLN', 'payer', 'receiver', 'paid', 'received']) {
    expect(listData).toContain(`"${text}"`);
  }

  // When the payout has failed on another chain, the message must not name the chain of the payment.
  const failed = (orderState?: SwapOrderStateID) =>
    orderDetailQuery(
      'Swap Detail',
      { ...listed, state: RechargeRecordState.FAIL, orderState: orderState! },
      {},
      chains,
    );
  // 301 is the failed payout, so the receiving chain is named. Without a step code nobody knows
  // where the money is, so there is no note.
  expect([201, 301, undefined].map(failed)).toMatchObject([
    { chainName: 'Binance', note: 'Your payment did not go through.' },
    {
      chainName: 'Ravelin',
      note: 'We have your payment, but could not send your tokens. Tap Resubmit: you will not pay again.',
    },
    { chainName: 'Binance', note: undefined },
  ]);

  // A withdrawal has no payment, so no text may say that a payment has arrived.
  const underWay = { ...listed, state: RechargeRecordState.TO_BE_POSTED };
  expect(orderDetailQuery('Swap Detail', underWay, {}, chains).note).toContain('Your payment has arrived');
  const withdrawal = { ...underWay, state: WithdrawRecordState.REVIEW, fromTxInfo: undefined };
  expect(orderDetailQuery('Withdraw Detail', withdrawal, {}, chains).note).toBeUndefined();
});
