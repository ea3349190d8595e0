import { bytesToHex } from '@noble/hashes/utils.js';

/**
 * Caches the hex text of each array that was encoded or decoded. Never change such an array: encoding it again would
 * return the old text.
 */
const hexTexts = new WeakMap<Uint8Array, string>();

const NO_BYTES = new Uint8Array(0);
const utf8 = new TextEncoder();

/** Writes lower-case hex, or, for an array from `decodeHexToBinary`, the very text it was read from. */
export function encodeBinaryToHex(bytes: Uint8Array | null | undefined): string {
  if (!bytes?.length) return '';
  let text = hexTexts.get(bytes);
  if (text === undefined) {
    text = bytesToHex(bytes);
    hexTexts.set(bytes, text);
  }
  return text;
}

/** Doesn't validate: it ignores an odd last character, and other characters than hex digits give meaningless bytes. */
export function decodeHexToBinary(text: string | null | undefined): Uint8Array {
  if (!text) return NO_BYTES;
  const bytes = new Uint8Array(text.length >> 1);
  for (let i = 0; i < bytes.length; i++) {
    bytes[i] = (hexDigit(text.charCodeAt(2 * i)) << 4) | hexDigit(text.charCodeAt(2 * i + 1));
  }
  hexTexts.set(bytes, text);
  return bytes;
}

/** The low 4 bits of the character code are 0–9 for digits, 1–6 for letters of either case. */
function hexDigit(code: number): number {
  return code < 0x40 ? code & 0xf : (code & 0xf) + 9;
}

/** Encodes as UTF-8, but keeps a lone surrogate as three bytes, which `TextEncoder` would replace by U+FFFD. */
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
