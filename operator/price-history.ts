/**
 * An invented price in dollars for a time before the market opened, for charts only. It doesn't change from call to
 * call, and leads to the market's first price.
 */
export function pastPrice(beginning: string, daysBefore: number): string {
  const waves = [
    { days: 190, height: 0.35 },
    { days: 47, height: 0.12 },
    { days: 11, height: 0.05 },
    { days: 3.7, height: 0.02 },
  ];
  const change = waves.reduce(
    (sum, { days, height }) => sum - height * Math.sin((daysBefore / days) * 2 * Math.PI),
    0,
  );
  return (Number(beginning) * Math.exp(change)).toFixed(8);
}
