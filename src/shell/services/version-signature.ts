import { ed25519 } from '@noble/curves/ed25519.js';
import { bytesToHex, hexToBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import type { LatestVersionInfo } from './version-upgrade';

/** The signature covers every other field, whatever their order in the file. */
function signedBytes({ signature: _, ...info }: LatestVersionInfo): Uint8Array {
  const fields = Object.entries(info).sort(([a], [b]) => (a < b ? -1 : 1));
  return utf8ToBytes(JSON.stringify(fields));
}

/** @param publicKey as hex; with an empty one, no file counts as signed */
export function isSigned(info: LatestVersionInfo, publicKey: string): boolean {
  try {
    return ed25519.verify(hexToBytes(info.signature!), signedBytes(info), hexToBytes(publicKey), {
      zip215: false,
    });
  } catch {
    return false; // for example, there is no signature, or a malformed one
  }
}

export const signVersion = (info: LatestVersionInfo, secretKey: Uint8Array): LatestVersionInfo => ({
  ...info,
  signature: bytesToHex(ed25519.sign(signedBytes(info), secretKey)),
});
