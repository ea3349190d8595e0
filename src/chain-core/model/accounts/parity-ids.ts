const SYMBOLS = '0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZ';

/** From `P_0` to `P_35`: the character that shows a parity value. */
export const ParityBitChar = Object.fromEntries(
  [...SYMBOLS].map((symbol, value) => [`P_${value}`, symbol]),
) as Readonly<Record<`P_${number}`, string>>;

/** Makes chain magics and DApp ids: capital letters and digits, of which the last tells that the others are right. */
export const parityBitHelper = {
  calcParityBit(text: string): number {
    return [...text].reduce((sum, character) => sum + character.charCodeAt(0), 0) % 36;
  },

  /** @param magic the first 4 characters; random ones when there are none. */
  createMagic: (magic?: string): string => withParity('magic', 4, magic),

  /** @param dappid the first 7 characters; random ones when there are none. */
  createDAppId: (dappid?: string): string => withParity('dappid', 7, dappid),
};

function withParity(kind: string, length: number, given?: string): string {
  const text = given || randomSymbols(length);
  if (typeof text !== 'string' || !new RegExp(`^[0-9A-Z]{${length}}$`).test(text)) {
    throw new Error(`Not a valid ${kind} ${text}`);
  }
  return text + ParityBitChar[`P_${parityBitHelper.calcParityBit(text)}`];
}

/** These ids are public: they need no secure randomness. */
function randomSymbols(length: number): string {
  return Array.from({ length }, () => SYMBOLS[Math.floor(Math.random() * SYMBOLS.length)]).join('');
}
