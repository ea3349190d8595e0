import { Injectable } from '@angular/core';
import type { OperatorChainName } from '#chains/vocabulary/chain-names';
import type {
  PaymentOrderRecord,
  SwapMode,
  SwapPriceKeyType,
  SwapStatus,
  SwapType,
} from '#chains/vocabulary/payment-types';
import {
  divideFractions,
  expandExponent,
  multiplyFractions,
  parseDecimal,
  toFixedText,
  toFraction,
  trimZeros,
  type ExactFraction,
} from '#toolkit/exact-numbers';
import { operatorChain, OperatorService, PUBLIC, signedPayment, type OrderQuery } from './operator-service';

/** Values by the symbols of their assets. */
type ByAsset<T> = Readonly<Record<string, T>>;

export interface OperatorFraction {
  readonly numerator?: string | number;
  readonly denominator?: string | number;
}

export interface SwapMarket {
  readonly swapStatus: SwapStatus;
  readonly serverTime: number;
  /** The daily stages, in UTC+8. */
  readonly swapTimeInfos: readonly {
    readonly startTime: { readonly hours: number; readonly minutes: number };
  }[];
  readonly swapInfo: ByAsset<{
    readonly eachCodeSwapPerDay: string;
    readonly alreaySwap: string;
    readonly swapPerDay: string;
  }>;
  /** The supply of RVLN, and the part in circulation, with 8 decimals. */
  readonly issuedAssetPrealnum: string;
  readonly remainAssetPrealnum: string;
}

interface SwapSupport<Asset> {
  /** The assets' names are in capitals. */
  readonly swapSupport: Readonly<Partial<Record<OperatorChainName, ByAsset<Asset>>>>;
}

export interface SwapLimitedAsset {
  readonly enable: boolean;
  /** The token's contract, in hex form on Tron; empty for a chain's main asset. */
  readonly contract: string;
  /** The operator's addresses for the asset, in hex form on Tron. Only the first one is used. */
  readonly depositAddress: readonly string[] | null;
  /** The payer has to hold this many times the amount. */
  readonly limitSwapAssetRate: string;
  readonly icon: string;
}

export interface SwapNormalAsset {
  readonly enable: boolean;
  readonly swapMode: SwapMode;
  /** The assets that cannot be bought with this one. An empty list may come as null. */
  readonly unableToAsset: readonly string[] | null;
  /** The address at which the operator receives the asset. */
  readonly recipientAddress: string;
  /** The least payment, with 8 decimals. */
  readonly minFrom?: string;
  readonly icon: string;
}

/** How many whole coins of each asset cost one dollar, and the share of the swapped value that the operator keeps. */
export interface SwapNormalPrice {
  readonly price: ByAsset<OperatorFraction>;
  readonly feePercent: OperatorFraction;
}

export interface SwapRecordsQuery {
  readonly swapType: SwapType;
  readonly page: number;
  readonly pageSize: number;
}

export interface SwapLimitedPriceEntry {
  /** How many whole coins of the reference asset one coin of this asset buys, with 2 decimals. */
  readonly scale: number;
  readonly zuskScale: OperatorFraction;
  readonly originScale: OperatorFraction;
}

export interface SwapPayRange {
  readonly max: number;
  readonly min: number;
  /** The operator's own minimum, which may be above what can still be paid today. */
  readonly limitMin: number;
}

export interface SwapEverydayRange {
  readonly max: number;
  readonly decrease: string;
  readonly increase: string;
  readonly curSwapRate: number;
}

export interface SwapCaptcha {
  readonly token?: string;
  readonly Ticket?: string;
  readonly Randstr?: string;
}

@Injectable({ providedIn: 'root' })
export class SwapService extends OperatorService {
  readonly getSwapTrend = (query: object) => this.get<unknown>('/payment/swap/trend', query, PUBLIC);
  /** The rewards for inviters in percent: for the orders of friends, and for those of the friends' friends. */
  readonly getSwapLimitedRewards = () =>
    this.get<{ rewards: [number, number] }>('/payment/swap/limitedRewards', {}, PUBLIC);
  /** How many whole coins of each asset cost one dollar. */
  readonly getAssetsPrice = () =>
    this.get<ByAsset<OperatorFraction>>('/payment/swap/marketPrice', {}, PUBLIC);
  readonly getSwapLimitedAssetTypeList = () =>
    this.getSupport<SwapLimitedAsset>('/payment/swap/limitedAssetTypeList');
  readonly getSwapNormalAssetTypeList = () =>
    this.getSupport<SwapNormalAsset>('/payment/swap/normalAssetTypeList');
  readonly getSwapLimitedPrice = () =>
    this.get<Partial<Record<SwapPriceKeyType, OperatorFraction>>>('/payment/swap/limitedSwapPrice');
  readonly getSwapNormalPrice = () => this.get<SwapNormalPrice>('/payment/swap/normalSwapPrice');
  readonly getSwapDetail = (query: OrderQuery) => this.getOrder('/payment/swap/recordDetail', query);
  readonly retryFromTxOnChain = (orderId: string) =>
    this.post('/payment/swap/retryFromTxOnChain', { orderId });
  readonly retryToTxOnChain = (orderId: string) => this.post('/payment/swap/retryToTxOnChain', { orderId });

  async getSwapMarket(query: { type: SwapPriceKeyType }): Promise<SwapMarket> {
    const market = await this.get<SwapMarket>('/payment/swap/market', query, PUBLIC);
    return { ...market, swapTimeInfos: market.swapTimeInfos ?? [] };
  }

  /** @param wallet an empty chain and address mean all wallets of this device */
  async getSwapRecords(
    { chain, address }: { readonly chain: string; readonly address: string },
    query: SwapRecordsQuery,
  ): Promise<{ dataList: PaymentOrderRecord[] }> {
    const fromChain = chain && operatorChain(chain);
    const fromAddress = await this.chains.toOperatorAddress(address, chain);
    return this.get('/payment/swap/records', { fromChain, fromAddress, ...query });
  }

  /** Sends the operator the signed payment of a swap. Sending it again does not create a second order. */
  async initiateSwap(
    transaction: unknown,
    fromChain: string,
    to: { readonly chain: string; readonly address: string; readonly assetType: string },
    swapType: SwapType,
    { token = '', Ticket = '', Randstr = '' }: SwapCaptcha = {},
  ): Promise<void> {
    const fromTrJson = signedPayment(fromChain, transaction);
    const { chain, address, assetType } = to;
    const toTrInfo = { chainName: operatorChain(chain), address, assetType };
    await this.post('/payment/swap', { fromTrJson, toTrInfo, swapType, token, Ticket, Randstr });
  }

  async getSwapLimitedPriceList({
    type,
  }: {
    type: SwapPriceKeyType;
  }): Promise<ByAsset<SwapLimitedPriceEntry>> {
    const prices = await this.getSwapLimitedPrice();
    const reference = prices[type] ?? {};
    const referencePrice = parseDecimal(cut(fractionOf(reference)));
    const entries = Object.entries(prices).map(([asset, price]) => {
      const own = fractionOf(price);
      const scale = own.numerator ? Number(cut(divideFractions(referencePrice, own))) : 0;
      return [asset, { scale, zuskScale: reference, originScale: price }];
    });
    return Object.fromEntries(entries);
  }

  /** How much can still be swapped today with an invite code. */
  async getSwapPayRange(inviteCode: string, chain: string, assetType: string): Promise<SwapPayRange> {
    const query = { inviteCode, assetType, chainName: operatorChain(chain) };
    const range = await this.get<Record<string, string | number>>('/payment/swap/range', query);
    const limitMin = Number(range['min']);
    const max = Math.min(
      Number(range['eachAddSwapPerDay']) - Number(range['alreadySwapValue']),
      Number(range['todayRemainingSwap']),
    );
    return { max, min: Math.min(limitMin, max), limitMin };
  }

  async getSwapEverydayRange(address: string, chain: string, assetType: string): Promise<SwapEverydayRange> {
    const query = { address, assetType, chainName: operatorChain(chain) };
    const range = await this.get<Record<string, string | number>>('/payment/swap/everydayRange', query);
    return {
      max: Number(range['maxSwapNum']) - Number(range['alreadySwapNum']),
      decrease: toPercent(range['decrease']),
      increase: toPercent(range['increase']),
      curSwapRate: Number(range['curSwapRate']),
    };
  }

  /** The assets of a kind of swap. If there are none, the operator may send null. */
  private async getSupport<Asset>(path: string): Promise<SwapSupport<Asset>> {
    const { swapSupport } = await this.get<Partial<SwapSupport<Asset>>>(path);
    return { swapSupport: swapSupport ?? {} };
  }
}

/** Converts a fraction whose numerator and denominator may have decimals. If either is missing or 0, returns 0. */
export function fractionOf({ numerator, denominator }: OperatorFraction = {}): ExactFraction {
  if (!Number(numerator) || !Number(denominator)) return toFraction(0n);
  return divideFractions(decimalOf(numerator!), decimalOf(denominator!));
}

const decimalOf = (value: string | number): ExactFraction => parseDecimal(expandExponent(String(value)));
/** Cuts a fraction off after two decimals. */
const cut = (fraction: ExactFraction): string => toFixedText(fraction, 2, 'floor');

/** For example, 0.015 becomes "1.5%". */
function toPercent(part: string | number = 0): string {
  const percent = multiplyFractions(decimalOf(part), toFraction(100n));
  return `${trimZeros(cut(percent))}%`;
}
