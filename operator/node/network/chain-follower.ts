import type { BlockModel } from '#chain-core/model/blocks/block-models';
import { moduleExceptions } from '#chain-core/model/errors/refusals';
import { BlockPlot } from '#chain-core/node';
import type { ChainChannel } from '#chain-core/network/chain-channel';
import type { ArgumentOf } from '#chain-core/network/commands';
import type { ChainNode } from '../chain-node';
import { BlockDownload, withTransactions, type FetchedBlock } from './block-download';

const { log } = moduleExceptions('CHANNEL', 'ChainFollower');

type Announcement = Pick<ArgumentOf<'NEW_BLOCK'>, 'height' | 'signature'>;

export interface FollowerEvents {
  /** The chain has another end than before, which came from this peer. */
  readonly changed: (last: BlockModel, from: ChainChannel) => void;
  /** The peer has given what no honest node has. */
  readonly lied: (channel: ChainChannel, reason: unknown) => void;
}

const STALLED = 5000;

/** Nobody is to blame: the node has gone on meanwhile, or the peer follows another chain. */
class Unfitting extends Error {}

/**
 * Keeps a node's chain in step with those of its peers. What comes from a peer is fetched first, while the node goes on;
 * only then the chain changes, in one go, and is as before if the peer's turns out to be wrong.
 */
export class ChainFollower {
  /** The last that each peer has told. */
  private readonly heard = new WeakMap<ChainChannel, Announcement>();
  private readonly busy = new WeakSet<ChainChannel>();
  private download?: BlockDownload;
  private lastProgress = 0;
  private lastTurn: Promise<unknown> = Promise.resolve();

  constructor(
    private readonly node: ChainNode,
    private readonly peers: () => Iterable<ChainChannel>,
    private readonly events: FollowerEvents,
  ) {}

  /** A peer that promises blocks and gives none must not keep the node from its own. */
  get isCatchingUp(): boolean {
    return !!this.download && Date.now() - this.lastProgress < STALLED;
  }

  /** Whatever changes the chain by more than one step does so alone. */
  alone<T>(change: () => Promise<T>): Promise<T> {
    const turn = this.lastTurn.then(change);
    this.lastTurn = turn.catch(() => undefined);
    return turn;
  }

  hear(channel: ChainChannel, announced: Announcement): void {
    this.heard.set(channel, announced);
    void this.followPeer(channel);
  }

  /** One after the other for each peer, so that a silent one holds up nobody else. */
  private async followPeer(channel: ChainChannel): Promise<void> {
    if (this.busy.has(channel)) return;
    this.busy.add(channel);
    try {
      for (let next = this.heard.get(channel); next; next = this.heard.get(channel)) {
        this.heard.delete(channel);
        await this.compare(channel, next);
      }
    } catch (error) {
      // It has gone, or is slow, or this node has gone on meanwhile. The peer's next block is another chance.
      log('%s is not followed: %o', channel.address, error);
    } finally {
      this.busy.delete(channel);
    }
  }

  private async compare(channel: ChainChannel, { height, signature }: Announcement): Promise<void> {
    const { node } = this;
    if (height < node.height || node.blocks.heightOf(signature) !== undefined) return;
    const block = await channel.findBlock({ signature });
    if (!block) return;
    const { last } = node.blocks;
    if (block.previousBlockSignature === last.signature) {
      await this.checkForger(block, last, channel);
      await withTransactions(block, channel);
      await this.alone(() => this.add({ block, channel }));
      this.events.changed(block, channel);
      return;
    }
    const decision = await node.core.blockForkChecker.checkNewBlockFromChainChannel(block, channel);
    if (decision.plot === BlockPlot.KEEP) return;
    if (decision.plot === BlockPlot.FORK) await this.changeOver(channel, decision.height, block.height);
    await this.catchUp(block.height);
    this.events.changed(this.node.blocks.last, channel);
  }

  /** Before anything more is fetched: anybody can sign a block. */
  private async checkForger(block: BlockModel, last: BlockModel, channel: ChainChannel): Promise<void> {
    const { blockGeneratorCalculator, blockHelper } = this.node.core;
    this.checkTime(block);
    const slot = { toTimestamp: block.timestamp };
    const { address } = await blockGeneratorCalculator.fastCalcGenerateBlockDelegate(last, slot);
    if (blockHelper.addressOf(block.generatorPublicKeyBuffer) === address) return;
    const error = new Error(`Block ${block.height} belongs to ${address}`);
    this.events.lied(channel, error);
    throw error;
  }

  private checkTime({ timestamp }: BlockModel): void {
    const { time } = this.node.core;
    if (time.getSlotNumberByTimestamp(timestamp) > time.getNextSlotNumberByTimestamp())
      throw new Unfitting('Clocks differ');
  }

  private async add({ block, channel }: FetchedBlock): Promise<void> {
    const { node } = this;
    if (block.previousBlockSignature !== this.node.blocks.last.signature)
      throw new Unfitting('Another chain');
    this.checkTime(block);
    try {
      await node.replay(block);
    } catch (error) {
      this.events.lied(channel, error);
      throw error;
    }
  }

  /** Takes back the node's own blocks for those of a peer, if these hold. */
  private async changeOver(channel: ChainChannel, common: number, theirHeight: number): Promise<void> {
    const { node } = this;
    const ours = this.node.blocks.last;
    const download = new BlockDownload(() => [channel], common + 1, Math.min(theirHeight, ours.height + 1));
    const theirs: FetchedBlock[] = [];
    for (let part = await download.take(); part; part = await download.take()) theirs.push(...part);

    await this.alone(async () => {
      if (this.node.blocks.last.signature !== ours.signature) throw new Unfitting('The node has gone on');
      const own: BlockModel[] = [];
      let taken = 0;
      try {
        while (node.height > common) {
          const block = this.node.blocks.last;
          await node.rollBack();
          own.unshift(block);
        }
        for (const fetched of theirs) {
          await this.add(fetched);
          taken++;
        }
      } catch (error) {
        for (; taken > 0; taken--) await node.rollBack();
        for (const block of own) await node.replay(block);
        throw error;
      }
    });
  }

  /** Fetches what is missing up to this height from whoever has it. */
  private async catchUp(to: number): Promise<void> {
    const { node } = this;
    if (node.height >= to || this.isCatchingUp) return;
    this.download?.stop();
    const download = (this.download = new BlockDownload(this.peers, node.height + 1, to));
    this.lastProgress = Date.now();
    try {
      for (let part = await download.take(); part; part = await download.take()) {
        const refused = await this.alone(() => this.addAll(part!));
        if (refused) download.refuse(refused.block.height, refused.channel);
        else this.lastProgress = Date.now();
      }
    } finally {
      if (this.download === download) this.download = undefined;
    }
  }

  /** Gives the first that does not fit. */
  private async addAll(part: readonly FetchedBlock[]): Promise<FetchedBlock | undefined> {
    for (const fetched of part) {
      const { height, signature } = fetched.block;
      if (height <= this.node.height && this.node.blocks.heightOf(signature) === height) continue;
      try {
        await this.add(fetched);
      } catch (error) {
        log('block %d of %s does not fit: %o', height, fetched.channel.address, error);
        return fetched;
      }
    }
    return undefined;
  }
}
