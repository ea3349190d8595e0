import { expect, vi } from 'vitest';
import type { BlockModel } from '#chain-core/model/blocks/block-models';
import { linkedEndpoints } from '#chain-core/network/testing/linked-endpoints';
import { startNode, type ChainNode } from '../chain-node';
import { NodeNetwork } from '../network/node-network';
import { firstBlockOf } from '../testing/funded-chain';

/** A second node of a chain. It gets new transactions only with their blocks, which it fetches from the first node. */
export class Follower {
  private constructor(
    private readonly first: NodeNetwork,
    private readonly second: NodeNetwork,
  ) {}

  /** @param prepare changes a node's modules as the test has changed those of the first node */
  static async of(first: ChainNode, prepare: (node: ChainNode) => void): Promise<Follower> {
    const { name } = first.config.generation;
    const second = await startNode(await firstBlockOf(name), name);
    prepare(second);
    // Tests make some of their first blocks without checks, so no node would accept these blocks from a peer.
    while (second.height < first.height) await second.applyBlock(first.blocks.byHeight(second.height + 1)!);
    const follower = new Follower(new NodeNetwork(first), new NodeNetwork(second));
    const [near, far] = linkedEndpoints((deliver) => setImmediate(deliver));
    follower.first.add(near, 'second');
    follower.second.add(far, 'first');
    return follower;
  }

  /** Announces the first node's block, waits until the second node has it, and compares their states. */
  async waitForBlock(block: BlockModel): Promise<void> {
    const [first, second] = [this.first.node, this.second.node];
    this.first.tellOf(block);
    await vi.waitFor(() => expect(second.height).toBe(block.height), { interval: 1, timeout: 10_000 });
    expect(second.stateHash()).toBe(first.stateHash());
  }

  stop(): void {
    for (const network of [this.first, this.second]) network.stop();
  }
}
