import { equalBytes } from '@noble/curves/utils.js';
import { sha256 } from '@noble/hashes/sha2.js';
import { concatBytes } from '@noble/hashes/utils.js';
import { base58 } from '@scure/base';

/** Base58 text of bytes followed by a checksum: the first 4 bytes of their double SHA-256. */
export const base58Check = {
  encode: (payload: Uint8Array): string => base58.encode(concatBytes(payload, checksum(payload))),

  decode(text: string): Uint8Array {
    if (/[^1-9A-HJ-NP-Za-km-z]/.test(text)) throw new Error('Non-base58 character');
    const payload = base58Check.decodeRaw(base58.decode(text));
    if (!payload) throw new Error('Invalid checksum');
    return payload;
  },

  /** Like `decode`, but returns undefined instead of throwing. */
  decodeUnsafe(text: string): Uint8Array | undefined {
    try {
      return base58Check.decode(text);
    } catch {
      return undefined;
    }
  },

  decodeRaw(bytes: Uint8Array): Uint8Array | undefined {
    const payload = bytes.subarray(0, -4);
    return equalBytes(bytes.subarray(payload.length), checksum(payload)) ? payload : undefined;
  },

  sha256x2: (bytes: Uint8Array): Uint8Array => sha256(sha256(bytes)),
};

const checksum = (payload: Uint8Array) => base58Check.sha256x2(payload).subarray(0, 4);
