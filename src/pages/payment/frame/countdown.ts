import { DestroyRef, inject, signal } from '@angular/core';

/** Counts down to a time, as long as the page exists. It reads the clock, because timers stop while a phone sleeps. */
export class Countdown {
  /** Milliseconds left; 0 when the time has come; undefined if there is nothing to wait for. */
  readonly left = signal<number | undefined>(undefined);
  private timer?: ReturnType<typeof setTimeout>;
  private isOver = false;

  constructor() {
    inject(DestroyRef).onDestroy(() => {
      this.isOver = true;
      clearTimeout(this.timer);
    });
  }

  /** @param delay returns how many milliseconds `onEnd` waits once the countdown has reached 0 */
  start(end: number | undefined, onEnd: () => void, delay: () => number): void {
    clearTimeout(this.timer);
    if (this.isOver || end === undefined) return this.left.set(undefined);
    const left = Math.max(0, end - Date.now());
    this.left.set(left);
    this.timer =
      left > 0
        ? setTimeout(() => this.start(end, onEnd, delay), left % 1000 || 1000)
        : setTimeout(onEnd, delay());
  }
}
