/** Adds functions to engines that lack them. `browserslist` in package.json names the oldest supported engines. */
function provide(owner: object, calls: Record<string, (...args: never[]) => unknown>): void {
  // Inherited names count as present, too. The new property is not enumerable, so a `for...in`
  // loop over a list does not meet the added functions.
  for (const [name, value] of Object.entries(calls))
    if (!(name in owner)) Object.defineProperty(owner, name, { value, configurable: true, writable: true });
}

provide(URL, {
  canParse(...address: [string, string?]) {
    try {
      return Boolean(new URL(...address));
    } catch {
      return false;
    }
  },
});

provide(AbortSignal, {
  timeout(ms: number) {
    const request = new AbortController();
    // The name TimeoutError lets callers tell a timeout from an abort of their own.
    setTimeout(() => request.abort(new DOMException('It took too long.', 'TimeoutError')), ms);
    return request.signal;
  },
});

provide(Array.prototype, {
  toReversed(this: unknown[]) {
    return [...this].reverse();
  },
  toSorted(this: unknown[], compare?: (a: unknown, b: unknown) => number) {
    return [...this].sort(compare);
  },
  toSpliced(this: unknown[], ...change: [number, number, ...unknown[]]) {
    const copy = [...this];
    copy.splice(...change);
    return copy;
  },
  with(this: unknown[], index: number, value: unknown) {
    const copy = [...this];
    // A negative index counts from the end: with 3 elements, -1 becomes 2.
    copy[index < 0 ? copy.length + index : index] = value;
    return copy;
  },
});

/**
 * Makes this a module, so that `provide` stays out of the global scope.
 */
export {};
