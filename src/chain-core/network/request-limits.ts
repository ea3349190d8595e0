import type { ChannelCommand } from '#chain-core/model/peers/channel-command';
import { EasyMap } from '#toolkit/collections';

/** When a peer may send another request of the same kind, in milliseconds after the answer. */
export interface ResponseLimitConfig {
  readonly lockTimespan: number;
  /**
   * The node refuses requests while more than this many milliseconds of the lock are left. Then, until the lock ends,
   * it answers "busy", or serves requests whose row in `commands` has no `binaryEvent`. The host can decide otherwise.
   */
  readonly refuseTimespan: number;
}

export interface RequestLimitInfo {
  /** When the last answer with a limit was received or sent. */
  preResponseTime: number;
  preRefuseTime: number;
  preResponseLimitConfig: ResponseLimitConfig;
}

export enum RequestLimitStrategy {
  Serve,
  Busy,
  Refuse,
}

/**
 * The longest time for which this node obeys a peer's lock, in milliseconds. Without this limit, a single answer could
 * stop requests of its kind to the peer for weeks.
 */
const LONGEST_LOCK = 30_000;

/**
 * The limits that one peer and this node have announced to each other. Those of this node are under the codes of
 * answers, those of the peer under the codes of requests.
 */
export class RequestLimits extends EasyMap<ChannelCommand, RequestLimitInfo> {
  constructor(private readonly now: () => number) {
    super(() => ({
      preResponseTime: 0,
      preRefuseTime: 0,
      preResponseLimitConfig: { lockTimespan: 0, refuseTimespan: Infinity },
    }));
  }

  // Limits that this node has announced

  announce(answer: ChannelCommand, config: ResponseLimitConfig): void {
    Object.assign(this.forceGet(answer), { preResponseTime: this.now(), preResponseLimitConfig: config });
  }

  /** Undefined once the lock has expired. */
  announced(answer: ChannelCommand): RequestLimitInfo | undefined {
    return this.lockLeft(answer) >= 0 ? this.get(answer) : undefined;
  }

  judge(answer: ChannelCommand): RequestLimitStrategy {
    const left = this.lockLeft(answer);
    if (!(left > 0)) return RequestLimitStrategy.Serve;
    const { refuseTimespan } = this.get(answer)!.preResponseLimitConfig;
    return left > refuseTimespan ? RequestLimitStrategy.Refuse : RequestLimitStrategy.Busy;
  }

  // Limits that the peer has announced

  /** Notes the limit in a peer's answer. An answer without one ends the limit. */
  hear(request: ChannelCommand, { lockTimespan, refuseTimespan }: ResponseLimitConfig): void {
    if (!lockTimespan && !refuseTimespan) {
      this.delete(request);
      return;
    }
    const config = { lockTimespan: Math.min(lockTimespan, LONGEST_LOCK), refuseTimespan };
    this.announce(request, config);
  }

  /** Milliseconds until the lock ends. 0 or less if it has ended or there is none. */
  lockLeft(code: ChannelCommand): number {
    const limit = this.get(code);
    if (!limit) return -Infinity;
    return limit.preResponseTime + limit.preResponseLimitConfig.lockTimespan - this.now();
  }
}
