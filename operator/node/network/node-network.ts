import type { BlockModel } from '#chain-core/model/blocks/block-models';
import { moduleExceptions } from '#chain-core/model/errors/refusals';
import { ChannelCommand } from '#chain-core/model/peers/channel-command';
import type { Transaction } from '#chain-core/model/transactions/transaction';
import { withCarried } from '#chain-core/network/asked-for';
import { ChannelResponseStatus } from '#chain-core/network/messages';
import { ChainChannel, ChainChannelGroup, type ChainChannelEndpoint } from '#chain-core/node';
import type { Exception } from '#toolkit/exceptions';
import { cancelSleep, sleep } from '#toolkit/deferred';
import type { Forgers } from '../block-loop';
import type { ChainNode } from '../chain-node';
import { ChainArchive, TooMuchWork } from './chain-archive';
import { ChainFollower } from './chain-follower';

const { log } = moduleExceptions('CHANNEL', 'NodeNetwork');

/** How often a peer may send what makes no sense within some minutes. */
const MOST_FAULTS = 10;
const FORGIVEN_AFTER = 10 * 60_000;
const MOST_WAITING = 20_000;
const WATCH_INTERVAL = 5 * 60_000;
const MOST_MISSED = 3;

/** Searching is work: a peer can have ten pages a second. */
const SEARCH_LIMIT = { lockTimespan: 100, refuseTimespan: 100 };
const searches = [ChannelCommand.QUERY_TRANSACTION_RETURN, ChannelCommand.INDEX_TRANSACTION_RETURN];

enum TransactionStatus {
  Taken = 1,
  Refused = 2,
}

/** Lets a node live among others: it answers them, takes over their blocks and transactions, and forges in its turn. */
export class NodeNetwork {
  readonly group: ChainChannelGroup;
  private readonly archive = new ChainArchive(this.node);
  private readonly follower: ChainFollower;
  private isStopped = false;

  constructor(readonly node: ChainNode) {
    this.group = ChainChannelGroup.create(node.core.moduleMap, [], 'peers');
    this.follower = new ChainFollower(node, () => this.group, {
      changed: (last) => this.tellOf(last),
      lied: (channel, reason) => this.drop(channel, reason),
    });
  }

  /** A new connection, whoever began it. */
  add(endpoint: ChainChannelEndpoint, address = ''): ChainChannel {
    const channel = ChainChannel.create(this.node.core.moduleMap, endpoint);
    Object.assign(channel, {
      address,
      canQueryTransactions: true,
      canIndexTransactions: true,
      blobSupportAlgorithms: ['SHA256'],
    });
    this.serve(channel);
    this.group.addChainChannel(channel);
    void this.inform(channel);
    void this.watch(channel);
    return channel;
  }

  /** Measures how far away the peer is, and lets go of one that no longer answers: its connection may not know. */
  private async watch(channel: ChainChannel): Promise<void> {
    const { time } = this.node.core;
    let pause: Promise<void> | undefined;
    channel.onClose(() => pause && cancelSleep(pause));
    for (let missed = 0; missed < MOST_MISSED && !channel.isClosed;) {
      await (pause = sleep(WATCH_INTERVAL));
      const start = time.now();
      try {
        await channel.getPeerInfo();
        channel.pushDelayHistroy(time.now() - start);
        missed = 0;
      } catch {
        missed++;
        continue;
      }
      // News get lost, above all when there are many at once.
      await this.inform(channel);
    }
    channel.close('No answer');
  }

  /** Tells a peer of all that others should know already: the last block, and what waits for the next one. */
  private async inform(channel: ChainChannel): Promise<void> {
    const { blocks, pool } = this.node;
    try {
      const [cmd, binary] = channel.initBroadcastBlockArg(blocks.last);
      await channel._sendWithBinaryData(cmd, binary);
      for (const transaction of [...pool.values()]) {
        if (!pool.has(transaction.signature)) continue;
        const { status } = await channel.broadcastTransaction(transaction);
        if (status === ChannelResponseStatus.busy) return;
      }
    } catch (error) {
      log('%s does not listen: %o', channel.address, error);
    }
  }

  stop(): void {
    this.isStopped = true;
    for (const channel of [...this.group]) channel.close('The node stops');
  }

  private serve(channel: ChainChannel): void {
    const { archive, node } = this;
    channel.on('onQueryBlockBinary', (request) => archive.block(request));
    channel.on('onQueryTransaction', (query) => ({ transactions: archive.transactions(query) }));
    channel.on('onIndexTransaction', (query) => ({ tIndexes: archive.places(query) }));
    channel.on('onDownloadTransaction', ({ tIndexes }) => ({ transactions: archive.recordsAt(tIndexes) }));
    channel.on('onGetPeerInfo', () => ({
      peerInfo: {
        height: node.height,
        peerLinkCount: this.group.size,
        peerConsensus: { version: node.config.version },
      },
    }));
    channel.on('onNewTransaction', ({ transaction }) => this.receive(transaction, channel));
    channel.on('onNewBlock', (announced) => {
      this.follower.hear(channel, announced);
      return true;
    });
    channel.on('onGetResponseLimitConfig', ({ cmd }) => (searches.includes(cmd) ? SEARCH_LIMIT : undefined));
    const { time } = node.core;
    let faults = 0;
    let since = 0;
    channel.on('handleMessageError', ({ error }) => {
      if (node.isOwnFailure(error) || error instanceof TooMuchWork) return;
      if (time.now() - since > FORGIVEN_AFTER) {
        faults = 0;
        since = time.now();
      }
      if (++faults === MOST_FAULTS) this.drop(channel, error);
    });
  }

  private drop(channel: ChainChannel, reason: unknown): void {
    log('%s is dropped: %o', channel.address, reason);
    channel.close(`No more of this: ${(reason as Error).message}`);
  }

  // Transactions

  /** Takes a transaction, and passes it on. One that the chain refuses fails. */
  async send(transaction: Transaction): Promise<void> {
    await this.node.accept(transaction);
    await this.group.fastBroadcastTransaction(transaction);
  }

  /** Tells of a transaction that the node has taken already. */
  passOn(transaction: Transaction): void {
    this.group.fastBroadcastTransaction(transaction).catch((error: unknown) => log('%o', error));
  }

  /** Nothing when there are too many already: the peer hears that the node is busy. */
  private async receive(transaction: Transaction, channel: ChainChannel): Promise<object | undefined> {
    const { node } = this;
    const verifier = node.core.transactionLogicVerifier.getTransactionLogicVerifierFromType(transaction.type);
    const { minFee } = verifier.checkTrsFeeAndWebFee(transaction, transaction.getBytes().length);
    const taken = { minFee, newTrsStatus: TransactionStatus.Taken, refuseReason: '', errorCode: '' };
    if (node.pool.has(transaction.signature)) return taken;
    if (node.pool.size >= MOST_WAITING) return undefined;
    try {
      // Whoever cannot pay for a transaction must not fill the disk with its blobs.
      if (withCarried(transaction).some(({ blobMap }) => blobMap.size))
        await node.ahead(() => node.core.transactionLogicVerifier.judge(transaction, node.height + 1));
      await channel.downloadBlobFromTrs(transaction);
      await this.send(transaction);
      return taken;
    } catch (error) {
      // Honest peers, too, pass on what has come into a block a moment ago.
      const { message: refuseReason, CODE: errorCode } = error as Exception;
      return { minFee, newTrsStatus: TransactionStatus.Refused, refuseReason, errorCode };
    }
  }

  // Blocks

  /** The chain has another end. */
  tellOf(block: BlockModel): void {
    this.group.fastBroadcastBlock(block).catch((error: unknown) => log('%o', error));
  }

  /** Makes a block in each slot that belongs to one of the forgers, until the node stops. */
  async forge(forgers: Forgers): Promise<void> {
    const { time } = this.node.core;
    while (!this.isStopped) {
      const timestamp = time.getTimestampBySlotNumber(time.getNextSlotNumberByTimestamp());
      await sleep(time.getTimeByTimestamp(timestamp) - time.now());
      if (!this.isStopped && !this.follower.isCatchingUp) await this.forgeAt(timestamp, forgers);
    }
  }

  private async forgeAt(timestamp: number, forgers: Forgers): Promise<void> {
    const { node } = this;
    try {
      const block = await node.inTurn(async (steps) => {
        const { last } = node.blocks;
        if (last.timestamp >= timestamp) return undefined;
        const { blockGeneratorCalculator } = node.core;
        const slot = await blockGeneratorCalculator.fastCalcGenerateBlockDelegate(last, {
          toTimestamp: timestamp,
        });
        // Peers take no block without the second signature, if its forger has a pay secret.
        const canSign = forgers.has(slot.address) && !node.account(slot.address).secondPublicKey;
        return canSign ? steps.forge(forgers, { timestamp }) : undefined;
      });
      if (block) this.tellOf(block);
    } catch (error) {
      log('no block at %d: %o', timestamp, error);
    }
  }
}
