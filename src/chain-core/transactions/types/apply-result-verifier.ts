/*
 * Checks the events that applying a transaction yields, one step at a time, and refuses a step
 * whose details are malformed or contradict the transaction. A table maps field names to checks,
 * so a field is treated alike in whichever event it occurs. Rules that need several fields, the
 * event's name or the transaction follow after the table. The single checks are public members
 * too, so other code can use them without a whole event.
 */
import { BaseHelper } from '#chain-core/model/accounts/field-validators';
import type { ChainConfig } from '#chain-core/model/config/chain-config';
import { ensure } from '#chain-core/model/errors/refusals';
import type { Transaction } from '#chain-core/model/transactions/transaction';
import { Injectable } from '#toolkit/module-store';
import { TransactionHelper } from '../transaction-helper';
import type { ApplyEventName, ApplyStep } from './apply-events';
import { BodyChecks } from './body-checks';

/**
 * Returns nothing for a valid value; an invalid one is refused by `ensure`.
 */
type Verify = (value: unknown) => void;

const target = 'applyResult';

/** Events whose `amount` always has a minus sign. That of "asset" can have one, those of all other events never do. */
const debits: readonly ApplyEventName[] = ['fee', 'frozenAsset', 'destroyMainAsset'];

/** Checks the common fields in the events of a host's own transactions, because listeners rely on them. */
@Injectable('applyResultVerifier', { dependencies: ['config', BaseHelper, TransactionHelper] })
export class ApplyResultVerifier extends BodyChecks {
  constructor(
    config: ChainConfig,
    baseHelper: BaseHelper,
    private readonly transactionHelper: TransactionHelper,
  ) {
    // Must come before anything else here: the field initializers below run as soon as it returns,
    // and they read `baseHelper` and `isAddress` from the base class.
    super(config, baseHelper);
  }

  /**
   * The predicates are passed detached from their object, so they must work without `this`. These
   * members must stay above the `verifiers` table, which copies them when it is initialized.
   */
  readonly verifyAddress = verifying('address', this.isAddress);
  readonly verifyPublicKey = verifying('publicKey', this.baseHelper.isValidPublicKey);
  readonly verifyFrozenAddress = verifying('frozenAddress', this.isAddress);
  readonly verifyRecipientId = verifying('recipientId', this.isAddress);
  readonly verifyPossessorAddress = verifying('possessorAddress', this.isAddress);
  readonly verifyAssetNumber = verifying('amount', this.baseHelper.isValidAssetNumber);
  readonly verifyMagic = verifying('magic', this.baseHelper.isValidChainMagic);
  readonly verifyAssetType = verifying('assetType', this.baseHelper.isValidAssetType);
  readonly verifyChainName = verifying('chainName', this.baseHelper.isValidChainName);
  readonly verifyDAppid = verifying('dappid', this.baseHelper.isValidDAppId);
  /**
   * Wrapped so that it is called on the helper, with the name as its only argument.
   */
  readonly verifyLocationName = verifying('locationName', (name) =>
    this.baseHelper.isValidLocationName(name),
  );

  /** The checks for the fields of events, by field name. */
  private readonly verifiers: Readonly<Record<string, Verify>> = {
    address: this.verifyAddress,
    publicKeyBuffer: verifying('publicKey', isPublicKey),
    secondPublicKeyBuffer: verifying('secondPublicKey', isPublicKey),
    frozenAddress: this.verifyFrozenAddress,
    recipientId: this.verifyRecipientId,
    possessorAddress: this.verifyPossessorAddress,
    sourceAmount: this.verifyAssetNumber,
    sourceChainMagic: this.verifyMagic,
    sourceChainName: this.verifyChainName,
    dappid: this.verifyDAppid,
    name: this.verifyLocationName,
    entityId: verifying('entityId', this.baseHelper.isValidEntityId),
    certificateId: verifying('certificateId', this.baseHelper.isValidCertificateId),
  };

  /**
   * Both heights must equal those derived from the transaction; a narrower range is refused as
   * well.
   */
  verifyMinAndMaxEffectiveHeight(min: number, max: number, transaction: Transaction): void {
    const { transactionHelper: helper } = this;
    const first = helper.getTransactionMinEffectiveHeight(transaction);
    const last = helper.getTransactionMaxEffectiveHeight(transaction);
    ensure(min === first, 'PROP_IS_INVALID', { prop: 'minEffectiveHeight', target });
    ensure(max === last, 'PROP_IS_INVALID', { prop: 'maxEffectiveHeight', target });
  }

  verifyApplyResult([event, info]: ApplyStep, transaction: Transaction): void {
    // A "count" event has no details.
    if (!info) return;
    const fields = info as Readonly<Record<string, unknown>>;
    // Optional fields may be absent or undefined, but null is checked. Fields without an entry,
    // such as `frozenId`, pass unchecked.
    for (const [field, verify] of Object.entries(this.verifiers))
      if (fields[field] !== undefined) verify(fields[field]);

    if ('maxEffectiveHeight' in info)
      this.verifyMinAndMaxEffectiveHeight(info.minEffectiveHeight, info.maxEffectiveHeight, transaction);
    if (event === 'payTax') {
      // Which asset types are valid depends on the parent type, so the table can't check this
      // field alone.
      this.checkAssetType(info.parentAssetType, info.assetType, 'assetType', target);
      this.checkTaxInformation(info.taxInformation, target);
    }
    // The table sees only top-level fields, so the nested magic and asset type are checked here.
    if ('assetInfo' in info) {
      this.verifyMagic(info.assetInfo.magic);
      this.verifyAssetType(info.assetInfo.assetType);
    }
    if ('sourceAmount' in info) {
      // Compares texts, not numbers. With a `sourceAmount` of "5", "asset" may have "5" or "-5",
      // "fee" only "-5", and "issueAsset" only "5". A fee of zero must likewise be written "-0".
      const isCredit = info.amount === info.sourceAmount && !debits.includes(event);
      const isDebit =
        info.amount === `-${info.sourceAmount}` && (event === 'asset' || debits.includes(event));
      ensure(isCredit || isDebit, 'PROP_IS_INVALID', { prop: 'amount', target });
    }
  }
}

/**
 * `prop` is the name shown in the refusal, which can differ from the field: a bad
 * `publicKeyBuffer` is reported as "publicKey".
 */
function verifying(prop: string, isValid: (value: unknown) => boolean): Verify {
  return (value) => ensure(isValid(value), 'PROP_IS_INVALID', { prop, target });
}

function isPublicKey(value: unknown): boolean {
  // Events carry keys as 32 raw bytes, so a hex string is refused. A Node `Buffer` passes, being a
  // subclass of `Uint8Array`.
  return value instanceof Uint8Array && value.length === 32;
}
