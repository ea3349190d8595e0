/** An error whose message may be shown to the user. Most other errors are shown as a general text. */
export class UserFacingError extends Error {
  override readonly name = 'UserFacingError';
}
