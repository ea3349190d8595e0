const SYMBOLS = '0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZ';

/** The character for each parity value, from `P_0` to `P_35`. */
export const ParityBitChar = Object.fromEntries(
  [...SYMBOLS].map((symbol, value) => [`P_${value}`, symbol]),
) as Readonly<Record<`P_${number}`, string>>;

/**
 * Makes chain magics and DApp ids of capital letters and digits. The last character is a parity check of the others.
 */
export const parityBitHelper = {
  calcParityBit(text: string): number {
    return [...text].reduce((sum, character) => sum + character.charCodeAt(0), 0) % 36;
  },

  /** @param magic the first 4 characters, random by default. */
  createMagic: (magic?: string): string => withParity('magic', 4, magic),

  /** @param dappid the first 7 characters, random by default. */
  createDAppId: (dappid?: string): string => withParity('dappid', 7, dappid),
};

function withParity(kind: string, length: number, given?: string): string {
  const text = given || randomSymbols(length);
  if (typeof text !== 'string' || !new RegExp(`^[0-9A-Z]{${length}}$`).test(text)) {
    throw new Error(`Not a valid ${kind} ${text}`);
  }
  return text + ParityBitChar[`P_${parityBitHelper.calcParityBit(text)}`];
}

/** Not cryptographically secure, because these ids are public. */
function randomSymbols(length: number): string {
  return Array.from({ length }, () => SYMBOLS[Math.floor(Math.random() * SYMBOLS.length)]).join('');
}
