import { isAddress } from '#chain-core/model/accounts/account-keys';
import { BaseHelper } from '#chain-core/model/accounts/field-validators';
import type { ChainConfig } from '#chain-core/model/config/chain-config';
import { ensure } from '#chain-core/model/errors/refusals';
import type { Transaction } from '#chain-core/model/transactions/transaction';
import { TransactionHelper } from '#chain-core/transactions/transaction-helper';
import { Injectable } from '#toolkit/module-store';

/** For hosts that take what a transaction has changed from elsewhere: one check for each field. */
@Injectable('applyResultVerifier', { dependencies: ['config', BaseHelper, TransactionHelper] })
export class ApplyResultVerifier {
  constructor(
    private readonly config: ChainConfig,
    private readonly baseHelper: BaseHelper,
    private readonly transactionHelper: TransactionHelper,
  ) {}

  readonly verifyAddress = this.addressCheck('address');
  readonly verifyPublicKey = check('publicKey', this.baseHelper.isValidPublicKey);
  readonly verifyFrozenAddress = this.addressCheck('frozenAddress');
  readonly verifyRecipientId = this.addressCheck('recipientId');
  readonly verifyPossessorAddress = this.addressCheck('possessorAddress');
  readonly verifyAssetNumber = check('amount', this.baseHelper.isValidAssetNumber);
  readonly verifyMagic = check('magic', this.baseHelper.isValidChainMagic);
  readonly verifyAssetType = check('assetType', this.baseHelper.isValidAssetType);
  readonly verifyChainName = check('chainName', this.baseHelper.isValidChainName);
  readonly verifyDAppid = check('dappid', this.baseHelper.isValidDAppId);
  readonly verifyLocationName = check('locationName', (name) => this.baseHelper.isValidLocationName(name));

  verifyMinAndMaxEffectiveHeight(min: number, max: number, transaction: Transaction): void {
    const { transactionHelper: helper } = this;
    const isMin = (height: unknown) => height === helper.getTransactionMinEffectiveHeight(transaction);
    const isMax = (height: unknown) => height === helper.getTransactionMaxEffectiveHeight(transaction);
    check('minEffectiveHeight', isMin)(min);
    check('maxEffectiveHeight', isMax)(max);
  }

  private addressCheck(prop: string): (value: unknown) => Promise<void> {
    const verify = check(prop, (value) => isAddress(value, this.config.initials));
    return async (value) => verify(value);
  }
}

function check(prop: string, isValid: (value: unknown) => boolean): (value: unknown) => void {
  return (value) => ensure(isValid(value), 'PROP_IS_INVALID', { prop, target: 'applyResult' });
}
