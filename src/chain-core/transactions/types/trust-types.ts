/*
 * Defines the rules for freezing an amount in trust and for signing for it. A trust is frozen with
 * the number of signatures that it names, and a `SIGN_FOR_ASSET` yields one event that points to
 * it by a transaction signature. Both types check the trust with `verifyTrust`: the first takes
 * the parties from the body, the second from its own record. `TransactionTypeBase` calls the rules
 * with itself as `this`.
 */
import { ensure } from '#chain-core/model/errors/refusals';
import type { RecordOf, TypeTable } from './type-rules';
import type { BodyChecks } from './body-checks';

/** Types by which an account freezes an amount for another account, and trustees sign for it. */
export const trustTypes = {
  /** The sender and the recipient must be among the trustees. */
  TRUST_ASSET: {
    recipient: 'other than the sender',
    storageKey: 'assetType',
    frozenReason: 'TRUST',
    verify(trust, body) {
      const { senderId, recipientId } = body;
      const target = 'trustAsset';
      verifyTrust(this, trust, senderId, recipientId!);
      const { trustees } = trust;
      // `verifyTrust` only counts the trustees: one who is named twice could hide that another is missing.
      const isSender = { prop: 'trustees', value: `senderId ${senderId}`, target };
      // With sender A and recipient R, the list R, R, B passes the count: the set R, B, A has 3
      // members, like the list. Only this line refuses it. On Dunmore the count ignores both
      // parties, so nothing else looks for them.
      ensure(trustees.includes(senderId), 'SHOULD_INCLUDE', isSender);
      const isRecipient = { prop: 'trustee', value: `recipientId ${recipientId}`, target };
      ensure(trustees.includes(recipientId!), 'SHOULD_INCLUDE', isRecipient);
      this.verifyStorageValue(body, trust, target);
    },
    *changes(trust, { sender }, transaction) {
      const frozen = { ...this.frozenBy(transaction), totalUnfrozenTimes: trust.numberOfSignFor };
      yield this.freezeAmount(this.assetInfo(trust), trust.amount, sender, frozen);
    },
    // The trust itself has the members of an `AssetAmount`, so it needs no conversion.
    moved: (trust) => [trust],
  },

  /**
   * Names the sender and the recipient of the trust, and copies the trust. The ledger refuses names and copies that are
   * wrong.
   */
  SIGN_FOR_ASSET: {
    recipient: 'required',
    storageKey: 'transactionSignature',
    frozenReason: 'TRUST',
    verify(record, body) {
      const { transactionSignature, trustSenderId, trustRecipientId, trustAsset: trust } = record;
      const { senderId, recipientId } = body;
      const target = 'signForAssetAsset';
      this.checkField(transactionSignature, this.baseHelper.isValidSignature, 'transactionSignature', target);
      this.verifyStorageValue(body, record, 'signForAsset');
      // Two steps, because a missing address is reported with the target `signForAssetAsset` and a
      // malformed one with `trustAsset`.
      ensure(trustSenderId, 'PROP_IS_REQUIRE', { prop: 'trustSenderId', target });
      this.checkForm(trustSenderId, this.isAddress, 'trustSenderId', 'trustAsset');
      this.checkField(trustRecipientId, this.isAddress, 'trustRecipientId', target);
      ensure(recipientId === trustRecipientId, 'SHOULD_BE', {
        to_compare_prop: `recipientId ${recipientId}`,
        to_target: 'body',
        be_compare_prop: `trustRecipientId ${trustRecipientId}`,
      });
      // Takes the parties from the record, as the sender in the body is the one who signs. This
      // also refuses a missing copy, so `trust` can be read below.
      verifyTrust(this, trust, trustSenderId, trustRecipientId);
      // The parties are added because the list need not name them, as on Dunmore; they may sign
      // even so.
      const isTrustee = [...trust.trustees, trustSenderId, trustRecipientId].includes(senderId);
      ensure(isTrustee, 'PERMISSION_DENIED', { operationName: `sign for asset ${transactionSignature}` });
    },
    *changes({ transactionSignature, trustSenderId, trustRecipientId, trustAsset }, { sender }) {
      const trust = {
        assetInfo: this.assetInfo(trustAsset),
        frozenId: transactionSignature,
        frozenAddress: trustSenderId,
        recipientId: trustRecipientId,
      };
      // Refers to the frozen amount by id and owner, and leaves out the amount and the number of
      // signatures.
      yield ['signForAsset', { ...sender, ...trust, ...this.frozenReason }];
    },
    moved: ({ trustAsset }) => [trustAsset],
  },
} satisfies TypeTable;

function verifyTrust(
  checks: BodyChecks,
  trust: RecordOf<'TRUST_ASSET'> | undefined,
  senderId: string,
  recipientId: string,
): asserts trust {
  // Matters for `SIGN_FOR_ASSET`, whose copy can be missing; for `TRUST_ASSET`, `recordOf` has
  // already refused a missing record.
  ensure(trust, 'PARAM_LOST', { param: 'trustAsset' });
  const { trustees, numberOfSignFor, amount } = trust;
  const { isArray, isPositiveInteger } = checks.baseHelper;
  const target = 'trustAssetAsset';
  // Strings can be iterated, too: without this check, `ab` would get as far as the check of a
  // trustee `a`.
  ensure(isArray(trustees), 'PROP_IS_INVALID', { prop: 'trustees', target: 'trustAsset' });
  for (const trustee of trustees) checks.checkForm(trustee, checks.isAddress, 'trustee', 'trustees');

  // Dunmore counts the sender and the recipient in addition to the trustees, even if they are trustees, too.
  const isDunmore = checks.generation === 'dunmore';
  // One comparison refuses both repeated trustees and missing parties: with sender A and recipient
  // R, the list A, B becomes a set of 3 against a length of 2.
  const accounts = new Set(isDunmore ? trustees : [...trustees, senderId, recipientId]);
  ensure(accounts.size === trustees.length, 'SHOULD_NOT_DUPLICATE', { prop: 'trustee', target });
  checks.checkForm(numberOfSignFor, isPositiveInteger, 'numberOfSignFor', target);
  // Two trustees allow up to 2 signatures, or 4 on Dunmore.
  const most = trustees.length + (isDunmore ? 2 : 0);
  ensure(numberOfSignFor <= most, 'PROP_SHOULD_LTE_FIELD', {
    prop: `numberOfSignFor ${numberOfSignFor}`,
    field: most,
    target: 'trustAsset',
  });
  checks.checkLocalAsset(trust, target);
  checks.checkAssetAmount(amount, 'amount', target);
}
