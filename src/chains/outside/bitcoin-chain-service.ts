import { Injectable } from '@angular/core';
import { fromBaseUnits, toBaseUnits } from '#toolkit/exact-numbers';
import { isRecent } from '#toolkit/is-recent';
import {
  createBitcoinPsbt,
  getBitcoinAddressFromPrivateKey,
  isBitcoinAddress,
  type BitcoinOutput,
} from '#wallet/keys/bitcoin';
import type { ChainAuthInfo, ChainTokenDetail } from '#wallet/stores/wallet-records';
import {
  TRANS_STATUS,
  type ChainServiceInterface,
  type ChainTransactionRecord,
  type CreatedTransaction,
  type CreateTransactionArgs,
  type HistoryPage,
  type HistoryQuery,
  type OutsideAddressAssets,
  type TokenListQuery,
  type TokenPage,
} from '../chain-contract';
import { ChainServiceBase } from '../chain-service-base';
import { CHAIN_NAME } from '../vocabulary/chain-names';
import { AUTH_CHAIN_ID } from '../vocabulary/device-authorisation';

/** An output of an address that nothing has spent yet. */
export interface BitcoinUnspentOutput extends BitcoinOutput {
  /** The height of its block; 0 while it waits for one. */
  readonly height: number;
}

/** A transaction as the indexer describes it. Amounts are satoshi. */
export interface BitcoinHistoryEntry {
  readonly txid: string;
  readonly vin: readonly BitcoinEnd[];
  readonly vout: readonly BitcoinEnd[];
  /** -1 while it waits for a block. */
  readonly blockHeight: number;
  /** Seconds since 1970. */
  readonly blockTime: number;
  readonly fees: string;
  readonly hex?: string;
}

interface BitcoinEnd {
  /**
   * The addresses of an input or output. Missing for some outputs that are no payment. For others, the indexer names
   * their kind, such as "OP_RETURN (…)".
   */
  readonly addresses?: readonly string[] | null;
  /** False if `addresses` contains no address. */
  readonly isAddress?: boolean;
  readonly value?: string;
}

interface AddressRecord {
  readonly balance: string;
  readonly error?: string;
  /** The page of transactions. Pages after the last one repeat it. */
  readonly page?: number;
  readonly transactions?: readonly BitcoinHistoryEntry[];
}

/** The indexer's path for each kind of request. The operator's proxy forwards the requests. */
const SERVER_API = {
  getAddressInfo: '/api/v2/address/{{address}}',
  getTransactionByTxHash: '/api/v2/tx/{{txid}}',
  sendSignedTransaction: '/api/v2/sendtx/{{hex}}',
  get1000bFeeRateBtc: '/api/v2/estimatefee/{{blockHeight}}',
  getUtxos: '/api/v2/utxo/{{address}}',
  getTxInfo: '/api/v2/tx/{{txid}}',
} as const;

const TIMEOUT_MS = 30_000;
/** Within how many blocks a transaction should be confirmed. */
const FEE_TARGET_BLOCKS = 6;
/** Milliseconds for which an estimated fee rate is used: about the time between two blocks. */
const FEE_RATE_MS = 600_000;

/** Computes addresses, amounts and signatures on this device, and asks the chain through the operator's proxy. */
@Injectable({ providedIn: 'root' })
export class BitcoinChainService extends ChainServiceBase<'Bitcoin'> implements ChainServiceInterface {
  private feeRate?: { readonly rate: string; readonly time: number };

  constructor() {
    super(CHAIN_NAME.Bitcoin);
  }

  // Addresses and keys

  isAddress(address: string): Promise<boolean> {
    return isBitcoinAddress(address, this.config.coinId);
  }

  async getAddressByPrivateKey(privateKey: string, purpose = 44): Promise<string> {
    return (await getBitcoinAddressFromPrivateKey(privateKey, this.config.coinId, purpose)).address;
  }

  async fromUnit(units: string): Promise<string> {
    return fromBaseUnits(units || '0', this.config.decimals);
  }

  /** The authorisation of a key, under its legacy address. It has no signature yet, so the operator can't accept it. */
  async getChainAuthInfo(privateKey: string, _deviceId: string): Promise<ChainAuthInfo> {
    // The text says: signing authorisations is not connected yet.
    this.console.error('未接入 btc 签名授权信息');
    const address = await this.getAddressByPrivateKey(privateKey);
    return { chainId: AUTH_CHAIN_ID.BITCOIN_CHAIN, address, signature: '' };
  }

  async signMessage(message: string, _privateKey: string): Promise<string> {
    // The text says: signing messages is not connected yet.
    this.console.error('未接入 btc 签名信息');
    return message;
  }

  // Balances

  async getAddressBalance(address: string, force = false): Promise<string> {
    await this.ensureAddress(address);
    return this.cachedBalance(address, force, async () => (await this.askAddress(address)).balance);
  }

  async getAddressAssets(address: string): Promise<OutsideAddressAssets> {
    const { symbol, decimals } = this.config;
    const amount = await this.getAddressBalance(address, true);
    return { address, assets: { [symbol]: { amount, decimals, assetType: symbol } } };
  }

  private async ensureAddress(address: string): Promise<void> {
    if (!(await this.isAddress(address))) throw new Error(`address:${address} is not address.`);
  }

  private async askAddress(address: string, query?: object): Promise<AddressRecord> {
    const record = await this.ask<AddressRecord>('getAddressInfo', { address }, query);
    if (record.error) throw new Error(record.error);
    return record;
  }

  /**
   * The unspent outputs of an address that are in a block. A transfer also reads the transactions that made its inputs,
   * to prove their values.
   */
  async getUtxos(address: string): Promise<BitcoinUnspentOutput[]> {
    await this.ensureAddress(address);
    const outputs = await this.ask<BitcoinUnspentOutput[]>('getUtxos', { address });
    return outputs.filter(({ height }) => height > 0).map((output) => ({ ...output, txHex: '' }));
  }

  // Transfers

  async createTransaction(args: CreateTransactionArgs): Promise<CreatedTransaction<string>> {
    const { utxos, privateKey = '', sendAddress, receiveAddress, amount } = args;
    if (!utxos) throw new Error('need input utxos!');
    await this._findError(args);
    const { fee, txHex, txId } = await createBitcoinPsbt({
      coinName: this.config.coinId,
      privateKey,
      utxos,
      senderId: sendAddress,
      recipientId: receiveAddress,
      amount,
      feeRate: await this.currentFeeRate(),
      readTransaction: async (txid) => (await this.getTxInfo(txid)).hex ?? '',
    });
    return { transaction: txHex, fee, amount, txId };
  }

  private async currentFeeRate(): Promise<string> {
    const isFresh = this.feeRate && isRecent(this.feeRate.time, FEE_RATE_MS);
    if (!isFresh) this.feeRate = { rate: await this.getFeeRate(), time: Date.now() };
    return this.feeRate!.rate;
  }

  /** The fee rate in satoshi per virtual byte: at least 1, because many nodes refuse transactions with less. */
  async getFeeRate(): Promise<string> {
    const estimate = await this.ask<string>('get1000bFeeRateBtc', { blockHeight: FEE_TARGET_BLOCKS });
    const per1000Bytes = toBaseUnits(String(estimate), this.config.decimals);
    if (per1000Bytes <= 0n) throw new Error(`Nobody knows the fee rate now: ${estimate}`);
    return String(per1000Bytes < 1000n ? 1n : per1000Bytes / 1000n);
  }

  async broadcast(hex: string): Promise<true> {
    const { error } = await this.ask<{ error?: IndexerError }>('sendSignedTransaction', { hex });
    if (error) throw new Error(textOf(error));
    return true;
  }

  // Histories

  getTxInfo(txid: string): Promise<BitcoinHistoryEntry> {
    return this.ask('getTxInfo', { txid });
  }

  async hasTransactionInBlockById(txid: string): Promise<boolean> {
    return ((await this.heightOf(txid)) ?? 0) > 0;
  }

  /** The indexer also knows waiting transactions, which have no list of their own. */
  override async hasArrived(_sendAddress: string, txid: string): Promise<boolean> {
    return (await this.heightOf(txid)) !== undefined;
  }

  /** The height of a transaction's block, or -1 while it waits for one. Undefined if the indexer doesn't know it. */
  private async heightOf(txid: string): Promise<number | undefined> {
    type Answer = Partial<BitcoinHistoryEntry> & { readonly error?: IndexerError };
    try {
      const { error, blockHeight } = await this.ask<Answer>('getTransactionByTxHash', { txid });
      if (error) throw new Error(textOf(error));
      return blockHeight;
    } catch (error) {
      if (/not found/i.test(String(error))) return undefined;
      throw error;
    }
  }

  async getAssetTypeTrans(query: HistoryQuery): Promise<HistoryPage<BitcoinHistoryEntry>> {
    const { address, page = 1, pageSize, decimals = this.config.decimals } = query;
    await this.ensureAddress(address);
    const found = await this.askAddress(address, { page, pageSize, details: 'txs' });
    const { transactions = [] } = found;
    if (found.page !== undefined && found.page !== page) return { list: [], hasMore: false };
    const list = transactions.map((transaction): ChainTransactionRecord<BitcoinHistoryEntry> => {
      const isWaiting = transaction.blockHeight === -1;
      return {
        chain: CHAIN_NAME.Bitcoin,
        status: isWaiting ? TRANS_STATUS.BROADCASTED : TRANS_STATUS.CONFIRM,
        transaction,
        timestamp: transaction.blockTime * 1000,
        decimals,
        signature: transaction.txid,
        fee: transaction.fees,
        assetSymbol: this.config.symbol,
        ...partiesOf(transaction, address),
      };
    });
    return { list, hasMore: list.length >= pageSize };
  }

  async getAssetTypePendingTrans(): Promise<ChainTransactionRecord<string>[]> {
    return []; // waiting transactions are part of the history
  }

  // Bitcoin has no tokens.

  async getTokenList(query: TokenListQuery): Promise<TokenPage> {
    return { dataList: [], hasMore: false, total: 0, ...query };
  }

  async getTokenDetail(): Promise<Partial<ChainTokenDetail>> {
    return {};
  }

  // The operator's proxy

  private ask<Answer>(
    question: keyof typeof SERVER_API,
    values: Readonly<Record<string, unknown>>,
    query?: object,
  ): Promise<Answer> {
    const url = this.server
      .VARIABLE_Url(SERVER_API[question])
      .getUrl(values, query as Record<string, unknown>);
    return this.post<Answer>('blockbook', { url, method: 'GET' }, TIMEOUT_MS);
  }
}

/** Some versions of the indexer send the text alone. */
type IndexerError = string | { readonly message: string };

const textOf = (error: IndexerError): string => (typeof error === 'string' ? error : error.message);

/** Payer, receiver and amount, as the owner of an address sees them. Change that returns to it doesn't count. */
function partiesOf({ vin, vout }: BitcoinHistoryEntry, address: string) {
  const isOwn = ({ addresses }: BitcoinEnd) => !!addresses?.includes(address);
  const sentByOwner = vin.some(isOwn);
  const others = vout.filter(
    (output) => !isOwn(output) && output.isAddress !== false && output.addresses?.length,
  );
  const paid = sentByOwner ? others : vout.filter(isOwn);
  return {
    senderId: sentByOwner ? address : (vin[0]?.addresses?.[0] ?? ''),
    recipientId: sentByOwner ? (others[0]?.addresses?.[0] ?? address) : address,
    amount: String(paid.reduce((sum, { value = '0' }) => sum + BigInt(value), 0n)),
  };
}
