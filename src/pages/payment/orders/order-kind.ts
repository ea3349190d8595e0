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

/** An asset that an order may pay or give. */
export interface SupportAsset {
  readonly chain: CHAIN_NAME;
  readonly assetType: string;
  readonly logoUrl?: string;
  /** Of a token on an outside chain, as people write it. */
  readonly contractAddress?: string;
  /** Where the app knows them. */
  readonly decimals?: number;
  /** Where the operator receives it. Nothing is paid to any other address. */
  readonly depositAddress?: string;
}

/** What may be paid at once, with 8 decimals, whatever the asset has. */
export interface OrderLimits {
  readonly min: bigint;
  readonly max?: bigint;
  /** How many times the amount the payer has to hold. */
  readonly holdingRate?: ExactFraction;
}

/** All that the operator says of one kind of order. It is replaced as a whole. */
export interface OrderTerms {
  readonly payable: readonly SupportAsset[];
  readonly receivable: readonly SupportAsset[];
  /** How much one paid coin gives, in whole coins; nothing when no price is known. */
  ratio(pay: SupportAsset, receive: SupportAsset): ExactFraction | undefined;
  limits(pay: SupportAsset, payer: SelectWalletItem): OrderLimits | Promise<OrderLimits>;
  /** Whether the one may be had for the other. */
  fits?(pay: SupportAsset, receive: SupportAsset): boolean;
  /** What comes with every order, beside what was ordered. */
  gift?(receive: SupportAsset): ReceivedAsset;
  /** What each paid coin brings besides, in words. */
  bonus?(pay: SupportAsset): string | undefined;
  /** Why nothing can be ordered at present, in a few words; nothing while it can. */
  readonly closed?: Signal<string | undefined>;
  /** What the operator keeps of the payout, with 8 decimals. */
  payoutFee?(receive: SupportAsset): string;
}

/** What tells the forms apart. */
export interface OrderKind {
  readonly fromType: FROM_TYPE;
  readonly status: PAYMENT_DETAILS_PAGE_STATUS;
  /** The user has to solve a captcha. */
  readonly verifyBot?: boolean;
  /** The operator carries an order out at the prices that it told last, or refuses it: to ask again would change them. */
  readonly keepsPrices?: boolean;
  /** Whose main wallets are chosen where the active wallet does not fit. */
  readonly defaultChains: { readonly pay: CHAIN_NAME; readonly receive: CHAIN_NAME };
  /** Asks the operator anew. */
  loadTerms(): Promise<OrderTerms>;
  /** Hands the operator the signed payment. The same payment may be handed over again. */
  place(payment: SignedTransaction, receiver: OrderReceiver, captcha?: CaptchaAnswer): Promise<void>;
  /** Opens the orders that a wallet has paid. */
  readonly history: {
    readonly path: string;
    readonly query: Readonly<Record<string, string | number>>;
    readonly page: Type<ReturningPage<HistoryAnswer>>;
  };
  readonly detailTitle: OrderDetailKind;
}

/** The wallet that was picked in a history, for the form that had opened it. */
export interface HistoryAnswer {
  readonly wallet: SelectWalletItem;
  readonly fromType: string;
}

/** Who gets what an order buys. */
export interface OrderReceiver {
  readonly wallet: SelectWalletItem;
  readonly asset: SupportAsset;
}
