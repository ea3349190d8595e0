import { signal, untracked } from '@angular/core';

/** The time of the next display frame. */
export const nextFrame = (): Promise<number> => new Promise((resolve) => requestAnimationFrame(resolve));

/** Waits for an idle moment. While the app is visible, waits about `timeout` milliseconds at most. */
export async function whenIdle(options: IdleRequestOptions = {}): Promise<void> {
  // Some browsers cannot report idle moments: wait for three quick frames in a row instead.
  if (typeof requestIdleCallback !== 'function') return threeQuickFrames(options.timeout);
  await new Promise((resolve) => requestIdleCallback(resolve, options));
}

/** Milliseconds of a frame that counts as quick. A phone in battery-saving mode may draw 30 frames a second. */
const QUICK_FRAME_MS = 40;

async function threeQuickFrames(timeout = Infinity): Promise<void> {
  const start = performance.now();
  for (let quick = 0; quick < 3;) {
    const before = performance.now();
    const time = await nextFrame();
    quick = time - before < QUICK_FRAME_MS ? quick + 1 : 0;
    if (time - start >= timeout) return;
  }
}

/** Waits until the app is visible. */
export async function whenVisible(): Promise<void> {
  while (globalThis.document?.hidden) {
    await new Promise((resolve) => document.addEventListener('visibilitychange', resolve, { once: true }));
  }
}

/** Resolves only when the element is in view. In a hidden tab it is not in view. */
export function whenSeen(element: Element): Promise<void> {
  return new Promise((resolve) => {
    const watch = (changes: IntersectionObserverEntry[]) => {
      // A busy device reports several changes at once; the last one holds.
      if (changes.at(-1)!.intersectionRatio === 0 || getComputedStyle(element).visibility === 'hidden')
        return;
      observer.disconnect();
      resolve();
    };
    // An element that only touches the edge of the screen does not count as visible.
    const observer = new IntersectionObserver(watch, { threshold: 0.01 });
    observer.observe(element);
  });
}

export interface SingleFlight<This, Args extends unknown[], Result> {
  (this: This, ...args: Args): Promise<Result>;
  /** The run in progress. A template that reads it is drawn again when it changes. */
  readonly running: Promise<Result> | undefined;
}

/** While the operation runs, further calls join that run, whatever their arguments. */
export function singleFlight<This, Args extends unknown[], Result>(
  operation: (this: This, ...args: Args) => Promise<Result> | Result,
): SingleFlight<This, Args, Result> {
  const running = signal<Promise<Result> | undefined>(undefined);
  const set = (run?: Promise<Result>) => untracked(() => running.set(run));
  function call(this: This, ...args: Args): Promise<Result> {
    const current = untracked(running);
    if (current) return current;
    const run = (async () => operation.apply(this, args))().finally(() => set());
    set(run);
    return run;
  }
  return Object.defineProperty(call, 'running', { get: running }) as SingleFlight<This, Args, Result>;
}

/** Whether a `wAction` button is busy. The page may be sending a payment, so it must not be closed. */
export const isAtWork = (document: Document): boolean =>
  document.querySelector('button[wAction] [aria-busy=true]') !== null;
