import type { BitcoinOutput } from '#wallet/keys/bitcoin';
import type { ChainTokenDetail, ChainAuthInfo } from '#wallet/stores/wallet-records';
import type { CHAIN_NAME } from './vocabulary/chain-names';
import { ExternalTransStateID } from './vocabulary/payment-types';

/** How far a transaction is. */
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

/** Which page a payment comes from. */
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
 * What every chain offers. All answers come later: the code of a chain is loaded with the first call. Amounts are whole
 * numbers of the asset's smallest unit, as texts, unless they are said to be decimal texts.
 */
export interface ChainServiceInterface<Transaction = unknown> {
  readonly config: ChainConfig;
  isAddress(address: string): Promise<boolean>;
  /**
   * Whether nobody can have a key of the address, so that what is sent there is lost.
   * @param contracts of tokens, beside those that the app knows
   */
  isDeadEnd(address: string, contracts: readonly string[]): Promise<boolean>;
  getAddressByPrivateKey(privateKey: string): Promise<string>;
  /** From a decimal text, as "1.5". */
  toUnit(amount: string): Promise<string>;
  /** To a decimal text. */
  fromUnit(units: string): Promise<string>;
  /** Of the main asset. A balance is asked for at most once in half a minute, unless forced. */
  getAddressBalance(address: string, force?: boolean): Promise<string>;
  getAddressAssets(address: string, contracts?: readonly string[]): Promise<unknown>;
  /** Signs a transfer. A fee that is left out is computed and written into the caller's record. */
  createTransaction(args: CreateTransactionArgs): Promise<CreatedTransaction<Transaction>>;
  broadcast(transaction: Transaction, detail?: ExternalBroadcastDetail): Promise<unknown>;
  /** Whether the chain has a transaction of the sender, in a block or waiting for one. */
  hasArrived(sendAddress: string, txId: string): Promise<boolean>;
  /**
   * Whoever sends a signed transaction says so before, when its fate is unknown, and once it is taken or refused: until it
   * is taken, the next one must not be paid beside it.
   */
  noteDelivery(sent: SentTransaction<Transaction>, state: DeliveryState): Promise<void>;
  /** What came of an earlier payment that nobody took, where a new one might be the second. An arrival is told once. */
  earlierPayment(sendAddress: string, receiveAddress: string): Promise<EarlierPayment | undefined>;
  /** Whether another payment of the sender's waits in the place of this one, which would push it out. */
  isReplaced(sent: SentTransaction<Transaction>): Promise<boolean>;
  /** Whether the transaction has run out for good, so that what the chain does not have it will never have. */
  isOver(sent: SentTransaction<Transaction>): Promise<boolean>;
  getAssetTypeTrans(query: HistoryQuery): Promise<HistoryPage<Transaction>>;
  /** @param assetType every asset's when empty */
  getAssetTypePendingTrans(
    address: string,
    assetType?: string,
    decimals?: number,
  ): Promise<ChainTransactionRecord<Transaction>[]>;
  getTokenList(query: TokenListQuery): Promise<TokenPage>;
  getTokenDetail(query: TokenDetailQuery): Promise<Partial<ChainTokenDetail>>;
  hasTransactionInBlockById(id: string): Promise<boolean>;
  /** The signed authorisation of the key's address for the device. */
  getChainAuthInfo(privateKey: string, deviceId: string): Promise<ChainAuthInfo>;
  /**
   * What a signature of the text says, which may be something else than the text. Fails where it would mean something to
   * a chain or to the operator.
   */
  readMessage(message: string): Promise<string>;
  /** @param secret the mnemonic on internal chains, the private key on the others */
  signMessage(message: string, secret: string): Promise<string>;
}

/** What is known of a chain's network before anything of the chain is loaded. */
export interface ChainConfig {
  /** The main asset. */
  readonly symbol: string;
  readonly decimals: number;
  /** Seconds from block to block. */
  readonly forgeInterval: number;
  /** The chain's explorer. */
  readonly scan: string;
}

export interface CreateTransactionArgs {
  sendAddress: string;
  receiveAddress: string;
  amount: string;
  assetType: string;
  fee?: string;
  fromType?: FROM_TYPE;

  /** Internal chains: the mnemonic, and the pay password of accounts that have one. */
  mainSecret?: string;
  paySecret?: string;
  /** The account's pay password was registered in its earlier form. */
  usePaySecretV1?: boolean;
  remark?: Record<string, string>;
  /** How many blocks the transaction may wait for. */
  validityHeight?: number;

  /** Outside chains. */
  privateKey?: string;
  /** Of a token; the main asset has none. */
  contractAddress?: string;
  chainSymbol?: string;
  /** How many transactions of the sender are signed before this one, and sent together with it. */
  turn?: number;
  gasLimit?: string | number;
  gasPrice?: string | number;
  maxPriorityFeePerGas?: string | number;

  /** Bitcoin: what the sender can spend. */
  utxos?: readonly BitcoinOutput[];

  /** Tron: the receiver has no account yet, which costs `precisionInteger` sun. */
  trxAddressNotActive?: boolean;
  assetBalance?: string;
  precisionInteger?: string;
}

export interface CreatedTransaction<Transaction = unknown> {
  /** Signed, as `broadcast` takes it. */
  readonly transaction: Transaction;
  readonly txId: string;
  readonly fee: string;
  /** None where nothing is transferred. */
  readonly amount?: string;
  /** Internal chains: the signature by the pay password. */
  readonly trsSignSignature?: string;
  readonly gasLimit?: string | number;
  readonly maxFeePerGas?: string;
}

/** What is known of a signed transaction that was sent. */
export type DeliveryState = 'taken' | 'unknown' | 'refused';

/** It could still be made beside a new one; or it has been made after all. */
export type EarlierPayment = 'open' | 'arrived';

/** A signed transaction on its way to its chain. */
export interface SentTransaction<Transaction = unknown> {
  readonly senderAddress: string;
  readonly created: CreatedTransaction<Transaction>;
  /** Of a payment. The operators of outside chains get it, too. */
  readonly note?: ExternalBroadcastDetail;
}

/** What the operator notes about a signed transaction of an outside chain. */
export interface ExternalBroadcastDetail {
  from: string;
  to: string;
  amount: string;
  fee: string;
  assetSymbol: string;
}

export interface HistoryQuery {
  readonly address: string;
  /** From 1. Tron goes by `fingerprint` instead. */
  readonly page?: number;
  readonly pageSize: number;

  /** Internal chains; the height is that of the first page, so that new blocks shift nothing. */
  readonly findType?: FIND_TRANS_TYPE;
  readonly assetType?: string;
  readonly height?: number;

  /** Outside chains. */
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
  /** As the operator gave it. */
  readonly transaction: Transaction;
  /** Milliseconds since 1970. */
  readonly timestamp: number;
  readonly decimals: number;
  /** The transaction's id. */
  readonly signature: string;
  readonly senderId: string;
  readonly recipientId?: string;

  /** Outside chains: 0 waits, 1 moved the main asset, 2 a token. */
  readonly type?: 0 | 1 | 2;
  readonly amount?: string;
  readonly assetSymbol?: string;
  readonly fee?: string;
}

/** What an address of an outside chain holds, by the assets' symbols. */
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
  /** A name or its beginning, or a contract's address. */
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
  /** Empty where the app has an icon of its own. */
  readonly logoUrl: string;
  /** The issuer, or the contract. */
  readonly applyAddress?: string;
  isSelect?: boolean;
}

export interface TokenDetailQuery {
  readonly assetType: string;
  readonly address?: string;
  readonly notCheckLogo?: boolean;
}

/** What the operator's state of a waiting transaction means. */
export function statusOfState(state: number): TRANS_STATUS {
  const { INIT, WAIT_ON_CHAIN, SUCCESS } = ExternalTransStateID;
  if (state === INIT || state === WAIT_ON_CHAIN) return TRANS_STATUS.BROADCASTED;
  return state === SUCCESS ? TRANS_STATUS.CONFIRM : TRANS_STATUS.FAILED;
}

/** A private key of another size than the chain's keys. It tells nothing of the key. */
export class PrivateKeySizeError extends Error {
  /** @param bytes what would be right */
  constructor(readonly bytes: number) {
    super('privateKey input error');
  }
}
