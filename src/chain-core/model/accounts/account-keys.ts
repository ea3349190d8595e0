import { md5, ripemd160 } from '@noble/hashes/legacy.js';
import { sha256 } from '@noble/hashes/sha2.js';
import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import { base64, hex } from '@scure/base';
import { encodeStringToUTF8 } from '#toolkit/bytes';
import { RecentlyUsed } from '#toolkit/recently-used';
import { base58Check } from './base58-check';
import { ed2curveHelper, keypairHelper, type Keypair, type EncryptedMessage } from './keypairs';

export type { Keypair, EncryptedMessage };

/** Makes the key pair of a secret text, without trimming or normalising the text. */
export function createKeypair(secret: string): Keypair {
  return keypairHelper.create(sha256(encodeStringToUTF8(secret)));
}

/**
 * How an account's second key pair is derived from its main and its second secret: `joined` on the home chain, `v2` on
 * all other chains, `digest` for their older accounts.
 */
export type SecondKeyForm = 'joined' | 'v2' | 'digest';

export function createSecondKeypair(form: SecondKeyForm, mainSecret: string, secondSecret: string): Keypair {
  return createKeypair(secondKeySecrets[form](mainSecret, secondSecret));
}

export type TextEncoding = 'hex' | 'base64';

/** A key or a signature as text. */
export const toText = (bytes: Uint8Array, encoding: TextEncoding = 'hex'): string =>
  ({ hex, base64 })[encoding].encode(bytes);

/** Functions that make and check second keys of one form. */
export function secondKeyOperations(form: SecondKeyForm) {
  const keypair = async (mainSecret: string, secondSecret: string) =>
    createSecondKeypair(form, mainSecret, secondSecret);
  const publicKey = async (mainSecret: string, secondSecret: string) =>
    (await keypair(mainSecret, secondSecret)).publicKey;
  const publicKeyText = async (mainSecret: string, secondSecret: string, encoding?: TextEncoding) =>
    toText(await publicKey(mainSecret, secondSecret), encoding);
  /** Compares texts, so a public key in upper case doesn't match. */
  const check = async (mainSecret: string, secondSecret: string, expected: string) =>
    (await publicKeyText(mainSecret, secondSecret)) === expected;
  return { keypair, publicKey, publicKeyText, check };
}

const secondKeySecrets: Record<SecondKeyForm, (mainSecret: string, secondSecret: string) => string> = {
  joined: (mainSecret, secondSecret) => `${mainSecret}-${secondSecret}`,
  v2: (mainSecret, secondSecret) => `v2:${mainSecret}-${secondSecret}`,
  digest: (mainSecret, secondSecret) =>
    decodeDigest(
      sha256(encodeStringToUTF8(`${mainSecret}-${bytesToHex(md5(encodeStringToUTF8(secondSecret)))}`)),
    ),
};

/**
 * Replaces each invalid byte by U+FFFD. A plain `TextDecoder` can replace several bytes by one, and so change the key.
 */
function decodeDigest(digest: Uint8Array): string {
  const character = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true });
  let text = '';
  for (let at = 0; at < digest.length;) {
    const length = digest[at] > 0xef ? 4 : digest[at] > 0xdf ? 3 : digest[at] > 0xbf ? 2 : 1;
    try {
      text += character.decode(digest.subarray(at, at + length));
      at += length;
    } catch {
      text += '\ufffd';
      at++;
    }
  }
  return text;
}

/** The 20 bytes that an address represents. */
export function binaryAddress(publicKey: Uint8Array): Uint8Array {
  if (publicKey.length !== 32) throw new RangeError(`A public key has 32 bytes, not ${publicKey.length}`);
  return ripemd160(sha256(publicKey));
}

/** @param prefix the chain's `bnid`: "b" on a main net, "c" on a test net. */
export function addressOf(publicKey: Uint8Array | string, prefix: string): string {
  if (typeof publicKey !== 'string') return prefix + base58Check.encode(binaryAddress(publicKey));
  let text = addressTexts.get(publicKey);
  if (!text) {
    text = base58Check.encode(binaryAddress(hexToBytes(publicKey)));
    addressTexts.set(publicKey, text);
  }
  return prefix + text;
}

/** The same accounts appear again and again in the blocks of a chain, so their addresses are cached. */
const addressTexts = new RecentlyUsed<string, string>(10_000);
const knownAddresses = new RecentlyUsed<string, true>(10_000);

/**
 * Longer texts are refused as addresses without decoding, because the time to decode grows with the square of the
 * length. Real addresses have at most 34 characters.
 */
const LONGEST_ADDRESS = 512;

export function isAddress(value: unknown, prefix: string): value is string {
  if (typeof value !== 'string' || value[0] !== prefix || value.length > LONGEST_ADDRESS) return false;
  if (knownAddresses.get(value)) return true;
  const isValid = base58Check.decodeUnsafe(value.slice(1)) !== undefined;
  if (isValid) knownAddresses.set(value, true);
  return isValid;
}

/** Signs the SHA-256 digest of the message, not the message itself. */
export function detachedSign(message: Uint8Array, secretKey: Uint8Array): Uint8Array {
  return keypairHelper.detached_sign(sha256(message), secretKey);
}

export function detachedVerify(message: Uint8Array, signature: Uint8Array, publicKey: Uint8Array): boolean {
  return keypairHelper.detached_verify(sha256(message), signature, publicKey);
}

/** Encrypts a message from one account to another, with their Ed25519 keys. */
export function asymmetricEncrypt(
  message: Uint8Array,
  publicKey: Uint8Array,
  secretKey: Uint8Array,
): EncryptedMessage {
  const { convertPublicKey, convertSecretKey } = ed2curveHelper;
  return keypairHelper.box(message, convertPublicKey(publicKey), convertSecretKey(secretKey));
}

/**
 * Returns the message, or false if it wasn't encrypted with these keys and this nonce. Can throw if a key is malformed.
 */
export function asymmetricDecrypt(
  encryptedMessage: Uint8Array,
  publicKey: Uint8Array,
  secretKey: Uint8Array,
  nonce: Uint8Array,
): Uint8Array | false {
  const { convertPublicKey, convertSecretKey } = ed2curveHelper;
  return keypairHelper.open(
    encryptedMessage,
    nonce,
    convertPublicKey(publicKey),
    convertSecretKey(secretKey),
  );
}
