import { ExternalChainName, InternalChainName } from './chain-names';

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

/** How far the operator is with paying out a referral reward. */
export enum WithdrawRecordState {
  REVIEW = 1,
  DONE = 2,
  FAIL = 3,
}

/** How far the operator is with a transaction, on internal chains as well. */
export enum ExternalTransStateID {
  INIT = 1,
  WAIT_ON_CHAIN = 2,
  ON_CHAIN_FAIL = 201,
  SUCCESS = 3,
}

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

export enum ExternalMainAssetType {
  ETH = 'ETH',
  BNB = 'BNB',
  TRX = 'TRX',
}

export const ExternalMainAssetDecimal = { ETH: 18, BNB: 18, TRX: 6 } as const;

export enum InternalMainAssetType {
  CLQ = 'CLQ',
  DNM = 'DNM',
  PWZ = 'PWZ',
  VRLX = 'VRLX',
  OVT = 'OVT',
  RVLN = 'RVLN',
}

export const InternalAssetType = { ZUSK: 'ZUSK', ...InternalMainAssetType } as const;

/** In the chain's smallest unit. */
export const DEFAULT_FEE = '100000';
export const NUMBER_OF_EFFECTIVE_BLOCKS = 50;
/** One whole coin of an internal chain. */
export const TOKEN_TO_BEN = 100_000_000n;
export const LSK_DEFAULT_DECIMALS = 8;
/** In bytes. */
export const MAX_ONE_FILE_SIZE = 200 * 2 ** 20;

/** What a transaction was made for. */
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

export const ERROR_CODE_OBJ: Readonly<Record<number, string>> = {
  400: 'PARAMETER ERROR',
  60001: 'invaild address, can not broadcast transaction',
};

const mainAssets: Readonly<Partial<Record<string, InternalMainAssetType>>> = {
  [InternalChainName.ORVANEV2]: InternalMainAssetType.OVT,
  [InternalChainName.CLQCHAIN]: InternalMainAssetType.CLQ,
  [InternalChainName.DUNMORE]: InternalMainAssetType.DNM,
  [InternalChainName.PELLOR]: InternalMainAssetType.PWZ,
  [InternalChainName.VIRELLE]: InternalMainAssetType.VRLX,
  [InternalChainName.RAVELIN]: InternalMainAssetType.RVLN,
};
const externalMainAssets: Readonly<Partial<Record<string, ExternalMainAssetType>>> = {
  [ExternalChainName.ETH]: ExternalMainAssetType.ETH,
  [ExternalChainName.BSC]: ExternalMainAssetType.BNB,
  [ExternalChainName.TRON]: ExternalMainAssetType.TRX,
};

/** The main asset behind an operator's chain tag. */
export const ChainHelper = {
  getExternalMainAssetType: (chainName: string) =>
    externalMainAssets[chainName] ?? unknownChain('getExternalMainAssetType', chainName),
  getExternalMainAssetDecimal: (chainName: string) =>
    ExternalMainAssetDecimal[
      externalMainAssets[chainName] ?? unknownChain('getExternalMainAssetDecimal', chainName)
    ],
  getInternalMainAssetType: (chainName: string) =>
    mainAssets[chainName] ?? unknownChain('getInternalMainAssetType', chainName),
};

function unknownChain(lookup: string, chainName: string): never {
  throw new Error(`${lookup} error. chainName:${chainName}`);
}
