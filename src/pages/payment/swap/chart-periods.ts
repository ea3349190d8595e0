import type { PricePoint } from './price-chart';

export interface ChartPeriod {
  readonly label: string;
  /** How far back from the last point, by the phone's calendar. Without days and months, all points are shown. */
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

/** The points of a period that ends with the last point, even if that one is old. */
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
 * The change from the second last point to the last one in percent, rounded to two decimals as on the screen. 0 for a
 * single point; undefined without points, or if the earlier price is 0.
 */
export function lastChange(points: readonly PricePoint[]): number | undefined {
  const last = points.at(-1)?.price;
  const before = points.at(-2)?.price ?? last;
  return last === undefined || !before ? undefined : Math.round(((last - before) / before) * 10_000) / 100;
}
