/*
 * Asks a group of peers for one block as if they were a single channel. `create` puts the group's
 * own values in a module store on top of the shared one. `queryBlock` leaves out peers whose chain
 * is too short, starts a parallel task, and hands that task's helpers to `askAround`, which puts
 * the question to the peers. Task and aborter belong to a single call, so both are ended in its
 * `finally` block, whatever the outcome.
 */
import type { BlockModel } from '#chain-core/model/blocks/block-models';
import { ErrorCodeTable } from '#chain-core/model/errors/error-codes';
import { moduleExceptions } from '#chain-core/model/errors/refusals';
import { ChannelCommand } from '#chain-core/model/peers/channel-command';
import { TransactionHelper } from '#chain-core/transactions/transaction-helper';
import { Injectable, ModuleStroge, Resolve } from '#toolkit/module-store';
import { askAround } from './ask-around';
import type { ChainChannel } from './chain-channel';
import type { BlockQuery } from './chain-channel-base';
import { ChainChannelHelper } from './chain-channel-helper';
import type { RequestOptions } from './channel-engine';
import type { GroupOptions } from './channel-members';
import { GroupLists, type RunOptions } from './group-lists';
import type { ChannelFilter } from './parallel-task';

const { log, AbortException, TimeOutException } = moduleExceptions('CHANNEL', 'ChainChannelGroup');

/** Several peers that can be used like one. */
@Injectable('chainChannelGroup', { dependencies: ['channels', 'groupName', 'groupOptions'] })
export class ChainChannelGroup extends GroupLists {
  static create(
    modules: ModuleStroge,
    channels: Iterable<ChainChannel> = [],
    groupName = '',
    groupOptions: GroupOptions = {},
  ): ChainChannelGroup {
    for (const shared of [ChainChannelHelper, TransactionHelper]) Resolve<object>(shared, modules);
    const own = new ModuleStroge(Object.entries({ channels, groupName, groupOptions }), modules);
    return Resolve(ChainChannelGroup, own);
  }

  /**
   * Asks one peer after another for a block. Returns undefined if it isn't found. With `abortWhenNoChainChannel`, can
   * also throw if the group has no peers.
   */
  async queryBlock(query: BlockQuery, options: RunOptions = {}): Promise<BlockModel | undefined> {
    const { height } = query;
    // A query without a height fits every peer. For height 7, a peer whose `maybeHeight` is 6 is
    // left out and one at 7 may be asked.
    const filter: ChannelFilter = ({ maybeHeight }) => height === undefined || maybeHeight >= height;
    // No task has been started yet, so there is nothing to release. An empty group also ends here
    // if a height is given, even with `abortWhenNoChainChannel`.
    if (height !== undefined && ![...this].some(filter)) return undefined;
    const taskId = this.taskId('queryBlock');
    const helpers = this.$startParallelTask(taskId, {
      channelFirewall: options.channelFilter,
      abortWhenNoChainChannel: options.abortWhenNoChainChannel,
      taskResponseCmd: ChannelCommand.QUERY_BLOCK_RETURN,
    });
    const aborter = this.aborterOf(options);
    // Releases the task as soon as the aborter fails. The `finally` block releases the same id
    // again, so a second release has to stay harmless.
    aborter?.onError(() => this.$releaseParallelTask(taskId));
    const timeOut = ({ address: peerId }: ChainChannel) =>
      new TimeOutException(ErrorCodeTable.QUERY_BLOCK_FROM_PEER_TIMEOUT, {
        query: JSON.stringify(query),
        peerId,
      });
    const requestOptions: RequestOptions = {
      ...this.requestOptions(aborter),
      timeoutException: ({ chainChannel }) => timeOut(chainChannel as ChainChannel),
    };
    try {
      const found = await askAround({
        helpers,
        filter,
        ask: (channel) => channel.queryBlock(query, requestOptions),
        take: ({ someBlock }, { maybeHeight }): { block?: BlockModel } | undefined => {
          // Returning an object ends the search, even an empty one. Returning undefined lets it go
          // on to the next peer.
          if (someBlock) return { block: someBlock.block };
          // If a peer with the whole chain lacks the block, no other peer is asked.
          return maybeHeight >= this.maybeHeight ? {} : undefined;
        },
        patience: Math.min(Math.max(this.size, 2), 5),
        isOver: () => !!aborter?.is_finished,
        onFailure: (failure) => log('%o', failure),
      });
      return found.block;
    } catch (error) {
      // An abort is passed on only if the caller asked for that and the aborter isn't finished.
      // Other failures look to the caller like a block that wasn't found.
      if (AbortException.is(error) && options.abortWhenNoChainChannel && !aborter?.is_finished) throw error;
      return undefined;
    } finally {
      aborter?.resolve();
      this.$releaseParallelTask(taskId);
    }
  }

  findBlock(query: BlockQuery, options?: RunOptions): Promise<BlockModel | undefined> {
    return this.queryBlock(query, options);
  }
}
