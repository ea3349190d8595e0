import { EasyMap } from './collections';

/** Remembers a function's results by the key of their arguments: the first one, where nothing else is said. */
export function memoize<Args extends unknown[], Result>(
  run: (...args: Args) => Result,
  keyOf: (...args: Args) => unknown = (...args) => args[0],
): (...args: Args) => Result {
  const results = new EasyMap<unknown, Result>();
  return (...args) => results.forceGet(keyOf(...args), () => run(...args));
}

/** Runs once no further call has come for so many milliseconds, with the arguments of the last one. */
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
