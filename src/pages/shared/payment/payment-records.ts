import { PAYSECRET_CHECK_RESULT, type CreateTransactionArgs } from '#chains/chain-contract';
import type { CaptchaAnswer } from './captcha';

/** What is confirmed, and where the sheet begins. */
export enum PAYMENT_DETAILS_PAGE_STATUS {
  /** A transfer with its details. */
  TransferDetails = 1,
  /** A new pay password, for which a fee is paid. */
  TransactionPassword,
  /** The page has shown the details itself: the passwords alone are asked for. */
  InputPassword,
  /** An order of the operator's, with what it will bring. */
  MintDetails,
  SwapDetails,
  RedemptionDetails,
}

/** A payment as its sheet shows it. Amounts are in smallest units. */
export interface PaymentDetailInput {
  readonly status: PAYMENT_DETAILS_PAGE_STATUS;
  readonly chain: string;
  readonly senderAddress: string;
  /** The fee, in the chain's main asset, and what the payer has of that. */
  readonly fee: string;
  readonly symbol: string;
  readonly decimals: number;
  readonly mainBalance: string;

  readonly receiveAddress?: string;
  /** How the user's address book calls the receiver. */
  readonly contact?: string;
  readonly memo?: string;
  readonly amount?: string;
  readonly assetType?: string;
  /** Of the asset that is paid. */
  readonly contractDecimals?: number;

  /** What an order brings, and who gets it. */
  readonly received?: readonly ReceivedAsset[];
  readonly receiver?: string;
  /** The name of the wallet that gets it, if that is an imported one. */
  readonly importedReceiver?: string;
  /** Of an order's assets. */
  readonly logoUrl?: string;
  /** What the operator keeps of a redemption's payout, in the received asset with 8 decimals. */
  readonly payoutFee?: string;
  /** What each paid coin brings besides, in words. */
  readonly bonus?: string;

  /** The user has to solve a captcha, too. */
  readonly verifyBot?: boolean;

  /** The sender's main secret. */
  readonly mnemonic?: string;
  /** The public key of the sender's pay password, empty when there is none; or those of several payers. */
  readonly larkspirePasswordPublicKey?: string | readonly PayPasswordKey[];
}

/** An asset that an order will bring. */
export interface ReceivedAsset {
  readonly chain: string;
  readonly assetType: string;
  readonly logoUrl?: string;
  /** In units of 8 decimals. */
  readonly amount: string;
}

/** A pay password belongs to one address, and is verified with that address's main secret. */
export interface PayPasswordKey {
  readonly chain: string;
  readonly address: string;
  readonly mnemonic?: string;
  readonly larkspirePasswordPublicKey: string;
}

/** A pay password to ask for, and what came of it. */
export interface PayPasswordCheckEntry extends PayPasswordKey {
  readonly status?: PAYSECRET_CHECK_RESULT;
  readonly paysecret?: string;
}

/** What the chain's service has to know of a checked pay password. */
export function paySecretOf({
  status,
  paysecret: paySecret,
}: Pick<PayPasswordCheckEntry, 'status' | 'paysecret'> = {}): Pick<
  CreateTransactionArgs,
  'paySecret' | 'usePaySecretV1'
> {
  return { paySecret, usePaySecretV1: status === PAYSECRET_CHECK_RESULT.OLD_SUCCESS };
}

export interface Confirmation {
  readonly passwords: readonly PayPasswordCheckEntry[];
  readonly captcha?: CaptchaAnswer;
}

/** False when the user gave up. */
export type PaymentDetailOutput = Confirmation | false;
