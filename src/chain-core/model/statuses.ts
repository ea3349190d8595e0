/**
 * The state of an account, or of a holding such as a DApp id or an entity. Hosts store these numbers.
 */
export const STATUS = {
  FREE: 0,
  /** The account can't be the recipient of a transaction. */
  CLOSED: 1,
  /** The account can't send transactions. Except on the home chain, transfers can only bring it the main asset. */
  SILENT: 16,
  /** The account can neither send nor receive transactions. A holding can change its owner only by its release. */
  FROZEN: 17,
  /** The holding was destroyed or cancelled. */
  GONE: 255,
} as const;

/** The states of frozen accounts. */
export const FROZEN_STATES: readonly (number | undefined)[] = [STATUS.CLOSED, STATUS.SILENT, STATUS.FROZEN];
