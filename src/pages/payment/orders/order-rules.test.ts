/*
 * Checks which amounts orderError rejects and with which text, what highestAmount fills in, and
 * when an OrderDraft still keeps what the user has seen. The cases share payerWith, which builds a
 * payer from plain signals, so no balance or limit has to be loaded. Amounts are written in coins
 * and turned into base units, with 6 decimals for the payer's asset and 8 for limits, so the
 * conversion between the two is covered as well.
 */
import '@angular/compiler';
import '@angular/localize/init';
import { signal } from '@angular/core';
import { expect, it } from 'vitest';
import { CHAIN_NAME } from '#chains/vocabulary/chain-names';
import type { PaymentFee } from '#pages/shared/payment/payment-fees';
import type { SelectWalletItem } from '#pages/shared/wallet-directory';
import { parseDecimal, toFraction } from '#toolkit/exact-numbers';
import { OrderDraft } from './order-draft';
import type { OrderLimits, OrderTerms } from './order-kind';
import type { OrderPayer } from './order-payers';
import { highestAmount, orderError } from './order-rules';

const wallet = {} as SelectWalletItem;

/** A payer with 6 decimals for USDT, as on Tron. The operator's limits always have 8. */
function payerWith(balance: bigint, limits: OrderLimits, paysMain = false): OrderPayer {
  // An asset type equal to the symbol makes fundsOf treat the payment as one in the main asset
  // instead of a token, so the fee comes out of the same balance.
  const asset = { chain: CHAIN_NAME.Tron, assetType: paysMain ? 'TRX' : 'USDT', depositAddress: 'operator' };
  return {
    wallet,
    asset,
    symbol: 'TRX',
    decimals: 6,
    fee: { family: 'internal', units: () => 500_000n } as PaymentFee,
    holdings: signal({ balance, mainBalance: paysMain ? balance : 10_000_000n, decimals: 6 }),
    limits: signal(limits),
    problem: signal(undefined),
    isInactive: signal(false),
  };
}
/**
 * BigInt throws for a number with a fraction, so the product has to come out whole: coins('99.5',
 * 6) gives 99_500_000n.
 */
const coins = (amount: string, decimals = 8) => BigInt(Number(amount) * 10 ** decimals);

it.each([
  { typed: '9.999999', error: 'From 10 to 500 USDT' },
  { typed: '10', error: undefined },
  { typed: '500', error: undefined },
  { typed: '500.000001', error: 'From 10 to 500 USDT' },
  { typed: '10', balance: '9', error: 'Transfer quantity cannot be greater than balance' },
  { typed: '0', error: 'Enter a valid number' },
  { typed: '50.000001', balance: '100', rate: '2', error: 'Your balance allows at most 50 USDT' },
  { typed: '50', balance: '100', rate: '2', error: undefined },
  { typed: '10', max: '0', error: "Today's limit is used up" },
  { typed: '5', max: '9', error: "Today's limit is used up" },
])('$typed USDT of $balance: $error', ({ typed, balance = '1000', max = '500', rate, error }) => {
  // A maximum of 9 below the minimum of 10 leads to the quota text even for an amount of 5,
  // because orderError compares the limits with each other before it looks at the amount.
  const limits = { min: coins('10'), max: coins(max), holdingRate: rate ? parseDecimal(rate) : undefined };
  expect(orderError(coins(typed, 6), payerWith(coins(balance, 6), limits))).toBe(error);
});

it('fills in what balance, fee, limits and the holding rate leave', () => {
  const highest = (limits: Partial<OrderLimits>, paysMain = false) =>
    highestAmount(payerWith(coins('100', 6), { min: 0n, ...limits }, paysMain));
  expect(highest({})).toBe(coins('100', 6));
  // The fee of 500,000 units is 0.5 TRX. It reduces the amount here, but not in the USDT case
  // above.
  expect(highest({}, true)).toBe(coins('99.5', 6));
  expect(highest({ max: coins('30') }, true)).toBe(coins('30', 6));
  expect(highest({ max: coins('30'), holdingRate: toFraction(4n) })).toBe(coins('25', 6));
});

it('detects new terms under which the user would get less, or pay to another address', () => {
  const payer = payerWith(coins('100', 6), { min: 0n });
  const receiver = { wallet, asset: { chain: CHAIN_NAME.Ravelin, assetType: 'ZUSK' } };
  const terms = (ratio: string | undefined, payoutFee = '0'): OrderTerms => ({
    payable: [],
    receivable: [],
    ratio: () => (ratio ? parseDecimal(ratio) : undefined),
    limits: () => ({ min: 0n }),
    payoutFee: () => payoutFee,
  });
  const draft = (ratio?: string, fee?: string) => new OrderDraft(terms(ratio, fee), payer, receiver, '3');
  const seen = draft('0.33333333');
  // 3 × 0.33333333 is 0.99999999, or 99,999,999 units of 8 decimals.
  expect(seen.receivedUnits).toBe(99_999_999n);
  expect(draft('0.33333333').keeps(seen)).toBe(true);
  expect(draft('0.34').keeps(seen)).toBe(true);
  expect(draft('0.33').keeps(seen)).toBe(false);
  expect(draft('0.33333333', '1').keeps(seen)).toBe(false);
  expect(draft().isComplete).toBe(false);
  expect(draft('0.33333333', '99999999').isComplete).toBe(false);
  const elsewhere = { ...payer, asset: { ...payer.asset, depositAddress: 'thief' } };
  // The ratio of 1 is better than the one seen, so the changed deposit address alone has to make
  // this fail.
  expect(new OrderDraft(terms('1'), elsewhere, receiver, '3').keeps(seen)).toBe(false);
});
