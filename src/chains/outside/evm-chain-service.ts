import { inject, Injectable } from '@angular/core';
import { Environment } from '#shell/framework/environment';
import { UserFacingError } from '#toolkit/user-facing-error';
import { addHexPrefix } from '#wallet/keys/ethereum-addresses';
import {
  FROM_TYPE,
  TRANS_STATUS,
  type CreatedTransaction,
  type CreateTransactionArgs,
  type ExternalBroadcastDetail,
  type HistoryPage,
  type HistoryQuery,
  type SentTransaction,
} from '../chain-contract';
import { CHAIN_NAME, type EvmChain } from '../vocabulary/chain-names';
import { chainTable } from '../vocabulary/chain-table';
import { hasContent, OutsideChainService, tokenTransferCall } from './outside-chain-service';
import type { EvmGasPrice } from './web3-service';

/** The kind of a transfer: of the main asset or of a token. */
export enum EXTERNAL_TRANS_KIND {
  GENERNAL = 1,
  CONTRACT,
}

/** Gas limits for a transfer of a token and of the main asset. */
export interface GasInfo {
  readonly contractGas: number;
  readonly generalGas: number;
}

/** The server's data for the next transaction of an address. Prices are in wei. */
export interface TransactionPrepInfo extends Partial<GasInfo> {
  readonly gasPrice: string | number;
  readonly txCount: string | number;
}

export type EvmPayment = Pick<
  CreateTransactionArgs,
  'sendAddress' | 'receiveAddress' | 'amount' | 'assetType' | 'contractAddress'
>;

interface PreparedTransfer extends TransactionPrepInfo {
  /** The gas limit for exactly this transfer, or the usual one if the server names none. */
  readonly gasLimit: number;
}

/**
 * Chain ids of the app's public networks, and of other large ones. An account has the same key on all of them, so a
 * transaction for a test network must never get one of these ids.
 */
const MAIN_NETWORKS: readonly number[] = [
  ...Object.values(chainTable).flatMap(({ networks }) =>
    'chainId' in networks.pub ? networks.pub.chainId : [],
  ),
  ...[10, 100, 137, 250, 324, 8453, 42161, 43114, 59144],
];

/** The highest fee that the app pays, in wei: one whole coin, far above the usual fees. */
const HIGHEST_FEE = 10n ** 18n;

/** Ethereum and BNB Smart Chain. */
abstract class EvmChainService extends OutsideChainService {
  constructor(chain: EvmChain) {
    super(chain);
    this.adoptChainId().catch((error: unknown) => this.console.warn(error));
  }

  /** The gas price for a transaction, and the fee to report to the caller. */
  protected abstract priceGas(
    args: CreateTransactionArgs,
    prepared: TransactionPrepInfo,
    gasLimit: bigint,
  ): { price: EvmGasPrice; reported: { fee: string; maxFeePerGas?: string } };

  protected limitGas(_args: CreateTransactionArgs, { gasLimit }: PreparedTransfer): string | number {
    return gasLimit;
  }

  async isAddress(address: string): Promise<boolean> {
    return (await this.loadWeb3Service()).isAddress(address);
  }

  async getAddressByPrivateKey(privateKey: string): Promise<string> {
    return (await this.loadWeb3Service()).getAddressByPrivateKey(privateKey);
  }

  protected async signText(text: string, privateKey: string): Promise<string> {
    return (await this.loadWeb3Service()).signMessage(text, privateKey);
  }

  // Transfers

  async createTransaction(args: CreateTransactionArgs): Promise<CreatedTransaction<string>> {
    const { sendAddress, receiveAddress, amount, privateKey = '' } = args;
    const contractAddress = this.contractOf(args);
    const prepared = await this.prepareTransfer(args);
    const gasLimit = this.limitGas(args, prepared);
    const { price, reported } = this.priceGas(args, prepared, BigInt(gasLimit));
    const highestPrice = 'gasPrice' in price ? price.gasPrice : price.maxFeePerGas;
    const highestFee = highestPrice * BigInt(gasLimit);
    if (highestFee > HIGHEST_FEE) {
      throw new Error(`A fee of ${gasLimit} gas at ${highestPrice} wei is beyond all measure`);
    }
    if (args.fee && highestFee > BigInt(args.fee)) {
      throw new UserFacingError(
        $localize`:@@payment.feeRisen:The network fee has risen. Please confirm it again`,
      );
    }
    const next = BigInt(prepared.txCount || (await this.getTransactionNounce(sendAddress)));
    const nonce = next + BigInt(args.turn ?? 0);
    const transfer = { sendAddress, receiveAddress, amount, privateKey, nonce, gasLimit, price };
    const { rawTransaction, transactionHash } = contractAddress
      ? await this.createERC20Transaction(transfer, contractAddress)
      : await this.createEthTransaction(transfer);
    return {
      transaction: rawTransaction,
      txId: transactionHash,
      nonce: String(nonce),
      amount,
      gasLimit,
      ...reported,
    };
  }

  /**
   * Whether another payment of the sender, perhaps from another phone, waits with the same nonce. With a higher gas
   * price, this one could replace it.
   */
  override async hasRival({ senderAddress, created }: SentTransaction): Promise<boolean> {
    const [web3, waiting] = await Promise.all([
      this.loadWeb3Service(),
      this.getAssetTypePendingTrans(senderAddress),
    ]);
    return waiting.some(({ status, transaction }) => {
      const { signTransData = transaction } = Object(transaction) as { signTransData?: unknown };
      const other = web3.readTransaction(String(signTransData));
      const isOwn = other?.sender.toLowerCase() === addHexPrefix(senderAddress).toLowerCase();
      const hasSameNonce = isOwn && String(other!.nonce) === created.nonce;
      return hasSameNonce && other!.hash !== created.txId && status === TRANS_STATUS.BROADCASTED;
    });
  }

  /**
   * Asks how many transactions the sender has made: the server counts a payment at once, but may list it seconds later.
   */
  override async isLate({ senderAddress, created }: SentTransaction): Promise<boolean> {
    return BigInt(await this.getTransactionNounce(senderAddress)) > BigInt(created.nonce!);
  }

  /**
   * Signs the call of a token's contract that the server has prepared, but only if it is exactly the wanted transfer.
   */
  private async createERC20Transaction(transfer: EvmTransfer, contractAddress: string) {
    await this._findError(transfer);
    const { sendAddress: from, receiveAddress: to, amount } = transfer;
    const data = await this.post<string>(`trans/${this.tokenStandard}/data`, {
      from,
      to,
      amount,
      contractAddress,
    });
    if (!data) throw new Error('get transaction contract data error ');
    const wanted = `0x${tokenTransferCall(to, amount)}`;
    if (data.toLowerCase() !== wanted) {
      throw new Error(`The server prepared another call than the transfer of ${amount} units to ${to}`);
    }
    return this.createEthTransaction({ ...transfer, receiveAddress: contractAddress, amount: '0' }, wanted);
  }

  private async createEthTransaction(transfer: EvmTransfer, data = '') {
    const { receiveAddress, amount, privateKey, nonce, gasLimit, price } = transfer;
    try {
      await this._findError(transfer);
      const transaction = {
        nonce,
        to: receiveAddress,
        value: BigInt(amount),
        gasLimit: BigInt(gasLimit),
        chainId: BigInt(this.config.chainId!),
        data,
        ...price,
      };
      this.console.log('transaction', transaction);
      return (await this.loadWeb3Service()).signTransaction(transaction, privateKey);
    } catch (error) {
      this.console.error(error);
      throw new Error('create transaction error', { cause: error });
    }
  }

  broadcast(signTransData: string, detail: ExternalBroadcastDetail): Promise<unknown> {
    return this.post('trans/send', { signTransData, detail });
  }

  async hasTransactionInBlockById(txHash: string): Promise<boolean> {
    return hasContent(await this.get('trans/query', { txHash }));
  }

  async getAssetTypeTrans(query: HistoryQuery): Promise<HistoryPage<EvmHistoryEntry>> {
    const { address, contractaddress, page, pageSize } = query;
    const { result, status } = await this.post<{ result: EvmHistoryEntry[] | null; status: string }>(
      `trans/${contractaddress ? this.tokenStandard : 'normal'}/history`,
      { address, contractaddress, page, offset: pageSize },
    );
    const list = (result ?? []).map((entry) => {
      const timestamp = 1000 * Number(entry.timeStamp);
      const hasFailed = Number(entry.isError) === 1;
      return this.confirmed(
        { ...entry, timeStamp: String(timestamp) },
        entry.hash,
        timestamp,
        query,
        hasFailed,
      );
    });
    return { list, hasMore: status === '1' };
  }

  // Requests to the server

  getGasInfo(): Promise<GasInfo> {
    return this.get('baseGas');
  }

  /** In wei. */
  getGasPrice(): Promise<string | number> {
    return this.get('gasPrice');
  }

  getTransactionPrepInfo(transfer: {
    readonly from: string;
    readonly to: string;
    readonly amount: string;
    readonly type: EXTERNAL_TRANS_KIND;
    /** Empty for the main asset. */
    readonly contractAddress: string;
  }): Promise<TransactionPrepInfo> {
    return this.post('trans/prep', transfer);
  }

  /**
   * Asks about exactly this transfer, because some tokens' contracts need more gas than usual, and so do receivers with
   * code, such as exchanges and shared wallets.
   */
  async prepareTransfer(payment: EvmPayment): Promise<PreparedTransfer> {
    const { sendAddress: from, receiveAddress: to, amount } = payment;
    const contractAddress = this.contractOf(payment);
    const type = contractAddress ? EXTERNAL_TRANS_KIND.CONTRACT : EXTERNAL_TRANS_KIND.GENERNAL;
    const prepared = await this.getTransactionPrepInfo({ from, to, amount, type, contractAddress });
    const gasLimit = contractAddress ? prepared.contractGas || 150_000 : prepared.generalGas || 21_000;
    return { ...prepared, gasLimit };
  }

  private getTransactionNounce(address: string): Promise<string | number> {
    return this.get('trans/count', { address });
  }

  getAssetBalance(address: string, contractAddress: string): Promise<unknown> {
    return this.post(`balance/${this.tokenStandard}`, { address, contractAddress });
  }

  getChainId(): Promise<string | number> {
    return this.get('getChainId');
  }

  /**
   * Takes a test network's chain id from the server, because such networks are replaced from time to time. Never takes
   * an id of `MAIN_NETWORKS`.
   */
  private async adoptChainId(): Promise<void> {
    if (MAIN_NETWORKS.includes(this.config.chainId!)) return;
    const chainId = Number(await this.getChainId());
    if (chainId > 0 && !MAIN_NETWORKS.includes(chainId)) this.config.chainId = chainId;
  }
}

interface EvmTransfer {
  readonly sendAddress: string;
  readonly receiveAddress: string;
  readonly amount: string;
  readonly privateKey: string;
  readonly nonce: bigint;
  readonly gasLimit: string | number;
  readonly price: EvmGasPrice;
}

export interface EvmHistoryEntry {
  readonly hash: string;
  readonly from: string;
  readonly to: string;
  /** In milliseconds; the server sends seconds. */
  readonly timeStamp: string;
  readonly value: string;
  readonly tokenSymbol?: string;
  readonly gasUsed: string;
  readonly gasPrice: string;
  /** 1 for a transaction that has failed in its block. */
  readonly isError?: string | number;
}

/**
 * The price of a payment with a single gas price. If the payment needs more gas than when the user confirmed its fee,
 * the price is lowered, so that the fee does not rise. A price below the present one might not be accepted: the
 * chosen price then stays, and `createTransaction` refuses the payment.
 */
function singlePrice(
  { gasPrice, fee }: CreateTransactionArgs,
  prepared: TransactionPrepInfo,
  gasLimit: bigint,
): bigint {
  const present = BigInt(prepared.gasPrice);
  const chosen = BigInt(gasPrice || present);
  const covered = fee ? BigInt(fee) / gasLimit : chosen;
  return covered < chosen && covered >= present ? covered : chosen;
}

/** The operator expects these payments as legacy transactions, which have a single gas price. */
const LEGACY_PAYMENTS: readonly (FROM_TYPE | undefined)[] = [
  FROM_TYPE.MINT,
  FROM_TYPE.SWAP,
  FROM_TYPE.INTERNALSWAP,
  FROM_TYPE.INITIATESWAP,
];

@Injectable({ providedIn: 'root' })
export class EthereumChainService extends EvmChainService {
  constructor() {
    super(CHAIN_NAME.Ethereum);
  }

  protected priceGas(args: CreateTransactionArgs, prepared: TransactionPrepInfo, gasLimit: bigint) {
    const { fee, maxPriorityFeePerGas, fromType } = args;
    if (LEGACY_PAYMENTS.includes(fromType)) {
      const gasPrice = singlePrice(args, prepared, gasLimit);
      return { price: { gasPrice }, reported: { fee: String(gasPrice * gasLimit) } };
    }
    const gasPrice = BigInt(prepared.gasPrice);
    const tip = BigInt(maxPriorityFeePerGas || 1_500_000_000);
    const least = gasPrice + tip;
    // The price may rise until the payment is in a block, but the user never pays more than the confirmed fee.
    const highest = fee ? BigInt(fee) / gasLimit : least + gasPrice;
    const maxFeePerGas = highest > least ? highest : least;
    return {
      price: { maxFeePerGas, maxPriorityFeePerGas: tip },
      reported: { fee: String(least * gasLimit), maxFeePerGas: String(maxFeePerGas) },
    };
  }

  getBlock(blockNumber: number): Promise<unknown> {
    return this.get('block/query', { blockNumber });
  }
}

/** The app's transactions on BNB Smart Chain have a single gas price, which the caller may choose. */
@Injectable({ providedIn: 'root' })
export class BinanceChainService extends EvmChainService {
  private readonly environment = inject(Environment);

  constructor() {
    super(CHAIN_NAME.Binance);
  }

  protected override limitGas(args: CreateTransactionArgs, { gasLimit }: PreparedTransfer) {
    return (!this.contractOf(args) && args.gasLimit) || gasLimit;
  }

  /** Pages calculate the fee themselves from the gas price. */
  protected priceGas(args: CreateTransactionArgs, prepared: TransactionPrepInfo, gasLimit: bigint) {
    return { price: { gasPrice: singlePrice(args, prepared, gasLimit) }, reported: { fee: '' } };
  }

  override async getGasInfo(): Promise<GasInfo> {
    try {
      return await super.getGasInfo();
    } catch (error) {
      this.console.error(error);
      return { contractGas: 2_100_000, generalGas: 21_000 };
    }
  }

  override async getGasPrice(): Promise<string | number> {
    try {
      return await super.getGasPrice();
    } catch (error) {
      this.console.error(error);
      return this.environment.binanceGasPrice;
    }
  }
}
