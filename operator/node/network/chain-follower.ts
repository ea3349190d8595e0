import type { BlockModel } from '#chain-core/model/blocks/block-models';
import { moduleExceptions } from '#chain-core/model/errors/refusals';
import { BlockPlot } from '#chain-core/node';
import type { ChainChannel } from '#chain-core/network/chain-channel';
import type { ArgumentOf } from '#chain-core/network/commands';
import { sleep } from '#toolkit/deferred';
import type { ChainNode, ChainSteps } from '../chain-node';
import { BlockDownload, withTransactions, type FetchedBlock, type HeaderCheck } from './block-download';
import { HeaderChain, Unfitting } from './header-chain';

const { log } = moduleExceptions('CHANNEL', 'ChainFollower');

type Announcement = Pick<ArgumentOf<'NEW_BLOCK'>, 'height' | 'signature'> & {
  /** How often the node has failed to get or accept the block since this announcement. */
  readonly failures?: number;
};

export interface FollowerEvents {
  /**
   * Called when the chain may have a new last block, with the peer whose announcement led to it. Not called after a
   * failure, even if some of the peer's blocks were added.
   */
  readonly changed: (last: BlockModel, from: ChainChannel) => void;
  /** Called when a peer has sent something that no honest node would send. */
  readonly lied: (channel: ChainChannel, reason: unknown) => void;
}

/** Milliseconds without a new block after which a download no longer keeps the node from forging. */
const STALLED = 5000;
/** The most new blocks that are fetched at once from a single peer while a download from all peers stands still. */
const MOST_FROM_ONE = 16;
/** Milliseconds until the node tries again to get a peer's block after a failure. Doubled with each further failure. */
const RETRY_AFTER = 5000;
const MOST_FAILURES = 5;
const REPORTED_AGAIN_AFTER = 10 * 60_000;

/**
 * Keeps a node's chain in step with the chains of its peers. The node accepts transactions while it fetches blocks.
 * Blocks that replace the node's own are added in one step, which is undone if one of them turns out to be wrong.
 */
export class ChainFollower {
  /** The last block that each peer has announced, until the node begins to handle it. */
  private readonly heard = new WeakMap<ChainChannel, Announcement>();
  /** The last block that each peer has announced and the node has failed to get or accept, until the next try. */
  private readonly missed = new WeakMap<ChainChannel, Announcement>();
  private readonly busy = new WeakSet<ChainChannel>();
  private readonly lastReports = new Map<string, number>();
  private download?: BlockDownload;

  constructor(
    private readonly node: ChainNode,
    private readonly peers: () => Iterable<ChainChannel>,
    private readonly events: FollowerEvents,
  ) {}

  /**
   * Whether a running download still brings new blocks. While this is true, `NodeNetwork.forge` makes no blocks. So a
   * peer that announces blocks but sends none must not keep it true.
   */
  get isCatchingUp(): boolean {
    return !!this.download && Date.now() - this.download.lastProgress < STALLED;
  }

  hear(channel: ChainChannel, announced: Announcement): void {
    this.heard.set(channel, announced);
    void this.followPeer(channel);
  }

  /**
   * Handles a peer's latest announcement, then the latest of those that have arrived meanwhile. Runs for each peer
   * separately, so that a silent one holds up nobody else.
   */
  private async followPeer(channel: ChainChannel): Promise<void> {
    if (this.busy.has(channel)) return;
    this.busy.add(channel);
    for (let next = this.heard.get(channel); next; next = this.heard.get(channel)) {
      this.heard.delete(channel);
      try {
        // Keeps the blobs of the peer's blocks until these blocks are in the chain, or for another try if they are
        // refused.
        await this.node.blobs.use([], () => this.compare(channel, next!), true);
      } catch (error) {
        // For example, the peer is slow, or this node has moved on meanwhile.
        log('%s is not followed: %o', channel.address, error);
        void this.retryLater(channel, next);
        if (this.node.isOwnFailure(error))
          this.tellOwner('This node can take no blocks', (error as Error).message);
      }
    }
    this.busy.delete(channel);
  }

  /**
   * Asks the peer again after a pause, because its next announcement may be long in coming. Gives up after
   * `MOST_FAILURES` tries.
   */
  private async retryLater(channel: ChainChannel, announced: Announcement): Promise<void> {
    const { failures = 0, height, signature } = announced;
    if (failures === MOST_FAILURES) return;
    const isWaiting = this.missed.has(channel);
    this.missed.set(channel, { height, signature, failures: failures + 1 });
    if (isWaiting) return;
    await sleep(RETRY_AFTER * 2 ** failures);
    const missed = this.missed.get(channel)!;
    this.missed.delete(channel);
    if (!channel.isClosed && !this.heard.has(channel)) this.hear(channel, missed);
  }

  private async compare(channel: ChainChannel, { height, signature }: Announcement): Promise<void> {
    const { node } = this;
    if (height < node.height || node.blocks.heightOf(signature) !== undefined) return;
    const header = await channel.findBlock({ signature });
    // Another peer may have brought the block meanwhile.
    if (node.blocks.heightOf(signature) !== undefined) return;
    if (!header) throw new Error(`${channel.address} does not give the block that it has announced`);
    const { last } = node.blocks;
    if (header.previousBlockSignature === last.signature) {
      await this.checkerAfter(last)(header, channel);
      const block = await withTransactions(header, channel, node);
      await node.inTurn((steps) => this.add({ block, channel }, steps));
      this.events.changed(block, channel);
      return;
    }
    const decision = await node.core.blockForkChecker.checkNewBlockFromChainChannel(header, channel);
    if (decision.plot === BlockPlot.KEEP) return;
    // The search can take long. Its result may be wrong if the node's chain has changed meanwhile, unless that is still
    // shorter.
    if (node.blocks.last.signature !== last.signature && node.height >= header.height)
      throw new Unfitting('The node has gone on');
    if (decision.plot === BlockPlot.FORK) {
      const better = Math.min(node.height + 1, header.height);
      await this.changeOver(channel, decision.height, better);
    }
    await this.catchUp(channel, header.height);
    this.events.changed(this.node.blocks.last, channel);
  }

  /**
   * Logs a problem that the node's owner has to solve. Logs the same one at most every ten minutes, because each new
   * block, or a stranger, can cause it again.
   */
  private tellOwner(trouble: string, detail: string): void {
    const now = Date.now();
    if (now - (this.lastReports.get(trouble) ?? 0) < REPORTED_AGAIN_AFTER) return;
    this.lastReports.set(trouble, now);
    console.error(`${trouble}: ${detail}`);
  }

  /** Returns a check for headers that follow this block, to be run before their transactions are fetched. */
  private checkerAfter(base: BlockModel): HeaderCheck {
    const headers = new HeaderChain(this.node, base);
    return async (header, channel) => {
      try {
        await headers.add(header);
      } catch (error) {
        this.blame(channel, error);
        throw error;
      }
    };
  }

  /**
   * Reports a peer for a wrong block, but not for a failure of this node, such as a full disk: the node would lose its
   * honest peers.
   */
  private blame(channel: ChainChannel, error: unknown): void {
    if (!(error instanceof Unfitting) && !this.node.isOwnFailure(error)) this.events.lied(channel, error);
  }

  private async add({ block, channel }: FetchedBlock, steps: ChainSteps): Promise<void> {
    if (block.previousBlockSignature !== this.node.blocks.last.signature)
      throw new Unfitting('Another chain');
    try {
      await steps.replay(block);
    } catch (error) {
      this.blame(channel, error);
      throw error;
    }
  }

  /** Replaces the node's blocks after the last common one with a peer's blocks, if these turn out to be right. */
  private async changeOver(channel: ChainChannel, common: number, to: number): Promise<void> {
    const { node } = this;
    const ours = node.blocks.last;
    if (ours.height - common > node.config.maxApplyAndConfirmedBlockHeightDiff) {
      this.tellOwner('This node and a peer have gone apart for good', `they share no block after ${common}`);
      throw new Unfitting(`What follows block ${common} is final`);
    }
    const check = this.checkerAfter(node.blocks.byHeight(common)!);
    const download = new BlockDownload(node, () => [channel], check, common + 1, to);
    const theirs: FetchedBlock[] = [];
    for (let part = await download.nextBlocks(); part; part = await download.nextBlocks())
      theirs.push(...part);

    await node.inTurn(async (steps) => {
      if (node.blocks.last.signature !== ours.signature) throw new Unfitting('The node has gone on');
      const own: BlockModel[] = [];
      let added = 0;
      try {
        while (node.height > common) {
          const block = node.blocks.last;
          const payments = block.transactions.map(({ transaction }) => transaction);
          // Keeps the block's blobs even if its payments expire meanwhile: the block may come back.
          await node.blobs.use(payments, () => steps.rollBack());
          own.unshift(block);
        }
        for (const fetched of theirs) {
          await this.add(fetched, steps);
          added++;
        }
      } catch (error) {
        for (; added > 0; added--) await steps.rollBack();
        for (const block of own) await steps.replay(block);
        throw error;
      }
    });
  }

  /**
   * Fetches and adds the blocks up to a height that one peer has announced, usually from all peers that have them. Does
   * nothing while an earlier download still brings blocks.
   */
  private async catchUp(channel: ChainChannel, to: number): Promise<void> {
    const { last } = this.node.blocks;
    const { download: running } = this;
    if (last.height >= to || this.isCatchingUp) return;
    // The running download has brought no block yet: the peer that caused it may have invented them. Until that
    // download is given up, fetches the next blocks from this peer only.
    if (running && Date.now() - running.began < STALLED)
      return this.changeOver(channel, last.height, Math.min(last.height + MOST_FROM_ONE, to));
    running?.stop();
    const check = this.checkerAfter(last);
    const download = (this.download = new BlockDownload(this.node, this.peers, check, last.height + 1, to));
    try {
      for (let part = await download.nextBlocks(); part; part = await download.nextBlocks()) {
        const refused = await this.node.inTurn((steps) => this.addAll(part!, download, steps));
        if (refused) download.refuse(refused.block.height, refused.channel);
      }
    } finally {
      if (this.download === download) this.download = undefined;
    }
  }

  /** Adds blocks one by one. Stops at the first wrong block and returns it. */
  private async addAll(
    part: readonly FetchedBlock[],
    download: BlockDownload,
    steps: ChainSteps,
  ): Promise<FetchedBlock | undefined> {
    for (const fetched of part) {
      const { height, signature } = fetched.block;
      if (height <= this.node.height && this.node.blocks.heightOf(signature) === height) continue;
      try {
        await this.add(fetched, steps);
        download.lastProgress = Date.now();
      } catch (error) {
        if (this.node.isOwnFailure(error)) throw error;
        log('block %d of %s does not fit: %o', height, fetched.channel.address, error);
        return fetched;
      }
    }
    return undefined;
  }
}
