/// <reference types="@angular/localize" />
import { multiplyByFraction, parseDecimal, toFixedText, trimZeros } from '#toolkit/exact-numbers';
import type { MintRuleConfig } from '../client/order-services';
import { fractionOf } from '../client/swap-service';

/** A tier of the mint promotion, as the pages show it. */
export interface MintFactorRow {
  readonly depositId: number;
  /** The rewards for each deposited dollar, as decimal texts. */
  readonly rvln: string;
  readonly zusk: string;
  /** The amount of minted ZUSK at which the tier begins even before its date, in words. */
  readonly cumulativeDeposit: string;
  /** Milliseconds since 1970; undefined if the operator has set no date. */
  readonly startTime?: number;
  /** Whether the promotion is over when this tier begins. */
  readonly isLast: boolean;
  readonly text: string;
}

/** All tiers, sorted by their numbers. */
export function buildMintFactorList(config: MintRuleConfig): MintFactorRow[] {
  const numbers = Object.keys(config.depositFactor).map(Number);
  return numbers
    .sort((a, b) => a - b)
    .map((depositId, index) => {
      const { mainRewardFactor, zuskRewardFactor } = config.depositFactor[depositId]!;
      const isTier = (rule: { readonly depositId: number }) => rule.depositId === depositId;
      const deposit = config.depositCumulativeRule.find(isTier)?.cumulativeDeposit ?? 0;
      const cumulativeDeposit = formatAmountInWords(Number(deposit));
      const isLast = index === numbers.length - 1;
      return {
        depositId,
        rvln: trimZeros(toFixedText(fractionOf(mainRewardFactor), 8, 'floor')),
        zusk: trimZeros(toFixedText(fractionOf(zuskRewardFactor), 8, 'floor')),
        cumulativeDeposit,
        startTime: readDate(config.depositTimeRule.find(isTier)?.startDate),
        isLast,
        text: headingOf(depositId, cumulativeDeposit, isLast),
      };
    });
}

function headingOf(depositId: number, amount: string, isLast: boolean): string {
  if (isLast) return $localize`:@@recharge.until:Until ${amount}:amount: ZUSK are minted`;
  if (depositId === 1) return $localize`:@@recharge.beginning:At the beginning`;
  return $localize`:@@recharge.after:After ${amount}:amount: ZUSK are minted`;
}

/** "2.5 million" */
export function formatAmountInWords(amount: number): string {
  if (amount >= 0 && amount < 1e6) return $localize`:@@recharge.thousand:${amount / 1e3}:count: thousand`;
  if (amount >= 1e6 && amount < 1e9) return $localize`:@@recharge.million:${amount / 1e6}:count: million`;
  return $localize`:@@recharge.billion:${amount / 1e9}:count: billion`;
}

/** Reads milliseconds or a date's text. Returns undefined for 0, which may stand for a missing date. */
export function readDate(date?: string | number): number | undefined {
  const time = isNaN(Number(date)) ? Date.parse(String(date)) : Number(date);
  return time > 0 ? time : undefined;
}

/** The reward for a deposit, with at most two decimals, never rounded up. */
export function rewardOf(deposit: number, factor: string): string {
  const cents = multiplyByFraction(100n * BigInt(deposit), parseDecimal(factor), 'floor');
  return trimZeros(toFixedText({ numerator: cents, denominator: 100n }, 2));
}

/** "1d 02:03:04" */
export function getTime(left: number): string {
  const seconds = Math.floor(Math.max(left, 0) / 1000);
  const time = [Math.floor(seconds / 3600) % 24, Math.floor(seconds / 60) % 60, seconds % 60]
    .map((part) => String(part).padStart(2, '0'))
    .join(':');
  return $localize`:@@recharge.countdown:${Math.floor(seconds / 86_400)}:days:d ${time}:time:`;
}

const SUFFIXES: Readonly<Record<string, string>> = { one: 'st', two: 'nd', few: 'rd' };

/** "March 5th,2024", or "3月 5日,2024" */
export function getStartDate(time: number, locale: string): string {
  const date = new Date(time);
  const isEnglish = locale.startsWith('en');
  const month = new Intl.DateTimeFormat(locale, { month: isEnglish ? 'long' : 'short' }).format(date);
  const ordinal = new Intl.PluralRules('en', { type: 'ordinal' }).select(date.getDate());
  const suffix = isEnglish ? (SUFFIXES[ordinal] ?? 'th') : '日';
  return `${month} ${date.getDate()}${suffix},${date.getFullYear()}`;
}
