interface Timer {
  readonly time: number;
  readonly order: number;
  readonly callback: () => void;
}

type Replaced = [owner: object, name: string, was: PropertyDescriptor | undefined];

const nextTurn = setImmediate;

/**
 * A clock that jumps from one timer to the next, so that nothing in this process waits for real time. It also replaces
 * the random numbers, so that a run with the same seed repeats exactly.
 */
export class VirtualTime {
  private readonly waiting = new TimerHeap();
  private readonly replaced: Replaced[];
  private orders = 0;

  constructor(
    private now: number,
    random: () => number,
  ) {
    const start = now;
    this.replaced = [
      replace(globalThis, 'setTimeout', (callback: () => void, ms = 0) => this.set(callback, ms)),
      replace(globalThis, 'clearTimeout', (timer?: Timer) => timer && this.waiting.cancelled.add(timer)),
      replace(Date, 'now', () => this.now),
      replace(performance, 'now', () => this.now - start),
      replace(performance, 'timeOrigin', start),
      replace(Math, 'random', random),
    ];
  }

  get time(): number {
    return this.now;
  }

  end(): void {
    for (const [owner, name, was] of this.replaced) {
      if (was) Object.defineProperty(owner, name, was);
      else Reflect.deleteProperty(owner, name);
    }
  }

  private set(callback: () => void, ms: number): Timer {
    const timer = { time: this.now + Math.max(1, ms), order: this.orders++, callback };
    this.waiting.add(timer);
    return timer;
  }

  /** Runs all timers that are due up to this time. */
  async runUntil(time: number): Promise<void> {
    await settled();
    for (let next = this.waiting.take(time); next; next = this.waiting.take(time)) {
      this.now = next.time;
      next.callback();
      await settled();
    }
    this.now = time;
  }
}

/** Lets the work run that is ready. What waits for another thread, or for several turns, may end later. */
function settled(): Promise<void> {
  return new Promise((resolve) => nextTurn(resolve));
}

function replace(owner: object, name: string, value: unknown): Replaced {
  const was = Object.getOwnPropertyDescriptor(owner, name);
  Object.defineProperty(owner, name, { value, configurable: true, writable: true });
  return [owner, name, was];
}

/** Timers by their time. `take` returns the earliest first, and equal ones in the order in which they were set. */
class TimerHeap {
  readonly cancelled = new WeakSet<Timer>();
  private readonly timers: Timer[] = [];

  add(timer: Timer): void {
    const { timers } = this;
    let at = timers.push(timer) - 1;
    for (let above = (at - 1) >> 1; at > 0 && isBefore(timer, timers[above]); above = (at - 1) >> 1) {
      timers[at] = timers[above];
      at = above;
    }
    timers[at] = timer;
  }

  take(until: number): Timer | undefined {
    while (this.timers.length && this.timers[0].time <= until) {
      const first = this.pop();
      if (!this.cancelled.has(first)) return first;
    }
    return undefined;
  }

  private pop(): Timer {
    const { timers } = this;
    const first = timers[0];
    const last = timers.pop()!;
    if (!timers.length) return first;
    let at = 0;
    for (;;) {
      let below = 2 * at + 1;
      if (below + 1 < timers.length && isBefore(timers[below + 1], timers[below])) below++;
      if (below >= timers.length || !isBefore(timers[below], last)) break;
      timers[at] = timers[below];
      at = below;
    }
    timers[at] = last;
    return first;
  }
}

function isBefore(a: Timer, b: Timer): boolean {
  return a.time < b.time || (a.time === b.time && a.order < b.order);
}
