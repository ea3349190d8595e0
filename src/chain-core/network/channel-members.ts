/*
 * Lets a set of peers be used much like one peer: it combines their heights, abilities and events
 * and shares them among parallel tasks. Adding a peer subscribes to its events and, unless
 * disabled, to its closing, updates the group's height and consensus version, and tells the
 * existing tasks. Removal undoes this, except for the consensus version. Changes in the group go
 * through a private emitter, apart from the events passed on from members. Tasks are kept by id,
 * and the wrapping methods register their users to release a task after the last one.
 */
import { moduleExceptions } from '#chain-core/model/errors/refusals';
import type { ChannelCommand } from '#chain-core/model/peers/channel-command';
import { EventEmitter, type QueneEventEmitter } from '#toolkit/emitters';
import type { ChainChannel } from './chain-channel';
import { ChainChannelBase } from './chain-channel-base';
import type { ArgumentOf, Capabilities } from './commands';
import { ParallelTask, type Members, type ParallelTaskOptions } from './parallel-task';

const { log, info, warn } = moduleExceptions('CHANNEL', 'ChainChannelGroup');

export interface GroupOptions {
  /** Keeps peers in the group after their connection has ended. */
  readonly disableAutoRemove?: boolean;
}

interface GroupEvents {
  addChainChannel: [channel: ChainChannel];
  removeChainChannel: [channel: ChainChannel];
  /**
   * The version is given when a new block raised the height, not when a peer joined or left.
   */
  maybeHeightChanged: [height: number, version?: number];
  consensusVersionChanged: [version: number];
}

/** The methods of a task that its users need. */
export type TaskHelpers = Pick<
  ParallelTask,
  | 'hasFreeChainChannel'
  | 'getFreeChainChannel'
  | 'freeChainChannel'
  | 'busyChainChannel'
  | 'requestChainChannel'
>;

/** A named group of peers: its members, what they can do together, and the tasks that they share. */
export abstract class ChannelMembers extends ChainChannelBase implements Members {
  readonly chainChannelSet = new Set<ChainChannel>();
  /** In how many tasks each peer counts as busy. */
  readonly workCounts = new WeakMap<ChainChannel, number>();
  private readonly changes = new EventEmitter<GroupEvents>();
  private readonly closeListeners = new WeakMap<ChainChannel, () => void>();
  private readonly _parallelTasksMap = new Map<string, ParallelTask>();
  private _maybeHeight = 1;
  private _lastConsensusVersion = 1;

  constructor(
    channels: Iterable<ChainChannel>,
    readonly groupName: string,
    readonly options: GroupOptions,
  ) {
    super();
    for (const channel of channels) this.addChainChannel_(channel);
  }

  // Members

  addChainChannel(channel: ChainChannel, options = this.options): boolean {
    if (this.include(channel)) return false;
    this.addChainChannel_(channel, options);
    this.changes.emit('addChainChannel', channel);
    return true;
  }

  addChainChannels(channels: ChainChannel | (Iterable<ChainChannel> & { readonly size: number })) {
    // A collection is told from a single peer by its size. An array has none and would be taken
    // for one peer. Adding a set of 3 peers of which 1 is a member already gives ADD 2 and FAIL 1.
    const added = Array.from('size' in channels ? channels : [channels], (channel) =>
      this.addChainChannel(channel),
    );
    const ADD = added.filter(Boolean).length;
    return { ADD, FAIL: added.length - ADD };
  }

  /**
   * Neither tests for membership nor emits addChainChannel; the public method does both. A second
   * call for a member would overwrite its stored unsubscribe function.
   */
  addChainChannel_(channel: ChainChannel, { disableAutoRemove } = this.options): void {
    this.chainChannelSet.add(channel);
    if (!disableAutoRemove) {
      const unsubscribe = channel.onClose((reason) => {
        const isFailure = reason instanceof Error;
        const say = isFailure ? info : warn;
        say('channel auto removed in [%s], reason:', this.groupName, isFailure ? reason.message : reason);
        this.removeChainChannel(channel);
      });
      this.closeListeners.set(channel, unsubscribe);
    }
    channel.onEmit(this._eventFollower);
    if (channel.maybeHeight > this.maybeHeight) this._tryChangeMaybeHeight(channel.maybeHeight);
    // The maximum keeps the version from falling. Unlike the height, it isn't worked out anew when
    // a peer leaves.
    this._tryChangeConsensusVersion(Math.max(channel.lastConsensusVersion, this.lastConsensusVersion));
    for (const task of this._parallelTasksMap.values()) task.join(channel);
  }

  removeChainChannel(channel: ChainChannel): boolean {
    channel.offEmit(this._eventFollower);
    this.closeListeners.get(channel)?.();
    this.closeListeners.delete(channel);
    if (!this.chainChannelSet.delete(channel)) return false;
    this.workCounts.delete(channel);
    for (const task of this._parallelTasksMap.values()) task.leave(channel);
    // A peer below the group's height can't lower it by leaving. With heights 100 and 90, removing
    // the first gives 90, as it has already left the set. An empty group falls back to 1.
    if (channel.maybeHeight >= this.maybeHeight) {
      this._tryChangeMaybeHeight(Math.max(1, ...Array.from(this, ({ maybeHeight }) => maybeHeight)));
    }
    // Emitted last, so that listeners find the size, the tasks and the height already updated.
    this.changes.emit('removeChainChannel', channel);
    return true;
  }

  destroy(): void {
    for (const channel of [...this]) this.removeChainChannel(channel);
  }

  get size(): number {
    return this.chainChannelSet.size;
  }

  include(channel: ChainChannel): boolean {
    return this.chainChannelSet.has(channel);
  }

  forEach(callback: (channel: ChainChannel, index: number) => void): void {
    [...this].forEach(callback);
  }

  [Symbol.iterator](): IterableIterator<ChainChannel> {
    return this.chainChannelSet.values();
  }

  readonly onAddChainChannel = (listener: (channel: ChainChannel) => void): void =>
    this.changes.on('addChainChannel', listener);
  readonly offAddChainChannel = (listener: (channel: ChainChannel) => void): boolean =>
    this.changes.off('addChainChannel', listener);
  readonly onRemoveChainChannel = (listener: (channel: ChainChannel) => void): void =>
    this.changes.on('removeChainChannel', listener);
  readonly offRemoveChainChannel = (listener: (channel: ChainChannel) => void): boolean =>
    this.changes.off('removeChainChannel', listener);
  readonly onMaybeHeightChanged = (listener: (height: number, version?: number) => void): void =>
    this.changes.on('maybeHeightChanged', listener);
  readonly offMaybeHeightChanged = (listener: (height: number, version?: number) => void): boolean =>
    this.changes.off('maybeHeightChanged', listener);

  /**
   * Emits the events of all members for the group, too. A listener of the group that fails must not affect the peer.
   */
  private readonly _eventFollower = ({ eventname, args }: { eventname: string; args: unknown }): void => {
    // The height is updated before the event is passed on, so the group's listeners read the new
    // value. A block at or below the known height doesn't change it.
    if (eventname === 'onNewBlock') {
      const { height, version } = args as ArgumentOf<'NEW_BLOCK'>;
      if (height > this.maybeHeight) this._tryChangeMaybeHeight(height, version);
    }
    // The async wrapper turns an exception thrown directly into a rejection, which is logged. The
    // peer gets no promise back, so it doesn't wait for the group's listeners.
    const pass = async () => (this as QueneEventEmitter).emit(eventname, args);
    pass().catch((error: unknown) => log('listener of [%s] failed: %o', this.groupName, error));
  };

  // Reports of the members

  get maybeHeight(): number {
    return this._maybeHeight;
  }

  get lastConsensusVersion(): number {
    return this._lastConsensusVersion;
  }

  private _tryChangeMaybeHeight(height: number, version?: number): void {
    // A lower height is accepted, too, because removeChainChannel needs that. The other callers
    // test for a rise themselves.
    if (height === this._maybeHeight) return;
    this._maybeHeight = height;
    this.changes.emit('maybeHeightChanged', height, version);
  }

  private _tryChangeConsensusVersion(version: number): void {
    if (version === this._lastConsensusVersion) return;
    this._lastConsensusVersion = version;
    this.changes.emit('consensusVersionChanged', version);
  }

  // Abilities that at least one member has

  private some(capability: keyof Capabilities): boolean {
    return [...this].some((channel) => channel[capability]);
  }

  private most(limit: 'limitQueryTransactions' | 'limitIndexTransactions' | 'limitDownloadTransactions') {
    return Math.max(0, ...Array.from(this, (channel) => channel[limit]));
  }

  get canQueryTransactions(): boolean {
    return this.some('canQueryTransactions');
  }
  get canIndexTransaction(): boolean {
    return this.some('canIndexTransactions');
  }
  get canDownloadTransaction(): boolean {
    return this.some('canDownloadTransactions');
  }
  get canQueryBlock(): boolean {
    return this.some('canQueryBlock');
  }
  get canBroadcastTransaction(): boolean {
    return this.some('canBroadcastTransaction');
  }
  get canBroadcastBlock(): boolean {
    return this.some('canBroadcastBlock');
  }
  get canQueryTindex(): boolean {
    return this.some('canQueryTindex');
  }
  get canGetTransactionInBlock(): boolean {
    return this.some('canGetTransactionInBlock');
  }
  get limitQueryTransactions(): number {
    return this.most('limitQueryTransactions');
  }
  get limitIndexTransactions(): number {
    return this.most('limitIndexTransactions');
  }
  get limitDownloadTransactions(): number {
    return this.most('limitDownloadTransactions');
  }
  get blobSupportAlgorithms(): readonly string[] {
    return [...new Set([...this].flatMap(({ blobSupportAlgorithms }) => blobSupportAlgorithms))];
  }

  getApiMaybeQueueTime(answer: ChannelCommand): number {
    // The estimate of the quickest peer counts: 650 and 120 give 120. For an empty group the
    // result is Infinity.
    return Math.min(...Array.from(this, (channel) => channel.getApiMaybeQueueTime(answer)));
  }

  // Tasks that the members share

  $requestParallelTask(taskId: string, options: ParallelTaskOptions = {}): ParallelTask {
    // The options matter when the task is created. A later call with the same id gets the existing
    // task, and its options are ignored.
    let task = this._parallelTasksMap.get(taskId);
    if (!task) this._parallelTasksMap.set(taskId, (task = new ParallelTask(taskId, this, options)));
    return task;
  }

  /**
   * Registers no user, so the caller has to release the task by its id. A wrapped user of the same
   * id also releases it if no other user is left.
   */
  $startParallelTask(taskId: string, options?: ParallelTaskOptions): TaskHelpers {
    return this.$requestParallelTask(taskId, options);
  }

  $releaseParallelTask(taskId: string): boolean {
    const task = this._parallelTasksMap.get(taskId);
    this._parallelTasksMap.delete(taskId);
    task?.destroy();
    return !!task;
  }

  /** Gives a task to `use`. The task ends when its last user has finished. */
  async wrapParallelTask<T>(
    use: (helpers: TaskHelpers) => T | Promise<T>,
    taskId?: string,
    options?: ParallelTaskOptions,
  ): Promise<T> {
    // Awaiting inside the try keeps the task until the asynchronous work is over, and the finally
    // ends it after a failure, too.
    const run = async (helpers: TaskHelpers, done: () => void) => {
      try {
        return await use(helpers);
      } finally {
        done();
      }
    };
    return this.wrapCbParallelTask(run, taskId, options);
  }

  /** Like `wrapParallelTask`, but `use` must call `done` itself when it has finished. */
  wrapCbParallelTask<T>(
    use: (helpers: TaskHelpers, done: () => void) => T,
    taskId = 'unknowParallelTask',
    options?: ParallelTaskOptions,
  ): T {
    // Calls without an id share the default one and therefore the same task.
    const task = this.$requestParallelTask(taskId, options);
    const user = {};
    task.refs.add(user);
    const done = () => {
      // With two users, the first done leaves one and keeps the task; the second releases it. A
      // repeated done finds its user gone and does nothing.
      if (task.refs.delete(user) && !task.refs.size) this.$releaseParallelTask(taskId);
    };
    try {
      return use(task, done);
    } catch (error) {
      // Reached when use throws directly. Without this the user would stay registered and keep the
      // task from being released.
      done();
      throw error;
    }
  }

  async *wrapAgParallelTask<T, R>(
    use: (helpers: TaskHelpers) => AsyncGenerator<T, R>,
    taskId?: string,
    options?: ParallelTaskOptions,
  ): AsyncGenerator<T, R> {
    // A generator's body starts with the first call of next, so a generator that is never read
    // takes no task.
    const [items, done] = this.wrapCbParallelTask(
      (helpers, done) => [use(helpers), done] as const,
      taskId,
      options,
    );
    try {
      // A consumer that leaves its for await loop early triggers the finally as well. One that
      // just stops calling next keeps the task.
      return yield* items;
    } finally {
      done();
    }
  }
}
