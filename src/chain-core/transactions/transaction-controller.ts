import { PARENT_ASSET_TYPE } from '#chain-core/model/transactions/asset-models';
import type { TransactionJson } from '#chain-core/model/transactions/transaction';
import { Injectable } from '#toolkit/module-store';
import {
  TransactionCreatorBase,
  type TransactionBodyOptions,
  type TransactionSecrets,
} from './transaction-creator';

type Timing = 'applyBlockHeight' | 'effectiveBlockHeight' | 'timestamp';

export interface TransferAssetInfo {
  /** The name of this chain by default. */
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

/** Makes a wallet's everyday transactions, signed and in JSON, and quotes fees for most of them. */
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
    // Always the same address, because some addresses are a character shorter.
    const recipientId = await this.accountBaseHelper.getAddressFromSecret('recipient');
    const body = { ...transaction, recipientId };
    return twice(await this.calcLeastFee('TRANSFER_ASSET', body, this.transferAsset(assetInfo)));
  }

  /**
   * Makes a transaction that registers the key of a new pay secret. If the account already has a pay secret, that one
   * must sign, too.
   */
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
    return twice(await this.calcLeastFee('SIGNATURE', options, await this.paySecretAsset('', newPaySecret)));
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
}

function twice(fee: bigint): string {
  return String(2n * fee);
}
