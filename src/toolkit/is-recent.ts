/**
 * Whether a time lies less than this many milliseconds back. False for a time far in the future: the clock was then set
 * back, and nobody knows how long ago the time was.
 */
export const isRecent = (time: number, milliseconds: number): boolean =>
  Math.abs(Date.now() - time) < milliseconds;
