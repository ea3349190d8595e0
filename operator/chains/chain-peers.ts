import type { IncomingMessage } from 'node:http';
import type { Duplex } from 'node:stream';
import type { BlockModel } from '#chain-core/model/blocks/block-models';
import type { Transaction } from '#chain-core/model/transactions/transaction';
import type { ChainNode } from '../node/chain-node';
import type { NodeNetwork } from '../node/network/node-network';
import type { Entrance } from '../node/network/websocket-connections';

/** The other nodes of a chain. The code for them is loaded only when the first one connects. */
export class ChainPeers {
  private network?: NodeNetwork;
  private entrance?: Entrance;

  constructor(private readonly node: ChainNode) {}

  /** Takes over a request that asks for a WebSocket. */
  async admit(request: IncomingMessage, socket: Duplex, head: Buffer): Promise<void> {
    const { NodeNetwork } = await import('../node/network/node-network');
    const { openEntrance } = await import('../node/network/websocket-connections');
    const network = (this.network ??= new NodeNetwork(this.node));
    this.entrance ??= openEntrance((endpoint, address) => network.add(endpoint, address));
    this.entrance.admit(request, socket, head);
  }

  /** Adds a transaction to the chain's waiting ones, and sends it to the peers. */
  async send(transaction: Transaction): Promise<void> {
    await this.node.accept(transaction);
    this.network?.passOn(transaction);
  }

  tellOf(block: BlockModel): void {
    this.network?.tellOf(block);
  }

  stop(): void {
    this.network?.stop();
    this.entrance?.close();
  }
}
