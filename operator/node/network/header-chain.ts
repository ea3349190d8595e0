import type { BlockGetterHelper } from '#chain-core/host/host-modules';
import type { BlockModel } from '#chain-core/model/blocks/block-models';
import type { ChainNode } from '../chain-node';

/** A block does not fit, but its peer is not to blame: for example, this node has moved on, or their clocks differ. */
export class Unfitting extends Error {}

/**
 * Headers of the blocks that the node is fetching. Anybody can sign a block, but only the owner of a slot can make one
 * that continues the chain. Until that is checked, its transactions are not worth fetching.
 */
export class HeaderChain {
  private readonly headers = new Map<number, BlockModel>();
  private readonly getter = { getBlockByHeight: (height: number) => this.at(height) } as BlockGetterHelper;

  /** @param base the last block that the node and the peer have in common */
  constructor(
    private readonly node: ChainNode,
    private base: BlockModel,
  ) {}

  /**
   * Adds the next header. Throws `Unfitting`, or another error if no honest node would have sent the header, or if this
   * node has failed itself.
   */
  async add(block: BlockModel): Promise<void> {
    const { height, timestamp } = block;
    const isThere = () => this.at(height)?.signature === block.signature;
    if (isThere()) return;
    this.forgetKnown();
    const previous = this.at(height - 1);
    if (height <= this.base.height || previous?.signature !== block.previousBlockSignature)
      throw new Unfitting('Another chain');
    const { time } = this.node.core;
    if (time.getSlotNumberByTimestamp(timestamp) > time.getNextSlotNumberByTimestamp())
      throw new Unfitting('Clocks differ');
    try {
      await this.checkForger(block, previous);
    } catch (error) {
      const isUnchanged = this.isInChain(this.base) && this.at(height - 1)?.signature === previous.signature;
      throw isUnchanged ? error : new Unfitting('What it follows has gone');
    }
    // Another peer may have sent the same header during the check.
    if (isThere()) return;
    // The new header replaces any other header of its height, and all that followed that.
    for (const later of this.headers.keys()) if (later >= height) this.headers.delete(later);
    this.headers.set(height, block);
  }

  private async checkForger(block: BlockModel, previous: BlockModel): Promise<void> {
    const { blockGeneratorCalculator, blockHelper } = this.node.core;
    const slot = { toTimestamp: block.timestamp, blockGetterHelper: this.getter };
    const { address } = await blockGeneratorCalculator.fastCalcGenerateBlockDelegate(previous, slot);
    if (blockHelper.addressOf(block.generatorPublicKeyBuffer) !== address)
      throw new Error(`Block ${block.height} belongs to ${address}`);
  }

  private at(height: number): BlockModel | undefined {
    return (
      this.headers.get(height) ?? (height > this.base.height ? undefined : this.node.blocks.byHeight(height))
    );
  }

  private isInChain({ height, signature }: BlockModel): boolean {
    return this.node.blocks.heightOf(signature) === height;
  }

  /**
   * Forgets headers that the node has added to its own chain, but keeps the last ones, as many as a round has: they
   * decide who forges next.
   */
  private forgetKnown(): void {
    const { height: end, config } = this.node;
    for (const [height, header] of this.headers) {
      if (height > end - config.blockPerRound || !this.isInChain(header)) return;
      this.base = header;
      this.headers.delete(height);
    }
  }
}
