/** A part of the app did not come over the network: that says nothing about what it was asked to do. */
export class CodeUnavailableError extends Error {
  override readonly name = 'CodeUnavailableError';

  constructor(cause: unknown) {
    super('A part of the app could not be loaded', { cause });
  }
}
