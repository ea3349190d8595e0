/** Divides the time after a round's end into windows. A window has as many slots as a round has blocks. */
export interface SlotGrid {
  /** The time of the previous round's last block, or of the genesis block, in seconds of chain time. */
  readonly reference: number;
  readonly blockPerRound: number;
  readonly forgeInterval: number;
}

/** Window 0 begins with the slot after the reference. */
export function windowOf(time: number, { reference, blockPerRound, forgeInterval }: SlotGrid): number {
  const length = blockPerRound * forgeInterval;
  const passed = time - reference;
  return passed > 0 ? Math.ceil(passed / length) - 1 : Math.floor(passed / length);
}

export function windowStart(window: number, { reference, blockPerRound, forgeInterval }: SlotGrid): number {
  return (window * blockPerRound + 1) * forgeInterval + reference;
}

export function seedOf(bytes: Uint8Array): number {
  return bytes.reduce((sum, byte) => sum + byte, 0);
}

/**
 * Forgers of a window take turns in the order of these numbers. Before version 4, Dunmore didn't reduce the numbers to
 * a byte.
 */
export function addressKey(address: string, seed: number, isReduced: boolean): number {
  let sum = 0;
  for (let i = 1; i < address.length; i++) sum += address.charCodeAt(i);
  return isReduced ? (sum * seed) % 256 : sum * seed;
}

/** Returns the forgers of a window's next slots, in their order. If slots are too few, the last candidates get none. */
export function assignSlots(
  candidates: readonly string[],
  slotsLeft: number,
  keyOf: (address: string) => number,
): string[] {
  return candidates.slice(0, slotsLeft).sort((a, b) => keyOf(a) - keyOf(b));
}
