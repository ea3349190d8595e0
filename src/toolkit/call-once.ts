/**
 * Runs at the first call, and again only after an exception. Later calls return the same result, whatever their
 * arguments, even a rejected promise.
 */
export function once<Args extends unknown[], Result>(
  run: (...args: Args) => Result,
): (...args: Args) => Result {
  let result: { readonly value: Result } | undefined;
  return (...args) => (result ??= { value: run(...args) }).value;
}

/** Loads at the first call; after a failure, the next call loads again. */
export function loadOnce<T>(load: () => Promise<T>): () => Promise<T> {
  let loading: Promise<T> | undefined;
  return () => {
    loading ??= load().catch((error: unknown) => {
      loading = undefined;
      throw error;
    });
    return loading;
  };
}
