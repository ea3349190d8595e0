import type { BitcoinOutput } from '#wallet/keys/bitcoin';
import type { ChainTokenDetail, ChainAuthInfo } from '#wallet/stores/wallet-records';
import type { CHAIN_NAME } from './vocabulary/chain-names';
import { ExternalTransStateID } from './vocabulary/payment-types';

export enum TRANS_STATUS {
  EFFECTIVED = 1,
  BROADCASTED,
  CONFIRM,
  FAILED,
}

/** The filter of a history. */
export enum FIND_TRANS_TYPE {
  ALL = 1,
  INTO,
  OUT,
  FAIL,
}

/** Whether a typed pay password is the account's, and in which form it was registered. */
export enum PAYSECRET_CHECK_RESULT {
  V2_SUCCESS = 1,
  OLD_SUCCESS,
  FAIL,
}

/** The kind of a payment. The payment flow marks the payments of all orders as `MINT`. */
export enum FROM_TYPE {
  MINT = 'MINT',
  REDEMPTION = 'REDEMPTION',
  INITIATESWAP = 'INITIATESWAP',
  INTERNALSWAP = 'INTERNALSWAP',
  INVITE = 'INVITE',
  VRLXSWAP = 'VRLXSWAP',
  SWAP = 'SWAP',
  WITHDRAW = 'WITHDRAW',
  HOME = 'HOME',
}

/**
 * The functions that every chain offers. All of them are asynchronous, because the first call loads the chain's code.
 * Amounts are whole numbers of the asset's smallest unit, as texts, unless described as decimal texts.
 */
export interface ChainServiceInterface<Transaction = unknown> {
  readonly config: ChainConfig;
  isAddress(address: string): Promise<boolean>;
  /**
   * Whether the app knows that nobody has a key of the address, so that coins sent there are lost.
   * @param contracts contracts of tokens, besides those that the app knows
   */
  isDeadEnd(address: string, contracts: readonly string[]): Promise<boolean>;
  getAddressByPrivateKey(privateKey: string): Promise<string>;
  /** Converts a decimal text such as "1.5" into smallest units of the main asset. */
  toUnit(amount: string): Promise<string>;
  /** Converts smallest units of the main asset into a decimal text. */
  fromUnit(units: string): Promise<string>;
  /** The balance of the main asset. A known balance is used again for half a minute, unless a new one is forced. */
  getAddressBalance(address: string, force?: boolean): Promise<string>;
  getAddressAssets(address: string, contracts?: readonly string[]): Promise<unknown>;
  /** Signs a transfer. On internal chains, a missing fee is computed and written into the caller's record. */
  createTransaction(args: CreateTransactionArgs): Promise<CreatedTransaction<Transaction>>;
  broadcast(transaction: Transaction, detail?: ExternalBroadcastDetail): Promise<unknown>;
  /**
   * Whether the chain has the sender's transaction, waiting or in a block. False if the server's list of waiting
   * transactions says that it has failed.
   */
  hasArrived(sendAddress: string, txId: string): Promise<boolean>;
  /**
   * Records what happened to a signed payment. To be called before the payment is sent (as "unknown"), and once there
   * is an answer. Ignores transactions without a `note`.
   */
  noteDelivery(sent: SentTransaction<Transaction>, state: DeliveryState): Promise<void>;
  /**
   * The state of an earlier payment that this one could repeat. Undefined if the user doesn't have to be asked. Reports
   * an arrival at the same receiver only once.
   */
  earlierPayment(sent: SentTransaction<Transaction>): Promise<EarlierPayment | undefined>;
  /** Whether another payment of the sender waits with the same nonce. Sending this one could replace it. */
  hasRival(sent: SentTransaction<Transaction>): Promise<boolean>;
  /** Whether the nonce of a refused transaction is used, perhaps by another window's or phone's payment. */
  isLate(sent: SentTransaction<Transaction>): Promise<boolean>;
  /** Whether the transaction has certainly expired. If the chain does not have it by then, it will never have it. */
  isOver(sent: SentTransaction<Transaction>): Promise<boolean>;
  getAssetTypeTrans(query: HistoryQuery): Promise<HistoryPage<Transaction>>;
  /** @param assetType if empty, the transactions of all assets */
  getAssetTypePendingTrans(
    address: string,
    assetType?: string,
    decimals?: number,
  ): Promise<ChainTransactionRecord<Transaction>[]>;
  getTokenList(query: TokenListQuery): Promise<TokenPage>;
  getTokenDetail(query: TokenDetailQuery): Promise<Partial<ChainTokenDetail>>;
  hasTransactionInBlockById(id: string): Promise<boolean>;
  /** The authorisation of the key's address for the device. It is signed, except on Bitcoin. */
  getChainAuthInfo(privateKey: string, deviceId: string): Promise<ChainAuthInfo>;
  /**
   * Returns the text that a signature of the message would confirm, which may differ from the message. Throws if the
   * signature would be valid for a chain or for the operator.
   */
  readMessage(message: string): Promise<string>;
  /** @param secret the main secret on internal chains, the private key on the others */
  signMessage(message: string, secret: string): Promise<string>;
}

/** A chain's settings that are known before its code is loaded. */
export interface ChainConfig {
  /** The main asset's symbol. */
  readonly symbol: string;
  readonly decimals: number;
  /** Seconds from block to block. Wrong for some outside chains, but nothing reads it there. */
  readonly forgeInterval: number;
  /** The address of the chain's explorer. */
  readonly scan: string;
}

export interface CreateTransactionArgs {
  sendAddress: string;
  receiveAddress: string;
  amount: string;
  assetType: string;
  /** On EVM chains, the highest fee that may be paid. */
  fee?: string;
  fromType?: FROM_TYPE;

  // Internal chains: the mnemonic or other main secret, and the pay password of accounts that have one
  mainSecret?: string;
  paySecret?: string;
  /** Whether the pay password has the form that `PAYSECRET_CHECK_RESULT` calls `OLD_SUCCESS`. */
  usePaySecretV1?: boolean;
  remark?: Record<string, string>;
  /** Caltris: for how many blocks the transaction is valid. Other chains ignore it. */
  validityHeight?: number;

  /** The sender's private key; outside chains only. */
  privateKey?: string;
  /** The token's contract. Ignored for the main asset. */
  contractAddress?: string;
  chainSymbol?: string;
  /** For transactions that are sent together: how many of them the sender has signed before this one. */
  turn?: number;
  gasLimit?: string | number;
  gasPrice?: string | number;
  maxPriorityFeePerGas?: string | number;

  /** Bitcoin: the outputs that the sender can spend. */
  utxos?: readonly BitcoinOutput[];

  /** Tron: whether the receiver has no account yet. Creating one costs `precisionInteger` sun. */
  trxAddressNotActive?: boolean;
  assetBalance?: string;
  precisionInteger?: string;
}

export interface CreatedTransaction<Transaction = unknown> {
  /** The signed transaction, in the form that `broadcast` takes. */
  readonly transaction: Transaction;
  readonly txId: string;
  /** EVM chains: of a sender's transactions with the same nonce, the chain accepts only one. */
  readonly nonce?: string;
  readonly fee: string;
  /** The amount of a transfer. Missing for other transactions. */
  readonly amount?: string;
  /** Internal chains: the signature by the pay password. */
  readonly trsSignSignature?: string;
  readonly gasLimit?: string | number;
  readonly maxFeePerGas?: string;
}

/**
 * The state of a signed transaction, as far as the app knows it:
 * - "taken": the server has accepted it, or the chain shows it.
 * - "handedOver": another app has received it, and may send it.
 * - "ordered": like "taken", for the payment of an order. The operator may send it to the chain later.
 * - "unknown": it is being sent, or nobody knows the result yet.
 * - "refused": the server has refused it, but may still carry it out. Or it has expired.
 * - "replaced": another transaction with the same nonce has taken its place.
 */
export type DeliveryState = 'taken' | 'handedOver' | 'ordered' | 'unknown' | 'refused' | 'replaced';

/**
 * The state of an earlier payment, if the user has to know it before paying again:
 * - "open": the chain doesn't show a payment to the same receiver.
 * - "openElsewhere": the chain doesn't show the very last payment, an unanswered one to another receiver.
 * - "arrived": the chain shows the payment, although the server refused it or its answer didn't arrive.
 */
export type EarlierPayment = 'open' | 'openElsewhere' | 'arrived';

/** A signed transaction that is to be sent, or was sent. */
export interface SentTransaction<Transaction = unknown> {
  readonly senderAddress: string;
  readonly created: CreatedTransaction<Transaction>;
  /** Details of a payment. On EVM chains and Tron, the wallet server receives them, too. */
  readonly note?: ExternalBroadcastDetail;
}

/** Details of a payment. On EVM chains and Tron, the wallet server receives them with the signed transaction. */
export interface ExternalBroadcastDetail {
  from: string;
  to: string;
  amount: string;
  fee: string;
  assetSymbol: string;
}

export interface HistoryQuery {
  readonly address: string;
  /** The page's number, from 1. Tron uses `fingerprint` instead. */
  readonly page?: number;
  readonly pageSize: number;

  /** Internal chains only, like `assetType` and `height`. */
  readonly findType?: FIND_TRANS_TYPE;
  readonly assetType?: string;
  /** The last block when the first page was read. With it, new blocks don't shift later pages. */
  readonly height?: number;

  /** The asset's decimals; outside chains only. */
  readonly decimals?: number;
  readonly contractaddress?: string;
  readonly fingerprint?: string;
}

export interface HistoryPage<Transaction = unknown> {
  readonly list: ChainTransactionRecord<Transaction>[];
  readonly hasMore: boolean;
  readonly fingerprint?: string;
}

export interface ChainTransactionRecord<Transaction = unknown> {
  readonly chain: CHAIN_NAME;
  readonly status: TRANS_STATUS;
  /** The transaction's own record, whose form depends on the chain. */
  readonly transaction: Transaction;
  /** Milliseconds since 1970. */
  readonly timestamp: number;
  readonly decimals: number;
  /** The transaction's id. */
  readonly signature: string;
  readonly senderId: string;
  readonly recipientId?: string;

  /**
   * EVM chains and Tron: 0 for results of `getAssetTypePendingTrans`, otherwise 1 for the main asset and 2 for a token.
   */
  readonly type?: 0 | 1 | 2;
  readonly amount?: string;
  readonly assetSymbol?: string;
  readonly fee?: string;
}

/** Assets of an address of an outside chain, by their symbols, or by their contracts if a symbol is taken. */
export interface OutsideAddressAssets {
  readonly address: string;
  readonly assets: Readonly<Record<string, OutsideAsset>>;
}

export interface OutsideAsset {
  readonly assetType: string;
  readonly amount: string;
  readonly decimals: number | string;
  readonly icon?: string;
  readonly contractAddress?: string;
}

export interface TokenListQuery {
  readonly page: number;
  readonly pageSize: number;
  /** A part of a name, or a contract's address. */
  readonly keywords?: string;
}

export interface TokenPage {
  readonly page: number;
  readonly pageSize: number;
  readonly total: number;
  readonly hasMore: boolean;
  readonly dataList: readonly TokenEntry[];
}

export interface TokenEntry {
  readonly assetType: string;
  readonly decimals: number;
  /** The address of the logo. It may be empty, for example for assets whose icons are part of the app. */
  readonly logoUrl: string;
  /** The address of the issuer or contract. */
  readonly applyAddress?: string;
  isSelect?: boolean;
}

export interface TokenDetailQuery {
  readonly assetType: string;
  readonly address?: string;
  readonly notCheckLogo?: boolean;
}

/** Converts the operator's state of a waiting transaction, which some servers send as a text. */
export function statusOfState(state: number | string): TRANS_STATUS {
  const { INIT, WAIT_ON_CHAIN, SUCCESS } = ExternalTransStateID;
  const code = Number(state);
  if (code === INIT || code === WAIT_ON_CHAIN) return TRANS_STATUS.BROADCASTED;
  return code === SUCCESS ? TRANS_STATUS.CONFIRM : TRANS_STATUS.FAILED;
}

/** The private key has the wrong size for the chain. The message must not contain any of the key. */
export class PrivateKeySizeError extends Error {
  /** @param bytes the size that the chain expects */
  constructor(readonly bytes: number) {
    super('privateKey input error');
  }
}
