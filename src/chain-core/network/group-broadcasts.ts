import type { BlockModel } from '#chain-core/model/blocks/block-models';
import { moduleExceptions } from '#chain-core/model/errors/refusals';
import type { Transaction, TransactionJson } from '#chain-core/model/transactions/transaction';
import { TransactionHelper } from '#chain-core/transactions/transaction-helper';
import { sleep } from '#toolkit/deferred';
import type { QueneEventEmitter } from '#toolkit/emitters';
import { Inject } from '#toolkit/module-store';
import { ParallelPool } from '#toolkit/result-streams';
import type { AborterOptions, SleepPromiseOut } from './aborter-options';
import type { ChainChannel, RequestArguments } from './chain-channel';
import type { RequestOptions } from './channel-engine';
import { ChannelMembers } from './channel-members';
import type { AnswerOf } from './commands';

const { log, error: logError } = moduleExceptions('CHANNEL', 'ChainChannelGroup');

export type GroupAborterOptions = AborterOptions<{ readonly channelGroup: ChannelMembers }>;

export interface BroadcastTargets extends GroupAborterOptions {
  /** Sends only to peers with these addresses, unless the set is empty. */
  readonly directAddress?: ReadonlySet<string>;
}

export interface TransactionBroadcast extends BroadcastTargets {
  /** How many peers to send to at the same time. */
  readonly max_parallel_num?: number;
}

export interface BroadcastResult {
  readonly error: boolean;
  /** The peer's answer, or the error. */
  readonly result: unknown;
  readonly chainChannel: ChainChannel;
}

/** Handlers can return `{ break: true }` to end the broadcast. */
export type BroadcastEmitter = QueneEventEmitter<{
  startBroadcasting: { readonly chainChannelList: readonly ChainChannel[] };
  broadcasted: BroadcastResult;
  endBroadcast: { readonly duraction: number };
}>;

type Decision = { readonly break?: boolean } | undefined;
type News = Transaction | TransactionJson;

/** Sends transactions and blocks to the peers of the group. */
export abstract class GroupBroadcasts extends ChannelMembers {
  @Inject(TransactionHelper) readonly transactionHelper!: TransactionHelper;

  private targets(
    { directAddress }: BroadcastTargets,
    can?: 'canBroadcastTransaction' | 'canBroadcastBlock',
  ): ChainChannel[] {
    if (directAddress?.size) return [...this].filter(({ address }) => directAddress.has(address));
    return [...this].filter((channel) => !can || channel[can]);
  }

  protected requestOptions(aborter: SleepPromiseOut | undefined): RequestOptions {
    return {
      timeout: ({ chainChannel }) => this.chainChannelHelper.getChainChannelTimeout(chainChannel),
      rejected: aborter?.promise,
    };
  }

  /**
   * Returns the answers and errors of the peers. A peer whose clock is too far behind gets the transaction later, and
   * is missing in the results.
   */
  async broadcastTransaction(
    transaction: News,
    options: TransactionBroadcast = {},
    emitter?: BroadcastEmitter,
  ): Promise<BroadcastResult[]> {
    const start = this.timeHelper.now();
    const chainChannelList = this.targets(options);
    const results: BroadcastResult[] = [];
    const aborter = this.chainChannelHelper.parserAborterOptions(options, { channelGroup: this });
    let decision: Decision;
    let request: Promise<RequestArguments<'NEW_TRANSACTION'>> | undefined;

    const send = async (chainChannel: ChainChannel): Promise<BroadcastResult> => {
      request ??= chainChannel.initBroadcastTransactionArg(transaction, this.requestOptions(aborter));
      const [cmd, binary, decoder, requestOptions] = await request;
      const record = await chainChannel._requestWithBinaryData(cmd, binary, decoder, requestOptions).then(
        (result) => ({ error: false, result, chainChannel }),
        (result: unknown) => ({ error: true, result, chainChannel }),
      );
      return record;
    };
    const report = async (record: BroadcastResult) => {
      decision = (await emitter?.emit('broadcasted', record)) as Decision;
    };
    /** Sends the transaction once the peer's clock has reached its time, because the peer may refuse it before. */
    const tell = async (chainChannel: ChainChannel) => {
      const time = this.timeHelper.getTimeByTimestamp(transaction.timestamp);
      const wait = -chainChannel.calcDiffTimeToTargetTime(time);
      const { address, delay } = chainChannel;
      if (wait > 0) {
        log('chainChannel(%s) seems in feature. need wait %dms then broadcast.', address, wait);
        if (aborter?.sleepTime && wait + delay / 2 > aborter.sleepTime) {
          log('chainChannel(%s) need wait too much time, so skip in resultList.', address);
          sleep(wait, async () => report(await send(chainChannel))).catch((error: unknown) =>
            log('%o', error),
          );
          return;
        }
        await sleep(wait);
      }
      const record = await send(chainChannel);
      results.push(record);
      await report(record);
    };

    try {
      decision = (await emitter?.emit('startBroadcasting', { chainChannelList })) as Decision;
      if (decision?.break) return [];
      const pool = new ParallelPool<void>(options.max_parallel_num);
      for (const channel of chainChannelList) void pool.addTaskExecutor(() => tell(channel));
      for await (const _ of pool.yieldResults({ ignoreError: true })) if (decision?.break) break;
      aborter?.resolve();
    } catch (error) {
      aborter?.reject(error);
    } finally {
      const end = async () => emitter?.emit('endBroadcast', { duraction: this.timeHelper.now() - start });
      end().catch((error: unknown) => log('%o', error));
    }
    const type = this.transactionHelper.getTypeName(transaction.type);
    this.logSummary(results, `Transaction(${type})`);
    return results;
  }

  /** Sends without waiting for answers. Returns the number of peers. */
  async fastBroadcastTransaction(
    transaction: News,
    options: BroadcastTargets = {},
    emitter?: BroadcastEmitter,
  ): Promise<number> {
    const chainChannelList = this.targets(options, 'canBroadcastTransaction');
    const decision = (await emitter?.emit('startBroadcasting', { chainChannelList })) as Decision;
    if (decision?.break) return 0;
    const start = this.timeHelper.now();
    const ready = chainChannelList.filter((channel) => !channel.isRefusePushNewTransaction);
    const [cmd, binary] = (await ready[0]?.initBroadcastTransactionArg(transaction)) ?? [];
    for (const channel of ready)
      channel._sendWithBinaryData(cmd!, binary!).catch((error: unknown) => log('%o', error));
    const end = async () => emitter?.emit('endBroadcast', { duraction: this.timeHelper.now() - start });
    end().catch((error: unknown) => log('%o', error));
    return ready.length;
  }

  async broadcastBlock(
    block: BlockModel,
    options: BroadcastTargets = {},
  ): Promise<{ readonly chainChannel: ChainChannel; readonly result: Promise<AnswerOf<'NEW_BLOCK'>> }[]> {
    const targets = this.targets(options);
    const aborter = this.chainChannelHelper.parserAborterOptions(options, { channelGroup: this });
    const request = targets[0]?.initBroadcastBlockArg(block, this.requestOptions(aborter));
    const sent = targets.map((chainChannel) => ({
      chainChannel,
      result: chainChannel._requestWithBinaryData(...request),
    }));
    const outcomes = await Promise.allSettled(sent.map(({ result }) => result));
    aborter?.resolve();
    const isFailed = (outcome: (typeof outcomes)[number]) =>
      outcome.status === 'rejected' || !!outcome.value.error;
    this.logSummary(
      outcomes.map((outcome) => ({ error: isFailed(outcome) })),
      `Block(${block.height})`,
    );
    return sent;
  }

  /** Sends without waiting for answers. Returns the number of peers. */
  async fastBroadcastBlock(block: BlockModel, options: BroadcastTargets = {}): Promise<number> {
    const targets = this.targets(options, 'canBroadcastBlock');
    const [cmd, binary] = targets[0]?.initBroadcastBlockArg(block) ?? [];
    for (const channel of targets)
      channel._sendWithBinaryData(cmd!, binary!).catch((error: unknown) => log('%o', error));
    return targets.length;
  }

  private logSummary(results: readonly { readonly error: boolean }[], what: string): void {
    const failed = results.filter(({ error }) => error).length;
    const say = failed && failed === results.length ? logError : log;
    const text = 'chainChannelGroup(%s) broadcasted %s, successed: %d, fail: %d';
    say(text, this.groupName, what, results.length - failed, failed);
  }
}
