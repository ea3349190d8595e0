import { EasyMap } from './collections';

/** Remembers the results of a function by a key made from the arguments; by default, the first argument. */
export function memoize<Args extends unknown[], Result>(
  run: (...args: Args) => Result,
  keyOf: (...args: Args) => unknown = (...args) => args[0],
): (...args: Args) => Result {
  const results = new EasyMap<unknown, Result>();
  return (...args) => results.forceGet(keyOf(...args), () => run(...args));
}

/** Waits until no call has come for `ms` milliseconds, then runs once, with the arguments of the last call. */
export function debounce<Args extends unknown[]>(
  run: (...args: Args) => void,
  ms: number,
): ((...args: Args) => void) & { cancel(): void } {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const call = (...args: Args) => {
    clearTimeout(timer);
    timer = setTimeout(run, ms, ...args);
  };
  return Object.assign(call, { cancel: () => clearTimeout(timer) });
}
