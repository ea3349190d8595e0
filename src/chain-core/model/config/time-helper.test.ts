/*
 * Checks the conversions between clock time, chain seconds and slots, using a chain that began at
 * 1,000,000 ms with slots of 15 seconds.
 */
import { expect, it } from 'vitest';
import { TimeHelper } from './time-helper';

it('counts chain time in seconds and slots', () => {
  const time = new TimeHelper({ beginEpochTime: 1_000_000, forgeInterval: 15 });
  const results = {
    timestamp: time.getTimestamp(1_065_500),
    slot: time.getSlotNumberByTimestamp(65),
    nextSlot: time.getNextSlotNumberByTimestamp(65),
    startOfSlot: time.getTimestampBySlotNumber(5),
    time: time.getTimeByTimestamp(75),
    before: [time.getTimestamp(999_999), time.getSlotNumberByTimestamp(-1)],
  };
  // 65.5 seconds round down to 65, within slot 4 (60 to 74). Times before the start give -1, not
  // 0.
  expect(results).toEqual({
    timestamp: 65,
    slot: 4,
    nextSlot: 5,
    startOfSlot: 75,
    time: 1_075_000,
    before: [-1, -1],
  });
  // Allows for the dropped fraction of a second.
  expect(Math.abs(time.getTimestamp() - (Date.now() - 1_000_000) / 1000)).toBeLessThan(2);
  expect(time.formatTimestamp(75)).toBe(time.formatDateTime(1_075_000));
});
