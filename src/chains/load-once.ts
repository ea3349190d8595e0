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

/** A part of the app did not come over the network: that says nothing about what it was asked to do. */
export class CodeUnavailableError extends Error {
  override readonly name = 'CodeUnavailableError';

  constructor(cause: unknown) {
    super('A part of the app could not be loaded', { cause });
  }
}
