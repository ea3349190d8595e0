import { Injectable } from '@angular/core';
import { bytesToHex, hexToBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import { base58Check } from '#chain-core/model/accounts/base58-check';
import { decodeHexToBinary } from '#toolkit/bytes';
import { toBaseUnits } from '#toolkit/exact-numbers';
import { UserFacingError } from '#toolkit/user-facing-error';
import {
  type CreatedTransaction,
  type CreateTransactionArgs,
  type ExternalBroadcastDetail,
  type HistoryPage,
  type HistoryQuery,
} from '../chain-contract';
import { CHAIN_NAME } from '../vocabulary/chain-names';
import { hasContent, OutsideChainService, tokenTransferCall } from './outside-chain-service';
import { digestOf, type TronTransaction } from './tron-transactions';

export type TronTransfer = Pick<CreateTransactionArgs, 'sendAddress' | 'receiveAddress' | 'amount'>;

/** How far ahead of the phone's clock a transaction may expire. Nodes give it a minute, but phones' clocks differ. */
const LONGEST_MS = 3_600_000;
/** A new transaction expires this long after the last block. */
const VALID_MS = 60_000;
/** How far other branches of the chain may lag behind. */
const BRANCH_MS = 60_000;
/** In sun for each byte. */
const BANDWIDTH_PRICE = 1_000n;
/** In sun: the highest fee for running a token's contract. */
const FEE_LIMIT = 100_000_000;
/** In TRX: the usual fee for running a token's contract. */
const TOKEN_FEE = '10';

/** Users see Tron's addresses in base58. Most of the server's paths use hex: "41" and 40 digits. */
@Injectable({ providedIn: 'root' })
export class TronChainService extends OutsideChainService {
  constructor() {
    super(CHAIN_NAME.Tron);
  }

  // Addresses and signatures

  /** Whether the text is an address, in base58 or in hex. */
  async isAddress(address: string): Promise<boolean> {
    const payload = base58Check.decodeUnsafe(address);
    return /^41[\da-f]{40}$/i.test(payload ? bytesToHex(payload) : address);
  }

  async addressToHex(address: string): Promise<string> {
    return this.toServerAddress(address);
  }

  /** Converts a hex address to base58. Returns any other text unchanged. */
  async addressfromHex(address: string): Promise<string> {
    return this.toShownAddress(address);
  }

  protected override toServerAddress(address: string): string {
    const isHex = /^(0x)?[\da-f]+$/i.test(address);
    return isHex ? address.toLowerCase().replace(/^0x/, '41') : bytesToHex(base58Check.decode(address));
  }

  protected override toShownAddress(address: string): string {
    const isHex = /^(0x|41)[\da-f]{40}$/i.test(address);
    return isHex ? base58Check.encode(hexToBytes(`41${address.slice(2)}`)) : address;
  }

  async getAddressByPrivateKey(privateKey: string): Promise<string> {
    return this.toShownAddress((await this.loadWeb3Service()).getAddressByPrivateKey(privateKey));
  }

  protected signText(text: string, privateKey: string): Promise<string> {
    return this.signHex(hexOfText(text), privateKey);
  }

  /**
   * Decodes numbers and hex texts before the check, because they have the same signature as the text that they encode.
   */
  override readMessage(message: string): Promise<string> {
    return super.readMessage(textOfHex(hexFormOf(message).slice(2)));
  }

  override async signMessage(message: string, privateKey: string): Promise<string> {
    await this.readMessage(message);
    return this.signHex(hexFormOf(message), privateKey);
  }

  /** Signs the characters of the hex text, not the bytes that they encode. */
  private async signHex(hex: string, privateKey: string): Promise<string> {
    return (await this.loadWeb3Service()).signMessage(hex, privateKey, 'TRON');
  }

  // Transfers

  /**
   * A transfer of TRX to an address without an account costs `precisionInteger` more. Callers who send the whole
   * balance must subtract `precisionInteger` from `amount`. Otherwise, it is added to `amount`, and the transfer fails.
   */
  async createTransaction(args: CreateTransactionArgs): Promise<CreatedTransaction<TronTransaction>> {
    const { sendAddress, receiveAddress, privateKey = '', precisionInteger = '0' } = args;
    const contractAddress = this.contractOf(args);
    const activates = !contractAddress && args.trxAddressNotActive;
    const amount =
      activates && args.amount === args.assetBalance
        ? String(BigInt(args.amount) + BigInt(precisionInteger))
        : args.amount;
    const transfer = { sendAddress, receiveAddress, amount };
    const prepared = contractAddress
      ? await this.createTRC20Transaction(transfer, contractAddress)
      : await this.createTrxTransaction(transfer);
    const transaction = await this.sign(prepared, privateKey);
    const fee = activates
      ? precisionInteger
      : this.getTrsFee(transaction, contractAddress ? TOKEN_FEE : undefined);
    return { transaction, fee, amount, txId: transaction.txID };
  }

  async createTrxTransaction(transfer: TronTransfer): Promise<TronTransaction> {
    await this._findError(transfer);
    const owner_address = this.toServerAddress(transfer.sendAddress);
    const to_address = this.toServerAddress(transfer.receiveAddress);
    const transaction = await this.post<TronTransaction>('trans/create', {
      owner_address,
      to_address,
      amount: Number(transfer.amount),
    });
    const value = { owner_address, to_address, amountLong: BigInt(transfer.amount) };
    digestOf(transaction, { contract: [{ type: 'TransferContract', parameter: { value } }] });
    return transaction;
  }

  async createTRC20Transaction(transfer: TronTransfer, contract: string): Promise<TronTransaction> {
    await this._findError(transfer);
    const owner_address = this.toServerAddress(transfer.sendAddress);
    const contract_address = this.toServerAddress(contract);
    const receiver = this.toServerAddress(transfer.receiveAddress);
    const { result, transaction } = await this.post<{
      result?: { message?: string };
      transaction: TronTransaction;
    }>('trans/contract', {
      owner_address,
      contract_address,
      function_selector: 'transfer(address,uint256)',
      input: [
        { type: 'address', value: receiver },
        { type: 'uint256', value: transfer.amount },
      ],
      fee_limit: FEE_LIMIT,
      call_value: 0,
    });
    if (result?.message) throw new UserFacingError(textOfHex(result.message));
    const value = { owner_address, contract_address, data: tokenTransferCall(receiver, transfer.amount) };
    digestOf(transaction, {
      contract: [{ type: 'TriggerSmartContract', parameter: { value } }],
      fee_limit: FEE_LIMIT,
    });
    return transaction;
  }

  protected override endOf({ raw_data: { expiration } }: TronTransaction) {
    return expiration;
  }

  /** Asks for a new transaction, because only its expiry tells the time of the last block. */
  protected override async hasPassed(end: number, sendAddress: string, receiver: string): Promise<boolean> {
    try {
      const { raw_data } = await this.post<TronTransaction>('trans/create', {
        owner_address: this.toServerAddress(sendAddress),
        to_address: this.toServerAddress(receiver),
        amount: 1,
      });
      return raw_data.expiration - VALID_MS > end + BRANCH_MS;
    } catch (error) {
      this.console.warn(error); // nodes prepare no transaction for an address without TRX
      return false;
    }
  }

  /** Signs a transaction, and adds the signature to the same object. */
  async sign(transaction: TronTransaction, privateKey: string): Promise<TronTransaction> {
    if (transaction.signature?.length) throw new Error('Transaction is already signed');
    const digest = digestOf(transaction, transaction.raw_data);
    this.checkFuture(transaction.raw_data.expiration > Date.now() + LONGEST_MS);
    const [{ parameter }] = transaction.raw_data.contract;
    const signer = this.toServerAddress(await this.getAddressByPrivateKey(privateKey));
    if (signer !== this.toServerAddress(parameter.value.owner_address)) {
      throw new Error('Private key does not match address in transaction');
    }
    const signature = (await this.loadWeb3Service()).signDigest(digest, privateKey);
    transaction.signature = [signature.slice(2)];
    return transaction;
  }

  async broadcast(transaction: TronTransaction, detail: ExternalBroadcastDetail): Promise<unknown> {
    if (!transaction.signature?.length) {
      throw new Error(`broadcast transaction:${transaction.txID} need sign`);
    }
    const path = detail.assetSymbol === this.config.symbol ? 'trans/broadcast' : 'trans/trc20/broadcast';
    const from = this.toServerAddress(detail.from);
    const to = this.toServerAddress(detail.to);
    const { result } = await this.post<{ result?: unknown }>(path, {
      ...transaction,
      detail: { ...detail, from, to },
    });
    return result;
  }

  // Fees

  /** The bandwidth that a transaction uses, in bytes. */
  getTrxBandWidth({ raw_data_hex, signature = [] }: TronTransaction): number {
    return (raw_data_hex + signature.join('')).length / 2 + 68;
  }

  /** The fee in sun, if the sender has no free bandwidth. */
  getTrsFee(transaction: TronTransaction, extraTrx = '0'): string {
    const bandwidth = BigInt(this.getTrxBandWidth(transaction));
    return String(bandwidth * BANDWIDTH_PRICE + toBaseUnits(extraTrx, this.config.decimals));
  }

  /** The bandwidth that an address has left, in bytes or as its price in sun. */
  async getAddressBandwidth(address: string, inSun = false): Promise<string> {
    const resource = await this.get<AccountResource>('account/resource', {
      address: this.toServerAddress(address),
    });
    const { freeNetLimit = 0, NetLimit = 0, NetUsed = 0, freeNetUsed = 0 } = resource;
    const left = BigInt(Math.max(0, freeNetLimit + NetLimit - NetUsed - freeNetUsed));
    return String(inSun ? left * BANDWIDTH_PRICE : left);
  }

  // Requests to the server

  getAccountByAddress(address: string): Promise<{ active?: boolean }> {
    return this.get('account', { address: this.toServerAddress(address) });
  }

  /** Whether the address has an account. False, too, if the request fails. */
  async isAddressActive(address: string): Promise<boolean> {
    try {
      return !!(await this.getAccountByAddress(address)).active;
    } catch (error) {
      this.console.error(error);
      return false;
    }
  }

  async getAssetBalance(address: string, contract: string): Promise<{ balance: string; decimal: number }> {
    await this.ensureAddress(address);
    const balance = await this.post<string | undefined>('balance/trc20', {
      owner_address: this.toServerAddress(address),
      contract_address: this.toServerAddress(contract),
    });
    return { balance: balance || '0', decimal: this.config.decimals };
  }

  /** Whether the address has some of the token. False, too, if the request fails. */
  async hasToken(address: string, contract: string): Promise<boolean> {
    try {
      return BigInt((await this.getAssetBalance(address, contract)).balance) > 0n;
    } catch (error) {
      this.console.error(error);
      return false;
    }
  }

  getTransactionByTxId(txId: string): Promise<TronReceipt | undefined> {
    return this.post('trans/receipt', { txId });
  }

  async hasTransactionInBlockById(txId: string): Promise<boolean> {
    return hasContent(await this.getTransactionByTxId(txId));
  }

  /** The `fingerprint` of a page leads to the next page. */
  async getAssetTypeTrans(query: HistoryQuery): Promise<HistoryPage<TronHistoryEntry>> {
    const { contractaddress, pageSize, fingerprint } = query;
    const answer = await this.post<{
      success?: boolean;
      data: TronHistoryEntry[] | null;
      fingerprint?: string;
    }>(`trans/${contractaddress ? this.tokenStandard : 'common'}/history`, {
      address: this.toServerAddress(query.address),
      limit: pageSize,
      contract_address: contractaddress,
      fingerprint,
    });
    if (answer.success !== true) return { hasMore: false, list: [] };
    const list = (answer.data ?? []).map((entry) => {
      const [from, to] = [this.toShownAddress(entry.from), this.toShownAddress(entry.to)];
      const hasFailed = (entry.ret?.[0]?.contractRet ?? 'SUCCESS') !== 'SUCCESS';
      return this.confirmed({ ...entry, from, to }, entry.txID, entry.timestamp, query, hasFailed);
    });
    return { fingerprint: answer.fingerprint, hasMore: !!answer.fingerprint, list };
  }
}

const hexOfText = (text: string): string => `0x${bytesToHex(utf8ToBytes(text))}`;
const textOfHex = (hex: string): string => new TextDecoder().decode(decodeHexToBinary(hex));

/**
 * The hex text that Tron's apps sign for a message. Texts that begin with "0x" stay as they are. Numbers are written in
 * hex digits, and all other texts as the hex digits of their bytes.
 */
function hexFormOf(message: string): string {
  if (message.startsWith('0x')) return message;
  if (!message.trim() || !Number.isFinite(Number(message))) return hexOfText(message);
  const number = /^\s*[+-]?\d+\s*$/.test(message) ? BigInt(message) : Number(message);
  return number.toString(16).replace(/^-?/, '$&0x');
}

/** In bytes; a field that is 0 may be missing. */
interface AccountResource {
  readonly freeNetLimit?: number;
  readonly freeNetUsed?: number;
  readonly NetLimit?: number;
  readonly NetUsed?: number;
}

export interface TronReceipt {
  readonly receipt?: TronCosts;
}

/**
 * The bandwidth and energy that a transaction has used, and the sun that it has paid for them. A field that is 0 may be
 * missing.
 */
export interface TronCosts {
  readonly energy_fee?: number;
  readonly energy_usage_total?: number;
  readonly net_fee?: number;
  readonly net_usage?: number;
}

export interface TronHistoryEntry {
  readonly txID: string;
  readonly from: string;
  readonly to: string;
  /** Milliseconds since 1970. */
  readonly timestamp: number;
  readonly amount?: string | number;
  readonly value?: string;
  readonly token_symbol?: string;
  readonly fee?: string | number;
  readonly net_fee?: number;
  readonly net_usage?: number;
  readonly energy_fee?: number;
  readonly energy_usage?: number;
  /** The result of a contract's call, such as "OUT_OF_ENERGY". */
  readonly ret?: readonly { readonly contractRet?: string }[];
}
