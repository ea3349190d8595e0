import { ErrorCodeTable } from '#chain-core/model/errors/error-codes';
import { moduleExceptions } from '#chain-core/model/errors/refusals';
import type { ChannelCommand } from '#chain-core/model/peers/channel-command';
import { PromiseOut, cancelSleep, sleep } from '#toolkit/deferred';
import type { ChainChannel } from './chain-channel';

const { AbortException } = moduleExceptions('CHANNEL', 'ParallelTask');

export type ChannelFilter = (channel: ChainChannel) => boolean;

export interface ParallelTaskOptions {
  /** Selects the peers that the task may use. By default, it uses all. */
  readonly channelFirewall?: ChannelFilter;
  /** If true, requests fail while the group is empty. By default, they wait for a peer to join. */
  readonly abortWhenNoChainChannel?: boolean;
  /** The code of the expected answers. With it, the task also considers how long such requests wait for each peer. */
  readonly taskResponseCmd?: ChannelCommand;
}

export interface ChannelRequest {
  /**
   * If false, the peer still counts as busy for a while after the request, so that the next request prefers another
   * peer.
   */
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

/** The peers, and the number of tasks in which each of them counts as busy. */
export interface Members extends Iterable<ChainChannel> {
  readonly size: number;
  readonly workCounts: WeakMap<ChainChannel, number>;
}

const anyone: ChannelFilter = () => true;

/** Assigns the peers of a group to the requests of one task. Begins with the peers that are least busy. */
export class ParallelTask {
  readonly refs = new Set<unknown>();
  private readonly free: Set<ChainChannel>;
  /** The busy peers. The symbol stands for the latest request that got the peer: earlier ones don't free it. */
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

  /**
   * Finds a free peer, or waits for one. The caller must then call `busyChainChannel`: otherwise, the task loses a peer
   * that had to be waited for.
   */
  readonly getFreeChainChannel = async ({ filter = anyone }: ChannelRequest = {}): Promise<ChainChannel> =>
    this.findFree(filter) ?? this.wait(filter);

  /** Lets the caller use a free peer, which counts as busy meanwhile, unless `freeByForce` shares it. */
  readonly requestChainChannel = async <T>(
    { autoFreeChainChannel = true, filter = anyone }: ChannelRequest,
    use: (granted: GrantedChannel) => T | Promise<T>,
  ): Promise<T> => {
    // Don't `await` if a peer is free: two requests at the same moment would get the same one.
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
    if (this.options.abortWhenNoChainChannel && this.members.size === 0) throw this.abortException();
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

  /** Gives a peer of this task to the first waiting request whose filter accepts it. Without one, the peer is free. */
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

  /** Shares some busy peers after 1 to 5 seconds, because they may be slow. The more requests wait, the sooner. */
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
    // Some busy peers may never answer, but nobody knows which. So a random number of them can get new work.
    const from = Math.floor(this.busy.size * Math.random());
    for (const channel of [...this.busy.keys()].slice(from)) this.freeChainChannel(channel);
  }

  // Called by the group when its members change or the task ends

  join(channel: ChainChannel): void {
    this.offer(channel);
  }

  leave(channel: ChainChannel): void {
    this.free.delete(channel);
    this.busy.delete(channel);
    if (this.options.abortWhenNoChainChannel && this.members.size === 0) this.rejectWaiters();
    this.armTimer();
  }

  destroy(): void {
    for (const channel of this.busy.keys()) this.count(channel, -1);
    this.free.clear();
    this.busy.clear();
    this.timers.forEach(cancelSleep);
    this.timers.clear();
    this.rejectWaiters();
  }

  private rejectWaiters(): void {
    for (const { channel } of this.waiters) channel.reject(this.abortException());
    this.waiters.clear();
  }

  private abortException(): Error {
    return new AbortException(ErrorCodeTable.TASK_ABORT, { task_id: this.taskId });
  }
}
