/** One comparison of `npm run bench`: our call against the bare library or JavaScript that does the same. */
export interface BenchRow {
  readonly name: string;
  readonly ours: () => unknown;
  /** Takes back what a call of ours has changed, so that the next one can do the same. Its time does not count. */
  readonly undo?: () => unknown;
  readonly bare: () => unknown;
  /** The highest ratio ours/bare that is still good; the run fails above it. */
  readonly atMost?: number;
}
