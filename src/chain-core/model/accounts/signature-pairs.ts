import { ensure, moduleExceptions } from '../errors/refusals';
import { detachedVerify } from './account-keys';

const { ArgumentIllegalException } = moduleExceptions('MODEL', 'SignaturePairs');

/** A signed transaction or block. An account with a pay secret signs it twice, with the keys of both secrets. */
export interface SignedMessage {
  readonly publicKey: Uint8Array;
  readonly signature: Uint8Array;
  readonly secondPublicKey?: Uint8Array;
  readonly signSignature?: Uint8Array;
  /** Returns the bytes that a signature covers. The second signature also covers the first. */
  getBytes(isSecond: boolean): Uint8Array;
}

/** Refuses a wrong signature, and a second signature or its key without the other. */
export function verifySignatures(message: SignedMessage, taskLabel: string): void {
  const { publicKey, signature, secondPublicKey, signSignature } = message;
  ensure(detachedVerify(message.getBytes(false), signature, publicKey), 'INVALID_SIGNATURE', { taskLabel });
  if (!signSignature?.length && !secondPublicKey?.length) return;
  if (!signSignature?.length || !secondPublicKey?.length) {
    throw new ArgumentIllegalException(`Invalid ${taskLabel} miss signSignature or senderSecondPublicKey`);
  }
  const isSignedTwice = detachedVerify(message.getBytes(true), signSignature, secondPublicKey);
  ensure(isSignedTwice, 'INVALID_SIGNSIGNATURE', { taskLabel });
}
