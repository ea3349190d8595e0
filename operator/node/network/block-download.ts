import { bytesToHex } from '@noble/hashes/utils.js';
import { Payload } from '#chain-core/blocks/payload';
import type { BlockModel } from '#chain-core/model/blocks/block-models';
import { tIndexOf } from '#chain-core/model/transactions/transaction-in-block';
import type { ModelClass } from '#chain-core/model/wire/message-model';
import type { ChainChannel } from '#chain-core/network/chain-channel';
import { isSuccess } from '#chain-core/network/message-checks';
import { reportedFailure } from '#chain-core/network/reported-failure';
import { PromiseOut, cancelSleep, sleep } from '#toolkit/deferred';
import type { ChainNode } from '../chain-node';

/** How many blocks are requested from one peer at a time. */
const STRETCH = 16;
/** How many stretches are fetched ahead of the reader. */
const STRETCHES_AHEAD = 16;
/** How many stretches one peer delivers at the same time: enough where an answer takes a tenth of a second. */
const STRETCHES_PER_PEER = 4;
/**
 * Milliseconds after which a second peer is asked for the stretch that the reader waits for. Each kilobyte adds one: on an
 * ordinary line, two peers at once would take twice the time.
 */
const PATIENCE = 1000;
const MOST_PATIENCE = 30_000;
const MOST_FAILURES = 3;
/**
 * The most bytes for the headers of a stretch. Honest ones are small, but before they are checked, a peer can put
 * anything in.
 */
const LARGEST_HEADERS = 64 * 1024 * 1024;
/**
 * The most bytes of blocks that are fetched ahead. Even a slow connection must deliver them before the peer counts as
 * silent.
 */
const MOST_AHEAD = 4 * 1024 * 1024;
/** How many blobs of one block are fetched at once. A peer opens only 64, for all blocks together. */
const MOST_BLOBS = 16;
/** The most bytes for one answer, estimated from the average size of the block's transactions. */
const LARGEST_ANSWER = 2 * 1024 * 1024;

/** A block with its transactions, none of which has been checked against the chain. */
export interface FetchedBlock {
  readonly block: BlockModel;
  readonly channel: ChainChannel;
}

/** Fails for a header that does not continue the chain. Headers come in the order of their blocks. */
export type HeaderCheck = (header: BlockModel, from: ChainChannel) => Promise<void>;

interface Stretch {
  readonly from: number;
  to: number;
  readonly askedOf: Map<ChainChannel, number>;
  /** The size of its blocks in bytes, known once it is checked. */
  size?: number;
  /** Resolves once the headers are known to continue the chain. */
  readonly checked: PromiseOut;
  /** The same promise of the stretch before. */
  readonly before?: PromiseOut;
  blocks?: readonly FetchedBlock[];
}

/** Fetches the transactions of a header, and their blobs: no more than the header announces. */
export async function withTransactions(
  block: BlockModel,
  channel: ChainChannel,
  node: ChainNode,
): Promise<BlockModel> {
  const { height, startTindex: first = 0 } = block;
  // On chains that also count transactions inside others, the block states separately how many stand by themselves.
  const count = block.offset ?? block.numberOfTransactions;
  const records: BlockModel['transactions'][number][] = [];
  const payload = new Payload();
  const fitting = Math.max(1, Math.floor((LARGEST_ANSWER * count) / block.payloadLength));
  while (records.length < count) {
    const tIndex = first + records.length;
    const length = Math.min(count - records.length, channel.limitDownloadTransactions, fitting);
    const answer = await channel.downloadRecords([{ height, tIndex, index: tIndex, length }]);
    if (!isSuccess(answer)) throw reportedFailure(answer);
    if (!answer.transactions.length)
      throw new Error(`${channel.address} lacks transactions of block ${height}`);
    for (const record of [...answer.transactions].sort((a, b) => tIndexOf(a) - tIndexOf(b))) {
      records.push(record);
      payload.add(record.getBytes(), 0);
    }
    if (payload.length > Math.min(block.payloadLength, channel.config.maxBlockSize))
      throw new RangeError(`${channel.address} sends more than block ${height} holds`);
  }
  // Not blamed on the peer: it may have changed to another chain since it gave the header.
  if (bytesToHex(payload.digest().payloadHashBuffer) !== block.payloadHash)
    throw new Error(`${channel.address} has another block ${height}`);
  // Checked before any blobs are fetched: those of invented transactions would fill the disk.
  const atOnce = blobsAtOnce(block, records);
  // Each part cleans up after itself, also when another one has failed.
  const fetchPart = (_: unknown, part: number) => {
    const own = records.filter((_, i) => i % atOnce === part);
    const transactions = own.map(({ transaction }) => transaction);
    return node.blobs.use(transactions, () => channel._downloadBlobFromTibs(own), true);
  };
  await Promise.all(Array.from({ length: atOnce }, fetchPart));
  return channel.config.generation.section
    ? block.with({ transactionInfo: block.transactionInfo.with({ transactionInBlocks: records }) })
    : block.with({ transactions: records });
}

/**
 * Fetches a run of blocks from several peers at once. Each peer gets its next stretch when it has delivered one, so
 * fast peers do most of the work. When one is slow, another is asked as well; a peer that fails again and again gets
 * no more requests. Of a block that does not continue the chain, only the header is fetched.
 */
export class BlockDownload {
  private readonly stretches: Stretch[] = [];
  private readonly failures = new Map<ChainChannel, number>();
  private next: number;
  private lastChecked?: PromiseOut;
  private change = new PromiseOut();
  private taken = new PromiseOut();
  private failure: unknown;
  private isOver = false;
  readonly began = Date.now();
  /** When the last whole block arrived, or was found right. */
  lastProgress = 0;

  constructor(
    private readonly node: ChainNode,
    private readonly peers: () => Iterable<ChainChannel>,
    private readonly checkHeader: HeaderCheck,
    from: number,
    private readonly to: number,
  ) {
    this.next = from;
  }

  /** Waits for the next blocks, in their order. Nothing at the end. */
  async take(): Promise<readonly FetchedBlock[] | undefined> {
    while (!this.isOver) {
      this.assign();
      const [first] = this.stretches;
      if (!first) return undefined;
      if (first.blocks) {
        this.stretches.shift();
        this.taken.resolve();
        this.taken = new PromiseOut();
        return first.blocks;
      }
      if (!first.askedOf.size) throw this.failure ?? new Error(`Nobody has block ${first.from}`);
      this.change = new PromiseOut();
      const timer = sleep(PATIENCE, () => this.change.resolve());
      await this.change.promise;
      cancelSleep(timer);
    }
    return undefined;
  }

  /**
   * Rejects the blocks that were taken last, from this height on. They are fetched again from other peers, as is all
   * else that this peer gave.
   */
  refuse(height: number, channel: ChainChannel): void {
    this.failures.set(channel, MOST_FAILURES);
    for (const stretch of this.stretches) {
      if (stretch.blocks?.some((fetched) => fetched.channel === channel)) stretch.blocks = undefined;
    }
    const end = this.stretches[0]?.from ?? this.next;
    this.stretches.unshift({ from: height, to: end - 1, askedOf: new Map(), checked: new PromiseOut() });
  }

  stop(): void {
    this.isOver = true;
    this.change.resolve();
    this.taken.resolve();
  }

  private assign(): void {
    while (this.stretches.length < STRETCHES_AHEAD && this.next <= this.to) {
      const to = Math.min(this.next + STRETCH - 1, this.to);
      const before = this.lastChecked;
      this.lastChecked = new PromiseOut();
      this.stretches.push({ from: this.next, to, askedOf: new Map(), before, checked: this.lastChecked });
      this.next = to + 1;
    }
    for (const channel of this.peers()) {
      if (channel.isClosed || (this.failures.get(channel) ?? 0) >= MOST_FAILURES) continue;
      for (const stretch of this.stretches) {
        // All later stretches wait for the first one, so it is fetched even by a busy peer.
        const hasTime = stretch === this.stretches[0] || this.workOf(channel) < STRETCHES_PER_PEER;
        if (hasTime && this.isWanted(stretch, channel)) void this.fetch(stretch, channel);
      }
    }
  }

  private workOf(channel: ChainChannel): number {
    return this.stretches.filter(({ blocks, askedOf }) => !blocks && askedOf.has(channel)).length;
  }

  private isWanted(stretch: Stretch, channel: ChainChannel): boolean {
    const { blocks, askedOf, to, size = 0 } = stretch;
    if (blocks || askedOf.has(channel) || channel.maybeHeight < to) return false;
    if (!askedOf.size) return true;
    const waited = Date.now() - Math.max(...askedOf.values());
    return stretch === this.stretches[0] && waited >= Math.min(PATIENCE + size / 1000, MOST_PATIENCE);
  }

  private async fetch(stretch: Stretch, channel: ChainChannel): Promise<void> {
    const { from, to, askedOf, before, checked } = stretch;
    askedOf.set(channel, Date.now());
    try {
      const heights = Array.from({ length: to - from + 1 }, (_, i) => from + i);
      let size = 0;
      const readers = await Promise.all(
        heights.map(async (height) => {
          const header = await channel.findBlock({ height });
          if (!header) throw new Error(`${channel.address} lacks block ${height}`);
          const bytes = header.getBytes();
          size += bytes.length;
          if (size > LARGEST_HEADERS) throw new RangeError(`${channel.address} sends too large headers`);
          return readerOf(header, bytes);
        }),
      );
      await before?.promise;
      const headers: BlockModel[] = [];
      for (const read of readers) {
        const header = read();
        await this.checkHeader(header, channel);
        headers.push(header);
      }
      const fitting = this.shorten(stretch, headers);
      checked.resolve();
      await this.roomFor(stretch);
      askedOf.set(channel, Date.now());
      const blocks = await Promise.all(
        fitting.map(async (header) => {
          const block = await withTransactions(header, channel, this.node);
          this.lastProgress = Date.now();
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

  /** Moves blocks that are too large for one answer into a stretch of their own. */
  private shorten(stretch: Stretch, headers: readonly BlockModel[]): readonly BlockModel[] {
    let size = 0;
    let count = 0;
    for (const header of headers) {
      if (count && size + sizeOf(header) > MOST_AHEAD) break;
      size += sizeOf(header);
      count++;
    }
    const { from, to } = stretch;
    const place = this.stretches.indexOf(stretch);
    if (from + count <= to && place >= 0) {
      stretch.to = from + count - 1;
      const left = headers.slice(count).reduce((sum, header) => sum + sizeOf(header), 0);
      const rest = { from: stretch.to + 1, to, askedOf: new Map(), checked: new PromiseOut(), size: left };
      this.stretches.splice(place + 1, 0, rest);
    }
    stretch.size = size;
    return headers.slice(0, count);
  }

  /** Waits until the reader has taken most of the earlier blocks. */
  private async roomFor(stretch: Stretch): Promise<void> {
    const isFar = () => {
      const before = this.stretches.slice(0, Math.max(0, this.stretches.indexOf(stretch)));
      return before.reduce((sum, { size = 0 }) => sum + size, 0) > MOST_AHEAD;
    };
    while (!this.isOver && isFar()) await this.taken.promise;
  }
}

/**
 * Small blobs take longer to ask for than to send, so they come in parallel. Other blocks are under way, too, so a smaller
 * one gets its share; on Dunmore, where that is not known, its blobs come one by one.
 */
function blobsAtOnce({ blobSize = 0 }: BlockModel, records: BlockModel['transactions']): number {
  const share = blobSize / MOST_AHEAD;
  const { length } = records.filter(({ transaction }) => transaction.getBlobSize());
  return Math.floor(Math.min(MOST_BLOBS, MOST_BLOBS * share, length / share)) || 1;
}

/** With its blobs, of which Dunmore's headers do not tell. */
function sizeOf({ payloadLength, blobSize = 0 }: BlockModel): number {
  return payloadLength + blobSize;
}

/**
 * Keeps a header as bytes until it is checked: one that consists of empty parts takes a hundred times the memory once
 * it is decoded.
 */
function readerOf({ constructor }: BlockModel, bytes: Uint8Array): () => BlockModel {
  return () => (constructor as ModelClass<BlockModel>).decode(bytes);
}
