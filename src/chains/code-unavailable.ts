/** A part of the app could not be loaded, for example offline. This says nothing about the work that needed it. */
export class CodeUnavailableError extends Error {
  override readonly name = 'CodeUnavailableError';

  constructor(cause: unknown) {
    super('A part of the app could not be loaded', { cause });
  }
}

/** Loads a part of the app. Throws a `CodeUnavailableError` if that fails. */
export const loadCode = <Module>(loading: Promise<Module>): Promise<Module> =>
  loading.catch((error: unknown) => {
    throw new CodeUnavailableError(error);
  });
