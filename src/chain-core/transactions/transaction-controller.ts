import { PARENT_ASSET_TYPE } from '#chain-core/model/transactions/asset-models';
import type { TransactionJson } from '#chain-core/model/transactions/transaction';
import type { TransactionTypeKey } from '#chain-core/model/transactions/transaction-types';
import { Injectable } from '#toolkit/module-store';
import {
  TransactionCreatorBase,
  type TransactionBodyOptions,
  type TransactionSecrets,
} from './transaction-creator';

type Timing = 'applyBlockHeight' | 'effectiveBlockHeight' | 'timestamp';

export interface TransferAssetInfo {
  /** The chain's own, unless given. */
  readonly sourceChainName?: string;
  readonly sourceChainMagic: string;
  readonly assetType: string;
  readonly amount: string;
}

export interface CertificateInfo {
  /** The certificate's id. */
  readonly assetType: string;
  readonly amount: string;
}

export interface TransferTransactionArgs<AssetInfo = TransferAssetInfo> {
  readonly secrets: TransactionSecrets;
  readonly transaction: Pick<TransactionBodyOptions, 'fee' | 'remark' | Timing> & {
    readonly recipientId: string;
  };
  readonly assetInfo: AssetInfo;
}

export interface TransferMinFeeArgs {
  readonly transaction: Pick<TransactionBodyOptions, 'remark' | Timing>;
  readonly assetInfo: TransferAssetInfo;
}

export interface SignatureTransactionArgs extends Pick<TransactionBodyOptions, 'fee' | Timing> {
  readonly newPaySecret: string;
}

/** The everyday transactions of a wallet, signed and in JSON, and what they cost at least. */
@Injectable('transactionController')
export class TransactionController extends TransactionCreatorBase {
  createTransferTransactionJSON({
    secrets,
    transaction,
    assetInfo,
  }: TransferTransactionArgs): Promise<TransactionJson> {
    return this.createJSON('TRANSFER_ASSET', secrets, transaction, this.transferAsset(assetInfo));
  }

  async getTransferTransactionMinFee({ transaction, assetInfo }: TransferMinFeeArgs): Promise<string> {
    const recipientId = await this.accountBaseHelper.getAddressFromSecret(`recipient${Date.now()}`);
    return this.quote('TRANSFER_ASSET', { ...transaction, recipientId }, this.transferAsset(assetInfo));
  }

  /** Registers the key of a new pay secret; the present one, if there is one, must sign, too. */
  async createSignatureTransactionJSON(
    secrets: TransactionSecrets,
    { newPaySecret, ...options }: SignatureTransactionArgs,
  ): Promise<TransactionJson> {
    const asset = await this.paySecretAsset(secrets.mainSecret, newPaySecret);
    return this.createJSON('SIGNATURE', secrets, options, asset);
  }

  async getSignatureTransactionMinFee({
    newPaySecret,
    ...options
  }: Omit<SignatureTransactionArgs, 'fee'>): Promise<string> {
    return this.quote('SIGNATURE', options, await this.paySecretAsset('', newPaySecret));
  }

  createCertificateTransferTransactionJSON({
    secrets,
    transaction,
    assetInfo,
  }: TransferTransactionArgs<CertificateInfo>): Promise<TransactionJson> {
    const { magic: sourceChainMagic, chainName: sourceChainName } = this.config;
    const parentAssetType = PARENT_ASSET_TYPE.CERTIFICATE;
    const transferAny = { ...assetInfo, sourceChainMagic, sourceChainName, parentAssetType };
    return this.createJSON('TRANSFER_ANY', secrets, transaction, { transferAny });
  }

  private transferAsset({ sourceChainName = this.config.chainName, ...asset }: TransferAssetInfo) {
    return { transferAsset: { sourceChainName, ...asset } };
  }

  private async paySecretAsset(mainSecret: string, paySecret: string) {
    const { getPublicKeyStringFromSecondSecretV2: publicKeyOf } = this.accountBaseHelper;
    return { signature: { publicKey: await publicKeyOf(mainSecret, paySecret) } };
  }

  private async createJSON(
    key: TransactionTypeKey,
    secrets: TransactionSecrets,
    options: TransactionBodyOptions,
    asset: object,
  ): Promise<TransactionJson> {
    return (await this.createTransaction(key, secrets, options, asset)).toJSON();
  }

  /**
   * Twice the least fee of such a transaction from an account with a pay secret. It is made with passing secrets: a
   * question about a fee needs none of the account's.
   */
  private async quote(
    key: TransactionTypeKey,
    options: Omit<TransactionBodyOptions, 'fee'>,
    asset: object,
  ): Promise<string> {
    const secrets = { mainSecret: `sender${Date.now()}`, paySecret: '0' };
    const transaction = await this.createTransaction(key, secrets, { ...options, fee: '1' }, asset);
    const { transactionHelper } = this.transactionCore;
    const size = transaction.getBytes().length;
    return String(2n * BigInt(transactionHelper.calcTransactionMinFee(transaction, size)));
  }
}
