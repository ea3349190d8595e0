/** One comparison of `npm run bench`: our call against a simpler one, such as that of the bare library. */
export interface BenchRow {
  readonly name: string;
  readonly ours: () => unknown;
  /** Undoes the changes of `ours`, so that the next call does the same work. Its time doesn't count. */
  readonly undo?: () => unknown;
  readonly bare: () => unknown;
  /** The highest ratio ours/bare that is still good; the run fails above it. */
  readonly atMost?: number;
}
