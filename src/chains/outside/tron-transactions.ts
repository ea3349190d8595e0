import { sha256 } from '@noble/hashes/sha2.js';
import { bytesToHex } from '@noble/hashes/utils.js';
import { bytes, hex, list, message, text, uint32, uint64 } from '#chain-core/model/wire/fields';
import { defineModel } from '#chain-core/model/wire/message-model';

/** A transaction as Tron's nodes write it: addresses and bytes are hex texts, amounts are in sun. */
export interface TronTransaction {
  /** The SHA-256 of the raw data's bytes. */
  readonly txID: string;
  readonly raw_data: TronRawData;
  readonly raw_data_hex: string;
  signature?: string[];
}

/** The content of a transaction, without its times and its reference block. */
export interface TronOrder {
  readonly contract: readonly [TronContract];
  readonly fee_limit?: number;
}

export interface TronContract {
  readonly type: string;
  readonly parameter: { readonly value: { readonly owner_address: string } };
}

/** The content of a transaction, with the times and the reference block that the server adds. */
export interface TronRawData extends TronOrder {
  readonly ref_block_bytes: string;
  readonly ref_block_hash: string;
  /** Milliseconds since 1970, like `timestamp`. */
  readonly expiration: number;
  readonly timestamp: number;
}

/**
 * The digest to be signed. Throws unless the server has prepared exactly the ordered transaction: its bytes could hide
 * other fields, such as a memo or another signer's permission.
 */
export function digestOf(transaction: TronTransaction, order: TronOrder): Uint8Array {
  if (!transaction?.raw_data) throw new Error('The server prepared no transaction');
  const { ref_block_bytes, ref_block_hash, expiration, timestamp } = transaction.raw_data;
  const expected = encode({ ref_block_bytes, ref_block_hash, expiration, timestamp, ...order });
  const digest = sha256(expected);
  if (transaction.raw_data_hex !== bytesToHex(expected) || transaction.txID !== bytesToHex(digest)) {
    throw new Error('The server prepared another transaction than the wanted one. It was not signed.');
  }
  return digest;
}

// Tron's own messages, as far as transfers need them.

class TransferContract extends defineModel('TransferContract', {
  owner: hex(1, 'owner_address'),
  receiver: hex(2, 'to_address'),
  amountLong: uint64(3, 'amount'),
}) {}

class TriggerSmartContract extends defineModel('TriggerSmartContract', {
  owner: hex(1, 'owner_address'),
  contract: hex(2, 'contract_address'),
  call: hex(4, 'data'),
}) {}

class Parameter extends defineModel('Parameter', { type_url: text(1), value: bytes(2) }) {}

class Contract extends defineModel('Contract', { type: uint32(1), parameter: message(2, Parameter) }) {}

class RawData extends defineModel('RawData', {
  blockBytes: hex(1, 'ref_block_bytes'),
  blockHash: hex(4, 'ref_block_hash'),
  expirationLong: uint64(8, 'expiration'),
  contract: list(message(11, Contract)),
  timestampLong: uint64(14, 'timestamp'),
  feeLimitLong: uint64(18, 'fee_limit'),
}) {}

const contracts = new Map([
  ['TransferContract', { number: 1, model: TransferContract }],
  ['TriggerSmartContract', { number: 31, model: TriggerSmartContract }],
]);

function encode({ contract: [{ type, parameter }], ...rest }: TronRawData): Uint8Array {
  const known = contracts.get(type);
  if (!known) throw new Error(`A ${type} is no transfer`);
  const type_url = `type.googleapis.com/protocol.${type}`;
  const value = new known.model(parameter.value).getBytes();
  const contract = [{ type: known.number, parameter: { type_url, value } }];
  return RawData.fromObject({ ...rest, contract }).getBytes();
}
