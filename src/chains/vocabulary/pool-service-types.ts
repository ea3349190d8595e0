/*
 * Holds the status codes, modes and text keys exchanged with the pool, order, asset-issue and
 * campaign services, as frozen-in-type constant objects. Tables whose keys equal their values come
 * from `names`, which can be called above its declaration because function declarations are
 * hoisted. The chain names are read from the imported tables while this module loads, so those
 * tables must be initialised first.
 */
import { operatorsInternalChains, operatorsOutsideChains } from './chain-names';

// Values in the JSON of the operator's swap-pool and order services. Most states of orders begin with the number of
// a step: 2 means that step 2 is running, 201 that it has failed, and 202 that it waits for something else.

export const LiquidityOperationType = {
  ADD_LIQUIDITY: 'addLiquidity',
  REMOVE_LIQUIDITY: 'removeLiquidity',
  EXCHANGE_COINS: 'exchangeCoins',
} as const;

/**
 * The numbers do not sort by progress: 201 and 202 belong to step 2, yet are greater than SUCCESS
 * at 5.
 */
export const LiquidityOrderStateID = {
  INIT: 1,
  TX_WAIT_ON_CHAIN: 2,
  TX_ON_CHAIN_FAILURE: 201,
  TX_WAIT_CHANGE_LIQUIDITY: 202,
  RETURN_TX_WAIT_ON_CHAIN: 3,
  RETURN_TX_ON_CHAIN_FAILURE: 301,
  PAY_TX_WAIT_ON_CHAIN: 4,
  PAY_TX_ON_CHAIN_FAILURE: 401,
  SUCCESS: 5,
  RETURN_COMPLETE: 6,
} as const;

export const LiquidityOrderReturnReason = {
  EXPIRED: 'expired',
  OVER_SLIPPAGE_TOLERANCE: 'overSlippageTolerance',
  COINS_ON_CHAIN_FAILED: 'coinsOnChainFailed',
  SERVER_EXCEPTION: 'serverException',
} as const;

export const LiquidityRecordState = { INIT: 1, PENDING: 2, SUCCESS: 3, FAILURE: 4 } as const;
export const LiquidityTxType = { NORMAL: 1, RETURN: 2 } as const;

/**
 * A row added to either chain table becomes a key here too; a tag that occurs twice gives one key.
 */
export const LiquidityChainName = names(
  'SWAP',
  ...operatorsInternalChains.map(({ operatorTag }) => operatorTag),
  ...operatorsOutsideChains.map(({ operatorTag }) => operatorTag),
);
export const LiquidityPoolDataKey = names('POOLS_PRICE', 'OFF_POOLS_PRICE', 'POOL_LIST');
/**
 * `as const` keeps the literal types, from which `names` infers the exact keys.
 */
export const KlineInterval = names(
  ...(['kline1m', 'kline5m', 'kline15m', 'kline30m', 'kline1h', 'kline4h', 'kline1d', 'kline1w'] as const),
);

/**
 * Codes have meaning only within their own table: 4 is success here, but a payment waiting on
 * chain in `LiquidityOrderStateID`.
 */
export const LiquiditySwapOrderStateID = {
  INIT: 1,
  FROM_TX_WAIT_ON_CHAIN: 2,
  FROM_TX_ON_CHAIN_FAIL: 201,
  WAIT_UNLOCK_POSITION: 202,
  TO_TX_WAIT_ON_CHAIN: 3,
  TO_TX_ON_CHAIN_FAIL: 301,
  SUCCESS: 4,
} as const;

export const LiquiditySwapMode = { FROM_ONLY: 1, TO_ONLY: 2, BOTH: 3 } as const;
export const LiquidityTradeType = names('EXCHANGE', 'SWAP');
export const LiquidityOperatorRole = { ADMIN: 1, COMPANY: 2 } as const;
export const LiquidityPoolState = { NORMAL: 1, PAUSE: 2 } as const;
export const PledgeState = { NO_PLEDGE: 1, IN_PLEDGE: 2, RETURNED: 3 } as const;
export const AuditState = { NORMAL: 1, IN_AUDIT: 2, TURN_DOWN: 3 } as const;

export const IssueAssetOrderStateID = {
  WAIT_PAY: 1,
  PAIED: 2,
  ISSUE_TX_WAIT_ON_CHAIN: 3,
  ISSUE_TX_ON_CHAIN_FAIL: 301,
  CANCEL: 4,
  SUCCESS: 5,
} as const;

export const CampaignStage = {
  INIT: 1,
  WAIT: 2,
  START: 3,
  END: 4,
  PUBLISH: 5,
  FINISH: 6,
  CANCEL: 7,
} as const;
/**
 * IN_PROGRESS is 0 and thus falsy, so compare with the constant instead of testing truthiness.
 */
export const CampaignProgress = { IN_PROGRESS: 0, ENDED: 1 } as const;
export const CampaignRecordState = { INIT: 1, WAIT: 2, SUCCESS: 3, FAILURE: 4, EXPIRED: 5 } as const;
export const CampaignTxType = { NORMAL: 1, RETURN: 2 } as const;
export const CampaignState = { NORMAL: 1, PAUSE: 2 } as const;
export const RewardDistributionMode = { AVERAGE: 1, EQUITY_PERCENT: 2 } as const;
export const ParticipationState = { NOT_PARTICIPATED: 1, ALREADY_PARTICIPATED: 2, ALREADY_WIN: 3 } as const;
/**
 * Both values are truthy, so a NO passes a bare `if`.
 */
export const YesNo = { YES: 1, NO: 2 } as const;
export const ListingState = { LISTING: 0, NOT_LISTED: 1 } as const;
export const PoolSide = { ANCHOR: 'anchor', QUOTE: 'quote' } as const;

/** An object in which each name is its own value. */
function names<Name extends string>(...all: Name[]): { readonly [N in Name]: N } {
  // `Object.fromEntries` loses the exact keys in its type, and the cast restores them:
  // `names('EXCHANGE', 'SWAP')` is typed with just those two.
  return Object.fromEntries(all.map((name) => [name, name])) as { [N in Name]: N };
}
