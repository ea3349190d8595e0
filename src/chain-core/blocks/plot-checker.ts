import { cacheGetter } from '#toolkit/members';

/**
 * The fields by which nodes choose between two blocks. A block that is still being made has them, too, except the
 * signature.
 */
export interface BlockSummary {
  readonly height: number;
  readonly timestamp: number;
  /** Missing on the home chain. */
  readonly blockParticipation?: string;
  readonly numberOfTransactions: number;
  readonly totalFee: string;
  /** If undefined, the block wins a tie. */
  readonly signature?: string;
  readonly previousBlockSignature: string;
}

/** Stands for a missing signature, and is greater than any other. */
const UNSIGNED = 'ff'.repeat(64);

/** A block's summary, by which nodes choose between two chains. Checks nothing itself: see `BlockForkChecker`. */
export class BlockPlotChecker {
  readonly height = this.summary.height;
  readonly timestamp = this.summary.timestamp;
  readonly numberOfTransactions = this.summary.numberOfTransactions;
  readonly signature = this.summary.signature ?? UNSIGNED;
  readonly previousBlockSignature = this.summary.previousBlockSignature;

  constructor(private readonly summary: BlockSummary) {}

  @cacheGetter
  get blockParticipation(): bigint {
    return BigInt(this.summary.blockParticipation || 0);
  }

  @cacheGetter
  get totalFee(): bigint {
    return BigInt(this.summary.totalFee || 0);
  }
}

/** Combines the summaries of consecutive blocks, in ascending order, into one. */
export function combineRun(run: readonly BlockPlotChecker[]): BlockPlotChecker {
  const { height, timestamp } = run.at(-1)!;
  const sum = (key: 'blockParticipation' | 'totalFee') =>
    String(run.reduce((total, checker) => total + checker[key], 0n));
  return new BlockPlotChecker({
    height,
    timestamp,
    blockParticipation: sum('blockParticipation'),
    numberOfTransactions: run.reduce((total, checker) => total + checker.numberOfTransactions, 0),
    totalFee: sum('totalFee'),
    signature: run.map(({ signature }) => signature).join(''),
    previousBlockSignature: run[0].previousBlockSignature,
  });
}
