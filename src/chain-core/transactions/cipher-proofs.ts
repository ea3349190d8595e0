import { concatBytes } from '@noble/hashes/utils.js';
import { createKeypair, detachedSign, detachedVerify } from '#chain-core/model/accounts/account-keys';
import { encodeStringToUTF8 } from '#toolkit/bytes';

/**
 * Gifts and offers can list public keys. An answer must then prove that its sender has the secret of such a key. The
 * proof is a signature for this gift or offer and this sender, so nobody else can use it.
 */
export interface CipherAnswer {
  /** The signature of the gift or offer. */
  readonly transactionSignatureBuffer: Uint8Array;
  /** The sender of the answer. */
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
