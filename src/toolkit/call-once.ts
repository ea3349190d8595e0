/** The first call's result serves every later one, whatever its arguments, also when it is a promise that fails. */
export function once<Args extends unknown[], Result>(
  run: (...args: Args) => Result,
): (...args: Args) => Result {
  let result: { readonly value: Result } | undefined;
  return (...args) => (result ??= { value: run(...args) }).value;
}

/** Loads at the first call. What failed to load is tried again with the next one. */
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
