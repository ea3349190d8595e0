import { PAYSECRET_CHECK_RESULT, type CreateTransactionArgs } from '#chains/chain-contract';
import type { CaptchaAnswer } from './captcha';

/** The kind of details that the payment sheet shows before it asks for the passwords. */
export enum PAYMENT_DETAILS_PAGE_STATUS {
  TransferDetails = 1,
  /** A new pay password, whose registration costs a fee. */
  TransactionPassword,
  /** The page has shown the details itself: the sheet only asks for the passwords. */
  InputPassword,
  // Orders: the sheet also shows what the user will get
  MintDetails,
  SwapDetails,
  RedemptionDetails,
}

/** A payment as its sheet shows it. Amounts are in smallest units, unless described otherwise. */
export interface PaymentDetailInput {
  readonly status: PAYMENT_DETAILS_PAGE_STATUS;
  readonly chain: string;
  readonly senderAddress: string;
  /** The fee, in the main asset's smallest unit. */
  readonly fee: string;
  readonly symbol: string;
  readonly decimals: number;
  /**
   * The payer's balance of the main asset. If an app requests several payments, less the cost of the earlier ones. 0 if
   * the sheet only asks for passwords.
   */
  readonly mainBalance: string;

  readonly receiveAddress?: string;
  /** The receiver's name in the user's address book. */
  readonly contact?: string;
  readonly memo?: string;
  readonly amount?: string;
  readonly assetType?: string;
  /** The decimals of the asset that is paid. */
  readonly contractDecimals?: number;

  // The assets that the user gets for an order, and the address that gets them
  readonly received?: readonly ReceivedAsset[];
  readonly receiver?: string;
  /** The name of the receiving wallet, if it is an imported one. */
  readonly importedReceiver?: string;
  /** The logo of the asset that an order pays. */
  readonly logoUrl?: string;
  /** The operator's fee for a redemption's payout, in the received asset with 8 decimals. */
  readonly payoutFee?: string;
  /** Describes the bonus for each paid coin, such as "+ 0.5 RVLN per USDT, on Ravelin". */
  readonly bonus?: string;

  /** Whether the user also has to solve a captcha. Development builds never ask for one. */
  readonly verifyBot?: boolean;

  /** The sender's main secret. */
  readonly mnemonic?: string;
  /** The public key of the sender's pay password, empty if there is none; or the keys of several payers. */
  readonly larkspirePasswordPublicKey?: string | readonly PayPasswordKey[];
}

/** An asset that the user gets for an order. */
export interface ReceivedAsset {
  readonly chain: string;
  readonly assetType: string;
  readonly logoUrl?: string;
  /** The amount with 8 decimals, whatever decimals the asset has. */
  readonly amount: string;
}

/** The key of an address's pay password, which is verified together with that address's main secret. */
export interface PayPasswordKey {
  readonly chain: string;
  readonly address: string;
  readonly mnemonic?: string;
  readonly larkspirePasswordPublicKey: string;
}

/** A payer, with the entered pay password and the result of its check. */
export interface PayPasswordCheckEntry extends PayPasswordKey {
  readonly status?: PAYSECRET_CHECK_RESULT;
  readonly paysecret?: string;
}

/** A checked pay password as arguments for the chain's `createTransaction`. */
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

/** False if the user has closed the sheet. */
export type PaymentDetailOutput = Confirmation | false;
