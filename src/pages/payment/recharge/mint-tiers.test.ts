/*
 * Checks the functions behind the promotion's tiers: building sorted rows from incomplete operator
 * data, wording amounts, cutting rewards to cents, and writing countdowns and dates. The localize
 * import sets up the global `$localize`, which the tested functions call for their texts; with no
 * translations loaded, they return the English source texts expected here.
 */
import '@angular/compiler';
import '@angular/localize/init';
import { expect, it } from 'vitest';
import type { MintRuleConfig } from '../client/order-services';
import {
  buildMintFactorList,
  formatAmountInWords,
  getStartDate,
  getTime,
  readDate,
  rewardOf,
} from './mint-tiers';

/**
 * Leaves the factor out unless both parts are given, and sets no ZUSK factor at all, so the
 * builder also meets missing factors.
 */
const factors = (numerator?: string, denominator?: string) => ({
  mainRewardFactor: numerator && denominator ? { numerator, denominator } : undefined,
});

it('lists the tiers by their numbers, even if the operator leaves out some data', () => {
  const config: MintRuleConfig = {
    depositFactor: { '10': factors(), '2': factors('1', '3'), '1': factors('2', '3') },
    depositCumulativeRule: [{ depositId: 2, cumulativeDeposit: '2500000' }],
    depositTimeRule: [{ depositId: 1, startDate: '2024-03-05T00:00:00Z' }],
    giftMainAsset: '0',
  };
  // 2/3 is cut, not rounded, to 0.66666666. Tier 10 has no deposit rule, so its amount falls back
  // to 0.
  expect(buildMintFactorList(config)).toMatchObject([
    { depositId: 1, rvln: '0.66666666', text: 'At the beginning', isLast: false, startTime: 1709596800000 },
    { depositId: 2, rvln: '0.33333333', text: 'After 2.5 million ZUSK are minted', startTime: undefined },
    { depositId: 10, rvln: '0', text: 'Until 0 thousand ZUSK are minted', isLast: true },
  ]);
  expect(buildMintFactorList({ ...config, depositFactor: {} })).toEqual([]);
});

it.each([
  [0, '0 thousand'],
  [1500, '1.5 thousand'],
  [999_999, '999.999 thousand'],
  [1_000_000, '1 million'],
  [999_999_999, '999.999999 million'],
  [10_000_000_000, '10 billion'],
])('writes %d as %s', (amount, words) => expect(formatAmountInWords(amount)).toBe(words));

it.each([
  ['0.29', '29', '58'],
  ['0.33333333', '33.33', '66.66'],
  ['0.0125', '1.25', '2.5'],
  ['1.5', '150', '300'],
])('a factor of %s brings %s for 100, and %s for 200', (factor, first, second) => {
  // 0.33333333 of 200 is 66.666666, which is cut to 66.66.
  expect([rewardOf(100, factor), rewardOf(200, factor)]).toEqual([first, second]);
});

it('counts down in days and a clock', () => {
  // 90,061 seconds are one day, one hour, one minute and one second; a negative rest counts as
  // zero.
  expect([90_061_000, 59_999, -1].map(getTime)).toEqual(['1d 01:01:01', '0d 00:00:59', '0d 00:00:00']);
});

it('writes dates as each language does', () => {
  // Month 2 is March. The date is built and read in local time, so the day is the same in every
  // time zone.
  const on = (day: number, locale = 'en-US') => getStartDate(new Date(2024, 2, day).getTime(), locale);
  expect([1, 2, 3, 4, 11, 12, 13, 21, 22, 23, 31].map((day) => on(day).match(/ (\S+),2024/)![1])).toEqual([
    '1st',
    '2nd',
    '3rd',
    '4th',
    '11th',
    '12th',
    '13th',
    '21st',
    '22nd',
    '23rd',
    '31st',
  ]);
  expect([on(5), on(1, 'zh-Hans'), on(2, 'zh-Hant')]).toEqual([
    'March 5th,2024',
    '3月 1日,2024',
    '3月 2日,2024',
  ]);
  // A missing date becomes the text "undefined", which parses to NaN just as "soon" does.
  expect([readDate('0'), readDate('soon'), readDate(undefined), readDate(5)]).toEqual([
    undefined,
    undefined,
    undefined,
    5,
  ]);
});
