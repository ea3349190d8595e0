import { BaseTimeHelper } from '#toolkit/clock';
import { Injectable } from '#toolkit/module-store';
import type { ChainConfig } from './chain-config';

/** Chain time: whole seconds since the chain began. It is divided into slots; one block can be made in each slot. */
@Injectable('timeHelper', { dependencies: ['config', { key: 'TIME_SPEED', optional: true }] })
export class TimeHelper extends BaseTimeHelper {
  constructor(
    private readonly config: Pick<ChainConfig, 'beginEpochTime' | 'forgeInterval'>,
    speed?: number,
  ) {
    super(undefined, speed);
  }

  get beginEpochTime(): Date {
    return new Date(this.config.beginEpochTime);
  }

  getTimestamp(time = this.now()): number {
    return Math.floor((time - this.config.beginEpochTime) / 1000);
  }

  getTimeByTimestamp(timestamp: number): number {
    return timestamp * 1000 + this.config.beginEpochTime;
  }

  getSlotNumberByTimestamp(timestamp = this.getTimestamp()): number {
    return Math.floor(timestamp / this.config.forgeInterval);
  }

  getNextSlotNumberByTimestamp(timestamp = this.getTimestamp()): number {
    return this.getSlotNumberByTimestamp(timestamp) + 1;
  }

  /** The first second of the slot. */
  getTimestampBySlotNumber(slot: number): number {
    return slot * this.config.forgeInterval;
  }

  formatTimestamp(timestamp = this.getTimestamp()): string {
    return this.formatDateTime(this.getTimeByTimestamp(timestamp));
  }
}
