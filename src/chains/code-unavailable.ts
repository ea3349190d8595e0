/** A part of the app did not come over the network: that says nothing about what it was asked to do. */
export class CodeUnavailableError extends Error {
  override readonly name = 'CodeUnavailableError';

  constructor(cause: unknown) {
    super('A part of the app could not be loaded', { cause });
  }
}

/** Keeps a part of the app that did not come apart from the failures of what is in it. */
export const loadCode = <Module>(loading: Promise<Module>): Promise<Module> =>
  loading.catch((error: unknown) => {
    throw new CodeUnavailableError(error);
  });
