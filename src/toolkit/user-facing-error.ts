/**
 * An error whose message is written for the user, in the user's language. Most other errors are shown as a general
 * text.
 */
export class UserFacingError extends Error {
  override readonly name = 'UserFacingError';
}
