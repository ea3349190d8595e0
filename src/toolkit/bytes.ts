import { bytesToHex } from '@noble/hashes/utils.js';

/**
 * The hex text of an array that was encoded or decoded before. Keyed by the array itself: arrays that pass
 * through the hex codec must not be changed afterwards.
 */
const hexTexts = new WeakMap<Uint8Array, string>();

const NO_BYTES = new Uint8Array(0);
const utf8 = new TextEncoder();

/** Lower-case hex; an array that came from `decodeHexToBinary` gives back the very text it was read from. */
export function encodeBinaryToHex(bytes: Uint8Array | null | undefined): string {
  if (!bytes?.length) return '';
  let text = hexTexts.get(bytes);
  if (text === undefined) {
    text = bytesToHex(bytes);
    hexTexts.set(bytes, text);
  }
  return text;
}

/** Reads pairs of hex digits. It checks nothing: an odd last character is ignored, other characters give noise. */
export function decodeHexToBinary(text: string | null | undefined): Uint8Array {
  if (!text) return NO_BYTES;
  const bytes = new Uint8Array(text.length >> 1);
  for (let i = 0; i < bytes.length; i++) {
    bytes[i] = (hexDigit(text.charCodeAt(2 * i)) << 4) | hexDigit(text.charCodeAt(2 * i + 1));
  }
  hexTexts.set(bytes, text);
  return bytes;
}

/** '0' to '9' end in 0 to 9; letters of either case end in 1 to 6. */
function hexDigit(code: number): number {
  return code < 0x40 ? code & 0xf : (code & 0xf) + 9;
}

/** UTF-8, except that a lone surrogate is written as three bytes of its own where `TextEncoder` replaces it. */
export function encodeStringToUTF8(text: string): Uint8Array {
  if (!/\p{Surrogate}/u.test(text)) return utf8.encode(text);
  const bytes: number[] = [];
  for (const character of text) {
    const code = character.codePointAt(0)!;
    if (code < 0xd800 || code > 0xdfff) bytes.push(...utf8.encode(character));
    else bytes.push(0xe0 | (code >> 12), 0x80 | ((code >> 6) & 0x3f), 0x80 | (code & 0x3f));
  }
  return Uint8Array.from(bytes);
}
