import { operatorsInternalChains, operatorsOutsideChains, type OperatorChainName } from './chain-names';

/** The coin symbols of the swap and liquidity-pool services. */
export enum VOREL_SWAP_COIN_NAME {
  ZUSK = 'ZUSK',
  OVT = 'OVT',
  CLQT = 'CLQT',
  CLQ = 'CLQ',
  QRV = 'QRV',
  WUX = 'WUX',
  YBD = 'YBD',
  HJN = 'HJN',
  CLQTEST = 'CLQTEST',
  DNM = 'DNM',
  PWZ = 'PWZ',
  VRLX = 'VRLX',
  XTP = 'XTP',
  DRUVQ = 'DRUVQ',
  RVLN = 'RVLN',
  PLYZ = 'PLYZ',
  DOT = 'DOT',
  USDT = 'USDT',
  USDC = 'USDC',
  ETH = 'ETH',
  BNB = 'BNB',
  TRX = 'TRX',
}

// States of orders: a detailed one, in which the failure of step 2 is 201, and a coarse one.

/** The states of a mint order: first the deposit on an outside chain, then the minting on an internal one. */
export enum RechargeOrderStateID {
  INIT = 1,
  EXTERNAL_WAIT_ON_CHAIN = 2,
  EXTERNAL_ON_CHAIN_FAIL = 201,
  INTERNAL_WAIT_ON_CHAIN = 3,
  INTERNAL_ON_CHAIN_FAIL = 301,
  SUCCESS = 4,
}

export enum RedemptionOrderStateID {
  INIT = 1,
  INTERNAL_WAIT_ON_CHAIN = 2,
  INTERNAL_ON_CHAIN_FAIL = 201,
  EXTERNAL_WAIT_ON_CHAIN = 3,
  EXTERNAL_ON_CHAIN_FAIL = 301,
  SUCCESS = 4,
}

export enum SwapOrderStateID {
  INIT = 1,
  FROM_TX_WAIT_ON_CHAIN = 2,
  FROM_TX_ON_CHAIN_FAIL = 201,
  TO_TX_WAIT_ON_CHAIN = 3,
  TO_TX_ON_CHAIN_FAIL = 301,
  SUCCESS = 4,
}

export enum WithdrawOrderStateID {
  INIT = 1,
  INTERNAL_WAIT_ON_CHAIN = 2,
  INTERNAL_ON_CHAIN_FAIL = 201,
  SUCCESS = 3,
}

/** The coarse state of a recharge, a redemption or a swap. */
export enum RechargeRecordState {
  PENDING = 1,
  TO_BE_POSTED = 2,
  POSTED = 3,
  FAIL = 4,
}
export { RechargeRecordState as RedemptionRecordState, RechargeRecordState as SwapRecordState };

/** The state of a withdrawal of referral rewards. */
export enum WithdrawRecordState {
  REVIEW = 1,
  DONE = 2,
  FAIL = 3,
}

/** An order as the operator's lists and details give it. */
export interface PaymentOrderRecord {
  readonly orderId: string;
  readonly state: RechargeRecordState | WithdrawRecordState;
  readonly orderState:
    RechargeOrderStateID | RedemptionOrderStateID | SwapOrderStateID | WithdrawOrderStateID;
  readonly createdTime: number | string;
  /** The user's payment; withdrawals have none. */
  readonly fromTxInfo?: OrderTxInfo;
  readonly toTxInfo?: OrderTxInfo;
  // A recharge may credit several assets. The operator sends them as a list, by their symbols, or in both forms.
  readonly toTxInfoArray?: readonly OrderTxInfo[];
  readonly toTxInfos?: Readonly<Record<string, Pick<OrderTxInfo, 'chainName' | 'address' | 'txHash'>>>;
  /** The fee of a redemption, in the received asset but always in units of 8 decimals. */
  readonly redemptionFee?: string;

  // How much one paid unit gives, and why the order failed
  readonly swapRatio?: string | number;
  readonly redemptionRatio?: string | number;
  readonly orderFailReason?: string;
}

/** One side of an order: the payment or the payout. */
export interface OrderTxInfo {
  readonly chainName: OperatorChainName;
  /** The address, on Tron in hex form. */
  readonly address: string;
  readonly asset: string;
  /** In the asset's smallest unit. */
  readonly amount: string;
  readonly decimals: number;
  readonly txHash?: string;
  readonly assetLogoUrl?: string;
  readonly feeInfo?: OrderFeeInfo;
}

/**
 * Fees and prices are in the smallest unit of the chain's main asset. `netFee` and `energyFee` are no fees, but Tron's
 * points of bandwidth and energy. EVM chains name the gas instead of a fee.
 */
export interface OrderFeeInfo {
  readonly fee?: string;
  readonly netFee?: string;
  readonly energyFee?: string;
  readonly gasUsed?: string;
  readonly gasPrice?: string;
}

/** The steps that can be started again after a failure. */
export enum FixRechargeOrderType {
  RETRY_EXTERNAL_ON_CHAIN = 1,
  RETRY_INTERNAL_ON_CHAIN = 2,
}

export enum FixRedemptionOrderType {
  RETRY_INTERNAL_ON_CHAIN = 1,
  RETRY_EXTERNAL_ON_CHAIN = 2,
}

export enum FixSwapOrderType {
  LIMITED_RETRY_FROM_ON_CHAIN = 1,
  LIMITED_RETRY_TO_ON_CHAIN = 2,
  TRANSMIT_RETRY_FROM_ON_CHAIN = 3,
  TRANSMIT_RETRY_TO_ON_CHAIN = 4,
}

export enum FixWithdrawOrderType {
  RETRY_INTERNAL_ON_CHAIN = 1,
}

export enum WithdrawAssetTypeRule {
  MAIN_ASSET = 1,
  ZUSK = 2,
}

// Swaps

export enum SwapType {
  TIME_LIMITED_SWAP = 1,
  TRANSMIT = 2,
  NORMAL_SWAP = 3,
  EVERYDAY_LIMITED_SWAP = 4,
  INSCRIPTION = 5,
}

/** The sides of a swap on which an asset may stand. */
export enum SwapMode {
  FROM_ONLY = 1,
  TO_ONLY = 2,
  BOTH = 3,
}

export enum SwapStatus {
  NOT_BEGIN = 1,
  SWAPPING_IN_PROGRESS = 2,
  FULLY_CLAIMED = 3,
}

export enum SwapLimitAssetType {
  USD = 'USD',
  WUX = 'WUX',
  QRV = 'QRV',
  CLQ = 'CLQ',
  FIL = 'FIL',
}

export enum SwapPriceKeyType {
  VRLX = 'VRLX',
  RVLN = 'RVLN',
}

export enum INTERNAL_CHAIN_USDT_TOKEN {
  ETH_USDT = 'ETH-USDT',
  BSC_USDT = 'BSC-USDT',
  TRON_USDT = 'TRON-USDT',
}

/** The operator's own accounts, by their purpose. */
export enum INTERNAL_CHAIN_RW_ACCOUNT_TYPE {
  RECHARGE_MAIN = 'RECHARGE_MAIN',
  RECHARGE_ZUSK = 'RECHARGE_ZUSK',
  WITHDRAW_MAIN = 'WITHDRAW_MAIN',
  WITHDRAW_ZUSK = 'WITHDRAW_ZUSK',
}

export enum SWAP_ACCOUNT_TYPE {
  LIMITED_SWAP = 'LIMITED_SWAP',
  TRANSMIT = 'TRANSMIT',
  NORMAL_SWAP = 'NORMAL_SWAP',
}

// Users and invitations

export enum UserStatus {
  STOP = 0,
  START = 1,
}

export enum USER_ROLE {
  ANYONE = 0,
  SUPER_ADMIN = 1,
  ADMIN = 2,
}

export enum InviteRewardType {
  DEPOSIT = 1,
  SWAP = 2,
}

// Transactions

/** The operator's state of a transaction, also on internal chains. */
export enum ExternalTransStateID {
  INIT = 1,
  WAIT_ON_CHAIN = 2,
  ON_CHAIN_FAIL = 201,
  SUCCESS = 3,
}
export { ExternalTransStateID as InternalTransStateID };

export enum ExternalTransType {
  COMMON = 1,
  CONTRACT = 2,
}

export enum ExternalAssetType {
  USDT = 'USDT',
  USDC = 'USDC',
  ETH = 'ETH',
  FIL = 'FIL',
}

/** The main assets of `operatorsOutsideChains`, each by its own name. */
export const ExternalMainAssetType = Object.fromEntries(
  operatorsOutsideChains.map(({ symbol }) => [symbol, symbol]),
) as { readonly [Asset in (typeof operatorsOutsideChains)[number]['symbol']]: Asset };
export const ExternalMainAssetDecimal = Object.fromEntries(
  operatorsOutsideChains.map(({ symbol, decimals }) => [symbol, decimals]),
) as Readonly<Record<keyof typeof ExternalMainAssetType, number>>;

export const InternalMainAssetType = Object.fromEntries(
  operatorsInternalChains.map(({ symbol }) => [symbol, symbol]),
) as { readonly [Asset in (typeof operatorsInternalChains)[number]['symbol']]: Asset };
export const InternalAssetType = { ZUSK: 'ZUSK', ...InternalMainAssetType } as const;

/** In the chain's smallest unit. */
export const DEFAULT_FEE = '100000';
export const NUMBER_OF_EFFECTIVE_BLOCKS = 50;
/** One whole coin of an internal chain. */
export const TOKEN_TO_BEN = 100_000_000n;
export const LSK_DEFAULT_DECIMALS = 8;
/** In bytes. */
export const MAX_ONE_FILE_SIZE = 200 * 2 ** 20;

/** The purpose of a transaction. */
export enum TransactionLinkType {
  NONE,
  RECHARGE_ORDER,
  WITHDRAW_ORDER,
  REDEMPTION_ORDER,
  FINANCE_ORDER,
  SWAP_ORDER,
  EXCHANGE_ORDER,
  MINING_POOL_OP_ORDER,
  ISSUE_ASSET_ORDER,
}

/** The operator's refusals. */
export const ErrorCode = {
  SYSTEM_BUSY: { code: 10000, message: 'system is too busy, please try again later' },
  INVALID_AUTH: { code: 10100, message: 'invalid authorization, please Reauthorization' },
  AUTH_INFO_EXCEPTION_INVALID_ADDRESS: { code: 10101, message: 'auth info error, invalid address' },
  AUTH_INFO_EXCEPTION_UNKNOW_CHAIN: { code: 10102, message: 'auth info error, unknow chain' },
  AUTH_INFO_EXCEPTION_INVALID_SIGN: { code: 10103, message: 'auth info error, invalid signature' },
  DEVICE_OR_ADDRESS_BE_USE: { code: 10104, message: 'device or address is being used by someone other' },
  INVITE_CODE_ERROR: { code: 10200, message: 'invite code is error' },
  CAN_NOT_AUTH: { code: 10201, message: 'can not auth' },
  INVITE_CODE_ALREADY_BINDED: { code: 10202, message: 'invite code already binded superior code' },
  ADDRESS_NOT_AUTH: { code: 10203, message: 'address is not auth' },
  CAN_NOT_INVITE_YOURSELF: { code: 10204, message: 'can not invite yourself' },
  RECHARGE_CREATE_AND_BROADCAST_ERROR: {
    code: 10300,
    message: 'wallet recharge exception, create and broadcast transaction error',
  },
  RECHARGE_TRAN_SIGN_MISSING: {
    code: 10301,
    message: 'wallet recharge exception, transaction sign is missing',
  },
  RECHARGE_NOT_SUPPORT_CHAIN: { code: 10302, message: 'wallet recharge exception, not support chain' },
  GET_PWZ_CHAIN_BLOCK_ERROR: { code: 10303, message: 'get pwz chain block error' },
  WITHDRAW_TIMES_BE_NOT_ENOUGH: { code: 10400, message: 'withdraw times be not enough' },
  WITHDRAW_LIMIT_BE_NOT_ENOUGH: { code: 10401, message: 'withdraw limit be not enough' },
  EACH_WITHDRAW_RANGE_ERROR: { code: 10402, message: 'each withdraw range error' },
  WITHDRAW_CLOSE_ERROR: { code: 10403, message: 'withdraw is closed' },
  ADMIN_INVALID_AUTH: { code: 900000, message: 'invalid authorization, please Reauthorization' },
  ADMIN_LOGIN_NAME_ERROR: { code: 900001, message: 'login name is error' },
  // The operator uses the code 900002 for three errors.
  ADMIN_PASSWORD_ERROR: { code: 900002, message: 'password is error' },
  ADMIN_OLD_PASSWORD_ERROR: { code: 900002, message: 'old password is error' },
  ONLY_SUPER_ADMIN_ADD_USER: { code: 900002, message: 'only super admin can add user' },
} as const;

export const ERROR_CODE_OBJ: Readonly<Record<number, string>> = {
  400: 'PARAMETER ERROR',
  60001: 'invaild address, can not broadcast transaction',
};

/** Finds a chain's main asset or its decimals by the operator's tag of the chain. */
export const ChainHelper = {
  getExternalMainAssetType: (chainName: string) =>
    find(operatorsOutsideChains, chainName, 'getExternalMainAssetType').symbol,
  getExternalMainAssetDecimal: (chainName: string) =>
    find(operatorsOutsideChains, chainName, 'getExternalMainAssetDecimal').decimals,
  getInternalMainAssetType: (chainName: string) =>
    find(operatorsInternalChains, chainName, 'getInternalMainAssetType').symbol,
};

function find<Row extends { operatorTag: string }>(rows: readonly Row[], tag: string, lookup: string): Row {
  const row = rows.find(({ operatorTag }) => operatorTag === tag);
  if (!row) throw new Error(`${lookup} error. chainName:${tag}`);
  return row;
}

/** The two sides of a payment form. */
export enum WALLET_TYPE {
  FROM = 'FROM',
  GET = 'GET',
}

/** The steps of an order, as the detail page gets them. */
export enum DETAIL_ORDER_TYPE {
  INIT = 'INIT',
  INTERNALWAITONCHAIN = 'INTERNALWAITONCHAIN',
  INTERNALONCHAINFAIL = 'INTERNALONCHAINFAIL',
  EXTERNALWAITONCHAIN = 'EXTERNALWAITONCHAIN',
  EXTERNALONCHAINFAIL = 'EXTERNALONCHAINFAIL',
  FROMTXWAITONCHAIN = 'FROMTXWAITONCHAIN',
  FROMTXONCHAINFAIL = 'FROMTXONCHAINFAIL',
  TOTXWAITONCHAIN = 'TOTXWAITONCHAIN',
  TOTXONCHAINFAIL = 'TOTXONCHAINFAIL',
  SUCCESS = 'SUCCESS',
}
