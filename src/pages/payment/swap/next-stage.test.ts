/*
 * Checks nextStage against a slow but simple reference: a Shanghai clock walked forward hour by
 * hour until it shows a stage. The second test covers what whole hours cannot: minutes and an
 * empty list.
 */
import { expect, it } from 'vitest';
import { nextStage } from './next-stage';

const stage = (hours: number, minutes = 0) => ({ startTime: { hours, minutes } });
const hourOf = new Intl.DateTimeFormat('en-GB', {
  timeZone: 'Asia/Shanghai',
  hour: '2-digit',
  minute: '2-digit',
});

it('finds the next stage at every hour of the day, for every pair of stages, as a calendar does', () => {
  const midnight = Date.UTC(2027, 1, 28, 16); // in UTC+8, at the beginning of March 1
  const hours = Array.from({ length: 24 }, (_, hour) => hour);
  const wrong: string[] = [];
  for (const now of hours) {
    for (const first of hours) {
      for (const second of hours) {
        const serverTime = midnight + now * 3_600_000;
        const start = nextStage(serverTime, [stage(first), stage(second)])!;
        // Count the hours until a clock in UTC+8 shows the start of a stage.
        let walked = serverTime;
        // Steps before it looks, so a stage that starts right now is found only 24 hours later, as
        // nextStage promises.
        do walked += 3_600_000;
        while (![first, second].includes(Number(hourOf.format(walked).slice(0, 2))));
        if (start !== walked) wrong.push(`${now}: ${first}, ${second}`);
      }
    }
  }
  expect(wrong).toEqual([]);
});

it('supports minutes, and returns undefined without stages', () => {
  // 01:00 UTC is 09:00 in UTC+8, so the stage at 9 starts right now and the one five minutes later
  // wins.
  const nineOClock = Date.UTC(2027, 0, 1, 1);
  expect(nextStage(nineOClock, [stage(9), stage(9, 5)])).toBe(nineOClock + 300_000);
  expect(nextStage(nineOClock, [stage(9)])).toBe(nineOClock + 86_400_000);
  expect(nextStage(nineOClock, [])).toBeUndefined();
});
