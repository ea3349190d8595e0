import { computed, inject, Injectable, signal } from '@angular/core';
import { LoggerService } from '#shell/framework/logger';
import { singleFlight } from '#shell/framework/pacing';
import { RechargeService, type MintRuleConfig } from '../client/order-services';
import { Countdown } from '../frame/countdown';
import { buildMintFactorList, getTime } from './mint-tiers';

/** If the operator is late with the next tier, it is asked again after this time. */
const ASK_AGAIN_MS = 60_000;

/** The tiers of the mint promotion for one page, with the countdown to the next one. */
@Injectable()
export class MintPromotion {
  private readonly recharges = inject(RechargeService);
  private readonly console = inject(LoggerService).createLoggerForService(this, 'MintPromotion');
  private readonly config = signal<MintRuleConfig | undefined>(undefined);
  private readonly countdown = new Countdown();
  /** When a countdown last made the page ask the operator, in `performance.now()` time. */
  private askedAt = -Infinity;

  /** Whether loading has failed, and nothing is loaded yet. */
  readonly isUnanswered = signal(false);
  readonly currentDepositId = signal(0);
  /** Undefined until the operator has answered. */
  readonly factorList = computed(() => {
    const config = this.config();
    return config && buildMintFactorList(config);
  });
  /** When the first tier began. */
  readonly start = computed(() => this.factorList()?.[0]?.startTime);
  readonly isBeMinted = computed(() => this.currentDepositId() === this.factorList()?.length);
  readonly currentCountdownTime = computed(() => {
    const left = this.countdown.left();
    return left === undefined ? '' : getTime(left);
  });

  readonly load = singleFlight(async (): Promise<void> => {
    try {
      const [config, { depositId }] = await Promise.all([
        this.recharges.getMintRuleConfig(),
        this.recharges.getMintCurrentRuleConfig(),
      ]);
      this.config.set(config);
      this.currentDepositId.set(depositId);
      this.isUnanswered.set(false);
    } catch (error) {
      this.console.warn(error);
      this.isUnanswered.set(!this.config());
    }
    this.countDown();
  });

  private countDown(): void {
    // Search all tiers, because the screen may not show the next one.
    const next = this.factorList()?.find(({ depositId }) => depositId === this.currentDepositId() + 1);
    const askAgain = () => {
      this.askedAt = performance.now();
      void this.load();
    };
    const wait = () => Math.max(0, this.askedAt + ASK_AGAIN_MS - performance.now());
    this.countdown.start(next?.startTime, askAgain, wait);
  }
}
