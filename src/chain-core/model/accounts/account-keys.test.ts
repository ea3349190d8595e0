/*
 * Tests keys, signatures, encrypted messages and addresses against published vectors, the noble
 * library and each other. Two layers appear side by side: `keypairHelper` works on raw messages
 * and on keys as given, while `detachedSign` and `asymmetricEncrypt` first hash the message or
 * convert the Ed25519 keys to Curve25519. Much of the rest concerns refusals, where it matters
 * whether a function throws or returns false.
 */
import { ed25519 } from '@noble/curves/ed25519.js';
import {
  bytesToHex as hex,
  hexToBytes as bytes,
  randomBytes,
  utf8ToBytes as utf8,
} from '@noble/hashes/utils.js';
import { sha256 } from '@noble/hashes/sha2.js';
import { describe, expect, it } from 'vitest';
import {
  addressOf,
  asymmetricDecrypt,
  asymmetricEncrypt,
  binaryAddress,
  createKeypair,
  createSecondKeypair,
  detachedSign,
  detachedVerify,
  isAddress,
} from './account-keys';
import { base58Check } from './base58-check';
import { ed2curveHelper, keypairHelper } from './keypairs';

/**
 * Shared by the tests below, and their arrays are mutable. A test that overwrites a key must take
 * a copy with `slice()`, because `subarray()` would share the memory.
 */
const alice = createKeypair('alice');
const bob = createKeypair('bob');

describe('Ed25519 keys and signatures', () => {
  // RFC 8032, section 7.1: seed, public key, message, signature.
  it.each([
    [
      '9d61b19deffd5a60ba844af492ec2cc44449c5697b326919703bac031cae7f60',
      'd75a980182b10ab7d54bfed3c964073a0ee172f3daa62325af021a68f707511a',
      '',
      'e5564300c360ac729086e2cc806e828a84877f1eb8e5d974d873e065224901555fb8821590a33bacc61e39701cf9b46bd25bf5f0595bbe24655141438e7a100b',
    ],
    [
      'c5aa8df43f9f837bedb7442f31dcb7b166d38535076f094b85ce3a2e0b4458f7',
      'fc51cd8e6218a1a38da47ed00230f0580816ed13ba3303ac5deb911548908025',
      'af82',
      '6291d657deec24024827e69c3abe01a30ce548a284743a445e3680d7db5ac3ac18ff9b538d16f290ae67f760984dc6594a7c15e9716ed28dc027beceea1ec40a',
    ],
  ])('signs as RFC 8032 does: seed %s', (seed, publicKey, message, signature) => {
    const keypair = keypairHelper.create(bytes(seed));
    // A secret key has 64 bytes: the seed of 32, followed by the public key.
    expect(hex(keypair.secretKey)).toBe(seed + publicKey);
    expect(hex(keypairHelper.detached_sign(bytes(message), keypair.secretKey))).toBe(signature);
    expect(keypairHelper.detached_verify(bytes(message), bytes(signature), keypair.publicKey)).toBe(true);
  });

  it('signs like the library, with any key and message', () => {
    // Covers message lengths from 0 to 63 with a new seed each time. The library takes the 32-byte
    // seed, the helper the 64-byte key.
    for (let length = 0; length < 64; length++) {
      const [seed, message] = [randomBytes(32), randomBytes(length)];
      const signature = keypairHelper.detached_sign(message, keypairHelper.create(seed).secretKey);
      expect(hex(signature)).toBe(hex(ed25519.sign(message, seed)));
    }
  });

  it('refuses a secret key whose second half is a foreign public key', () => {
    // The public key goes into the hash that a signature is built on, while the secret nonce
    // depends on seed and message. Signatures of one message under two different public halves
    // would together reveal the private scalar, so mismatched halves have to be refused before
    // signing.
    const forged = new Uint8Array([...alice.secretKey.subarray(0, 32), ...bob.publicKey]);
    expect(() => keypairHelper.createBySecretKey(forged)).toThrow('not the public key');
    expect(() => detachedSign(utf8('pay'), forged)).toThrow('not the public key');
    expect(() => keypairHelper.createBySecretKey(alice.secretKey.subarray(0, 32))).toThrow('64 bytes');
    expect(keypairHelper.createBySecretKey(alice.secretKey.slice())).toEqual(alice);
  });

  it('signs with the new key after its buffer was reused', () => {
    // One array object holds two keys in turn. Anything remembered for the object instead of its
    // content would still sign with alice's key after the `set`.
    const buffer = alice.secretKey.slice();
    detachedSign(utf8('pay'), buffer);
    buffer.set(bob.secretKey);
    expect(detachedVerify(utf8('pay'), detachedSign(utf8('pay'), buffer), bob.publicKey)).toBe(true);
  });

  it('signs the digest of a message, and accepts no other signature', () => {
    const message = utf8('pay bob');
    const signature = detachedSign(message, alice.secretKey);
    expect(detachedVerify(message, signature, alice.publicKey)).toBe(true);

    const order = ed25519.Point.Fn.ORDER;
    // The second half of a signature is the number s in little-endian order. `slice` copies it
    // first, because `reverse` works in place and would spoil `signature`. Adding the group order
    // leaves s the same modulo that order, so the equation still holds and only a range check on s
    // can refuse this form.
    const s = BigInt('0x' + hex(signature.slice(32).reverse())) + order;
    const highS = new Uint8Array([
      ...signature.subarray(0, 32),
      ...bytes(s.toString(16).padStart(64, '0')).reverse(),
    ]);
    // Sets just the first byte to 1, which encodes the neutral point. With the same point as first
    // half of the signature and s = 0, the equation holds whatever the message is, so such a key
    // must be refused as a key.
    const smallOrderKey = new Uint8Array(32).fill(1, 0, 1);
    const refused: [string, Uint8Array, Uint8Array][] = [
      ['over the raw message', keypairHelper.detached_sign(message, alice.secretKey), alice.publicKey],
      ['of somebody else', signature, bob.publicKey],
      ['a second form of the same signature', highS, alice.publicKey],
      ['a key under which every message verifies', new Uint8Array(64).fill(1, 0, 1), smallOrderKey],
      ['cut short', signature.subarray(0, 63), alice.publicKey],
      ['with half a key', signature, alice.publicKey.subarray(0, 16)],
      ['with a key that is no point', signature, new Uint8Array(32).fill(255)],
    ];
    // Keeps the cases that verify, so a failure shows their names. Malformed lengths and points
    // must give false here, since an exception would fail the test as well.
    expect(refused.filter(([, ...args]) => detachedVerify(message, ...args))).toEqual([]);
  });
});

describe('encrypted messages', () => {
  it('makes the box of the NaCl test vector', () => {
    // The keys, nonce and message of the NaCl distribution's own tests (box.c, box2.c).
    const secretKey = bytes('5dab087e624a8a4b79e17f8b83800ee66f3bb1292618b6fd1c2f8b27ff88e0eb');
    // These are Curve25519 keys already, so they go to `box` without conversion.
    const publicKey = bytes('8520f0098930a754748b7ddcb43ef75a0dbf3a0d26381af4eba4a98eaa9b4e6a');
    const nonce = bytes('69696ee955b62b73cd62bda875fc73d68219e0036b7a0b37');
    const message = bytes(
      'be075fc53c81f2d5cf141316ebeb0c7b5228c52a4c62cbd44b66849b64244ffce5ecbaaf33bd751a1ac728d45e6c61296cdc3c01233561f41db66cce314adb310e3be8250c46f06dceea3a7fa1348057e2f6556ad6b1318a024a838f21af1fde048977eb48f59ffd4924ca1c60902e52f0a089bc76897040e082f937763848645e0705',
    );
    const box = keypairHelper.box(message, publicKey, secretKey, nonce);
    // The result is 16 bytes longer than the message, because the authentication tag stands in
    // front of the ciphertext.
    expect(hex(box.encryptedMessage)).toBe(
      'f3ffc7703f9400e52a7dfb4b3d3305d98e993b9f48681273c29650ba32fc76ce48332ea7164d96a4476fb8c531a1186ac0dfc17c98dce87b4da7f011ec48c97271d2c20f9b928fe2270d6fb863d51738b48eeee314a7cc8ab932164548e526ae90224368517acfeabd6bb3732bc0e9da99832b61ca01b6de56244a9e88d5f9b37973f622a43d14a6599b1f654cb45a74e355a5',
    );
  });

  it('can only be decrypted by sender and recipient, and only with their own nonce', () => {
    const message = utf8('meet me');
    const first = asymmetricEncrypt(message, bob.publicKey, alice.secretKey);
    const second = asymmetricEncrypt(message, bob.publicKey, alice.secretKey);
    expect(hex(first.nonce)).not.toBe(hex(second.nonce));
    // By default bob reads what alice sent. Swapping the two also works, as alice's secret key
    // with bob's public key yields the same shared key as the reverse.
    const open = (nonce: Uint8Array, reader = bob, sender = alice) =>
      asymmetricDecrypt(first.encryptedMessage, sender.publicKey, reader.secretKey, nonce);
    expect(open(first.nonce)).toEqual(message);
    expect(open(first.nonce, alice, bob)).toEqual(message);
    // A wrong nonce or reader gives false, not an exception. Callers must compare with false
    // before they use the result as bytes.
    expect(open(second.nonce)).toBe(false);
    expect(open(first.nonce, createKeypair('eve'))).toBe(false);
    // Encrypting, in contrast, throws if the recipient's key is not a valid point, as there would
    // be nothing to send.
    expect(() => asymmetricEncrypt(message, new Uint8Array(32).fill(255), alice.secretKey)).toThrow(
      new TypeError('invalid public key'),
    );
  });

  it('converts both halves of a key to the same Curve25519 pair', () => {
    const secret = ed2curveHelper.convertSecretKey(alice.secretKey);
    // No nonce is passed, so `box` makes one and returns it with the message.
    const toBob = keypairHelper.box(utf8('x'), ed2curveHelper.convertPublicKey(bob.publicKey), secret);
    // The form X25519 expects of a secret scalar: the lowest three bits of the first byte are
    // clear, and of the top two bits of the last byte only the lower one is set, hence 64 out of
    // 192.
    expect([secret[0] & 7, secret[31] & 192]).toEqual([0, 64]);
    // Boxed with converted keys but opened with the Ed25519 ones, so this succeeds only if public
    // and secret halves convert to matching keys.
    expect(asymmetricDecrypt(toBob.encryptedMessage, alice.publicKey, bob.secretKey, toBob.nonce)).toEqual(
      utf8('x'),
    );
  });
});

describe('addresses', () => {
  it('consist of the prefix and the digest of the key, with a checksum', () => {
    const address = addressOf(alice.publicKey, 'b');
    expect(address).toMatch(/^b[1-9A-HJ-NP-Za-km-z]{32,33}$/);
    // Another prefix changes the first character and nothing else, so the checksum does not cover
    // the prefix.
    expect(addressOf(hex(alice.publicKey), 'c')).toBe('c' + address.slice(1));
    expect(base58Check.decode(address.slice(1))).toEqual(binaryAddress(alice.publicKey));
    // Base58 writes a leading zero byte as '1'. Twenty such bytes give twenty ones, and the
    // checksum supplies the characters after them.
    expect(base58Check.encode(new Uint8Array(20))).toMatch(/^1{20}[^1]/);
    expect(() => addressOf('abcd', 'b')).toThrow('32 bytes');
  });

  it('belong to the new key after a buffer was reused for it', () => {
    // As with signing, the array stays the same while its content changes. The expected address is
    // made from hex text, which has no link to the buffer.
    const buffer = alice.publicKey.slice();
    addressOf(buffer, 'b');
    buffer.set(bob.publicKey);
    expect(addressOf(buffer, 'b')).toBe(addressOf(hex(bob.publicKey), 'b'));
  });

  it('are valid only with the prefix of the chain and a right checksum', () => {
    const address = addressOf(alice.publicKey, 'b');
    // Picks a character that surely differs from the present one. Both candidates belong to the
    // alphabet, so it is the checksum that fails, unlike the case with '0' below.
    const last = address.at(-1) === 'x' ? 'y' : 'x';
    // The second case holds only five bytes and is still valid, since prefix and checksum decide,
    // not the length of the content. The array in the last case would turn into the right text if
    // converted to a string, so the type has to be checked first.
    const cases: [unknown, boolean][] = [
      [address, true],
      ['b' + base58Check.encode(new Uint8Array(5)), true],
      ['c' + address.slice(1), false],
      [address.slice(0, -1) + last, false],
      [address.slice(0, -1) + '0', false],
      [' ' + address, false],
      ['12345678901234567890', false],
      ['b', false],
      ['', false],
      [undefined, false],
      [[address], false],
    ];
    expect(cases.map(([value]) => isAddress(value, 'b'))).toEqual(cases.map(([, expected]) => expected));
  });

  it('are refused without decoding if the text is huge', () => {
    // Base58 decoding takes time that grows with the square of the length, so 400,000 characters
    // must be turned down by their length alone to stay within the limit.
    const started = performance.now();
    expect(isAddress('b' + 'z'.repeat(400_000), 'b')).toBe(false);
    expect(performance.now() - started).toBeLessThan(100);
  });

  it('say whether a character or the checksum is wrong', () => {
    expect(() => base58Check.decode('')).toThrow('Invalid checksum');
    // A character outside the alphabet is reported as such before any checksum is looked at.
    expect(() => base58Check.decode('0')).toThrow('Non-base58 character');
    expect(base58Check.decodeUnsafe('')).toBeUndefined();
  });
});

describe('key pairs of secrets', () => {
  it('come from the exact text of the secret', () => {
    // An accented letter, the same letter with a combining accent, and a trailing space:
    // normalizing or trimming secrets would merge some of these keys and lock owners out of their
    // accounts.
    const keys = ['café', 'cafe\u0301', 'café '].map((secret) => hex(createKeypair(secret).publicKey));
    expect(new Set(keys).size).toBe(3);
    // The seed is the SHA-256 digest of the secret's UTF-8 bytes.
    expect(hex(createKeypair('café').secretKey.subarray(0, 32))).toBe(hex(sha256(utf8('café'))));
  });

  it('have three forms if they come from a main and a pay secret', () => {
    // Two of the forms equal the key of a single joined secret, 'main-pay' or 'v2:main-pay'. The
    // digest form is compared with fixed keys instead, so a change in its derivation shows up
    // here.
    expect(createSecondKeypair('joined', 'main', 'pay')).toEqual(createKeypair('main-pay'));
    expect(createSecondKeypair('v2', 'main', 'pay')).toEqual(createKeypair('v2:main-pay'));
    // Checks secrets whose digests are invalid UTF-8: `TextDecoder` would turn these digests into other keys.
    expect(hex(createSecondKeypair('digest', 'main2', 'pay').publicKey)).toBe(
      '0697dc80fbb03a6436b4128619a7ee6ae06ba75bf60836d273c58bd2c27b13e0',
    );
    expect(hex(createSecondKeypair('digest', 'main8', 'pay').publicKey)).toBe(
      'b95d0cc39d61b63762065984f4dcaf3e9dc277240a770e7bc255516d5244e7d0',
    );
  });
});
