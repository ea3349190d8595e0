/** What an account may do, or what became of something that one can possess. Peers and stored states have the numbers. */
export const STATUS = {
  FREE: 0,
  /** The account receives nothing. */
  CLOSED: 1,
  /** The account sends nothing, and receives the main asset only. */
  SILENT: 16,
  /** Nothing comes in or goes out; or what is possessed stays where it is. */
  FROZEN: 17,
  /** What was possessed is destroyed. */
  GONE: 255,
} as const;

/** The states of an account that was frozen, whatever for. */
export const FROZEN_STATES: readonly (number | undefined)[] = [STATUS.CLOSED, STATUS.SILENT, STATUS.FROZEN];
