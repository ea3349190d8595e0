import { ErrorCodeTable } from '#chain-core/model/errors/error-codes';
import { moduleExceptions } from '#chain-core/model/errors/refusals';
import type { ChannelCommand } from '#chain-core/model/peers/channel-command';
import { PromiseOut, cancelSleep, sleep } from '#toolkit/deferred';
import type { ChainChannel } from './chain-channel';

const { AbortException } = moduleExceptions('CHANNEL', 'ParallelTask');

export type ChannelFilter = (channel: ChainChannel) => boolean;

export interface ParallelTaskOptions {
  /** The peers that the task may use; otherwise all. */
  readonly channelFirewall?: ChannelFilter;
  /** Fails when the group is empty. Otherwise the task waits for somebody to come. */
  readonly abortWhenNoChainChannel?: boolean;
  /** The answer that is waited for: peers with a queue for it come later. */
  readonly taskResponseCmd?: ChannelCommand;
}

export interface ChannelRequest {
  /** Otherwise the peer counts as busy until the task ends, so that the next request goes to another. */
  readonly autoFreeChainChannel?: boolean;
  readonly filter?: ChannelFilter;
}

export interface GrantedChannel {
  readonly chainChannel: ChainChannel;
  autoFreeChainChannel: boolean;
}

interface Waiter {
  readonly filter: ChannelFilter;
  readonly channel: PromiseOut<ChainChannel>;
}

/** Which peers there are, and how much each of them has to do for all tasks together. */
export interface Members extends Iterable<ChainChannel> {
  readonly size: number;
  readonly workCounts: WeakMap<ChainChannel, number>;
}

const anyone: ChannelFilter = () => true;

/** Gives the peers of a group to the requests of one piece of work, those with the least to do first. */
export class ParallelTask {
  readonly refs = new Set<unknown>();
  private readonly free: Set<ChainChannel>;
  /** Each with the grant that made it busy. */
  private readonly busy = new Map<ChainChannel, symbol>();
  private readonly waiters = new Set<Waiter>();
  private readonly timers = new Set<Promise<unknown>>();
  private readonly accepts: ChannelFilter;

  constructor(
    private readonly taskId: string,
    private readonly members: Members,
    private readonly options: ParallelTaskOptions,
  ) {
    this.accepts = options.channelFirewall ?? anyone;
    const loads = Array.from(members)
      .filter(this.accepts)
      .map((channel) => ({ channel, load: this.loadOf(channel) }));
    this.free = new Set(loads.sort((a, b) => a.load - b.load).map(({ channel }) => channel));
  }

  private loadOf(channel: ChainChannel): number {
    const { taskResponseCmd } = this.options;
    const queue = taskResponseCmd ? channel.getApiMaybeQueueTime(taskResponseCmd) : 0;
    return channel.delay * (this.members.workCounts.get(channel) ?? 0) + queue;
  }

  readonly hasFreeChainChannel = (): boolean => this.free.size > 0;

  /** It stays free until somebody marks it as busy. */
  readonly getFreeChainChannel = async ({ filter = anyone }: ChannelRequest = {}): Promise<ChainChannel> =>
    this.findFree(filter) ?? this.wait(filter);

  /** Has the peer work for the caller, and counts it as busy meanwhile. */
  readonly requestChainChannel = async <T>(
    { autoFreeChainChannel = true, filter = anyone }: ChannelRequest,
    use: (granted: GrantedChannel) => T | Promise<T>,
  ): Promise<T> => {
    // In one step: two requests of the same moment must not be given the same peer.
    const chainChannel = this.findFree(filter) ?? (await this.wait(filter));
    const grant = this.grant(chainChannel);
    const granted = { chainChannel, autoFreeChainChannel };
    try {
      return await use(granted);
    } finally {
      if (granted.autoFreeChainChannel && this.busy.get(chainChannel) === grant) {
        this.freeChainChannel(chainChannel);
      }
    }
  };

  readonly busyChainChannel = (channel: ChainChannel): boolean => {
    if (this.busy.has(channel)) return false;
    this.grant(channel);
    return true;
  };

  readonly freeChainChannel = (channel: ChainChannel): boolean => {
    if (!this.busy.delete(channel)) return false;
    this.count(channel, -1);
    this.offer(channel);
    return true;
  };

  private findFree(filter: ChannelFilter): ChainChannel | undefined {
    if (this.options.abortWhenNoChainChannel && this.members.size === 0) throw this.abortion();
    for (const channel of this.free) if (filter(channel)) return channel;
    return undefined;
  }

  private wait(filter: ChannelFilter): Promise<ChainChannel> {
    const waiter = { filter, channel: new PromiseOut<ChainChannel>() };
    this.waiters.add(waiter);
    this.armTimer();
    return waiter.channel.promise;
  }

  private grant(channel: ChainChannel): symbol {
    const grant = Symbol();
    if (!this.busy.has(channel)) this.count(channel, 1);
    this.free.delete(channel);
    this.busy.set(channel, grant);
    this.armTimer();
    return grant;
  }

  private count(channel: ChainChannel, change: number): void {
    const { workCounts } = this.members;
    workCounts.set(channel, (workCounts.get(channel) ?? 0) + change);
  }

  /** The first who waits for such a peer gets it. */
  private offer(channel: ChainChannel): boolean {
    if (!this.accepts(channel)) return false;
    for (const waiter of this.waiters) {
      if (!waiter.filter(channel)) continue;
      this.waiters.delete(waiter);
      this.free.delete(channel);
      waiter.channel.resolve(channel);
      return true;
    }
    this.free.add(channel);
    return false;
  }

  /** A peer that takes long must not hold up the others: the more wait, the sooner a busy one is shared. */
  private armTimer(): void {
    if (this.busy.size <= this.timers.size) return;
    const wait = 5000 - 4000 * Math.min(this.waiters.size / this.busy.size, 1);
    const timer = sleep(wait, () => {
      this.timers.delete(timer);
      this.freeByForce();
    });
    this.timers.add(timer);
  }

  private freeByForce(): void {
    for (const channel of this.free) if (this.offer(channel)) return;
    // Which of them will never answer is unknown. Chance gives each its turn, and seldom new work to all at once.
    const from = Math.floor(this.busy.size * Math.random());
    for (const channel of [...this.busy.keys()].slice(from)) this.freeChainChannel(channel);
  }

  // The group tells of changes

  join(channel: ChainChannel): void {
    this.offer(channel);
  }

  leave(channel: ChainChannel): void {
    this.free.delete(channel);
    this.busy.delete(channel);
    if (this.options.abortWhenNoChainChannel && this.members.size === 0) this.sendAway();
    this.armTimer();
  }

  destroy(): void {
    for (const channel of this.busy.keys()) this.count(channel, -1);
    this.free.clear();
    this.busy.clear();
    this.timers.forEach(cancelSleep);
    this.timers.clear();
    this.sendAway();
  }

  private sendAway(): void {
    for (const { channel } of this.waiters) channel.reject(this.abortion());
    this.waiters.clear();
  }

  private abortion(): Error {
    return new AbortException(ErrorCodeTable.TASK_ABORT, { task_id: this.taskId });
  }
}
