/*
 * Pays out invitation rewards as orders whose owner is an invite code. No balance is stored here:
 * what can be withdrawn is the sum of the rewards less the orders that `withdrawnOrders` counts,
 * worked out anew when it is needed. The same list serves the balance, the number of withdrawals
 * and the daily limit, so an order that stops counting is released in all three.
 */
import { InternalChainName } from '#chains/vocabulary/chain-names';
import { amount, demand, filled, get, post, read, record, refusal, whole, type Route } from '../routes';
import type { Order, OrderBook } from './order-book';
import type { OrderDesk } from './order-desk';
import { orderRecord } from './order-records';
import type { Referrals } from './referrals';
import { swapDay } from './swap-stages';

const COIN = 10n ** 8n;
/**
 * Amounts are in base units with 8 decimals, from 100000000 to 100000000000, both included.
 */
const limits = { min: COIN, max: 1000n * COIN, limitPerDay: 3 };

/**
 * Withdrawals that are paid out or on their way. The amount of a failed one can be withdrawn again, unless an earlier
 * payout of it has arrived after all.
 */
function withdrawnOrders(book: OrderBook, code: string): Order[] {
  // A payout without a `txHash` can't be looked up and counts as not arrived. Withdrawals are
  // accepted with a single payout, so looking at the first is enough.
  const hasArrived = ({ payouts: [payout] }: Order) =>
    'txHash' in payout && book.chain(payout.chainName).receiptOf(payout.txHash) !== undefined;
  return book
    .ofOwner('withdrawal', code)
    .filter((order) => order.state !== 'payoutFailed' || hasArrived(order));
}

export function withdrawn(book: OrderBook, code: string): bigint {
  return withdrawnOrders(book, code).reduce((sum, { payouts: [{ amount }] }) => sum + BigInt(amount), 0n);
}

/** Routes for withdrawing rewards for invitations, in ZUSK on Ravelin. */
export function withdrawalRoutes(desk: OrderDesk, referrals: Referrals): Route[] {
  const { book, devices } = desk;
  const withdrawable = (code: string) => referrals.total(code) - withdrawn(book, code);
  const inviteCode = filled;

  return [
    get('/payment/withdraw/config', {}, () => ({
      min: String(limits.min),
      max: String(limits.max),
      limitPerDay: limits.limitPerDay,
    })),
    get('/payment/withdraw/info', { inviteCode }, (args, context) => {
      devices.demandCode(context, args.inviteCode);
      return {
        withdrawable: String(withdrawable(args.inviteCode)),
        withdrawn: String(withdrawn(book, args.inviteCode)),
        withdrawnTimes: withdrawnOrders(book, args.inviteCode).length,
      };
    }),
    post('/payment/withdraw', { inviteCode, amount, toTrInfo: record }, async (args, context) => {
      const { chainName, address } = read(args.toTrInfo, { chainName: filled, address: filled });
      devices.demandCode(context, args.inviteCode);
      demand(chainName === InternalChainName.RAVELIN, 'Rewards are paid out on Ravelin');
      const received = desk.payout(chainName, address, 'ZUSK');
      // No `await` stands between this count and the call of `book.accept`, so no other request
      // can run in between. With one, two requests for 1500000000 could both pass against a
      // balance of 1900000000.
      const today = withdrawnOrders(book, args.inviteCode).filter(
        ({ created }) => swapDay(created) === swapDay(context.now),
      );
      // Failed withdrawals aren't in the list, so they use up none of the three per day unless
      // their payout arrived after all.
      if (today.length >= limits.limitPerDay) throw refusal('WITHDRAW_TIMES_BE_NOT_ENOUGH');
      if (args.amount < limits.min || args.amount > limits.max) throw refusal('EACH_WITHDRAW_RANGE_ERROR');
      if (args.amount > withdrawable(args.inviteCode)) throw refusal('WITHDRAW_LIMIT_BE_NOT_ENOUGH');
      const payouts = [received.leg(args.amount)];
      // The invite code is stored as the owner because the lookups by `ofOwner` and `list` search
      // for it.
      await book.accept(
        { kind: 'withdrawal', owner: args.inviteCode, payouts, terms: {}, trouble: context.trouble },
        context.now,
      );
      return true;
    }),
    get(
      '/payment/withdraw/records',
      { inviteCode, page: whole, pageSize: whole },
      ({ inviteCode, page, pageSize }, context) => {
        devices.demandCode(context, inviteCode);
        const orders = book.list('withdrawal', [inviteCode], page, pageSize);
        return { dataList: orders.map((order) => orderRecord(order, book)), pageSize };
      },
    ),
    get('/payment/withdraw/recordDetail', { orderId: filled }, ({ orderId }, context) => {
      // The order names its owner, so it must be found before the caller can be checked against
      // it.
      const order = book.find(orderId);
      demand(order.kind === 'withdrawal', `No such order: ${orderId}`);
      devices.demandCode(context, order.owner);
      return orderRecord(order, book);
    }),
    // The wallet's client also knows an older reward programme, from which nothing is left to withdraw.
    get('/payment/withdraw/oldRewardInfo', {}, (_, context) => {
      devices.of(context);
      return { withdrawable: '0' };
    }),
    post('/payment/withdraw/applyOldReward', {}, () => {
      throw refusal('WITHDRAW_CLOSE_ERROR');
    }),
  ];
}
