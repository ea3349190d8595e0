import type { BlockModel } from '#chain-core/model/blocks/block-models';
import { moduleExceptions } from '#chain-core/model/errors/refusals';
import { ChannelCommand } from '#chain-core/model/peers/channel-command';
import type { Transaction } from '#chain-core/model/transactions/transaction';
import { ChannelResponseStatus } from '#chain-core/network/messages';
import { ChainChannel, ChainChannelGroup, type ChainChannelEndpoint } from '#chain-core/node';
import type { Exception } from '#toolkit/exceptions';
import { cancelSleep, sleep } from '#toolkit/deferred';
import type { Forgers } from '../block-loop';
import type { ChainNode } from '../chain-node';
import { ChainArchive, TooMuchWork } from './chain-archive';
import { ChainFollower } from './chain-follower';

const { log } = moduleExceptions('CHANNEL', 'NodeNetwork');

/** A peer is disconnected after this many invalid messages. After ten minutes, the count begins anew. */
const MOST_FAULTS = 10;
const FORGIVEN_AFTER = 10 * 60_000;
const MOST_WAITING = 20_000;
/** The most bytes of payments' blobs that are fetched from a peer at once, unless a single payment names more. */
const MOST_BLOBS = 100 * 1024 * 1024;
const WATCH_INTERVAL = 5 * 60_000;
const MOST_MISSED = 3;

/** Searches are expensive: each peer gets at most ten pages of each kind a second. */
const SEARCH_LIMIT = { lockTimespan: 100, refuseTimespan: 100 };
const searches = [ChannelCommand.QUERY_TRANSACTION_RETURN, ChannelCommand.INDEX_TRANSACTION_RETURN];

enum TransactionStatus {
  Taken = 1,
  Refused = 2,
}

/** Connects a node with others: answers them, takes over their blocks and transactions, and can forge in its turns. */
export class NodeNetwork {
  readonly group: ChainChannelGroup;
  private readonly archive = new ChainArchive(this.node);
  private readonly follower: ChainFollower;
  /** How many bytes of blobs are being fetched from each peer, for payments. */
  private readonly fetching = new WeakMap<ChainChannel, number>();
  private isStopped = false;

  constructor(readonly node: ChainNode) {
    this.group = ChainChannelGroup.create(node.core.moduleMap, [], 'peers');
    this.follower = new ChainFollower(node, () => this.group, {
      changed: (last) => this.tellOf(last),
      lied: (channel, reason) => this.drop(channel, reason),
    });
  }

  /** Adds a new connection, whichever side opened it. */
  add(endpoint: ChainChannelEndpoint, address = ''): ChainChannel {
    const { node } = this;
    const channel = ChainChannel.create(node.core.moduleMap, endpoint);
    Object.assign(channel, {
      address,
      canQueryTransactions: true,
      canIndexTransactions: true,
      blobSupportAlgorithms: ['SHA256'],
    });
    // Two downloads of a blob would share one descriptor of the peer, and the first to finish would close it for both.
    const download = channel.downloadBlob.bind(channel);
    const downloads = new Map<string, Promise<void>>();
    channel.downloadBlob = async (blob) => {
      // A running download may have stalled after the blob came from another peer.
      if (await node.host.blobSha256Reader.has(blob.hash)) return;
      const hash = String(blob.hash).toLowerCase(); // senders may write it in capitals
      const running = downloads.get(hash);
      if (!running) {
        const own = download(blob).finally(() => downloads.delete(hash));
        downloads.set(hash, own);
        return own;
      }
      try {
        await running;
      } catch (error) {
        // The running download may have been for a payment. Blobs of blocks can use more of the disk.
        if (!node.isOwnFailure(error)) throw error;
        await channel.downloadBlob(blob);
      }
    };
    this.serve(channel);
    this.group.addChainChannel(channel);
    void this.inform(channel);
    void this.watch(channel);
    return channel;
  }

  /**
   * Asks the peer regularly for an answer, measures the delay, and disconnects one that is silent: a dead connection
   * often reports no error.
   */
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
      // Repeated, because announcements can get lost, above all when there are many at once.
      await this.inform(channel);
    }
    channel.close('No answer');
  }

  /** Tells a peer the last block and the waiting transactions, in case it has missed an announcement. */
  private async inform(channel: ChainChannel): Promise<void> {
    const { blocks, pool } = this.node;
    try {
      if (blocks.height > 1) {
        const [cmd, binary] = channel.initBroadcastBlockArg(blocks.last);
        await channel._sendWithBinaryData(cmd, binary);
      }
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

  /** Adds a transaction to the waiting ones, and sends it to the peers. Throws if this node does not accept it. */
  async send(transaction: Transaction): Promise<void> {
    await this.node.accept(transaction);
    this.group.fastBroadcastTransaction(transaction).catch((error: unknown) => log('%o', error));
  }

  /** Returns undefined if too many transactions wait. The peer then gets the answer that this node is busy. */
  private async receive(transaction: Transaction, channel: ChainChannel): Promise<object | undefined> {
    const { node } = this;
    const verifier = node.core.transactionLogicVerifier.getTransactionLogicVerifierFromType(transaction.type);
    const { minFee } = verifier.checkTrsFeeAndWebFee(transaction, transaction.getBytes().length);
    const taken = { minFee, newTrsStatus: TransactionStatus.Taken, refuseReason: '', errorCode: '' };
    if (node.pool.has(transaction.signature)) return taken;
    if (node.pool.size >= MOST_WAITING) return undefined;
    try {
      // Check the transaction before fetching its blobs: a sender who cannot pay for them must not fill the disk.
      if (transaction.getBlobSize()) await node.ahead(() => node.admit(transaction));
      await this.fetchAndSend(transaction, channel);
      return taken;
    } catch (error) {
      // A refusal is no fault of the peer: honest ones also send transactions that have just come into a block.
      const { message: refuseReason, CODE: errorCode } = error as Exception;
      return { minFee, newTrsStatus: TransactionStatus.Refused, refuseReason, errorCode };
    }
  }

  private async fetchAndSend(transaction: Transaction, channel: ChainChannel): Promise<void> {
    const size = transaction.getBlobSize();
    const others = this.fetching.get(channel) ?? 0;
    // Refuses the payment, because a peer sends no payments at all for a while after the answer "busy". The peer offers
    // this one again with its next reminder, or it comes with a block.
    if (size && others && others + size > MOST_BLOBS) throw new Error('Finish the other blobs first');
    this.fetching.set(channel, others + size);
    try {
      await this.node.blobs.use([transaction], async () => {
        await channel.downloadBlobFromTrs(transaction);
        await this.send(transaction);
      });
    } finally {
      this.fetching.set(channel, this.fetching.get(channel)! - size);
    }
  }

  // Blocks

  /** Announces the new last block to the peers. They know the first block, and refuse its announcement. */
  tellOf(block: BlockModel): void {
    if (block.height === 1) return;
    this.group.fastBroadcastBlock(block).catch((error: unknown) => log('%o', error));
  }

  /** Makes a block in each slot whose block this node can sign, until the node stops. Pauses while it catches up. */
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
        // The block of a forger with a pay password needs a second signature, which this node cannot make.
        const canSign = forgers.has(slot.address) && !node.account(slot.address).secondPublicKey;
        return canSign ? steps.forge(forgers, { timestamp }) : undefined;
      });
      if (block) this.tellOf(block);
    } catch (error) {
      log('no block at %d: %o', timestamp, error);
    }
  }
}
