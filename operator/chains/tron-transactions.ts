/*
 * Builds, signs and checks Tron transfers, and converts addresses to the hex form used throughout.
 * makeTransaction encodes the raw data and hashes it into the id; makeTransfer signs that id.
 * readTransfer goes the opposite way, from id and signature back to sender, recipient and sum, and
 * throws if anything does not fit.
 */
import { createHash } from 'node:crypto';
import { createBase58check } from '@scure/base';
import { recoverAddress, type Wallet } from 'ethers';
import { attempt, demand } from '../routes';
import type { Gift } from './chain';
import { outsideAssets } from './outside-assets';
import { readTransferCall, transferCall } from './outside-chain';
import { decodeRaw, encodeRaw, type TronContract, type TronRaw } from './tron-messages';

const assets = outsideAssets.TRON;
/**
 * TRX has to stay first in the list. Other code compares assets with it by identity, so they must
 * come from this same list.
 */
export const [TRX] = assets;

export interface SignedTransaction {
  readonly txID: string;
  readonly raw_data_hex: string;
  readonly signature: readonly string[];
}

/** Makes an unsigned transaction, as a Tron node does after the block with that height. */
export function makeTransaction(
  height: number,
  type: TronContract['type'],
  value: TronContract['parameter']['value'],
  further: Partial<TronRaw> = {},
  now = Date.now(),
) {
  // The reference holds the lowest two bytes of the height: 70,000 % 65,536 is 4,464, or "1170" in
  // hex. Entries of further come last and so replace those above.
  const raw: TronRaw = {
    contract: [{ type, parameter: { type_url: `type.googleapis.com/protocol.${type}`, value } }],
    ref_block_bytes: (height % 2 ** 16).toString(16).padStart(4, '0'),
    ref_block_hash: sha256(String(height)).toString('hex', 0, 8),
    timestamp: now,
    expiration: now + 60_000,
    ...further,
  };
  // The id is the hash of exactly these bytes, so a later change to raw_data alone would alter
  // neither the id nor what is signed.
  const bytes = encodeRaw(raw);
  return {
    visible: false,
    txID: sha256(bytes).toString('hex'),
    raw_data: raw,
    raw_data_hex: Buffer.from(bytes).toString('hex'),
  };
}

/** Makes and signs a transfer of TRX or of a token. */
export function makeTransfer(
  height: number,
  owner: Wallet,
  recipient: string,
  { asset, amount }: Gift,
  memo = '',
) {
  const { contract } = assets.find(({ symbol }) => symbol === asset)!;
  const owner_address = fromEvm(owner.address);
  const data = Buffer.from(memo).toString('hex');
  const call = { owner_address, contract_address: contract, data: tokenCall(recipient, amount) };
  const payment = { owner_address, to_address: recipient, amount: Number(amount) };
  // An asset without a contract is TRX. The fee limit of 100,000,000 sun leaves ample room for the
  // 13,028,500 that the dearest token transfer costs in energy.
  const transaction = contract
    ? makeTransaction(height, 'TriggerSmartContract', call, { fee_limit: 10 ** 8, data })
    : makeTransaction(height, 'TransferContract', payment, { data });
  // Signs the 32 bytes of the id. Without "0x" the signature has 130 hex digits.
  const signature = owner.signingKey.sign(`0x${transaction.txID}`).serialized.slice(2);
  return { ...transaction, signature: [signature] };
}

/** Checks a transaction's signature, and reads what it moves from nothing but its signed bytes. */
export function readTransfer({ txID, raw_data_hex, signature }: SignedTransaction) {
  const bytes = Buffer.from(raw_data_hex, 'hex');
  // The signature covers only the id, so this check ties it to the raw data. Without it, a valid
  // signature could stand beside other bytes.
  demand(sha256(bytes).toString('hex') === txID, 'The transaction id is not the hash of the raw data');
  const { contract, expiration, fee_limit: feeLimit = 0 } = attempt(() => decodeRaw(bytes), NO_TRANSFER);
  const value = contract[0].parameter.value as Record<string, string>;
  const { owner_address: sender, contract_address } = value;
  // Recovers the signer from the signature, so no public key has to be sent along.
  const signer = attempt(() => fromEvm(recoverAddress(`0x${txID}`, `0x${signature[0]}`)), NO_TRANSFER);
  demand(signer === sender, `SIGERROR: Validate signature error: signed by ${signer}, owned by ${sender}`);

  const asset = contract_address ? assets.find(({ contract }) => contract === contract_address) : TRX;
  // Refuses calls of unknown contracts, and calls that would move TRX besides the token.
  demand(asset && !value['call_value'], NO_TRANSFER);
  const [recipient, sum] =
    asset === TRX ? [value['to_address'], BigInt(value['amount'] ?? 0)] : readTokenCall(value['data']);
  // A TRX payment without an amount was read as 0 and ends here as well.
  demand(sum > 0n, 'CONTRACT_VALIDATE_ERROR: Amount must be greater than 0.');
  // Only TRX is refused here; a token may go back to its sender.
  demand(asset !== TRX || recipient !== sender, 'CONTRACT_VALIDATE_ERROR: Cannot transfer TRX to yourself.');
  return { sender, asset, recipient, sum, expiration, feeLimit };
}

const NO_TRANSFER = 'CONTRACT_VALIDATE_ERROR: this is no signed transfer';

export function tokenCall(recipient: string, amount: bigint): string {
  // The contract call takes an Ethereum address, so "0x" replaces the leading "41". Tron's data
  // field has no "0x", so the result loses it.
  return transferCall(`0x${recipient.slice(2)}`, amount).slice(2);
}

function readTokenCall(data: string): [recipient: string, amount: bigint] {
  const [recipient, amount] = readTransferCall(`0x${data}`);
  return [fromEvm(recipient), amount];
}

/** Converts an address to its hex form, in which the ledger stores it: "41" and 40 digits. */
export function tronAddress(value: unknown): string | undefined {
  if (typeof value !== 'string') return undefined;
  // Only the hex form may be put in lower case, since Base58 distinguishes case. An Ethereum
  // address is taken too: "0xAB…" becomes "41ab…".
  const hex = value.startsWith('T') ? fromBase58(value) : value.toLowerCase().replace(/^0x/, '41');
  // Also refuses Base58 texts that decode to another length or first byte.
  return hex && /^41[\da-f]{40}$/.test(hex) ? hex : undefined;
}

function fromBase58(address: string): string | undefined {
  try {
    return Buffer.from(base58check.decode(address)).toString('hex');
  } catch {
    // A wrong checksum or character means "no Tron address", not an error: the faucet tries one
    // text on every chain and must be able to go on.
    return undefined;
  }
}

/** The Tron address that belongs to the same key as an Ethereum address. */
export function fromEvm(address: string): string {
  // Lower case matters, because addresses are compared as plain texts.
  return `41${address.slice(2).toLowerCase()}`;
}

function sha256(data: string | Uint8Array): Buffer {
  return createHash('sha256').update(data).digest();
}

/**
 * The library itself applies the hash twice for the checksum, so it gets the single one.
 */
const base58check = createBase58check(sha256);
