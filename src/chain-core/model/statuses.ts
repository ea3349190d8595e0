/**
 * The state of an account, or of a holding such as a DApp id or an entity. Messages and stored states contain these
 * numbers.
 */
export const STATUS = {
  FREE: 0,
  /** The account can't receive anything. */
  CLOSED: 1,
  /** The account can't send anything. Except on the home chain, only the main asset can be transferred to it. */
  SILENT: 16,
  /** The account can neither send nor receive; a holding can't change its owner. */
  FROZEN: 17,
  /** The holding was destroyed. */
  GONE: 255,
} as const;

/** All states in which an account counts as frozen. */
export const FROZEN_STATES: readonly (number | undefined)[] = [STATUS.CLOSED, STATUS.SILENT, STATUS.FROZEN];
