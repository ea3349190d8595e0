/*
 * Sends and reads the operator's three kinds of orders: deposits that mint, redemptions, and
 * withdrawals of rewards. The services build on OperatorService, which adds the server's address
 * and, unless a request is PUBLIC, the device's token. Deposits and redemptions pass a signed
 * transaction through `signedPayment` before posting it, while a withdrawal just names an amount
 * and a receiver. On the way back, several methods reshape the answers, so that pages get lists
 * instead of null and addresses in the wallet's own form.
 */
import { Injectable } from '@angular/core';
import {
  isInternalChain,
  NODE_CHAIN_NAME_TRANSFER,
  type CHAIN_NAME,
  type ExternalChainName,
  type InternalChainName,
} from '#chains/vocabulary/chain-names';
import type { PaymentOrderRecord } from '#chains/vocabulary/payment-types';
import { toFixedText } from '#toolkit/exact-numbers';
import { OperatorService, PUBLIC, QUIETLY, signedPayment, type OrderQuery } from './operator-service';
import { fractionOf, type OperatorFraction } from './swap-service';

/**
 * A chain may have no entry, so a lookup can give undefined.
 */
type ByChain<T> = Readonly<Partial<Record<ExternalChainName, T>>>;

/**
 * `listPage` accepts this list as it comes, null included. With a page size of 10, a list of 11
 * entries means that there is another page, and the last entry is left out.
 */
export interface OrderPage {
  readonly dataList: readonly PaymentOrderRecord[] | null;
}

// Minting: a deposit on an outside chain gives ZUSK on an internal one.

/** Contracts and addresses are in hex form on Tron. */
export interface MintDepositInfo {
  readonly contract: string;
  readonly assetType: string;
  readonly icon: string;
  /** The operator's addresses. Only the first one is used. An empty list may come as null. */
  readonly depositAddress: readonly string[] | null;
}

export interface MintSupportConfig {
  readonly depositSupport: ByChain<{ readonly depositInfo: Readonly<Record<string, MintDepositInfo>> }>;
  readonly depositLimit: { readonly min: string; readonly max: string };
}

interface RewardFactors {
  readonly mainRewardFactor?: OperatorFraction;
  readonly zuskRewardFactor?: OperatorFraction;
}

/** The promotion's tiers, by their numbers. */
export interface MintRuleConfig {
  /**
   * The keys are the `depositId` values of the two rules below, as text: the factors of tier 2 are
   * under '2'.
   */
  readonly depositFactor: Readonly<Record<string, RewardFactors>>;
  readonly depositCumulativeRule: readonly {
    readonly depositId: number;
    readonly cumulativeDeposit: string;
  }[];
  readonly depositTimeRule: readonly { readonly depositId: number; readonly startDate: string | number }[];
  /** The gift that comes with each mint, with 8 decimals. */
  readonly giftMainAsset: string;
}

/** The current tier. Its factors are cut to 8 decimals. */
export interface MintCurrentRule {
  readonly depositId: number;
  readonly main: number;
  readonly zusk: number;
}

export interface ContractPoolEntry {
  readonly address: string;
  readonly balance: string;
  readonly assetType: string;
  readonly decimal?: number;
}
/**
 * `getContractPoolInfo` writes out the same four keys. A key added here does not compile until
 * that method fills it as well.
 */
export type ContractPoolInfo = Readonly<Record<'eth' | 'bsc' | 'tron' | 'lsk', readonly ContractPoolEntry[]>>;

/**
 * Both the type below and the loop in `getRechargeStatInfo` come from this list, so a new
 * statistic needs to be added just here. Without `as const`, the keys would be plain strings and
 * the type would lose them.
 */
const RECHARGE_STATISTICS = ['coinInfo', 'postedRewardInfo', 'toBePostedRewardInfo'] as const;
type RechargeStatistic = (typeof RECHARGE_STATISTICS)[number];
export type RechargeStatInfo = Readonly<
  Record<RechargeStatistic, readonly { name: string; amount: string }[]>
>;

export interface WalletQuery {
  readonly walletAddress: string;
  /** The operator's name for the chain. */
  readonly walletChain: string;
}

/**
 * On Tron, comparing the two asset types decides how the transaction is labelled. The other
 * outside chains ignore them.
 */
export interface RechargePayment {
  readonly chain: string;
  readonly assetType: string;
  /** The chain's main asset. */
  readonly mainAssetType: string;
  readonly transaction: unknown;
}

/**
 * The requests written as arrow functions keep their `this` and can be handed over as callbacks.
 * The methods further down have to be called on the service itself.
 */
@Injectable({ providedIn: 'root' })
export class RechargeService extends OperatorService {
  /**
   * With QUIETLY, the token is still sent, but an unknown device makes the call fail instead of
   * opening the identity dialog.
   */
  readonly getMintRuleConfig = () => this.get<MintRuleConfig>('/payment/recharge/rule', {}, QUIETLY);
  readonly getMintSupportConfig = () => this.get<MintSupportConfig>('/payment/recharge/support', {}, QUIETLY);
  readonly getRechargeDetail = (query: OrderQuery) => this.getOrder('/payment/recharge/recordDetail', query);
  readonly retryExternalOnChain = (orderId: string) =>
    this.post('/payment/recharge/retryExternalOnChain', { orderId });
  readonly retryInteranlOnChain = (orderId: string) =>
    this.post('/payment/recharge/retryInteranlOnChain', { orderId });

  async getContractPoolInfo(internalChainName: InternalChainName): Promise<ContractPoolInfo> {
    type Answer = Partial<Record<keyof ContractPoolInfo, readonly ContractPoolEntry[] | null>>;
    const answer = await this.get<Answer>('/payment/recharge/contractPoolInfo', { internalChainName });
    // Missing and null lists both become empty, so callers can loop over each chain without a
    // check.
    return { eth: answer.eth ?? [], bsc: answer.bsc ?? [], tron: answer.tron ?? [], lsk: answer.lsk ?? [] };
  }

  async getRechargeRecords(query: WalletQuery & { page: number; pageSize: number }): Promise<OrderPage> {
    // The conversion copies the whole query, so `page` and `pageSize` are sent along with the
    // converted address.
    return this.get('/payment/recharge/records', await this.inOperatorForm(query));
  }

  async getRechargeStatInfo(query: WalletQuery): Promise<RechargeStatInfo> {
    type Answer = Record<RechargeStatistic, Record<string, string> | undefined>;
    const answer = await this.get<Answer>('/payment/recharge/statInfo', await this.inOperatorForm(query));
    const lists = RECHARGE_STATISTICS.map((key) => {
      // Turns a map from names to amounts into a list: { ZUSK: '5' } becomes [{ name: 'ZUSK',
      // amount: '5' }]. A missing statistic becomes an empty list.
      return [key, Object.entries(answer[key] ?? {}).map(([name, amount]) => ({ name, amount }))];
    });
    // The pairs are not typed as tuples, so this gives `any` and the compiler does not compare it
    // with the return type.
    return Object.fromEntries(lists);
  }

  async getMintCurrentRuleConfig(): Promise<MintCurrentRule> {
    interface Answer {
      depositId: number;
      depositFactor: RewardFactors;
    }
    const { depositId, depositFactor } = await this.get<Answer>('/payment/recharge/currentrule', {}, QUIETLY);
    // Rounding down keeps a factor from appearing higher than it is: two thirds become 0.66666666,
    // not 0.66666667.
    const factor = (of?: OperatorFraction) => Number(toFixedText(fractionOf(of), 8, 'floor'));
    return {
      depositId,
      main: factor(depositFactor.mainRewardFactor),
      zusk: factor(depositFactor.zuskRewardFactor),
    };
  }

  /** Sends the operator the signed deposit of an outside chain. Sending it again does not create a second order. */
  async initiateRecharge(
    toTrInfo: { readonly chainName: InternalChainName; readonly address: string },
    { chain, transaction, assetType, mainAssetType }: RechargePayment,
  ): Promise<void> {
    // Has to come first: `signedPayment` also serves redemptions, so it would accept an internal
    // chain and wrap the transaction as `lsk`.
    if (isInternalChain(chain)) throw new Error(`no deposits are taken on ${chain}`);
    // On Tron, the main asset gives { tron: transaction } and any other asset { trc20: transaction
    // }. An unsigned Tron transaction throws here, before anything is posted.
    const fromTrJson = signedPayment(chain, transaction, assetType === mainAssetType ? 'tron' : 'trc20');
    await this.post('/payment/recharge', { fromTrJson, toTrInfo });
  }

  private async inOperatorForm<Query extends WalletQuery>(query: Query): Promise<Query> {
    // The address conversion expects the wallet's name for the chain, while the query holds the
    // operator's. The name must be in this table, since the `!` merely silences the compiler.
    const chain = NODE_CHAIN_NAME_TRANSFER[query.walletChain]!;
    const walletAddress = await this.chains.toOperatorAddress(query.walletAddress, chain);
    // The address comes after the spread so that it replaces the original one. `walletChain` stays
    // in the operator's form.
    return { ...query, walletAddress };
  }
}

// Redemption: ZUSK on an internal chain gives a token on an outside one.

export interface RedemptionConfig {
  readonly min: string;
  readonly max: string;
  readonly fee: ByChain<string>;
  readonly redemptionRatio: string | number;
  /** The operator's addresses. Only the first one is used. An empty list may come as null. */
  readonly redemptionAddress: readonly string[] | null;
  readonly increaseInfo: {
    readonly increaseStepDay: number;
    readonly startIncrease: OperatorFraction;
    readonly increaseStepRate: string | number;
  };
}

/**
 * The server's entries lack `chain` and `nodeChain`: `getRedemptionAssetTypeList` adds them and
 * converts the contract address to the wallet's form.
 */
export interface RedemptionAsset {
  readonly contractAddress: string;
  readonly assetType: string;
  readonly decimals: number;
  readonly chain: CHAIN_NAME;
  readonly nodeChain: ExternalChainName;
}

/**
 * Unlike the wallet query for deposits, this is sent without converting the address.
 */
export interface RedemptionRecordsQuery {
  readonly internalChain: InternalChainName;
  readonly internalAddress: string;
  readonly page: number;
  readonly pageSize: number;
}

@Injectable({ providedIn: 'root' })
export class RedemptionService extends OperatorService {
  /**
   * Sent without a token, so it also works on a device that the operator does not recognise.
   */
  readonly getRedemptionConfig = () => this.get<RedemptionConfig>('/payment/redemption/config', {}, PUBLIC);
  readonly getRedemptionRecords = (query: RedemptionRecordsQuery) =>
    this.get<OrderPage>('/payment/redemption/records', query);
  readonly getRedemptionRecordDetail = (query: OrderQuery) =>
    this.getOrder('/payment/redemption/recordDetail', query);
  readonly retryExternalOnChain = (orderId: string) =>
    this.post('/payment/redemption/retryExternalOnChain', { orderId });
  /**
   * `signedPayment` can throw. Because the function is async, callers get a rejected promise
   * instead of an exception during the call.
   */
  readonly initiateRedemption = async (transaction: unknown, chain: string) =>
    this.post('/payment/redemption', { fromTrJson: signedPayment(chain, transaction) });

  /**
   * Both parameters must name the same chain: `nodeChain` goes to the operator, and `chain`
   * selects the address format.
   */
  async getRedemptionAssetTypeList(
    nodeChain: ExternalChainName,
    chain: CHAIN_NAME,
  ): Promise<RedemptionAsset[]> {
    const query = { walletChain: nodeChain };
    const assets = await this.getList<RedemptionAsset>('/payment/redemption/assetTypeList', query, PUBLIC);
    // Keeps the operator's order. If one address cannot be converted, the whole call fails.
    return Promise.all(
      assets.map(async (asset) => {
        const contractAddress = await this.chains.fromOperatorAddress(asset.contractAddress, chain);
        return { ...asset, contractAddress, chain, nodeChain };
      }),
    );
  }
}

// Withdrawals of referral rewards. Amounts are in the smallest unit of the reward's asset.

export interface WithdrawInfo {
  readonly withdrawable: string;
  readonly withdrawn: string;
  readonly withdrawnTimes: number;
}

export interface WithdrawConfig {
  readonly max: string;
  readonly min: string;
  /** Withdrawals allowed per day. */
  readonly limitPerDay: number;
}

export interface WithdrawInitiateRequest {
  /** The invite code whose rewards are withdrawn. */
  readonly inviteCode: string;
  /**
   * Passed on unchanged, so it must already be in the smallest unit: 1.5 of an asset with 8
   * decimals is '150000000'.
   */
  readonly amount: string;
  readonly toTrInfo: { readonly chainName: InternalChainName; readonly address: string };
}

@Injectable({ providedIn: 'root' })
export class WithdrawService extends OperatorService {
  readonly getWithdrawConfig = () => this.get<WithdrawConfig>('/payment/withdraw/config', {}, PUBLIC);
  /**
   * Unlike the configuration, this needs the token, so it may ask the user to verify their
   * identity.
   */
  readonly getWithdrawInfo = (inviteCode: string) =>
    this.get<WithdrawInfo>('/payment/withdraw/info', { inviteCode });
  readonly initiateWithdraw = (request: WithdrawInitiateRequest) => this.post('/payment/withdraw', request);
  readonly getWithdrawRecords = (inviteCode: string, page: number, pageSize: number) =>
    this.get<OrderPage & { pageSize: number }>('/payment/withdraw/records', { inviteCode, page, pageSize });
  readonly getWithdrawDetail = (query: OrderQuery) => this.getOrder('/payment/withdraw/recordDetail', query);
  /**
   * The shape of the answer is left open, so callers have to examine it before they use it.
   */
  readonly getWithdrawOldRewardInfo = () => this.get<unknown>('/payment/withdraw/oldRewardInfo');
  /**
   * Despite the `get` in its name, this posts an application, so it should not be called just to
   * load data.
   */
  readonly getWithdrawApplyOldReward = (body: object) => this.post('/payment/withdraw/applyOldReward', body);
}
