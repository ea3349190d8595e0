import { concatBytes } from '@noble/hashes/utils.js';
import { createKeypair, detachedSign, detachedVerify } from '#chain-core/model/accounts/account-keys';
import { encodeStringToUTF8 } from '#toolkit/bytes';

/**
 * Gifts and offers may list public keys. Who answers one proves to have the secret of such a key, with a signature for
 * this one answer and this sender, so that nobody else can use it.
 */
export interface CipherAnswer {
  /** Of the gift or offer. */
  readonly transactionSignatureBuffer: Uint8Array;
  /** Who answers it. */
  readonly senderId: string;
}

export function proveCipherSecret(secret: string, answer: CipherAnswer): Uint8Array {
  return detachedSign(messageOf(answer), createKeypair(secret).secretKey);
}

export function isCipherProof(proof: Uint8Array, publicKey: Uint8Array, answer: CipherAnswer): boolean {
  return detachedVerify(messageOf(answer), proof, publicKey);
}

function messageOf({ transactionSignatureBuffer, senderId }: CipherAnswer): Uint8Array {
  return concatBytes(transactionSignatureBuffer, encodeStringToUTF8(senderId));
}
