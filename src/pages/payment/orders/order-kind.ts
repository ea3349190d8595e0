import type { Signal, Type } from '@angular/core';
import type { FROM_TYPE } from '#chains/chain-contract';
import type { CHAIN_NAME } from '#chains/vocabulary/chain-names';
import type { CaptchaAnswer } from '#pages/shared/payment/captcha';
import type { PAYMENT_DETAILS_PAGE_STATUS, ReceivedAsset } from '#pages/shared/payment/payment-records';
import type { SignedTransaction } from '#pages/shared/payment/payment-flow';
import type { SelectWalletItem } from '#pages/shared/wallet-directory';
import type { ReturningPage } from '#shell/framework/page-results';
import type { ExactFraction } from '#toolkit/exact-numbers';
import type { OrderDetailKind } from '../details/order-detail-rows';

/** An asset that a user can pay or get with an order. */
export interface SupportAsset {
  readonly chain: CHAIN_NAME;
  readonly assetType: string;
  readonly logoUrl?: string;
  /** The contract of an outside chain's token, in the form that users see. */
  readonly contractAddress?: string;
  /** Only tokens of outside chains have this. */
  readonly decimals?: number;
  /** The operator's address to which users pay the asset. */
  readonly depositAddress?: string;
}

/** The limits for one payment, with 8 decimals for every asset. */
export interface OrderLimits {
  readonly min: bigint;
  readonly max?: bigint;
  /** The payer has to hold this many times the amount. */
  readonly holdingRate?: ExactFraction;
}

/** The operator's terms for one kind of order. */
export interface OrderTerms {
  readonly payable: readonly SupportAsset[];
  readonly receivable: readonly SupportAsset[];
  /** How many whole coins the user gets for one paid coin; undefined if the price is unknown. */
  ratio(pay: SupportAsset, receive: SupportAsset): ExactFraction | undefined;
  limits(pay: SupportAsset, payer: SelectWalletItem): OrderLimits | Promise<OrderLimits>;
  /** Whether one asset can be exchanged for the other. */
  fits?(pay: SupportAsset, receive: SupportAsset): boolean;
  /** A gift that comes with every order. */
  gift?(receive: SupportAsset): ReceivedAsset;
  /** Describes the bonus for each paid coin, such as "+ 0.5 RVLN per USDT, on Ravelin". */
  bonus?(pay: SupportAsset): string | undefined;
  /** A short text why nothing can be ordered now; undefined if orders are possible. */
  readonly closed?: Signal<string | undefined>;
  /** The operator's fee, which is deducted from the payout, with 8 decimals. */
  payoutFee?(receive: SupportAsset): string;
}

/** The differences between the order forms. */
export interface OrderKind {
  readonly fromType: FROM_TYPE;
  readonly status: PAYMENT_DETAILS_PAGE_STATUS;
  /** Whether the user has to solve a captcha. Development builds never ask for one. */
  readonly verifyBot?: boolean;
  /**
   * Whether to keep the prices while the user confirms the order, because asking again could change them. The operator
   * applies the prices that it has sent last, or refuses the order.
   */
  readonly keepsPrices?: boolean;
  /** The chains whose main wallets are preselected if the active wallet does not fit. */
  readonly defaultChains: { readonly pay: CHAIN_NAME; readonly receive: CHAIN_NAME };
  /** Loads the current terms from the operator. */
  loadTerms(): Promise<OrderTerms>;
  /** Sends the signed payment to the operator. Sending it again does not create a second order. */
  place(payment: SignedTransaction, receiver: OrderReceiver, captcha?: CaptchaAnswer): Promise<void>;
  /** The history that shows a wallet's orders of this kind. */
  readonly history: {
    readonly path: 'staking/history' | 'swap/history';
    readonly query: { readonly tabIndex: number };
    readonly page: Type<ReturningPage<HistoryAnswer>>;
  };
  readonly detailTitle: OrderDetailKind;
}

/** The wallet that the user has picked in a history, for the form that has opened it. */
export interface HistoryAnswer {
  readonly wallet: SelectWalletItem;
  readonly fromType: string;
}

/** The wallet that gets the payout, and in which asset. */
export interface OrderReceiver {
  readonly wallet: SelectWalletItem;
  readonly asset: SupportAsset;
}
