import { payloadSection } from '#chain-core/blocks/payload';
import type { BlockModel } from '#chain-core/model/blocks/block-models';
import type { ChainChannel } from '#chain-core/network/chain-channel';
import { placeOf } from '#chain-core/network/asked-for';
import { isSuccess } from '#chain-core/network/message-checks';
import { reportedFailure } from '#chain-core/network/reported-failure';
import { PromiseOut, cancelSleep, sleep } from '#toolkit/deferred';

/** Blocks that one peer gives at a time. */
const STRETCH = 16;
/** How far ahead of the reader blocks are fetched. */
const STRETCHES_AHEAD = 16;
const STRETCHES_PER_PEER = 2;
/** After this time another peer is asked, too, for what the reader waits for. */
const PATIENCE = 1000;
const MOST_FAILURES = 3;

/** A block with its transactions, none of which has been checked against the chain. */
export interface FetchedBlock {
  readonly block: BlockModel;
  readonly channel: ChainChannel;
}

interface Stretch {
  readonly from: number;
  readonly to: number;
  readonly askedOf: Map<ChainChannel, number>;
  blocks?: readonly FetchedBlock[];
}

/** One block with its transactions, and their blobs. */
export async function fetchBlock(
  channel: ChainChannel,
  query: { readonly height: number } | { readonly signature: string },
): Promise<BlockModel | undefined> {
  const block = await channel.findBlock(query);
  return block && withTransactions(block, channel);
}

/** Fetches no more than the block says that there is. */
export async function withTransactions(block: BlockModel, channel: ChainChannel): Promise<BlockModel> {
  const { height, startTindex: first = 0 } = block;
  // Where transactions count that took effect inside others, the block also says how many there are by themselves.
  const count = block.offset ?? block.numberOfTransactions;
  const records: BlockModel['transactions'][number][] = [];
  let size = 0;
  while (records.length < count) {
    const tIndex = first + records.length;
    const length = Math.min(count - records.length, channel.limitDownloadTransactions);
    const answer = await channel.downloadTransactions([{ height, tIndex, index: tIndex, length }]);
    if (!isSuccess(answer)) throw reportedFailure(answer);
    if (!answer.transactions.length)
      throw new Error(`${channel.address} lacks transactions of block ${height}`);
    for (const record of answer.transactions) size += record.getBytes().length;
    if (size > Math.min(block.payloadLength, channel.config.maxBlockSize))
      throw new RangeError(`${channel.address} sends more than block ${height} holds`);
    records.push(...[...answer.transactions].sort((a, b) => placeOf(a).tIndex - placeOf(b).tIndex));
  }
  const list = channel.config.generation.name === 'dunmore' ? 'transactions' : 'transactionInBlocks';
  Object.assign(payloadSection(block), { [list]: records });
  return block;
}

/**
 * Fetches a run of blocks from several peers at once. Each gets the next stretch when it has delivered one, so that the
 * fast ones do most of the work; a silent one costs a second, and one that fails again and again is left alone.
 */
export class BlockDownload {
  private readonly stretches: Stretch[] = [];
  private readonly failures = new Map<ChainChannel, number>();
  private next: number;
  private change = new PromiseOut();
  private failure: unknown;
  private isOver = false;

  constructor(
    private readonly peers: () => Iterable<ChainChannel>,
    from: number,
    private readonly to: number,
  ) {
    this.next = from;
  }

  /** The next blocks, in their order. Nothing at the end. */
  async take(): Promise<readonly FetchedBlock[] | undefined> {
    while (!this.isOver) {
      this.assign();
      const [first] = this.stretches;
      if (!first) return undefined;
      if (first.blocks) {
        this.stretches.shift();
        return first.blocks;
      }
      const isHopeless = this.stretches.every(({ askedOf }) => !askedOf.size);
      if (isHopeless) throw this.failure ?? new Error(`Nobody has block ${first.from}`);
      this.change = new PromiseOut();
      const timer = sleep(PATIENCE, () => this.change.resolve());
      await this.change.promise;
      cancelSleep(timer);
    }
    return undefined;
  }

  /** What was taken last is of no use from this height on: others are asked for it, and for all that this peer gave. */
  refuse(height: number, channel: ChainChannel): void {
    this.failures.set(channel, MOST_FAILURES);
    for (const stretch of this.stretches) {
      if (stretch.blocks?.some((fetched) => fetched.channel === channel)) stretch.blocks = undefined;
    }
    const end = this.stretches[0]?.from ?? this.next;
    this.stretches.unshift({ from: height, to: end - 1, askedOf: new Map() });
  }

  stop(): void {
    this.isOver = true;
    this.change.resolve();
  }

  private assign(): void {
    while (this.stretches.length < STRETCHES_AHEAD && this.next <= this.to) {
      const to = Math.min(this.next + STRETCH - 1, this.to);
      this.stretches.push({ from: this.next, to, askedOf: new Map() });
      this.next = to + 1;
    }
    for (const channel of this.peers()) {
      if (channel.isClosed || (this.failures.get(channel) ?? 0) >= MOST_FAILURES) continue;
      while (this.workOf(channel) < STRETCHES_PER_PEER) {
        const stretch = this.stretches.find((stretch) => this.isWanted(stretch, channel));
        if (!stretch) break;
        void this.fetch(stretch, channel);
      }
    }
  }

  private workOf(channel: ChainChannel): number {
    return this.stretches.filter(({ blocks, askedOf }) => !blocks && askedOf.has(channel)).length;
  }

  private isWanted(stretch: Stretch, channel: ChainChannel): boolean {
    const { blocks, askedOf, to } = stretch;
    if (blocks || askedOf.has(channel) || channel.maybeHeight < to) return false;
    if (!askedOf.size) return true;
    return stretch === this.stretches[0] && Date.now() - Math.max(...askedOf.values()) >= PATIENCE;
  }

  private async fetch(stretch: Stretch, channel: ChainChannel): Promise<void> {
    const { from, to, askedOf } = stretch;
    askedOf.set(channel, Date.now());
    try {
      const heights = Array.from({ length: to - from + 1 }, (_, i) => from + i);
      const blocks = await Promise.all(
        heights.map(async (height) => {
          const block = await fetchBlock(channel, { height });
          if (!block) throw new Error(`${channel.address} lacks block ${height}`);
          return { block, channel };
        }),
      );
      stretch.blocks ??= blocks;
    } catch (error) {
      this.failure = error;
      this.failures.set(channel, (this.failures.get(channel) ?? 0) + 1);
    }
    askedOf.delete(channel);
    if (this.isOver) return;
    this.assign();
    this.change.resolve();
  }
}
