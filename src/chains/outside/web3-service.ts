import { keccak_256 } from '@noble/hashes/sha3.js';
import { concatBytes, hexToBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import { addr, Transaction } from 'micro-eth-signer';
import { serializeSignature, sign } from 'micro-eth-signer/utils.js';
import { addHexPrefix, stripHexPrefix } from '#wallet/keys/ethereum-addresses';
import { PrivateKeySizeError } from '../chain-contract';

/** Prices and the value are in wei. A legacy transaction has one price for its gas. */
export type EvmTransaction = {
  readonly nonce: bigint;
  readonly to: string;
  readonly value: bigint;
  readonly gasLimit: bigint;
  readonly chainId: bigint;
  readonly data: string;
} & EvmGasPrice;

export type EvmGasPrice =
  { readonly gasPrice: bigint } | { readonly maxFeePerGas: bigint; readonly maxPriorityFeePerGas: bigint };

/**
 * The address of a private key, in EIP-55's mixed case. Tron's accounts have the same keys, and the same bytes in their
 * addresses.
 */
export function getAddressByPrivateKey(privateKey: string): string {
  return addr.fromPrivateKey(keyBytes(privateKey));
}

/** Whether the text is an address, with or without "0x". In mixed case, its checksum must be right. */
export function isAddress(text: string): boolean {
  return addr.isValid(addHexPrefix(text));
}

export function signTransaction(
  transaction: EvmTransaction,
  privateKey: string,
): { rawTransaction: string; transactionHash: string } {
  const to = addHexPrefix(transaction.to);
  const prepared =
    'gasPrice' in transaction
      ? Transaction.prepare({ ...transaction, to, type: 'legacy' })
      : Transaction.prepare({ ...transaction, to });
  const signed = prepared.signBy(keyBytes(privateKey), false);
  return { rawTransaction: signed.toHex(), transactionHash: signed.hash };
}

/** The sender, nonce and id of a signed transaction, or undefined if the text is not one. */
export function readTransaction(raw: string): { sender: string; nonce: bigint; hash: string } | undefined {
  try {
    const signed = Transaction.fromHex(raw);
    return { sender: signed.sender, nonce: signed.raw.nonce, hash: signed.hash };
  } catch {
    return undefined;
  }
}

/** Signs a text as EIP-191 describes, or TIP-191, which differs only by the chain's name. */
export function signMessage(
  message: string,
  privateKey: string,
  chain: 'Ethereum' | 'TRON' = 'Ethereum',
): string {
  const bytes = utf8ToBytes(message);
  const opening = utf8ToBytes(`\x19${chain} Signed Message:\n${bytes.length}`);
  return signDigest(keccak_256(concatBytes(opening, bytes)), privateKey);
}

/** The signature of a digest: r, s and v, with "0x". */
export function signDigest(digest: Uint8Array, privateKey: string): string {
  const { r, s, recovery } = sign(digest, keyBytes(privateKey), false);
  return serializeSignature({ r, s, yParity: recovery! });
}

const KEY_BYTES = 32;

/** The bytes of a private key. The library's own errors are replaced, because they could contain parts of it. */
function keyBytes(privateKey: string): Uint8Array {
  const hex = stripHexPrefix(privateKey);
  if (hex.length !== KEY_BYTES * 2) throw new PrivateKeySizeError(KEY_BYTES);
  if (!addr.isValidPrivateKey(hex)) throw new Error('privateKey input error');
  return hexToBytes(hex);
}
