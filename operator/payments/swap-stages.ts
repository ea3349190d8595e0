/** The hours at which the limited-time swap opens, in UTC+8. */
const openings = [9, 15, 21];
const HOURS_OPEN = 4;

const HOUR = 3_600_000;
const EAST = 8 * HOUR;

export const swapTimeInfos = openings.map((hours) => ({ startTime: { hours, minutes: 0 } }));

export function isStageOpen(now: number): boolean {
  const hour = ((now + EAST) / HOUR) % 24;
  return openings.some((opening) => (hour - opening + 24) % 24 < HOURS_OPEN);
}

/** The date in UTC+8. Daily limits begin anew with it. */
export function swapDay(now: number): string {
  return new Date(now + EAST).toISOString().slice(0, 10);
}
