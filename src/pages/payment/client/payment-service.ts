import { inject, Injectable } from '@angular/core';
import type { LiquidityPool } from '#chains/vocabulary/liquidity-pool';
import { InviteRewardType } from '#chains/vocabulary/payment-types';
import { LoggerService } from '#shell/framework/logger';
import type { Authorisation } from './authorized-fetch-service';
import { OperatorService, PUBLIC, QUIETLY } from './operator-service';

export type PoolSnapshot = LiquidityPool & { readonly poolId: string };

export interface PoolPriceQuery {
  /** The pool's `poolId`. */
  readonly id: string;
  /** Milliseconds since 1970. */
  readonly start: number;
  readonly end: number;
  readonly page: number;
  readonly pageSize: number;
}

export interface PoolPricePoint {
  /** Milliseconds since 1970, or a date's text. */
  readonly time: number | string;
  /** The price of one anchor coin in quote coins. */
  readonly price: number | string;
}

/** Rewards are integers with 8 decimals. */
export interface InviteRewardInfo {
  readonly myInviteCode: string;
  readonly myReward: string;
  readonly myYesReward: string;
  readonly myDepositNum: number;
  readonly myYesDepositNum: number;
  readonly inviterCode: string;
  readonly inviterReward: string;
  readonly inviterDepositNum: number;
  readonly inviteRewardRecords: readonly {
    readonly address: string;
    readonly orderAmount: string;
    readonly orderAsset: string;
    readonly orderCreateTime: number;
    readonly inviteReward: string;
  }[];
}

export interface InviteLevelReward {
  readonly level: number;
  readonly addressNum: number;
  readonly depositNum: number;
  readonly reward: string;
}

export interface InviteLevelRecords {
  readonly dataList: readonly {
    readonly orderAddress: string;
    readonly orderAmount: string;
    readonly orderAsset: string;
    readonly createdTime: number;
    readonly inviteReward: string;
  }[];
  readonly pageSize: number;
}

export interface InviteCodeAddresses {
  readonly inviteCode: string;
  readonly addresses: readonly string[];
}

/** Integers of the reward's asset, with 8 decimals. */
export interface InviteBonusInfo {
  readonly totalBonus: string;
  readonly withdrawn: string;
  readonly withdrawable: string;
  readonly yesterdayBonus: string;
}

/** Invitations, and the liquidity pools that give the prices of assets. */
@Injectable({ providedIn: 'root' })
export class PaymentService extends OperatorService {
  private readonly console = inject(LoggerService).createLoggerForService(this, 'Payment');

  /** The invite code of each of the device's addresses. */
  readonly getInviteMyCode = (authorized?: Authorisation) =>
    this.get<{ addressCode?: Record<string, string> | null } | null>(
      '/payment/invite/myCode',
      {},
      authorized,
    );
  readonly getInviteMyCodeInfo = (inviteCode: string) =>
    this.get<unknown>('/payment/invite/info', { inviteCode });
  readonly getInviteMyBonusInfo = (inviteCode: string) =>
    this.get<InviteBonusInfo>('/payment/invite/myBonus', { inviteCode });
  readonly getInviteLevelRewardInfo = (inviteCode: string) =>
    this.getList<InviteLevelReward>('/payment/invite/inviteLevelRewardInfo', { inviteCode, rewardType });
  readonly getInviteTopList = () =>
    this.getList<{ rank: number; inviteCode: string; reward: string }>('/payment/invite/getInviteTopList');
  readonly getInviteCheck = (inviteCode: string) =>
    this.get<unknown>('/payment/invite/check', { inviteCode });
  readonly getInviteCodeByDevice = (deviceId: string) =>
    this.get<string | null>('/payment/invite/getInviteCodeByDevice', { deviceId }, PUBLIC);
  /**
   * Records the owner of `superiorCode` as the inviter of the owner of `myCode`. Returns the recorded code if that
   * succeeded.
   */
  readonly addSuperiorCode = (myCode: string, superiorCode: string) =>
    this.post<{ data?: { superiorCode?: string } }>('/payment/invite/addSuperiorCode', {
      myCode,
      superiorCode,
    });

  async getInviteRewardInfo(inviteCode: string): Promise<InviteRewardInfo> {
    const query = { inviteCode, rewardType };
    const info = await this.get<InviteRewardInfo>('/payment/invite/inviteRewardInfo', query);
    const records = (info.inviteRewardRecords ?? []).map(async (record) => ({
      ...record,
      address: await this.chains.fromOperatorAddress(record.address),
    }));
    return { ...info, inviteRewardRecords: await Promise.all(records) };
  }

  async getInviteLevelRewardRecord(
    inviteCode: string,
    level: number,
    page: number,
    pageSize: number,
  ): Promise<InviteLevelRecords> {
    const query = { inviteCode, level, page, pageSize };
    const answer = await this.get<InviteLevelRecords>('/payment/invite/inviteLevelRewardRecord', query);
    const dataList = (answer.dataList ?? []).map(async (record) => ({
      ...record,
      orderAddress: await this.chains.fromOperatorAddress(record.orderAddress),
    }));
    return { ...answer, dataList: await Promise.all(dataList) };
  }

  /** The user's own invite codes, each with its addresses. */
  async getMyInviteCodeAddress(): Promise<InviteCodeAddresses[]> {
    const codes = await this.getList<InviteCodeAddresses>('/payment/invite/getMyInviteCodeAddress');
    return Promise.all(
      codes.map(async ({ inviteCode, addresses }) => ({
        inviteCode,
        addresses: await Promise.all(
          (addresses ?? []).map((address) => this.chains.fromOperatorAddress(address)),
        ),
      })),
    );
  }

  async getAddressByCode(inviteCode: string): Promise<string[]> {
    const addresses = await this.getList<string>('/payment/invite/addressByCode', { inviteCode }, PUBLIC);
    return Promise.all(addresses.map((address) => this.chains.fromOperatorAddress(address)));
  }

  /** The code of the person who has invited the code's owner. Undefined or empty if nobody has. */
  async getMySuperiorCode(inviteCode: string): Promise<{ inviteCode: string } | undefined> {
    interface Answer {
      superiorInfo?: { inviteCode: string };
    }
    return (await this.get<Answer | null>('/payment/invite/superiorCode', { inviteCode }))?.superiorInfo;
  }

  /** All pools whose coin has a name. Returns an empty list if the server does not answer, or has no pools. */
  async getLiquidityPoolListRemote(): Promise<PoolSnapshot[]> {
    try {
      const url = this.fetch.APP_URL('/vorelswap/liquidity/pool/list', 'ketswap');
      const pools = await this.fetch.get<PoolSnapshot[]>(url, {}, QUIETLY);
      return pools.filter((pool) => pool?.anchorCoinsName);
    } catch (error) {
      this.console.error('getLiquidityPoolListRemote', error);
      return [];
    }
  }

  /** A pool's daily prices. Returns an empty list if the server has none, or does not answer. */
  async getChartsDataRemote(query: PoolPriceQuery): Promise<PoolPricePoint[]> {
    const url = this.fetch.APP_URL('/vorelswap/liquidity/pool/priceList', 'ketswap');
    try {
      const body = { ...query, timeSpace: 'day' };
      return [...(await this.fetch.post<{ list: PoolPricePoint[] }>(url, body, QUIETLY)).list];
    } catch {
      return [];
    }
  }
}

const rewardType = InviteRewardType.SWAP;
