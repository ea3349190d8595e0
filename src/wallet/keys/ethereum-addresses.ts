import { secp256k1 } from '@noble/curves/secp256k1.js';
import { keccak_224, keccak_256, keccak_384, keccak_512 } from '@noble/hashes/sha3.js';
import { bytesToHex } from '@noble/hashes/utils.js';
import { base58Check } from '#chain-core/model/accounts/base58-check';
import { toBytes } from '#wallet/crypto/digests';

const keccaks = { 224: keccak_224, 256: keccak_256, 384: keccak_384, 512: keccak_512 };

/** Keccak as Ethereum uses it: its padding differs from that of the SHA-3 standard. */
export function keccakHex(data: string | Uint8Array, bits: keyof typeof keccaks): string {
  return bytesToHex(keccaks[bits](toBytes(data)));
}

export function keccak256Buffer(data: string | Uint8Array): Uint8Array {
  return keccak_256(toBytes(data));
}

/** Returns the 64 bytes X and Y of a public key in any form. */
export function importPublic(publicKey: Uint8Array): Uint8Array {
  return publicKey.length === 64 ? publicKey : secp256k1.Point.fromBytes(publicKey).toBytes(false).slice(1);
}

/** @param rawKey 64 bytes, as `importPublic` gives them */
export function publicToAddress(rawKey: Uint8Array): Uint8Array {
  return keccak256Buffer(rawKey).slice(-20);
}

/** EIP-55: the letters' case is a checksum. */
export function toChecksumAddress(address: string): string {
  const digits = stripHexPrefix(address).toLowerCase();
  return withChecksum(digits, digits);
}

/** EIP-1191: as EIP-55, with the chain's number in the checksum. */
export function toRskChecksumAddress(address: unknown, chainId: number): string {
  if (typeof address !== 'string') throw new Error('address parameter should be a string.');
  const digits = stripHexPrefix(address).toLowerCase();
  if (!/^[0-9a-f]{40}$/.test(digits)) throw new Error(`Given address is not a valid RSK address: ${address}`);
  return withChecksum(digits, `${chainId}0x${digits}`);
}

/** Tron has the same address bytes as Ethereum, but writes them as Base58 text. */
export const toTronAddress = (hash: Uint8Array): string => base58Check.encode(Uint8Array.of(0x41, ...hash));

function withChecksum(digits: string, checked: string): string {
  const digest = keccakHex(checked, 256);
  return (
    '0x' +
    digits.replace(/[a-f]/g, (letter, at: number) => (digest[at] >= '8' ? letter.toUpperCase() : letter))
  );
}

export const isHexPrefixed = (text: string): boolean => text.startsWith('0x');

export const addHexPrefix = (text: string): string => (isHexPrefixed(text) ? text : '0x' + text);

export const stripHexPrefix = (text: string): string => text.replace(/^0x/i, '');

export const bufferToHex = (bytes: Uint8Array): string => '0x' + bytesToHex(bytes);
