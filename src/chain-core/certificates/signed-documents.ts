import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import { detachedSign, detachedVerify, type Keypair } from '#chain-core/model/accounts/account-keys';
import { ensure } from '#chain-core/model/errors/refusals';
import type { ErrorKey } from '#chain-core/model/errors/error-codes';
import { encodeStringToUTF8 } from '#toolkit/bytes';

/** The signature of a JSON document, in hex. Accounts with a pay secret also sign with a second key. */
export interface DocumentSignature {
  readonly publicKey: string;
  readonly signature: string;
  readonly secondPublicKey?: string;
  readonly signSignature?: string;
}

/**
 * Returns the part of a document that a key signs. The key signs its compact JSON text, so the order of the members
 * counts. The second key also signs the first signature, which doesn't exist yet when the first key signs.
 */
export type SignedPart = (first: Omit<DocumentSignature, 'signature'> & { signature?: string }) => object;

export function signDocument(part: SignedPart, main: Keypair, pay?: Keypair): DocumentSignature {
  const publicKey = bytesToHex(main.publicKey);
  const signature = sign(part({ publicKey }), main);
  if (!pay) return { publicKey, signature };
  const first = { publicKey, secondPublicKey: bytesToHex(pay.publicKey), signature };
  return { ...first, signSignature: sign(part(first), pay) };
}

/** @param refusals the errors for a wrong first and a wrong second signature. */
export function verifyDocument(
  part: SignedPart,
  { publicKey, signature, secondPublicKey, signSignature }: DocumentSignature,
  taskLabel: string,
  refusals: readonly [ErrorKey, ErrorKey] = ['INVALID_SIGNATURE', 'INVALID_SIGNSIGNATURE'],
): void {
  ensure(isSigned(part({ publicKey }), signature, publicKey), refusals[0], { taskLabel });
  if (!secondPublicKey && !signSignature) return;
  const first = { publicKey, secondPublicKey, signature };
  ensure(isSigned(part(first), signSignature, secondPublicKey), refusals[1], { taskLabel });
}

function sign(document: object, { secretKey }: Keypair): string {
  return bytesToHex(detachedSign(bytesOf(document), secretKey));
}

/**
 * Whether the document has a valid signature of this key. Also false if the document can't be written as JSON, or if
 * the key can't be read.
 */
function isSigned(document: object, signature = '', publicKey = ''): boolean {
  try {
    return detachedVerify(bytesOf(document), hexToBytes(signature), hexToBytes(publicKey));
  } catch {
    return false;
  }
}

function bytesOf(document: object): Uint8Array {
  return encodeStringToUTF8(JSON.stringify(document));
}

// Documents from outside

/**
 * Whether a JSON text has at most a thousand opening brackets. How deeply nested JSON a node can write depends on its
 * stack, so without a limit, some nodes would accept what others refuse.
 */
export function isFlatEnough(text: string): boolean {
  return (text.match(/[[{]/g)?.length ?? 0) <= 1000;
}

/** Parses a record that a transaction contains as JSON text. Its members can still be anything. */
export function readDocument<T extends object>(text: unknown, prop: string, target: string): T {
  ensure(text, 'PROP_IS_REQUIRE', { prop, target });
  let document: unknown;
  try {
    if (isFlatEnough(text as string)) document = JSON.parse(text as string);
  } catch {
    // Not JSON, so no record either.
  }
  const isRecord = typeof document === 'object' && document !== null && !Array.isArray(document);
  ensure(isRecord, 'PROP_IS_INVALID', { prop, target });
  return document as T;
}

export function checkMember(
  value: unknown,
  isValid: (value: unknown) => boolean,
  prop: string,
  target: string,
): void {
  ensure(value, 'PROP_IS_REQUIRE', { prop, target });
  ensure(isValid(value), 'PROP_IS_INVALID', { prop, target });
}

/** For error messages. An object from outside may lack `toString`. */
export function shown(value: unknown): string {
  return typeof value === 'object' ? 'object' : String(value);
}
