import { createPrivateKey, createPublicKey, sign, verify, type KeyObject } from 'node:crypto';
import { signatures, verifyStrictly } from '#chain-core/model/accounts/keypairs';
import { RecentlyUsed } from '#toolkit/recently-used';

/** Makes this process sign and verify with Node's own cryptography, which is several times as fast. */
export function useNativeSignatures(): void {
  signatures.sign = signNatively;
  signatures.verify = verifyNatively;
}

/**
 * Returns the same signature as the wallet's library: RFC 8032 derives everything in it from the key and the message.
 */
export function signNatively(message: Uint8Array, secretKey: Uint8Array): Uint8Array {
  const [d, x] = [secretKey.subarray(0, 32), secretKey.subarray(32)].map(toBase64Url);
  const key = createPrivateKey({ key: { kty: 'OKP', crv: 'Ed25519', d, x }, format: 'jwk' });
  return new Uint8Array(sign(null, message, key));
}

/**
 * Accepts exactly the signatures that a phone accepts. For ordinary keys, the phone's strict check accepts all that
 * Node accepts, and some more, which have a part of small order. So what Node refuses is checked strictly, too.
 */
export function verifyNatively(message: Uint8Array, signature: Uint8Array, publicKey: Uint8Array): boolean {
  if (signature.length !== 64 || publicKey.length !== 32) return false;
  const check = nameOf(message, signature, publicKey);
  if (check && foundRight.get(check)) return true;
  const isSigned = !isOddKey(publicKey) && verify(null, message, keyOf(publicKey), signature);
  const isRight = isSigned || verifyStrictly(message, signature, publicKey);
  if (isRight && check) foundRight.set(check, true);
  return isRight;
}

/**
 * Checks the signature of a message's hash in another thread, and stores for `verifyNatively` that it is right. Wrong
 * signatures are not stored, and so are checked again.
 */
export async function verifyAhead(
  hash: Uint8Array,
  signature: Uint8Array,
  publicKey: Uint8Array,
): Promise<void> {
  const check = nameOf(hash, signature, publicKey);
  if (!check || foundRight.get(check) || isOddKey(publicKey)) return;
  const key = keyOf(publicKey);
  await endOfTurn();
  const isRight = await new Promise((resolve) =>
    verify(null, hash, key, signature, (_, isRight) => resolve(isRight)),
  );
  if (isRight) foundRight.set(check, true);
}

/** Lets the checks of one turn start together, because waking other threads also takes time. */
let turn: Promise<void> | undefined;
function endOfTurn(): Promise<void> {
  return (turn ??= new Promise((resolve) =>
    setImmediate(() => {
      turn = undefined;
      resolve();
    }),
  ));
}

/** Signatures that were found right, because most are checked again, for example when a block has their transaction. */
const foundRight = new RecentlyUsed<string, true>(50_000);

/** Forgets all results, as after a start, for tests and measurements. */
export function forgetChecked(): void {
  foundRight.clear();
}

/** The key under which a result is stored. Returns undefined for messages that are no hashes: keys must be short. */
function nameOf(hash: Uint8Array, signature: Uint8Array, publicKey: Uint8Array): string | undefined {
  if (hash.length !== 32 || signature.length !== 64 || publicKey.length !== 32) return undefined;
  return Buffer.concat([hash, signature, publicKey]).toString('latin1');
}

const publicKeys = new RecentlyUsed<string, KeyObject>(10_000);

function keyOf(publicKey: Uint8Array): KeyObject {
  const x = toBase64Url(publicKey);
  let key = publicKeys.get(x);
  if (!key)
    publicKeys.set(x, (key = createPublicKey({ key: { kty: 'OKP', crv: 'Ed25519', x }, format: 'jwk' })));
  return key;
}

function toBase64Url({ buffer, byteOffset, length }: Uint8Array): string {
  return Buffer.from(buffer, byteOffset, length).toString('base64url');
}

/**
 * Whether the strict check refuses this key, but Node may accept it: a point of small order, for which anybody can
 * sign, or an encoding whose coordinate is too large for the field.
 */
function isOddKey(publicKey: Uint8Array): boolean {
  const last = publicKey[31] & 0x7f;
  if (last === 0x7f && publicKey[0] >= 0xec) return publicKey.subarray(1, 31).every((byte) => byte === 0xff);
  return smallOrder.some(
    (point) => point[31] === last && point.every((byte, i) => i === 31 || byte === publicKey[i]),
  );
}

/**
 * The coordinates of the points of small order, without the sign bit. The point of order 2 is missing: the check for
 * too large coordinates finds it.
 */
const smallOrder = [
  '0000000000000000000000000000000000000000000000000000000000000000',
  '0100000000000000000000000000000000000000000000000000000000000000',
  '26e8958fc2b227b045c3f489f2ef98f0d5dfac05d3c63339b13802886d53fc05',
  'c7176a703d4dd84fba3c0b760d10670f2a2053fa2c39ccc64ec7fd7792ac037a',
].map((hex) => Buffer.from(hex, 'hex'));
