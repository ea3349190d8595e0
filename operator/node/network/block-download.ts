import { bytesToHex } from '@noble/hashes/utils.js';
import { Payload } from '#chain-core/blocks/payload';
import type { BlockModel } from '#chain-core/model/blocks/block-models';
import { tIndexOf } from '#chain-core/model/transactions/transaction-in-block';
import type { ModelClass } from '#chain-core/model/wire/message-model';
import { PARALLEL_CHUNKS } from '#chain-core/network/blob-download';
import type { ChainChannel } from '#chain-core/network/chain-channel';
import { isSuccess } from '#chain-core/network/message-checks';
import { reportedFailure } from '#chain-core/network/reported-failure';
import { PromiseOut, cancelSleep, sleep } from '#toolkit/deferred';
import { LARGEST_HEADER } from '../block-loop';
import type { ChainNode } from '../chain-node';

/** The most blocks in a batch. Each batch comes from a single peer. */
const BATCH_SIZE = 16;
/** About how many batches are fetched ahead of the reader. */
const BATCHES_AHEAD = 16;
/** About how many batches one peer delivers at the same time: enough where an answer takes a tenth of a second. */
const BATCHES_PER_PEER = 4;
/**
 * Milliseconds after which a second peer is asked for the batch that the reader waits for. Each kilobyte of the batch
 * adds a millisecond, because two peers that send at once share an ordinary line, and take twice the time.
 */
const PATIENCE = 1000;
const MOST_PATIENCE = 30_000;
const MOST_FAILURES = 3;
/**
 * The most bytes for the headers of a batch. Honest headers are small, but a peer can put anything into them until they
 * are checked.
 */
const LARGEST_HEADERS = 1.5 * BATCH_SIZE * LARGEST_HEADER;
/**
 * About how many bytes of blocks are fetched ahead. Even a slow connection must deliver them before the peer counts as
 * silent.
 */
const MOST_AHEAD = 4 * 1024 * 1024;
/**
 * About how many blobs of a batch are fetched at once, or up to three for each of its blocks if that is more. A peer
 * opens only 512 at once, for all batches together.
 */
const MOST_BLOBS = 16;
/** About how many bytes of transactions one answer may have. The average size in the block tells how many these are. */
const LARGEST_ANSWER = 2 * 1024 * 1024;

/** A block with its transactions, which have not been checked against the chain yet. */
export interface FetchedBlock {
  readonly block: BlockModel;
  readonly channel: ChainChannel;
}

/** Throws for a header that does not continue the chain. To be called in the order of the blocks. */
export type HeaderCheck = (header: BlockModel, from: ChainChannel) => Promise<void>;

interface Batch {
  readonly from: number;
  to: number;
  readonly askedAt: Map<ChainChannel, number>;
  /** The size of the batch's blocks in bytes, known once their headers are checked. */
  size?: number;
  /** Resolves once the headers are known to continue the chain. */
  readonly checked: PromiseOut;
  /** Resolves once the headers of the previous batch are checked. Missing if there is nothing to wait for. */
  readonly before?: PromiseOut;
  blocks?: readonly FetchedBlock[];
}

/**
 * Fetches the transactions of a header, and their blobs. Throws if these are not the transactions of the header, or if
 * they have more blobs than it announces.
 * @param batchSize the bytes of all blocks that are fetched together with this one, and of this one.
 */
export async function withTransactions(
  block: BlockModel,
  channel: ChainChannel,
  node: ChainNode,
  batchSize = sizeOf(block),
): Promise<BlockModel> {
  const { height, startTindex: first = 0 } = block;
  // Some chains also count carried transactions in `numberOfTransactions`. Then `offset` is the number without them.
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
  // Does not blame the peer, which may have changed to another chain since it sent the header.
  if (bytesToHex(payload.digest().payloadHashBuffer) !== block.payloadHash)
    throw new Error(`${channel.address} has another block ${height}`);
  const blobSizes = records.map(({ transaction }) => transaction.getBlobSize()).filter(Boolean);
  const blobSize = blobSizes.reduce((sum, size) => sum + size, 0);
  const { maxBlobSizePerBlock, maxBlockBlobSize = maxBlobSizePerBlock } = channel.config;
  if (blobSize > Math.min(block.blobSize ?? Infinity, maxBlockBlobSize))
    throw new RangeError(`Block ${height} has more blobs than announced or allowed`);
  // Fetches blobs only after these checks: those of invented transactions would fill the disk.
  const share = (MOST_BLOBS * sizeOf(block)) / batchSize;
  // A slow line can bring this many blobs of the average size at once.
  const atOnce = Math.min(share, (blobSizes.length * MOST_AHEAD) / blobSize);
  const parts = Math.floor(atOnce / PARALLEL_CHUNKS) || 1;
  // Each part has a `use` of its own, which deletes its unfinished blobs even if another part has failed before.
  const fetchPart = (_: unknown, part: number) => {
    const own = records.filter((_, i) => i % parts === part);
    const transactions = own.map(({ transaction }) => transaction);
    return node.blobs.use(transactions, () => channel._downloadBlobFromTibs(own), true);
  };
  await Promise.all(Array.from({ length: parts }, fetchPart));
  return channel.config.generation.section
    ? block.with({ transactionInfo: block.transactionInfo.with({ transactionInBlocks: records }) })
    : block.with({ transactions: records });
}

/**
 * Fetches successive blocks from several peers at once. A peer that has delivered a batch is asked for the next, so
 * fast peers do most of the work. If a peer is slow, another is asked for the same batch; a peer that fails several
 * times is asked no more. Of a block that does not continue the chain, only the header is fetched.
 */
export class BlockDownload {
  private readonly batches: Batch[] = [];
  private readonly failures = new Map<ChainChannel, number>();
  private next: number;
  private lastChecked?: PromiseOut;
  private change = new PromiseOut();
  private delivered = new PromiseOut();
  private failure: unknown;
  private isOver = false;
  readonly began = Date.now();
  /** When the last whole block arrived or was accepted, in milliseconds since 1970. */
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

  /** Returns the next blocks in order, or undefined at the end or after `stop`. Throws if nobody delivers them. */
  async nextBlocks(): Promise<readonly FetchedBlock[] | undefined> {
    while (!this.isOver) {
      this.assign();
      const [first] = this.batches;
      if (!first) return undefined;
      if (first.blocks) {
        this.batches.shift();
        this.delivered.resolve();
        this.delivered = new PromiseOut();
        return first.blocks;
      }
      if (!first.askedAt.size) throw this.failure ?? new Error(`Nobody has block ${first.from}`);
      this.change = new PromiseOut();
      const timer = sleep(PATIENCE, () => this.change.resolve());
      await this.change.promise;
      cancelSleep(timer);
    }
    return undefined;
  }

  /**
   * Rejects the last returned blocks from this height on. They are fetched again from other peers, and so are the later
   * blocks that came from this peer.
   */
  refuse(height: number, channel: ChainChannel): void {
    this.failures.set(channel, MOST_FAILURES);
    for (const batch of this.batches) {
      if (batch.blocks?.some((fetched) => fetched.channel === channel)) batch.blocks = undefined;
    }
    const end = this.batches[0]?.from ?? this.next;
    this.batches.unshift({ from: height, to: end - 1, askedAt: new Map(), checked: new PromiseOut() });
  }

  stop(): void {
    this.isOver = true;
    this.change.resolve();
    this.delivered.resolve();
  }

  private assign(): void {
    while (this.batches.length < BATCHES_AHEAD && this.next <= this.to) {
      const to = Math.min(this.next + BATCH_SIZE - 1, this.to);
      const before = this.lastChecked;
      this.lastChecked = new PromiseOut();
      this.batches.push({ from: this.next, to, askedAt: new Map(), before, checked: this.lastChecked });
      this.next = to + 1;
    }
    for (const channel of this.peers()) {
      if (channel.isClosed || (this.failures.get(channel) ?? 0) >= MOST_FAILURES) continue;
      for (const batch of this.batches) {
        // All later batches wait for the first, so even a busy peer is asked for it.
        const hasTime = batch === this.batches[0] || this.countBatchesOf(channel) < BATCHES_PER_PEER;
        if (hasTime && this.isWanted(batch, channel)) void this.fetch(batch, channel);
      }
    }
  }

  private countBatchesOf(channel: ChainChannel): number {
    return this.batches.filter(({ blocks, askedAt }) => !blocks && askedAt.has(channel)).length;
  }

  private isWanted(batch: Batch, channel: ChainChannel): boolean {
    const { blocks, askedAt, to, size = 0 } = batch;
    if (blocks || askedAt.has(channel) || channel.maybeHeight < to) return false;
    if (!askedAt.size) return true;
    const waited = Date.now() - Math.max(...askedAt.values());
    return batch === this.batches[0] && waited >= Math.min(PATIENCE + size / 1000, MOST_PATIENCE);
  }

  private async fetch(batch: Batch, channel: ChainChannel): Promise<void> {
    const { from, to, askedAt, before, checked } = batch;
    askedAt.set(channel, Date.now());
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
      const fitting = this.shorten(batch, headers);
      checked.resolve();
      await this.waitForRoom(batch);
      askedAt.set(channel, Date.now());
      const blocks = await Promise.all(
        fitting.map(async (header) => {
          const block = await withTransactions(header, channel, this.node, batch.size);
          this.lastProgress = Date.now();
          return { block, channel };
        }),
      );
      batch.blocks ??= blocks;
    } catch (error) {
      this.failure = error;
      this.failures.set(channel, (this.failures.get(channel) ?? 0) + 1);
    }
    askedAt.delete(channel);
    if (this.isOver) return;
    this.assign();
    this.change.resolve();
  }

  /** Cuts the batch down to about `MOST_AHEAD` bytes, and returns its headers. The other blocks become a new batch. */
  private shorten(batch: Batch, headers: readonly BlockModel[]): readonly BlockModel[] {
    let size = 0;
    let count = 0;
    for (const header of headers) {
      if (count && size + sizeOf(header) > MOST_AHEAD) break;
      size += sizeOf(header);
      count++;
    }
    const { from, to } = batch;
    const index = this.batches.indexOf(batch);
    if (from + count <= to && index >= 0) {
      batch.to = from + count - 1;
      const left = headers.slice(count).reduce((sum, header) => sum + sizeOf(header), 0);
      const rest = { from: batch.to + 1, to, askedAt: new Map(), checked: new PromiseOut(), size: left };
      this.batches.splice(index + 1, 0, rest);
    }
    batch.size = size;
    return headers.slice(0, count);
  }

  /** Waits while `nextBlocks` still has to return more than `MOST_AHEAD` bytes of earlier blocks. */
  private async waitForRoom(batch: Batch): Promise<void> {
    const isFar = () => {
      const before = this.batches.slice(0, Math.max(0, this.batches.indexOf(batch)));
      return before.reduce((sum, { size = 0 }) => sum + size, 0) > MOST_AHEAD;
    };
    while (!this.isOver && isFar()) await this.delivered.promise;
  }
}

/** The bytes of a block's transactions and blobs. Headers of the Dunmore generation do not tell those of the blobs. */
function sizeOf({ payloadLength, blobSize = 0 }: BlockModel): number {
  return payloadLength + blobSize;
}

/**
 * Keeps a header as bytes until it is checked. Decoded, a header of many empty parts would take a hundred times the
 * memory.
 */
function readerOf({ constructor }: BlockModel, bytes: Uint8Array): () => BlockModel {
  return () => (constructor as ModelClass<BlockModel>).decode(bytes);
}
