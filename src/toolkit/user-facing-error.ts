/** A failure whose message is written for the user, in the user's language. All others get general words. */
export class UserFacingError extends Error {
  override readonly name = 'UserFacingError';
}
