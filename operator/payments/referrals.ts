/*
 * Books rewards for the inviters of a paying customer and serves them to the wallet. `Referrals`
 * writes one row per rewarded inviter to the `referral_reward` table and reads the rows back;
 * totals are summed from the rows when they are asked for. The routes show an invite code's
 * rewards as a balance, by level and by page, and rank the codes against each other. How much was
 * already withdrawn comes in as a function, so this code needs no knowledge of withdrawal orders.
 */
import { fromBaseUnits, trimZeros } from '#toolkit/exact-numbers';
import type { Devices } from '../devices';
import { demand, filled, get, whole, type RequestContext, type Route } from '../routes';
import type { Store } from '../store';
import type { Order } from './order-book';
import { swapDay } from './swap-stages';

/** The percentages of an order's `worth` for the payer's inviter, and for that inviter's own inviter. */
export const REWARDS = [20, 10] as const;
const DAY = 86_400_000;
/** How many of the latest rewards the summary shows. */
const LATEST = 5;

/**
 * A row of the table as the routes use it. `time` is when the reward was booked and `createdTime`
 * when the order was created; `orderAddress` is the payer's, while `code` is the inviter's.
 */
interface Reward {
  readonly code: string;
  readonly level: number;
  readonly time: number;
  /** ZUSK with 8 decimals. */
  readonly amount: bigint;
  readonly orderAddress: string;
  readonly orderAmount: string;
  readonly orderAsset: string;
  readonly createdTime: number;
}

/** Rewards for invitations: inviters earn a percentage of what each completed mint and limited-time swap is worth. */
export class Referrals {
  constructor(
    private readonly store: Store,
    private readonly devices: Devices,
  ) {}

  /**
   * Walks up from the payer's invite code, one inviter per level, and stops at the first code
   * without an inviter. A `worth` of 10000000000 gives 2000000000 at level 1 and 1000000000 at
   * level 2; the division drops any fraction of a unit.
   */
  reward({ id, payment, worth, created }: Order): void {
    if (!payment || !worth) return;
    let code: string | undefined = this.devices.codeOf(payment.address);
    for (const [i, percent] of REWARDS.entries()) {
      code = code && this.devices.inviteOf(code).superior;
      if (!code) return;
      this.store.run(
        `INSERT INTO referral_reward (order_id, level, code, time, amount, address, paid, asset, created)
          VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)`,
        id,
        i + 1,
        code,
        Date.now(),
        String((BigInt(worth) * BigInt(percent)) / 100n),
        payment.address,
        trimZeros(fromBaseUnits(payment.amount, payment.decimals)),
        payment.asset,
        created,
      );
    }
  }

  /** The rewards of an invite code, or of all codes, the latest first. */
  of(code?: string): Reward[] {
    const sql = `SELECT code, level, time, amount, address AS orderAddress, paid AS orderAmount, asset AS orderAsset,
      created AS createdTime FROM referral_reward WHERE ?1 IS NULL OR code = ?1 ORDER BY n DESC`;
    // `?1` stands twice in the query but takes one value; null makes the first condition true for
    // each row. Amounts come back as text and become bigints below, so that large ones lose no
    // digits.
    const rows = this.store.all<Omit<Reward, 'amount'> & { amount: string }>(sql, code ?? null);
    return rows.map((row) => ({ ...row, amount: BigInt(row.amount) }));
  }

  total(code: string): bigint {
    return sum(this.of(code));
  }
}

/** @param withdrawn returns how much of a code's rewards was paid out, or is on its way */
export function referralRoutes(
  referrals: Referrals,
  devices: Devices,
  withdrawn: (code: string) => bigint,
): Route[] {
  // Checks the caller against the invite code before any reward is read, so a route that gets its
  // rewards here needs no check of its own.
  const own = (inviteCode: string, context: RequestContext) => {
    devices.demandCode(context, inviteCode);
    return referrals.of(inviteCode);
  };
  // Days change at midnight in UTC+8, which is 16:00 UTC: a reward booked at 15:00 UTC is
  // yesterday's one hour later.
  const ofYesterday = (rewards: readonly Reward[], now: number) =>
    rewards.filter(({ time }) => swapDay(time) === swapDay(now - DAY));
  const inviteCode = filled;

  return [
    get('/payment/invite/info', { inviteCode }, (args, context) => {
      // Called for its check alone; the rewards are not used.
      own(args.inviteCode, context);
      return { inviteCode: args.inviteCode, ...devices.inviteOf(args.inviteCode) };
    }),
    get('/payment/invite/myBonus', { inviteCode }, (args, context) => {
      const rewards = own(args.inviteCode, context);
      const [total, spent] = [sum(rewards), withdrawn(args.inviteCode)];
      return {
        totalBonus: String(total),
        withdrawn: String(spent),
        withdrawable: String(total - spent),
        yesterdayBonus: String(sum(ofYesterday(rewards, context.now))),
      };
    }),
    // Covers the rewards for orders of all kinds, whichever kind the wallet asks for.
    get('/payment/invite/inviteRewardInfo', { inviteCode }, (args, context) => {
      const rewards = own(args.inviteCode, context);
      const yesterday = ofYesterday(rewards, context.now);
      const inviterCode = devices.inviteOf(args.inviteCode).superior;
      const ofInviter = inviterCode ? referrals.of(inviterCode) : [];
      return {
        myInviteCode: args.inviteCode,
        myReward: String(sum(rewards)),
        myYesReward: String(sum(yesterday)),
        myDepositNum: rewards.length,
        myYesDepositNum: yesterday.length,
        inviterCode,
        inviterReward: String(sum(ofInviter)),
        inviterDepositNum: ofInviter.length,
        inviteRewardRecords: rewards.slice(0, LATEST).map((reward) => ({
          address: reward.orderAddress,
          orderAmount: reward.orderAmount,
          orderAsset: reward.orderAsset,
          orderCreateTime: reward.createdTime,
          inviteReward: String(reward.amount),
        })),
      };
    }),
    get('/payment/invite/inviteLevelRewardInfo', { inviteCode }, (args, context) => {
      const rewards = own(args.inviteCode, context);
      return REWARDS.map((_, i) => {
        // An address that paid for three orders counts once in `addressNum` and three times in
        // `depositNum`.
        const ofLevel = rewards.filter(({ level }) => level === i + 1);
        return {
          level: i + 1,
          addressNum: new Set(ofLevel.map(({ orderAddress }) => orderAddress)).size,
          depositNum: ofLevel.length,
          reward: String(sum(ofLevel)),
        };
      });
    }),
    get(
      '/payment/invite/inviteLevelRewardRecord',
      { inviteCode, level: whole, page: whole, pageSize: whole },
      ({ inviteCode, level, page, pageSize }, context) => {
        demand(page > 0 && pageSize > 0, 'PARAMETER ERROR, page');
        // Pages count from 1. Page 2 with 20 entries takes indexes 20 to 40, and index 40 appears
        // again as the first entry of page 3.
        const begin = (page - 1) * pageSize;
        // One entry more than `pageSize` tells the wallet that there is another page.
        const dataList = own(inviteCode, context)
          .filter((reward) => reward.level === level)
          .slice(begin, begin + pageSize + 1)
          .map(({ orderAddress, orderAmount, orderAsset, createdTime, amount }) => ({
            orderAddress,
            orderAmount,
            orderAsset,
            createdTime,
            inviteReward: String(amount),
          }));
        return { dataList, pageSize };
      },
    ),
    get('/payment/invite/getInviteTopList', {}, (_, context) => {
      devices.of(context);
      const totals = new Map<string, bigint>();
      for (const { code, amount } of referrals.of()) totals.set(code, (totals.get(code) ?? 0n) + amount);
      // The comparison returns numbers because `sort` can't take the difference of two bigints.
      // Codes with equal totals stay in the order of their latest rewards, the newest first.
      const ranked = [...totals].sort(([, a], [, b]) => (a < b ? 1 : a > b ? -1 : 0)).slice(0, 10);
      return ranked.map(([inviteCode, reward], i) => ({ rank: i + 1, inviteCode, reward: String(reward) }));
    }),
  ];
}

function sum(rewards: readonly Reward[]): bigint {
  return rewards.reduce((total, { amount }) => total + amount, 0n);
}
