import { sdkLoggers } from './console-log';
import { sleep } from './deferred';

export interface PlatformClock {
  readonly performance: { readonly timeOrigin: number; now(): number };
}

/** The milliseconds by which `changeNowByDiff` shifts `Date.now` of the whole process. */
let wallClockShift = 0;
/** The real `Date.now`, while it is shifted. */
let unshiftedNow: (() => number) | undefined;

/**
 * The clock of a chain. It follows if the system clock is put forward, but not if that is put back. It can run faster
 * than real time, timers included.
 */
export class BaseTimeHelper {
  readonly TIME_SPEED: number;
  readonly SYSTEM_START_TIME: number;
  time_offset_ms = 0;

  constructor(
    private readonly platformHelper: PlatformClock = globalThis,
    speed?: number,
  ) {
    this.TIME_SPEED = typeof speed === 'number' && speed > 0 ? speed : 1;
    this.SYSTEM_START_TIME = platformHelper.performance.timeOrigin;
    sdkLoggers.create('toolkit:clock').print('TIME SPPED × %d.', this.TIME_SPEED);
  }

  get BLOCKCHAIN_SYSTEM_START_TIME(): number {
    return this.SYSTEM_START_TIME + this.time_offset_ms;
  }

  /** Milliseconds since 1970, with a fraction unless `whole`. */
  now(whole = false): number {
    const { performance } = this.platformHelper;
    const drift = Date.now() - (this.BLOCKCHAIN_SYSTEM_START_TIME + performance.now());
    if (drift > 1) this.time_offset_ms += drift;
    const now = this.SYSTEM_START_TIME + (performance.now() + this.time_offset_ms) * this.TIME_SPEED;
    return whole ? Math.trunc(now) : now;
  }

  setTimeout(callback: () => void, ms: number) {
    return setTimeout(callback, ms / this.TIME_SPEED);
  }

  setInterval(callback: () => void, ms: number) {
    return setInterval(callback, ms / this.TIME_SPEED);
  }

  clearTimeout(timer: ReturnType<typeof setTimeout> | undefined): void {
    clearTimeout(timer);
  }

  clearInterval(timer: ReturnType<typeof setInterval> | undefined): void {
    clearInterval(timer);
  }

  sleep<T = void>(ms: number, callback?: () => T | PromiseLike<T>): Promise<T> {
    return sleep(ms / this.TIME_SPEED, callback);
  }

  /** Shifts `Date.now` of the whole process, and this clock, by `diff` milliseconds of real time; 0 restores both. */
  changeNowByDiff(diff: number): void {
    this.time_offset_ms += diff - wallClockShift;
    wallClockShift = diff;
    if (diff !== 0 && !unshiftedNow) {
      const now = (unshiftedNow = Date.now);
      Date.now = () => now() + wallClockShift;
    } else if (diff === 0 && unshiftedNow) {
      Date.now = unshiftedNow;
      unshiftedNow = undefined;
    }
  }

  changeNowByTime(time: number): void {
    this.changeNowByDiff(time - (Date.now() - wallClockShift));
  }

  /** By default "2024-03-05 07:08:09", in the device's time zone. */
  formatDate(date: Date, pattern = 'yyyy-MM-dd hh:mm:ss'): string {
    const year = String(date.getFullYear()).padStart(4, '0');
    let text = pattern.replace(/y+/, (run) => year.slice(-run.length));
    for (const [token, read] of DATE_TOKENS) {
      text = text.replace(token, (run) => (run.length > 1 ? `0${read(date)}`.slice(-2) : String(read(date))));
    }
    return text;
  }

  formatDateTime(time = this.now()): string {
    return this.formatDate(new Date(time));
  }

  formatYMDHMS(
    year: number,
    ...others: [month: number, day: number, hour: number, minute: number, second: number]
  ) {
    const [month, day, hour, minute, second] = others.map((value) => String(value).padStart(2, '0'));
    return `${String(year).padStart(4, '0')}-${month}-${day} ${hour}:${minute}:${second}`;
  }
}

/**
 * `formatDate` replaces the first run of each of these letters; of E, W and S, only the first letter. A run of two
 * letters or more gives two digits.
 */
const DATE_TOKENS: readonly [RegExp, (date: Date) => number | string][] = [
  [/M+/, (date) => date.getMonth() + 1],
  [/d+/, (date) => date.getDate()],
  [/h+/, (date) => date.getHours()],
  [/m+/, (date) => date.getMinutes()],
  [/s+/, (date) => date.getSeconds()],
  [/q+/, (date) => Math.floor(date.getMonth() / 3) + 1],
  [/E/, (date) => '冬春夏秋'[Math.floor(((date.getMonth() + 1) % 12) / 3)]],
  [/W/, (date) => '日一二三四五六'[date.getDay()]],
  [/S/, (date) => date.getMilliseconds()],
];
