import type { PricePoint } from './price-chart';

export interface ChartPeriod {
  readonly label: string;
  /** Back from the last point, by the phone's calendar; all points without one. */
  readonly days?: number;
  readonly months?: number;
}

export const CHART_PERIODS: readonly ChartPeriod[] = [
  { label: $localize`:@@swap.days7:7D`, days: 7 },
  { label: $localize`:@@swap.month1:1M`, months: 1 },
  { label: $localize`:@@swap.months3:3M`, months: 3 },
  { label: $localize`:@@swap.months6:6M`, months: 6 },
  { label: $localize`:@@swap.year1:1Y`, months: 12 },
  { label: $localize`:@@swap.allTime:All` },
];

/** The newest point may be old: its last days are shown all the same. */
export function pointsOf(
  { days = 0, months = 0 }: ChartPeriod,
  points: readonly PricePoint[],
): readonly PricePoint[] {
  const last = points.at(-1);
  if (!last || days + months === 0) return points;
  const start = new Date(last.time);
  start.setMonth(start.getMonth() - months, start.getDate() - days);
  return points.filter(({ time }) => time >= start.getTime());
}

/**
 * From the point before the last to the last one, in percent with two decimals, as it is shown: what is less than that is
 * no change. Nothing without a price to compare with.
 */
export function lastChange(points: readonly PricePoint[]): number | undefined {
  const last = points.at(-1)?.price;
  const before = points.at(-2)?.price ?? last;
  return last === undefined || !before ? undefined : Math.round(((last - before) / before) * 10_000) / 100;
}
