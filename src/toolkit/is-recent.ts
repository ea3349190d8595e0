/**
 * Whether a time is less than this many milliseconds away from now. If the clock was set back, a stored time may lie in
 * the future: without a limit there, too, it would count as recent for too long.
 */
export const isRecent = (time: number, milliseconds: number): boolean =>
  Math.abs(Date.now() - time) < milliseconds;
