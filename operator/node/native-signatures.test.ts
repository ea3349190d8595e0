/*
 * Holds Node's native signing and verifying against the wallet's own implementation, which serves
 * as the reference. Verification goes through `accepts`, which asks both sides and throws when
 * they differ, so even a case without an expected answer tests something. The inputs go from known
 * edge cases over points of small order and oversized coordinates to random and damaged
 * signatures. The native side remembers signatures that it found right, and the tests share that
 * memory.
 */
import { ed25519 } from '@noble/curves/ed25519.js';
import { bytesToNumberLE, concatBytes, numberToBytesLE } from '@noble/curves/utils.js';
import { sha512 } from '@noble/hashes/sha2.js';
import { bytesToHex, hexToBytes, randomBytes } from '@noble/hashes/utils.js';
import { describe, expect, it } from 'vitest';
import { createKeypair } from '#chain-core/model/accounts/account-keys';
import { signatures, verifyStrictly } from '#chain-core/model/accounts/keypairs';
import { signNatively, verifyNatively } from './native-signatures';

/** Whether a signature is accepted. Throws if the native check and the wallet's own disagree. */
function accepts(message: Uint8Array, signature: Uint8Array, publicKey: Uint8Array): boolean {
  const strict = verifyStrictly(message, signature, publicKey);
  // The sample stands on both sides of the comparison, so it cannot cause a failure itself, but a
  // failure prints the input. Random inputs could not be found again otherwise.
  const sample = [message, signature, publicKey].map((bytes) => bytesToHex(bytes)).join(' ');
  expect([sample, verifyNatively(message, signature, publicKey)]).toEqual([sample, strict]);
  return strict;
}

const { Point } = ed25519;
/**
 * `P` is the prime of the coordinates' field, 2^255 - 19. `ORDER` is the order of the base point,
 * by which secrets, nonces and answers are reduced.
 */
const { p: P } = Point.CURVE();
const ORDER = Point.Fn.ORDER;

/** All points of small order, in each form in which they can be encoded. */
const smallOrder = (() => {
  // A point of order 8. Its multiples by 0 to 7 are all the points of small order.
  const eighth = Point.fromHex('c7176a703d4dd84fba3c0b760d10670f2a2053fa2c39ccc64ec7fd7792ac037a');
  const points = Array.from({ length: 8 }, (_, n) => (n ? eighth.multiplyUnsafe(BigInt(n)) : Point.ZERO));
  const encodings = points.flatMap((point) => {
    const { x, y } = point.toAffine();
    // A decoder that reduces the coordinate reads `y + P` as `y`. The larger form fits into 255
    // bits only if `y` is below 19, here for the points with `y` 0 or 1.
    const written = y + P < 2n ** 255n ? [y, y + P] : [y];
    // The sign bit is the lowest bit of `x`. If `x` is 0, the point is its own negative, so both
    // values of the bit can stand for it.
    const signs = x === 0n ? [0n, 1n] : [x & 1n];
    return written.flatMap((value) => signs.map((sign) => numberToBytesLE(value + (sign << 255n), 32)));
  });
  return { points, encodings };
})();

it('signs as a phone does', () => {
  // Uses one buffer for all keys: a key that is cached by its buffer would be wrong for the next run.
  const secretKey = new Uint8Array(64);
  // `run` is also the length of the message, so the first message is empty.
  for (let run = 0; run < 20; run++) {
    secretKey.set(createKeypair(`${run}`).secretKey);
    const message = randomBytes(run);
    // `signatures.sign` is still the library's function here. After a call of
    // `useNativeSignatures`, this line would compare `signNatively` with itself.
    expect(signNatively(message, secretKey)).toEqual(signatures.sign(message, secretKey));
  }
});

describe('a node and a phone accept the same signatures', () => {
  // "Taming the many EdDSAs" (2020), table of edge cases: message, public key, signature.
  it.each([
    [
      'small order, S is 0',
      '8c93255d71dcab10e8f379c26200f3c7bd5f09d9bc3068d3ef4edeb4853022b6',
      'c7176a703d4dd84fba3c0b760d10670f2a2053fa2c39ccc64ec7fd7792ac03fa',
      'c7176a703d4dd84fba3c0b760d10670f2a2053fa2c39ccc64ec7fd7792ac037a0000000000000000000000000000000000000000000000000000000000000000',
      false,
    ],
    [
      'key of small order',
      '9bd9f44f4dcc75bd531b56b2cd280b0bb38fc1cd6d1230e14861d861de092e79',
      'c7176a703d4dd84fba3c0b760d10670f2a2053fa2c39ccc64ec7fd7792ac03fa',
      'f7badec5b8abeaf699583992219b7b223f1df3fbbea919844e3f7c554a43dd43a5bb704786be79fc476f91d3f3f89b03984d8068dcf1bb7dfc6637b45450ac04',
      false,
    ],
    [
      'R of small order',
      'aebf3f2601a0c8c5d39cc7d8911642f740b78168218da8471772b35f9d35b9ab',
      'f7badec5b8abeaf699583992219b7b223f1df3fbbea919844e3f7c554a43dd43',
      'c7176a703d4dd84fba3c0b760d10670f2a2053fa2c39ccc64ec7fd7792ac03fa8c4bd45aecaca5b24fb97bc10ac27ac8751a7dfe1baff8b953ec9f5833ca260e',
      true,
    ],
    [
      'key and R of mixed order',
      '9bd9f44f4dcc75bd531b56b2cd280b0bb38fc1cd6d1230e14861d861de092e79',
      'cdb267ce40c5cd45306fa5d2f29731459387dbf9eb933b7bd5aed9a765b88d4d',
      '9046a64750444938de19f227bb80485e92b83fdb4b6506c160484c016cc1852f87909e14428a7a1d62e9f22f3d3ad7802db02eb2e688b6c52fcd6648a98bd009',
      true,
    ],
    [
      'valid with the cofactor only',
      'e47d62c63f830dc7a6851a0b1f33ae4bb2f507fb6cffec4011eaccd55b53f56c',
      'cdb267ce40c5cd45306fa5d2f29731459387dbf9eb933b7bd5aed9a765b88d4d',
      '160a1cb0dc9c0258cd0a7d23e94d8fa878bcb1925f2c64246b2dee1796bed5125ec6bc982a269b723e0668e540911a9a6a58921d6925e434ab10aa7940551a09',
      true,
    ],
    [
      'valid when the cofactor comes first',
      'e47d62c63f830dc7a6851a0b1f33ae4bb2f507fb6cffec4011eaccd55b53f56c',
      'cdb267ce40c5cd45306fa5d2f29731459387dbf9eb933b7bd5aed9a765b88d4d',
      '21122a84e0b5fca4052f5b1235c80a537878b38f3142356b2c2384ebad4668b7e40bc836dac0f71076f9abe3a53f9c03c1ceeeddb658d0030494ace586687405',
      true,
    ],
    [
      'S above the order',
      '85e241a07d148b41e47d62c63f830dc7a6851a0b1f33ae4bb2f507fb6cffec40',
      '442aad9f089ad9e14647b1ef9099a1ff4798d78589e66f28eca69c11f582a623',
      'e96f66be976d82e60150baecff9906684aebb1ef181f67a7189ac78ea23b6c0e547f7690a0e2ddcd04d87dbc3490dc19b3b3052f7ff0538cb68afb369ba3a514',
      false,
    ],
    [
      'S far above the order',
      '85e241a07d148b41e47d62c63f830dc7a6851a0b1f33ae4bb2f507fb6cffec40',
      '442aad9f089ad9e14647b1ef9099a1ff4798d78589e66f28eca69c11f582a623',
      '8ce5b96c8f26d0ab6c47958c9e68b937104cd36e13c33566acd2fe8d38aa19427e71f98a473474f2f13f06f97c20d58cc3f54b8bd0d272f42b695dd7e89a8c22',
      false,
    ],
    [
      'R written too large, hashed as it is',
      '9bedc267423725d473888631ebf45988bad3db83851ee85c85e241a07d148b41',
      'f7badec5b8abeaf699583992219b7b223f1df3fbbea919844e3f7c554a43dd43',
      'ecffffffffffffffffffffffffffffffffffffffffffffffffffffffffffffff03be9678ac102edcd92b0210bb34d7428d12ffc5df5f37e359941266a4e35f0f',
      false,
    ],
    [
      'R written too large, hashed when reduced',
      '9bedc267423725d473888631ebf45988bad3db83851ee85c85e241a07d148b41',
      'f7badec5b8abeaf699583992219b7b223f1df3fbbea919844e3f7c554a43dd43',
      'ecffffffffffffffffffffffffffffffffffffffffffffffffffffffffffffffca8c5b64cd208982aa38d4936621a4775aa233aa0505711d8fdcfdaa943d4908',
      false,
    ],
    [
      'key written too large, hashed as it is',
      'e96b7021eb39c1a163b6da4e3093dcd3f21387da4cc4572be588fafae23c155b',
      'ecffffffffffffffffffffffffffffffffffffffffffffffffffffffffffffff',
      'a9d55260f765261eb9b84e106f665e00b867287a761990d7135963ee0a7d59dca5bb704786be79fc476f91d3f3f89b03984d8068dcf1bb7dfc6637b45450ac04',
      false,
    ],
    [
      'key written too large, hashed when reduced',
      '39a591f5321bbe07fd5a23dc2f39d025d74526615746727ceefd6e82ae65c06f',
      'ecffffffffffffffffffffffffffffffffffffffffffffffffffffffffffffff',
      'a9d55260f765261eb9b84e106f665e00b867287a761990d7135963ee0a7d59dca5bb704786be79fc476f91d3f3f89b03984d8068dcf1bb7dfc6637b45450ac04',
      false,
    ],
  ])('%s', (_, message, publicKey, signature, isValid) => {
    // `accepts` only proves that both checks agree. The expected value also fixes which answer
    // they agree on.
    expect(accepts(hexToBytes(message), hexToBytes(signature), hexToBytes(publicKey))).toBe(isValid);
  });

  it('also after another signature of the message was accepted', () => {
    const [own, other] = [createKeypair('own'), createKeypair('other')];
    // The length matters: `verifyNatively` stores results only for messages of 32 bytes, and this
    // test needs the first result to be stored.
    const message = randomBytes(32);
    const signature = signNatively(message, own.secretKey);
    expect(accepts(message, signature, own.publicKey)).toBe(true);
    // This line changes only the signature, and the next one only the key. Either would be
    // accepted wrongly if the stored result were found without that part.
    expect(accepts(message, signNatively(message, other.secretKey), own.publicKey)).toBe(false);
    expect(accepts(message, signature, other.publicKey)).toBe(false);
  });

  // The cases of ZIP 215: valid by its rules, but invalid here.
  it('with keys and commitments of small order, in all encodings', () => {
    const { encodings } = smallOrder;
    // The neutral point has 4 encodings (two coordinates, two signs), the point of order 2 has 2,
    // the two points of order 4 have 2 each, and the four points of order 8 have 1 each: 4 + 2 + 4
    // + 4 = 14.
    expect(encodings).toHaveLength(14);
    for (const publicKey of encodings) {
      for (const commitment of encodings) {
        // The second half, the answer S, is 0. Multiplied by the cofactor 8, the key and the
        // commitment vanish too, so the equation with the cofactor holds for all 196 pairs. Only
        // the rule against keys of small order refuses them.
        const signature = concatBytes(commitment, new Uint8Array(32));
        expect(accepts(new TextEncoder().encode('Zcash'), signature, publicKey)).toBe(false);
      }
    }
  });

  it('with keys whose coordinate is too large for the field', () => {
    // These are all the coordinates from `P` to 2^255 - 1. Their first byte runs from 0xed to 0xff
    // and the others are full, which is the pattern that `isOddKey` looks for.
    for (let y = 0n; y < 19n; y++) {
      for (const sign of [0n, 1n]) {
        // Needs no expected value, because `accepts` throws if the two checks differ.
        accepts(randomBytes(32), randomBytes(64), numberToBytesLE(y + P + (sign << 255n), 32));
      }
    }
  });

  it('with random keys, some with parts of small order, and damaged signatures', () => {
    const { points } = smallOrder;
    const pick = <T>(list: readonly T[]) => list[Math.floor(Math.random() * list.length)];
    const seen = { accepted: 0, refused: 0 };
    for (let run = 0; run < 300; run++) {
      const message = randomBytes(32);
      const secret = Point.Fn.create(bytesToNumberLE(randomBytes(32)));
      const nonce = Point.Fn.create(bytesToNumberLE(randomBytes(32)));
      // More than half of the keys and commitments are ordinary ones, without a part of small order.
      const [keyPart, commitmentPart] = [0, 1].map(() => (Math.random() < 0.5 ? Point.ZERO : pick(points)));
      // With a part of small order, the equation may hold only after multiplication by 8. Such
      // signatures test the way in which `verifyNatively` asks the strict check after Node has
      // refused.
      const publicKey = Point.BASE.multiply(secret).add(keyPart).toBytes();
      const commitment = Point.BASE.multiply(nonce).add(commitmentPart).toBytes();
      // Hashes the encoded points together with their small parts, since a verifier sees only
      // these bytes. The signature is built by hand because `signNatively` cannot add such parts.
      const challenge = bytesToNumberLE(sha512(concatBytes(commitment, publicKey, message))) % ORDER;
      const answer = (nonce + challenge * secret) % ORDER;
      const signature = concatBytes(commitment, numberToBytesLE(answer, 32));
      // Flips one bit after signing. The XOR value is never 0, so the byte does change. In a
      // signature, the indexes up to 31 reach only the commitment; the next line damages the
      // answer.
      if (run % 3 === 0) pick([message, signature, publicKey])[pick([0, 5, 31])] ^= pick([1, 16, 128]);
      // The larger answer is equal modulo `ORDER` and still fits into 32 bytes, so the equation
      // holds as before. Only the rule that S must be below the order can refuse it.
      if (run % 10 === 1) signature.set(numberToBytesLE(answer + ORDER, 32), 32);
      seen[accepts(message, signature, publicKey) ? 'accepted' : 'refused']++;
    }
    // Of 300 runs, 100 flip a bit and 30 enlarge the answer, 10 of them both. That leaves 180
    // intact and 120 damaged, so both limits have room, yet fail if nearly everything gets the
    // same answer.
    expect(seen.accepted).toBeGreaterThan(100);
    expect(seen.refused).toBeGreaterThan(50);
  });
});
