import type { ChannelCommand } from '#chain-core/model/peers/channel-command';
import { EasyMap } from '#toolkit/collections';

/** When a peer may ask for the same again, in milliseconds after the answer. */
export interface ResponseLimitConfig {
  readonly lockTimespan: number;
  /** Whoever asks earlier than this before the lock ends is refused, later ones hear that the node is busy. */
  readonly refuseTimespan: number;
}

export interface RequestLimitInfo {
  /** When the last answer with a limit came or went. */
  preResponseTime: number;
  preRefuseTime: number;
  preResponseLimitConfig: ResponseLimitConfig;
}

export enum RequestLimitStrategy {
  Serve,
  Busy,
  Refuse,
}

/** A peer must not put off this node's requests for days by announcing an endless lock. */
const LONGEST_LOCK = 30_000;

/** What one peer and this node have announced to each other: under an answer's code what the node said, under a request's
 * code what the peer said. */
export class RequestLimits extends EasyMap<ChannelCommand, RequestLimitInfo> {
  constructor(private readonly now: () => number) {
    super(() => ({
      preResponseTime: 0,
      preRefuseTime: 0,
      preResponseLimitConfig: { lockTimespan: 0, refuseTimespan: Infinity },
    }));
  }

  // What this node has announced

  announce(answer: ChannelCommand, config: ResponseLimitConfig): void {
    Object.assign(this.forceGet(answer), { preResponseTime: this.now(), preResponseLimitConfig: config });
  }

  /** Nothing, once it has run out. */
  announced(answer: ChannelCommand): RequestLimitInfo | undefined {
    return this.lockLeft(answer) >= 0 ? this.get(answer) : undefined;
  }

  judge(answer: ChannelCommand): RequestLimitStrategy {
    const left = this.lockLeft(answer);
    if (!(left > 0)) return RequestLimitStrategy.Serve;
    const { refuseTimespan } = this.get(answer)!.preResponseLimitConfig;
    return left > refuseTimespan ? RequestLimitStrategy.Refuse : RequestLimitStrategy.Busy;
  }

  // What the peer has announced

  /** An answer that announces nothing ends the limit. */
  hear(request: ChannelCommand, { lockTimespan, refuseTimespan }: ResponseLimitConfig): void {
    if (!lockTimespan && !refuseTimespan) {
      this.delete(request);
      return;
    }
    const config = { lockTimespan: Math.min(lockTimespan, LONGEST_LOCK), refuseTimespan };
    this.announce(request, config);
  }

  /** How long the lock still holds; below 0 when it no longer does. */
  lockLeft(code: ChannelCommand): number {
    const limit = this.get(code);
    if (!limit) return -Infinity;
    return limit.preResponseTime + limit.preResponseLimitConfig.lockTimespan - this.now();
  }
}
