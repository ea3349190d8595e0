import { hsalsa, xsalsa20poly1305 } from '@noble/ciphers/salsa.js';
import { u32 } from '@noble/ciphers/utils.js';
import { ed25519, x25519 } from '@noble/curves/ed25519.js';
import { bytesToNumberLE, concatBytes, equalBytes } from '@noble/curves/utils.js';
import { sha512 } from '@noble/hashes/sha2.js';
import { randomBytes } from '@noble/hashes/utils.js';

/** An Ed25519 key pair in its NaCl form: the secret key is the 32-byte seed followed by the public key. */
export interface Keypair {
  readonly secretKey: Uint8Array;
  readonly publicKey: Uint8Array;
}

export interface EncryptedMessage {
  readonly encryptedMessage: Uint8Array;
  /** Not secret: it is sent with the message, which can't be decrypted without it. */
  readonly nonce: Uint8Array;
}

/**
 * Signs and verifies for this process. A host may put faster functions here, but they must be proven to give the same
 * results: if two nodes disagree about a signature, the chain forks.
 */
export const signatures = { sign, verify: verifyStrictly };

/**
 * Signs as in RFC 8032, section 5.1.6. The library's own function would derive the public key again, which is half of
 * its work.
 */
function sign(message: Uint8Array, secretKey: Uint8Array): Uint8Array {
  const { prefix, scalar, pointBytes: publicKey } = signingKeyOf(secretKey);
  const { BASE, Fn } = ed25519.Point;
  const nonce = hashToScalar(prefix, message);
  const commitment = BASE.multiply(nonce).toBytes();
  const challenge = hashToScalar(commitment, publicKey, message);
  return concatBytes(commitment, Fn.toBytes(Fn.create(nonce + challenge * scalar)));
}

/**
 * Verifies as in RFC 8032, but also refuses public keys of small order, for which anybody can sign. Returns false for
 * malformed keys and signatures instead of throwing.
 */
export function verifyStrictly(message: Uint8Array, signature: Uint8Array, publicKey: Uint8Array): boolean {
  try {
    return ed25519.verify(signature, message, publicKey, { zip215: false });
  } catch {
    return false;
  }
}

/** Ed25519 signatures over the given bytes, and NaCl boxes between Curve25519 keys. */
export const keypairHelper = {
  create(seed: Uint8Array): Keypair {
    const signingKey = ed25519.utils.getExtendedPublicKey(seed);
    const secretKey = concatBytes(seed, signingKey.pointBytes);
    signingKeys.set(secretKey, signingKey);
    return { secretKey, publicKey: secretKey.slice(32) };
  },

  createBySecretKey(secretKey: Uint8Array): Keypair {
    signingKeyOf(secretKey);
    return { secretKey, publicKey: secretKey.slice(32) };
  },

  detached_sign(message: Uint8Array, secretKey: Uint8Array): Uint8Array {
    signingKeyOf(secretKey);
    return signatures.sign(message, secretKey);
  },

  detached_verify(message: Uint8Array, signature: Uint8Array, publicKey: Uint8Array): boolean {
    return signatures.verify(message, signature, publicKey);
  },

  /** Without a given nonce, uses a random one: two messages with the same nonce would reveal each other. */
  box(
    message: Uint8Array,
    publicKey: Uint8Array,
    secretKey: Uint8Array,
    nonce: Uint8Array = randomBytes(24),
  ): EncryptedMessage {
    return {
      encryptedMessage: xsalsa20poly1305(boxKey(publicKey, secretKey), nonce).encrypt(message),
      nonce,
    };
  },

  open(
    encryptedMessage: Uint8Array,
    nonce: Uint8Array,
    publicKey: Uint8Array,
    secretKey: Uint8Array,
  ): Uint8Array | false {
    try {
      return xsalsa20poly1305(boxKey(publicKey, secretKey), nonce).decrypt(encryptedMessage);
    } catch {
      return false;
    }
  },
};

/** Converts Ed25519 keys to the Curve25519 keys that boxes need. */
export const ed2curveHelper = {
  convertPublicKey(publicKey: Uint8Array): Uint8Array {
    try {
      return ed25519.utils.toMontgomery(publicKey);
    } catch {
      throw new TypeError('invalid public key');
    }
  },

  convertSecretKey(secretKey: Uint8Array): Uint8Array {
    return ed25519.utils.toMontgomerySecret(secretKey.subarray(0, 32));
  },
};

type SigningKey = ReturnType<typeof ed25519.utils.getExtendedPublicKey>;

const signingKeys = new WeakMap<Uint8Array, SigningKey>();

/** Refuses a secret key whose second half isn't its own public key: signing with it could reveal the secret key. */
function signingKeyOf(secretKey: Uint8Array): SigningKey {
  const known = signingKeys.get(secretKey);
  // The caller may have reused the buffer for another key.
  if (known && equalBytes(known.pointBytes, secretKey.subarray(32))) return known;
  if (secretKey.length !== 64)
    throw new RangeError(`A secret key has 64 bytes, this one ${secretKey.length}`);
  const signingKey = ed25519.utils.getExtendedPublicKey(secretKey.subarray(0, 32));
  if (!equalBytes(signingKey.pointBytes, secretKey.subarray(32)))
    throw new Error('The second half of the secret key is not the public key of its first half');
  signingKeys.set(secretKey, signingKey);
  return signingKey;
}

function hashToScalar(...parts: Uint8Array[]): bigint {
  return ed25519.Point.Fn.create(bytesToNumberLE(sha512(concatBytes(...parts))));
}

const SIGMA = u32(new TextEncoder().encode('expand 32-byte k'));

function boxKey(publicKey: Uint8Array, secretKey: Uint8Array): Uint8Array {
  const key = new Uint8Array(32);
  hsalsa(SIGMA, u32(x25519.getSharedSecret(secretKey, publicKey)), new Uint32Array(4), u32(key));
  return key;
}
