import type { ChannelCommand } from '#chain-core/model/peers/channel-command';
import { PromiseOut, sleep } from '#toolkit/deferred';
import type { Exception } from '#toolkit/exceptions';

export interface PostTask {
  readonly cmd: ChannelCommand;
  /** Sends the message. */
  readonly post: () => unknown;
  /** The answer, if the caller waits for one. */
  readonly request?: PromiseOut<Uint8Array>;
}

interface QueuedTask extends PostTask {
  readonly posted: PromiseOut;
}

/** Sends requests of one kind one after another, and respects the peer's limit. */
export class PostQueue {
  readonly taskList: QueuedTask[] = [];
  private running = false;

  /** @param waitFor returns the milliseconds until the peer's limit ends. */
  constructor(
    private readonly waitFor: () => number,
    private readonly whenEmpty: () => void,
  ) {}

  add(task: PostTask): Promise<void> {
    const posted = new PromiseOut();
    this.taskList.push({ ...task, posted });
    void this.run();
    return posted.promise;
  }

  private async run(): Promise<void> {
    if (this.running) return;
    this.running = true;
    for (let task = this.taskList.shift(); task; task = this.taskList.shift()) {
      for (let wait = this.waitFor(); wait > 0; wait = this.waitFor()) await sleep(wait);
      if (task.request?.is_finished) {
        // The request has ended before it was sent. This doesn't mean that the peer is silent.
        task.posted.resolve();
        continue;
      }
      try {
        await task.post();
        task.posted.resolve();
      } catch (error) {
        task.posted.reject(error);
        continue;
      }
      const failure = await task.request?.promise.then(
        () => undefined,
        (error: unknown) => error,
      );
      if (!isTimeOut(failure)) continue;
      // The peer is silent: all queued requests fail now, and not one by one after a time-out each.
      for (const { posted } of this.taskList.splice(0)) posted.reject(failure);
    }
    this.running = false;
    this.whenEmpty();
  }
}

function isTimeOut(failure: unknown): boolean {
  return (failure as Partial<Exception> | undefined)?.type === 'TimeOutException';
}
