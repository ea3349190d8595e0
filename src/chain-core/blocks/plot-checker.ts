import { cacheGetter } from '#toolkit/members';

/** What a block, or the body of one that is being made, tells about itself when two compete. */
export interface BlockSummary {
  readonly height: number;
  readonly timestamp: number;
  /** The home chain's blocks have none. */
  readonly blockParticipation?: string;
  readonly numberOfTransactions: number;
  readonly totalFee: string;
  /** A body that never was a block has none. */
  readonly signature?: string;
  readonly previousBlockSignature: string;
}

/** Greater than any signature: a block that is still being made wins a tie. */
const UNSIGNED = 'ff'.repeat(64);

/** The record by which nodes decide between the blocks of two chains. */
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

/** One record for a run of blocks in the order of their heights. */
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
