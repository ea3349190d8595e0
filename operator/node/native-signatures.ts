import { createPublicKey, verify } from 'node:crypto';
import { verifyStrictly } from '#chain-core/model/accounts/keypairs';

/**
 * Checks a signature more than ten times as fast as a phone does, and accepts exactly the same. What Node's own check
 * accepts of an ordinary key, the strict one accepts as well. The other way round it does not hold: Node wants one exact
 * point where the strict check allows for a part of small order, so a refusal is asked for again.
 */
export function verifyNatively(message: Uint8Array, signature: Uint8Array, publicKey: Uint8Array): boolean {
  if (signature.length !== 64 || publicKey.length !== 32) return false;
  const isSigned = !isOddKey(publicKey) && verify(null, message, keyOf(publicKey), signature);
  return isSigned || verifyStrictly(message, signature, publicKey);
}

function keyOf(publicKey: Uint8Array) {
  const x = Buffer.from(publicKey.buffer, publicKey.byteOffset, 32).toString('base64url');
  return createPublicKey({ key: { kty: 'OKP', crv: 'Ed25519', x }, format: 'jwk' });
}

/**
 * Keys that Node takes and the strict check does not: points of small order, for which anybody can sign, and those whose
 * coordinate is written with a number that is too large.
 */
function isOddKey(publicKey: Uint8Array): boolean {
  const last = publicKey[31] & 0x7f;
  if (last === 0x7f && publicKey[0] >= 0xec) return publicKey.subarray(1, 31).every((byte) => byte === 0xff);
  return smallOrder.some(
    (point) => point[31] === last && point.every((byte, i) => i === 31 || byte === publicKey[i]),
  );
}

/** The points of small order by their coordinate, without its sign. That of order 2 is found with the large numbers. */
const smallOrder = [
  '0000000000000000000000000000000000000000000000000000000000000000',
  '0100000000000000000000000000000000000000000000000000000000000000',
  '26e8958fc2b227b045c3f489f2ef98f0d5dfac05d3c63339b13802886d53fc05',
  'c7176a703d4dd84fba3c0b760d10670f2a2053fa2c39ccc64ec7fd7792ac037a',
].map((hex) => Buffer.from(hex, 'hex'));
